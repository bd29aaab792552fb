// The handover, at the counter or at the door: a signed document becomes the record of what was delivered.
import { rnTrueNow, type Row, type Signature } from '../data/index.ts'
import { rnBookedWeek, rnToday } from '../session/index.ts'

/** When and by whom the document was handed over before; null if it never was. */
type EarlierHandover = Pick<Row<'rn_invoices'>, 'delivered_at' | 'delivered_by'>
/** What is saved on the document: when and by whom it was handed over, its day, and the week in which it counts. */
type Handover = NonNullable<Signature['submit']>

/** Handovers that were sent and had no answer, by the id of the signature or of the document. Pressing again sends the same one. */
const unansweredHandovers = new Map<string, Handover>()

/** Sends the handover with its time and its day. A document that was handed over before keeps its time. */
export async function handOver<A extends { status: number }>(
  id: string,
  { delivered_at, delivered_by }: EarlierHandover,
  by: string,
  send: (handover: Handover) => PromiseLike<A>,
): Promise<A> {
  const handover = unansweredHandovers.get(id) ?? {
    delivered_at: delivered_at ?? new Date(rnTrueNow()).toISOString(),
    delivered_by: delivered_by ?? by,
    doc_date: rnToday(),
    week_ending: rnBookedWeek(),
  }
  unansweredHandovers.set(id, handover)
  const answer = await send(handover)
  if (answer.status) unansweredHandovers.delete(id)
  return answer
}
