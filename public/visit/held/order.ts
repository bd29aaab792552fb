// Tells whether a call's order has changed since its held documents were made. It must stay the same until they are sent or discarded.
import { keyOf } from '../catalogue.ts'
import type { Line } from '../state.ts'
import { heldInvoiceFor } from './jobs.ts'

/** How many units of each part are ordered, by the part's key (`keyOf`). */
export const orderSnap = (lines: Line[]): Record<string, number> =>
  Object.fromEntries(lines.flatMap(({ part_no, ordered }) => (ordered ? [[keyOf(part_no), ordered]] : [])))

export function orderDiffers(visit: string | null, lines: Line[]): boolean {
  const job = heldInvoiceFor(visit)
  if (!job) return false
  const [now, then] = [orderSnap(lines), job.payload.orderSnap ?? {}]
  return Object.keys({ ...now, ...then }).some(key => now[key] !== then[key])
}
