// The handover, at the counter or at the door: a signed document becomes the record of what was delivered.
import type { Row } from '../data/index.ts'
import { rnBookedWeek, rnToday } from '../session/index.ts'

type Handed = Pick<Row<'rn_invoices'>, 'id' | 'delivered_at' | 'delivered_by'>

/** When each document was handed over, by this page: pressed again after an answer was lost, it is the same handover. */
const moments = new Map<string, string>()

/** One that was handed over before keeps its moment and its day. */
export function handoverOf({ id, delivered_at, delivered_by }: Handed, by: string) {
  const moment = delivered_at ?? moments.get(id) ?? new Date().toISOString()
  moments.set(id, moment)
  return {
    delivered_at: moment,
    delivered_by: delivered_by ?? by,
    doc_date: rnToday(),
    week_ending: rnBookedWeek(),
  }
}
