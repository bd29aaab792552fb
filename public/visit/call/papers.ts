// Reads the documents of a call that is to be discarded or merged, and deletes or voids them.
import type { HeldDocuments, Row } from '../../data/index.ts'
import { client, confirmChange, deleteRefusal, refusal } from '../../page/index.ts'
import { isHanded } from '../../session/index.ts'
import { heldInvoiceFor, loadHeld } from '../held/jobs.ts'
import { docNamed } from '../paper/status.ts'

/** A document of a call. `isHeld`: the document is on this device only. */
export type Doc = Pick<
  Row<'rn_invoices'>,
  'id' | 'kind' | 'status' | 'document_no' | 'signed_at' | 'signed_on_paper' | 'delivered_at' | 'pulled_at'
> & { isHeld?: true }

/** A held document in the form of those on the server. Once the store has signed it, it counts as `signed`, even before Submit. */
const asDoc = ({ head, ink }: NonNullable<HeldDocuments['payload']['docs']>[number]): Doc => ({
  id: head.id,
  kind: head.kind,
  status: ink ? 'signed' : 'draft',
  document_no: null,
  signed_at: ink?.signed_at ?? null,
  signed_on_paper: !!ink?.signed_on_paper,
  delivered_at: null,
  pulled_at: null,
  isHeld: true,
})

/** What has to be known of a call before it is discarded or merged. */
export interface VisitPaper {
  /** All documents of the call, also void ones and those held on this device. */
  docs: Doc[]
  /** Documents that can be deleted or voided with the call. */
  removable: Doc[]
  /** Documents that can't be deleted or voided any more, because they are signed or their goods were handed over. */
  final: Doc[]
  /** Special orders that the call has requested and that haven't arrived. */
  requested: Pick<Row<'rn_special_orders'>, 'part_no' | 'qty' | 'status'>[]
  /** The call's lines as the server has them. */
  lines: Pick<Row<'rn_visit_lines'>, 'part_no' | 'ordered'>[]
  /** What the call orders, less what its paper bills and what was requested. Goods that come back have a negative quantity. */
  owes: { part_no: string; qty: number }[]
  /** When the call was last saved on the server; null when it never was. */
  savedAt: string | null
  /** Why the call's documents, lines or special orders could not be read, or null. */
  error: string | null
}

export const docNames = (docs: Doc[]): string => docs.map(docNamed).join(', ')

/** Reads a call's documents, its order and its special orders. `visit`: the call's id. */
export async function visitPaper(visit: string): Promise<VisitPaper> {
  // `asked`: special orders that the call has requested and that haven't arrived. `owes`: what is ordered, and neither billed nor requested.
  const [{ data, error }, call, asked, owes] = await Promise.all([
    client
      .from('rn_invoices')
      .select('id, kind, status, document_no, signed_at, signed_on_paper, delivered_at, pulled_at')
      .eq('visit_id', visit)
      .order('created_at'),
    client.from('rn_visits').select('updated_at, rn_visit_lines(part_no, ordered)').eq('id', visit),
    client
      .from('rn_special_orders')
      .select('part_no, qty, status')
      .eq('visit_id', visit)
      .in('status', ['requested', 'approved']),
    client.rpc('rn_call_owes', { p_visit: visit }, { get: true }),
    loadHeld(),
  ])
  const held = heldInvoiceFor(visit)?.payload.docs?.map(asDoc) ?? []
  // A document that has landed without its signature counts as signed: the signature is still held here.
  const onFile: Doc[] = (data ?? []).filter(({ id }) => !held.some(doc => doc.id === id && doc.status === 'signed'))
  const docs = [...onFile, ...held.filter(({ id }) => !onFile.some(doc => doc.id === id))]
  const isDone = (doc: Doc) => doc.status === 'signed' || isHanded(doc)
  const notVoid = docs.filter(({ status }) => status !== 'void')
  return {
    docs,
    removable: notVoid.filter(doc => !isDone(doc)),
    final: notVoid.filter(isDone),
    requested: asked.data ?? [],
    lines: call.data?.[0]?.rn_visit_lines ?? [],
    owes: (owes.data ?? []) as VisitPaper['owes'],
    savedAt: call.data?.[0]?.updated_at ?? null,
    error: (error ?? call.error ?? asked.error)?.message ?? null,
  }
}

/**
 * Deletes drafts and voids other documents, until one has to stay: somebody may have signed it or handed over its goods since it was read. The call
 * stays then, and so do its further documents. Answers in words what is gone, and what had to stay and why (`kept`); null if nothing had to.
 */
export async function clearPaper(toClear: Doc[]): Promise<{ gone: string[]; kept: string | null }> {
  const gone: string[] = []
  // Held documents are discarded with the held call.
  for (const doc of toClear.filter(({ isHeld }) => !isHeld)) {
    const isDraft = doc.status === 'draft'
    const why = await (isDraft ? deleteDraft(doc) : voidPaper(doc))
    if (why !== null) return { gone, kept: docNamed(doc) + why }
    gone.push(`${docNamed(doc)} ${isDraft ? 'deleted' : 'voided'}`)
  }
  return { gone, kept: null }
}

const table = () => client.from('rn_invoices')
/** Follows the name of a document that could not be deleted or voided, because somebody has signed it for instance. */
const changedMeanwhileWords = ' — it moved on before this ran'

/** Answers why the draft could not be deleted, in words that follow the document's name; null when it is gone. */
async function deleteDraft({ id }: Doc): Promise<string | null> {
  // oxlint-disable-next-line fieldhand/one-way -- deletes a draft that nobody has signed since
  const answer = await table()
    .delete()
    .eq('id', id)
    .eq('status', 'draft')
    .is('signed_at', null)
    .not('signed_on_paper', 'is', true)
    .is('delivered_at', null)
    .select('id')
  const why = await deleteRefusal(answer, 1, () => table().select('id').eq('id', id))
  return why && (answer.error ? `: ${why}` : changedMeanwhileWords)
}

/** Voids a document that isn't a draft any more. Answers why that failed, in words that follow the document's name; null when it is void. */
async function voidPaper({ id }: Doc): Promise<string | null> {
  const sent = await table()
    .update({ status: 'void', voided_at: new Date().toISOString() })
    .eq('id', id)
    .in('status', ['issued', 'ordered'])
    .is('signed_at', null)
    .not('signed_on_paper', 'is', true)
    .is('delivered_at', null)
    .select('id')
  const answer = await confirmChange(sent, () => table().select('id').eq('id', id).eq('status', 'void'))
  return answer.error ? `: ${refusal(answer)}` : answer.data?.length ? null : changedMeanwhileWords
}
