// The handover, at the counter or at the door: a signed document becomes the record of what was delivered.
import type { Row } from '../data/index.ts'
import { rnPayWeek, rnToday } from '../session/index.ts'
import { client } from './client.ts'
import { refusal } from './written.ts'

type Handed = Pick<Row<'rn_invoices'>, 'id' | 'signed_at' | 'week_ending' | 'delivered_at' | 'delivered_by'>

const table = () => client.from('rn_invoices')

/** How far a document has come, as it is on file. */
export const standing = async (id: string) =>
  (await table().select('status, signed_at, delivered_at').eq('id', id).maybeSingle()).data

export const sameTime = (one: string | null, other: string | null): boolean =>
  Date.parse(one ?? '') === Date.parse(other ?? '')

/** When each document was handed over, by this page: pressed again, it records the same moment. */
const handedOver = new Map<string, string>()

/** Null when it is on file; without a reason the document no longer stands as it was shown. */
export async function handOver(doc: Handed, by: string): Promise<{ why?: string } | null> {
  const delivered_at = doc.delivered_at ?? handedOver.get(doc.id) ?? new Date().toISOString()
  handedOver.set(doc.id, delivered_at)
  // The first time it is booked on its day, and never in a week that has passed.
  const late = !!doc.week_ending && doc.week_ending < rnPayWeek()
  const days = !doc.delivered_at && { doc_date: rnToday(), ...(late && { week_ending: rnPayWeek() }) }
  const answer = await table()
    .update({ status: 'signed', delivered_at, delivered_by: doc.delivered_by ?? by, ...days })
    .eq('id', doc.id)
    .in('status', ['issued', 'ordered'])
    .eq('signed_at', doc.signed_at!)
    .select('id')
  if (!refusal(answer)) return null
  const { error, status } = answer
  if (!status || !error) {
    const now = await standing(doc.id)
    // One that was handed over before keeps its moment, so that only a lost answer speaks for this page.
    if (now?.status === 'signed' && sameTime(now.delivered_at, delivered_at) && (error || !doc.delivered_at))
      return null
    if (!error || now?.status === 'signed') return {}
  }
  return { why: error.message }
}
