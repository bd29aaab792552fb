// Tells whether a call's order has changed since its held documents were made. It must stay the same until they are sent or discarded.
import { keyOf } from '../catalogue.ts'
import { heldInvoiceFor } from './jobs.ts'

/** Lines of the sheet, or of a save. */
type Ordered = { part_no: string; ordered?: number | null }[]

/** How many units of each part are ordered, by the part's key (`keyOf`). */
export const orderSnap = (lines: Ordered): Record<string, number> =>
  Object.fromEntries(lines.flatMap(({ part_no, ordered }) => (ordered ? [[keyOf(part_no), ordered]] : [])))

/** Whether the order differs from the one that the call's held documents were made from. False if none are held. `visit`: the call's id. */
export function orderDiffers(visit: string | null, lines: Ordered): boolean {
  const job = heldInvoiceFor(visit)
  if (!job) return false
  // What the call orders now, and what it ordered when the documents were made.
  const [now, then] = [orderSnap(lines), job.payload.orderSnap ?? {}]
  return Object.keys({ ...now, ...then }).some(key => now[key] !== then[key])
}
