// A customer's signature on one or several documents. It moves no status: the handover does.
import type { Row } from '../data/index.ts'
import { client } from './client.ts'

export type Ink = Pick<Partial<Row<'rn_invoices'>>, 'signature' | 'signed_on_paper' | 'paid_by'>
export interface Landed {
  id: string
  signed_at: string | null
}

/** When this page has signed: a document that bears one of these times bears its ink, whatever became of the answer. */
const signedHere = new Set<number>()
export const isOwnInk = ({ signed_at }: Pick<Landed, 'signed_at'>): boolean =>
  signedHere.has(Date.parse(signed_at ?? ''))

/** Answers the documents that bear the ink now. The others have moved on. */
export async function landInk(
  ids: string[],
  ink: Ink,
  received_by: string | null,
): Promise<{ landed: Landed[] } | { why: string }> {
  const signed_at = new Date().toISOString()
  signedHere.add(Date.parse(signed_at))
  const table = () => client.from('rn_invoices')
  const { data, error, status } = await table()
    .update({ ...ink, signed_at, received_by })
    .in('id', ids)
    .in('status', ['draft', 'issued', 'ordered'])
    .is('signature', null)
    .eq('signed_on_paper', false)
    .select('id, signed_at')
  if (error && status) return { why: error.message }
  if (data?.length === ids.length) return { landed: data }
  // An answer was lost, now or at an earlier press.
  const now = await table().select('id, signed_at').in('id', ids)
  const landed = now.data?.filter(isOwnInk)
  if (!landed || (error && !landed.length)) return { why: (error ?? now.error)!.message }
  return { landed }
}
