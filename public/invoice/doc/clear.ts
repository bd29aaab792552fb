// Takes one document out of force: a draft is deleted, anything committed is voided. Only as it was seen: somebody may have signed or
// submitted it since.
import { client } from '../../page/index.ts'
import type { Sibling } from './call.ts'

export const CHANGED = 'This document changed under you — reloading it.'

/** When this page voided what: a void whose answer got lost is known by it. */
const voided = new Map<string, number>()
export const isVoidedHere = ({ id, voided_at }: Pick<Sibling, 'id' | 'voided_at'>): boolean =>
  !!voided_at && Date.parse(voided_at) === voided.get(id)

type Clearable = Pick<Sibling, 'id' | 'status' | 'signed_at' | 'voided_at'>

/** Answers why not; null when it is out of force. What was taken for a draft goes with it, unless it waits on the void document `beside` it. */
export async function clear(doc: Clearable, beside?: string): Promise<string | null> {
  if (isVoidedHere(doc)) return null
  const docs = () => client.from('rn_invoices')
  const isDraft = doc.status === 'draft'
  const now = new Date()
  if (!isDraft) voided.set(doc.id, now.getTime())
  const change = (isDraft ? docs().delete() : docs().update({ status: 'void', voided_at: now.toISOString() }))
    .eq('id', doc.id)
    .eq('status', doc.status)
  const { data, error } =
    isDraft && beside
      ? await client.rpc('rn_draft_along', { p_draft: doc.id, p_void: beside, p_signed_at: doc.signed_at ?? undefined })
      : await (doc.signed_at ? change.eq('signed_at', doc.signed_at) : change.is('signed_at', null)).select('id')
  if (data?.length) return null
  const left = await docs().select('id, voided_at').eq('id', doc.id).maybeSingle()
  const isDone = isDraft ? !left.error && !left.data : !!left.data && isVoidedHere(left.data)
  return isDone ? null : (error?.message ?? CHANGED)
}
