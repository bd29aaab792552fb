// All that is ordered stands on paper, and what is still open of it is the rep's own: the press saves, sends what a driver delivers, and opens it.
// Nothing is raised or priced, and no line that is signed for is touched; a special order that nobody has asked for goes along.
import type { Raise, Raised } from '../../data/index.ts'
import { rnDocTitle } from '../../session/index.ts'
import { isFree, staysWithRep } from '../paper/standing.ts'
import { persist } from '../save/persist.ts'
import type { Paper } from '../state.ts'
import { raiseOffline } from './offline.ts'
import { refuse, told } from './outcome.ts'

/** Of several of a kind only the first goes: they may well bill the same goods. */
const isToSend = (doc: Paper, i: number, open: Paper[]): boolean =>
  doc.status === 'draft' &&
  isFree(doc) &&
  !staysWithRep(doc) &&
  doc.kind !== 'credit' &&
  open.findIndex(({ kind }) => kind === doc.kind) === i

/** `open`: the one that is to show comes first. */
export async function openStanding(open: Paper[], forDelivery: boolean, requests: Raise['requests']): Promise<Raised> {
  const going = forDelivery ? open.filter(isToSend) : []
  const toWarehouse = { status: 'ordered', ordered_at: new Date().toISOString() }
  const docs = open.map(doc => ({ head: { id: doc.id, ...(going.includes(doc) && toWarehouse) } }))
  const raise = { paperOf: () => docs, beside: [], requests }
  const saved = await persist('open', 'sheetMsg', { noReload: true, raise })
  // Refuses: a delivery can't wait on the device.
  if (saved?.isHeld && forDelivery) await raiseOffline(true)
  if (!saved?.raised) throw told()
  const { raised } = saved
  const names = going.map(rnDocTitle).join(' and ')
  if (raised.refused)
    throw refuse(`The sheet is saved, but ${names} could not be sent to the warehouse: ${raised.refused.why}`)
  const changed = going.find(({ id }) => !raised.docs?.some(doc => doc.id === id && doc.sent))
  if (changed)
    throw refuse(
      `${rnDocTitle(changed)} changed while this was open, so it was not sent. Reopen the call and try again.`,
    )
  return raised
}
