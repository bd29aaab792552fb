// The rest of the call that a document was raised from.
import { client } from '../../page/index.ts'
import type { Doc } from '../state.ts'

export type Sibling = Pick<Doc,
  'id' | 'kind' | 'status' | 'customer_po' | 'document_no' | 'signed_at' | 'signed_on_paper' | 'delivered_at' | 'product_kind' | 'created_at'>

/** The call's other documents, oldest first, with the reading's own failure for whoever must not take it for none. */
export async function readSiblings({ id, visit_id }: Pick<Doc, 'id' | 'visit_id'>) {
  if (!visit_id) return { data: [] as Sibling[], error: null }
  return client.from('rn_invoices')
    .select('id, kind, status, customer_po, document_no, signed_at, signed_on_paper, delivered_at, product_kind, created_at')
    .eq('visit_id', visit_id).neq('id', id).order('created_at')
}

export const callSiblings = async (doc: Pick<Doc, 'id' | 'visit_id'>): Promise<Sibling[]> => (await readSiblings(doc)).data ?? []

/** What the database made of the call: it settles that itself whenever a document's status or ink changes. */
export async function settleVisit(visitId: string | null): Promise<string | null> {
  if (!visitId) return null
  const { data } = await client.from('rn_visits').select('status').eq('id', visitId).maybeSingle()
  return data?.status ?? null
}
