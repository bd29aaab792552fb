// For a call whose whole order is on paper, of which some documents are unfinished. Saves the call and requests its special orders; then the first
// unfinished document opens. If the rep has asked for a delivery, drafts go to the warehouse. No document is made, and signed ones stay as they are.
import type { Raise, Raised } from '../../data/index.ts'
import { rnDocTitle } from '../../session/index.ts'
import { isSameKind } from '../paper/owed.ts'
import { isChangeable, staysWithRep } from '../paper/status.ts'
import { persist } from '../save/persist.ts'
import type { Paper } from '../state.ts'
import { raiseOffline } from './offline.ts'
import { alreadyTold, refuse } from './outcome.ts'

/** The drafts that are submitted to the warehouse. Of several drafts of one kind only the first is, because they may bill the same goods. */
const draftsToSend = (open: Paper[]): Paper[] =>
  open
    .filter(doc => doc.status === 'draft' && isChangeable(doc) && !staysWithRep(doc) && doc.kind !== 'credit')
    .filter((doc, i, drafts) => drafts.findIndex(other => isSameKind(other, doc)) === i)

/**
 * Saves the call with its unfinished documents (`open`, of which the first one shows next), and requests its special orders. `forDelivery`: also
 * submits the drafts among these documents to the warehouse.
 */
export async function openExisting(open: Paper[], forDelivery: boolean, requests: Raise['requests']): Promise<Raised> {
  const toSend = forDelivery ? draftsToSend(open) : []
  // What changes on a document when it is submitted for delivery.
  const toWarehouse = { status: 'ordered', ordered_at: new Date().toISOString() }
  const docs = open.map(doc => ({ head: { id: doc.id, ...(toSend.includes(doc) && toWarehouse) } }))
  // What is sent along with the save: the documents that exist already, and the requests for special orders.
  const raise = { paperOf: () => docs, beside: [], requests }
  const saved = await persist('open', 'sheetMsg', { noReload: true, raise })
  // `raiseOffline` always throws here: a delivery can't be submitted without signal.
  if (saved?.isHeld && forDelivery) await raiseOffline(true)
  if (!saved?.raised) throw alreadyTold()
  // What became of the documents, and of the requests for special orders.
  const { raised } = saved
  const names = toSend.map(rnDocTitle).join(' and ')
  if (raised.refused)
    throw refuse(`The sheet is saved, but ${names} could not be sent to the warehouse: ${raised.refused.why}`)
  // A document that wasn't submitted for delivery, because somebody had changed it since the page read it.
  const changed = toSend.find(({ id }) => !raised.docs?.some(doc => doc.id === id && doc.sent))
  if (changed)
    throw refuse(
      `${rnDocTitle(changed)} changed while this was open, so it was not sent. Reopen the call and try again.`,
    )
  return raised
}
