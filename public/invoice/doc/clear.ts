// Deletes a draft, or voids a document that isn't a draft any more. Nothing happens if its status or signature has changed since it was shown.
import { client } from '../../page/index.ts'
import type { Sibling } from './call.ts'

export const CHANGED = 'This document changed under you — reloading it.'

/**
 * The documents that this page has voided, each with the time. If an answer was lost, the same time on the document tells that the void is this
 * page's own.
 */
const voidedHere = new Map<string, number>()
export const isVoidedHere = ({ id, voided_at }: Pick<Sibling, 'id' | 'voided_at'>): boolean =>
  !!voided_at && Date.parse(voided_at) === voidedHere.get(id)

/** A document that is to be deleted or voided, as it was last read. */
type Clearable = Pick<Sibling, 'id' | 'status' | 'signed_at' | 'voided_at'>

/**
 * Deletes a draft, or voids any other document. Answers null when that is done, and otherwise why it isn't. Money that was taken for a draft is
 * deleted with it, or moves to the void document `beside`.
 */
export async function deleteOrVoid(doc: Clearable, beside?: string): Promise<string | null> {
  if (isVoidedHere(doc)) return null
  const docs = () => client.from('rn_invoices')
  const isDraft = doc.status === 'draft'
  const now = new Date()
  if (!isDraft) voidedHere.set(doc.id, now.getTime())
  // oxlint-disable-next-line fieldhand/one-way -- deletes a draft that nobody has signed since
  const change = (isDraft ? docs().delete() : docs().update({ status: 'void', voided_at: now.toISOString() }))
    .eq('id', doc.id)
    .eq('status', doc.status)
  const { data, error } =
    isDraft && beside
      ? await client.rpc('rn_draft_along', { p_draft: doc.id, p_void: beside, p_signed_at: doc.signed_at ?? undefined })
      : await (doc.signed_at ? change.eq('signed_at', doc.signed_at) : change.is('signed_at', null)).select('id')
  if (data?.length) return null
  /** The document as it is now: the change may have worked, with only its answer lost. */
  const reread = await docs().select('id, voided_at').eq('id', doc.id).maybeSingle()
  /** Whether the document is deleted or void after all. */
  const isDone = isDraft ? !reread.error && !reread.data : !!reread.data && isVoidedHere(reread.data)
  return isDone ? null : (error?.message ?? CHANGED)
}
