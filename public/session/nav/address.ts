// Reads and changes the page's address, which says which view shows and which page to go back to.
import { rnBackLayerLeft, tab } from '../../theme/index.ts'
import { rnIsRealDate } from '../dates/dates.ts'

/** Under this key a page leaves its message for the page that opens next. */
const arrivalKey = 'rn.sayOnArrival'

/** The way back (`from`) that the address had when the page was loaded. It is noted here, because pages rewrite their address as they open. */
const returnAtLoad = new URLSearchParams(globalThis.location?.search).get('from')

export const rnParam = (key: string): string | null => new URLSearchParams(location.search).get(key)

/**
 * The week in which a link opens this page, by its last day; null if it names none. The week leaves the address, because somebody who loads the page
 * again days later expects the present one.
 */
export function takeLinkedWeek(): string | null {
  const address = new URL(location.href)
  const week = address.searchParams.get('week')
  address.searchParams.delete('week')
  if (week !== null) history.replaceState(history.state, '', address)
  return rnIsRealDate(week) ? week : null
}

/** The parameters of an address that say which view of the page shows. */
export type View = Record<string, string | number | boolean | null | undefined>

/** The address of a page, mostly of this one, with these parameters and no others; empty ones are left out. */
export function rnViewUrl(extra: View, page = location.pathname): string {
  const query = new URLSearchParams(
    Object.entries(extra)
      .filter(([, value]) => value)
      .map(([key, value]) => [key, String(value)]),
  ).toString()
  return page + (query && `?${query}`)
}

/** Adds a view of the page to the browser's history, unless it is the one that shows. */
export function rnPushView(extra: View): void {
  const url = rnViewUrl(extra)
  if (url !== location.pathname + location.search) history.pushState({}, '', url)
}

/**
 * The parameter `from`, with the address of the page that is open now, so that the next page leads back here. To append to a link that has a query.
 * `more`: what the way back adds to this page's own query.
 */
export const rnReturnHere = (more = ''): string =>
  `&from=${encodeURIComponent(location.pathname.replace(/^\//, '') + location.search + more + location.hash)}`

// A page of ours by its bare name: no scheme, no host, no folder. Anything else could lead somebody elsewhere.
const ownPage = /^[A-Za-z0-9_-]+\.html(\?[^#]*)?(#.*)?$/i

/** The address in a parameter `from`; null if it isn't one of our own pages. */
export function rnReturnAddress(from: string | null): string | null {
  if (!from) return null
  try {
    const address = decodeURIComponent(from)
    return ownPage.test(address) ? address : null
  } catch {
    return null
  }
}

/** The address to go back to, or null. */
export const rnReturnUrl = (): string | null => rnReturnAddress(rnParam('from') || returnAtLoad)

/** Opens another page, which shows `message`: that something was saved, for instance. */
export function rnReturnTo(url: string, message?: string): void {
  if (message) tab.write(arrivalKey, message)
  // A dialog that has just closed still goes back one step in the history, and that would cancel this change of page.
  void rnBackLayerLeft().then(() => location.assign(url))
}

/** The message that the previous page has left for this one (`rnReturnTo`), or null. It is answered only once. */
export function rnTakeArrivalMessage(): string | null {
  const message = tab.read(arrivalKey)
  tab.remove(arrivalKey)
  return message || null
}
