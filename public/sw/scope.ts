// The types of what a browser gives a service worker. TypeScript's own types for pages lack them.

/** An event for the worker. The browser doesn't stop the worker before the work given to `waitUntil` is done. */
interface LifeEvent extends Event {
  waitUntil(work: Promise<unknown>): void
}

/** A request from a window, which the worker answers. */
export interface FileRequest extends LifeEvent {
  request: Request
  /** `clientId`: the window that sends the request. `resultingClientId`: the window in which the requested page will open. */
  clientId: string
  resultingClientId: string
  respondWith(answer: Promise<Response>): void
}

/** An open window of the application, as the worker sees it. */
interface Window {
  id: string
  postMessage(message: unknown): void
}

/** The service worker itself. */
export const worker = self as unknown as {
  addEventListener(type: 'install' | 'activate', listener: (event: LifeEvent) => void): void
  addEventListener(type: 'fetch', listener: (event: FileRequest) => void): void
  addEventListener(
    type: 'message',
    listener: (event: LifeEvent & { data?: { type?: string }; source: Window | null }) => void,
  ): void
  skipWaiting(): Promise<void>
  clients: {
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled?: true }): Promise<Window[]>
  }
}
