// Reads the documents of the call to which a document belongs, and whether that call is complete.
import { client } from '../../page/index.ts'
import type { Doc } from '../state.ts'

/** A document of a call, without its lines and its signature. */
export type Sibling = Pick<
  Doc,
  | 'id'
  | 'kind'
  | 'status'
  | 'customer_po'
  | 'document_no'
  | 'signed_at'
  | 'signed_on_paper'
  | 'ordered_at'
  | 'pulled_at'
  | 'delivered_at'
  | 'voided_at'
  | 'product_kind'
  | 'created_at'
>

/** The document as it stands now, and all others of its call, oldest first. */
export function readCall({ id, visit_id }: Pick<Doc, 'id' | 'visit_id'>) {
  const docs = client
    .from('rn_invoices')
    .select(
      'id, kind, status, customer_po, document_no, signed_at, signed_on_paper, ordered_at, pulled_at, delivered_at, voided_at, product_kind, created_at',
    )
    .order('created_at')
  return visit_id ? docs.eq('visit_id', visit_id) : docs.eq('id', id)
}

/** The other documents of a call. The list is also empty when they could not be read: where that matters, use `readCall`. */
export const callSiblings = async (doc: Pick<Doc, 'id' | 'visit_id'>): Promise<Sibling[]> =>
  ((await readCall(doc)).data ?? []).filter(({ id }) => id !== doc.id)

/**
 * Reads the call's status, `open` or `complete`. The database sets it whenever the call's paper or a signature changes. Null if there is no call, or
 * if it can't be read.
 */
export async function settleVisit(visitId: string | null): Promise<string | null> {
  if (!visitId) return null
  const { data } = await client.from('rn_visits').select('status').eq('id', visitId).maybeSingle()
  return data?.status ?? null
}
