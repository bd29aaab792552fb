// What pages and shared scripts find on the window instead of importing it.
interface Window {
  /** Where the backend is and which key to send. Set by `settings.js`. */
  RN_BACKEND: {
    url: string
    key: string
    /** Whether the backend writes mails into files instead of sending them. */ keepsMails?: boolean
  }
  /** Where stores sign in, when that is another address than this one. Set by `settings.js`. */
  RN_DASHBOARD_URL?: string
  /** The address where an administrator loads the history of the years before this system, if there is one. Set by `settings.js`. */
  RN_HISTORY_LOADER?: string
  /** The address of the stores' service menu, if they have one. Set by `settings.js`. */
  RN_SERVATRA_URL?: string
  /** What this page has asked of the backend, and how old its answers may be (`data/ledger.ts`); there once the data script has run. */
  RN_DATA?: import('./data/index.ts').Ledger
  /** Called with the number of reads that a new page still waits for; there only while the page is hidden until they are in. */
  rnArrived?: (loads: number) => void
  /** Whether the card that fills the screen may close; published by pages that hold unsaved work. */
  rnScreenGuard?: (card: HTMLElement) => boolean | Promise<boolean>
  /** Shows each Save button only while it has something to save; published by the accounts page. */
  rnPaintSaves?: () => void
  /** Set by pages whose cards may fill the screen when they are opened, as on phones and tablets. */
  RN_CARD_SCREENS?: boolean
  /** The work held on this device, and the words for what was sent of it; there once the data script has run. */
  rnOutbox?: typeof import('./data/index.ts').rnOutbox
  rnSentWords?: typeof import('./data/index.ts').rnSentWords
  /** Whether the page is working just now on the call that this held work (`Job`) belongs to. */
  rnOutboxSkip?: (job: import('./data/index.ts').Job) => boolean
  /** Marks the documents on the screen, so that only they are printed, and answers whether there are any; published by the paper script. */
  rnPrintPrep?: () => boolean
  /** Set by pages that have other uses for the class `sheet`. Printed sheets then have the class `rnsheet`. */
  RN_PAPER_SCOPED?: boolean
  /** The markup of a document as a printed sheet, and the styles for it; there only on pages that have loaded the paper script. */
  rnPaperHtml?: typeof import('./paper/index.ts').rnPaperHtml
  rnPaperStyle?: typeof import('./paper/index.ts').rnPaperStyle
  /** The library that makes PDFs; there once somebody has wanted one. */
  html2pdf?: typeof import('html2pdf.js').default
  /** Lets a person choose a folder that the page may use. Only browsers on computers have it. */
  showDirectoryPicker?: (options: {
    id?: string
    mode?: 'read' | 'readwrite'
    startIn?: string
  }) => Promise<FileSystemDirectoryHandle>
  /** Functions of the Android application that shows these pages: one prints, the other sends a PDF by email. */
  RNPrintBridge?: { print(jobName: string): void }
  RNShareBridge?: { emailPdf(to: string, subject: string, text: string, fileName: string, base64Pdf: string): boolean }
}

interface FileSystemHandle {
  queryPermission(wanted: { mode: 'readwrite' }): Promise<PermissionState>
  requestPermission(wanted: { mode: 'readwrite' }): Promise<PermissionState>
}

interface WindowEventMap {
  'rn-data-offline': CustomEvent<import('./data/index.ts').OfflineDetail>
  'rn-data-online': Event
  /** The backend answers, but too late for pages to wait for it. */
  'rn-data-slow': Event
  /** Tells the page to read again what it could not read: the backend answers again, or some time has passed since it refused. */
  'rn-data-again': Event
  /** The server has refused a request because the device has no login any more. */
  'rn-login-gone': Event
  /** The held work has changed. `elsewhere`: another page of this device has changed it. `discarded`: the job that somebody has thrown away. */
  'rn-outbox-changed': CustomEvent<{ elsewhere: boolean; discarded?: import('./data/index.ts').Job } | null>
  'rn-outbox-sent': CustomEvent<import('./data/index.ts').SentDetail>
}
