// What pages and shared scripts find on the window instead of importing it.
interface Window {
  /** Where the backend is and which key to send: `settings.js`. */
  RN_BACKEND: {
    url: string
    key: string
    /** Whether the backend writes mails into files instead of sending them. */ keepsMails?: boolean
  }
  /** Where stores sign in, when that is another address than this one: `settings.js`. */
  RN_DASHBOARD_URL?: string
  /** Where an administrator loads the history of the years before this system, if there is such a place: `settings.js`. */
  RN_HISTORY_LOADER?: string
  /** Where stores find their service menu, if they have one: `settings.js`. */
  RN_SERVATRA_URL?: string
  /** What this page has asked of the backend, and how old its answers may be (`data/ledger.ts`); there once the data script has run. */
  RN_DATA?: import('./data/index.ts').Ledger
  /** While a new page is hidden until its reads are in: called with the number of reads that it still waits for. */
  rnArrived?: (loads: number) => void
  /** Whether the card that fills the screen may close; published by pages that hold unsaved work. */
  rnScreenGuard?: (card: HTMLElement) => boolean | Promise<boolean>
  /** Shows each Save button only while it has something to save; published by the accounts page. */
  rnPaintSaves?: () => void
  /** Set by pages whose cards open as full screens on small and touched devices. */
  RN_CARD_SCREENS?: boolean
  /** The work held on this device, and the words for what was sent of it; there once the data script has run. */
  rnOutbox?: typeof import('./data/index.ts').rnOutbox
  rnSentWords?: typeof import('./data/index.ts').rnSentWords
  /** Whether the page is working on the call of this held job just now. */
  rnOutboxSkip?: (job: import('./data/index.ts').Job) => boolean
  /** Marks the sheets to print; published by the paper script. */
  rnPrintPrep?: () => boolean
  /** Set by pages on which printed sheets are only a part. */
  RN_PAPER_SCOPED?: boolean
  /** Shared dialogs draw paper only on pages that have loaded the paper script. */
  rnPaperHtml?: typeof import('./paper/index.ts').rnPaperHtml
  rnPaperStyle?: typeof import('./paper/index.ts').rnPaperStyle
  /** The PDF maker, once somebody wanted a PDF. */
  html2pdf?: typeof import('html2pdf.js').default
  /** Browsers on computers can hand a folder over to a page. */
  showDirectoryPicker?: (options: {
    id?: string
    mode?: 'read' | 'readwrite'
    startIn?: string
  }) => Promise<FileSystemDirectoryHandle>
  /** The Android shell's bridges. */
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
  /** Something answers, but too late for pages to wait for it. */
  'rn-data-slow': Event
  /** What could not be read may be readable now: something answers again, or a refusal was some time ago. */
  'rn-data-again': Event
  /** `discarded`: the held job that somebody has discarded. */
  'rn-outbox-changed': CustomEvent<{ elsewhere: boolean; discarded?: import('./data/index.ts').Job } | null>
  'rn-outbox-sent': CustomEvent<import('./data/index.ts').SentDetail>
}
