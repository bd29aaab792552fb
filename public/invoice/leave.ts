// The ways to leave a document: into its call, to where that call was opened from, or to the list.
import { rnCompleted, rnPushView, rnReturnTo, rnReturnUrl, rnVoid } from '../session/index.ts'
import { counted } from '../theme/index.ts'
import { readCall } from './doc/call.ts'
import { closeDoc } from './doc/open.ts'
import { page, type Doc } from './state.ts'

/** Whether the document on screen is the one that the page was opened with, and the rep has not been to the list since. */
const isArrived = () => !page.ORIGIN_SPENT && !!page.SHOWING && page.SHOWING.id === page.ARRIVED_I

/** The page from which the rep opened the call. Null unless the document on screen is the one that this page was opened with. */
export const originUrl = (): string | null => (isArrived() ? rnReturnUrl() : null)

export function toList(): void {
  page.ORIGIN_SPENT = true
  rnPushView({ t: page.TERR?.id })
  closeDoc()
}

/**
 * Leads back to the page where the rep opened the call, and shows `message` there. If there is no such page, leads to the list, where the caller has
 * to show the message.
 */
export function backToList(message?: string): void {
  const origin = originUrl()
  if (origin) rnReturnTo(origin, message)
  else toList()
}

/** The button Back: leads to the call on the Visits page if the rep came from there, else to where the call was opened, or to the list. */
export function goBack(): void {
  if (isArrived() && page.ARRIVED_VISIT) rnReturnTo(page.ARRIVED_VISIT)
  else backToList()
}

/** Where the button Done leads: to the page where the call was opened, or else to the store's record. */
function doneUrl({ visit_id, account_id, territory_id }: Doc): string {
  /** Whether the document belongs to the call that the rep came from. */
  const isSameCall = !page.ORIGIN_SPENT && visit_id === page.ARRIVED_VISIT_ID
  return (isSameCall && rnReturnUrl()) || `accounts.html?t=${page.TERR?.id ?? territory_id}&a=${account_id}`
}

/**
 * Leaves the call's paper as it is, and leads to the page where the call was opened, or else to the store's record. A message there says how many of
 * the call's documents are not finished.
 */
export async function doneWithCall(): Promise<void> {
  const doc = page.SHOWING!
  const { data } = await readCall(doc)
  if (page.SHOWING?.id !== doc.id) return
  /** How many documents of the call are not finished. */
  const open = data?.filter(one => !rnVoid(one) && !rnCompleted(one)).length ?? 0
  const words = !open
    ? 'All of that call’s paper is settled.'
    : `${counted(open, 'document')} from that call ${open === 1 ? 'is' : 'are'} not finished — on the Invoices list when you need ${open === 1 ? 'it' : 'them'}.`
  rnReturnTo(doneUrl(doc), data ? words : undefined)
}
