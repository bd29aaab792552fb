// Deletes test data after a question. Documents go before their calls: a call with submitted or signed paper can't be deleted.
import { batches, forIds, isLive, NO_SIGNAL, rnFetchAll } from '../data/index.ts'
import { askRemoval, client, deleteRefusal, withViewLocked } from '../page/index.ts'
import { counted, html, type Markup } from '../theme/index.ts'
import { readPapers, refresh, reread } from './load.ts'
import { log } from './log.ts'
import { chosenAccountIds, chosenPlace, KINDS, page, type Call, type Kind, type Paper } from './state.ts'

/** How many of the documents are signed. */
const countSigned = (papers: Paper[]): number => papers.filter(({ status }) => status === 'signed').length

/** Deletes documents with their stock movements, all or none. Answers null, or why not. */
async function purgeDocuments(papers: Paper[]): Promise<string | null> {
  if (!papers.length) return null
  const ids = papers.map(({ id }) => id)
  const { error, status } = await client.rpc('rn_purge_documents', { p_ids: ids, p_signed: countSigned(papers) })
  if (!error) return null
  if (!status) {
    // Without an answer, the documents may be deleted all the same. `left`: those that are still there.
    const left = await forIds(ids, some => rnFetchAll(() => client.from('rn_invoices').select('id').in('id', some)))
    if (!isLive(left)) return `${error.message}. Whether the documents are gone shows here once you are back in signal.`
    if (!left.data.length) return null
  }
  return `Stock movements not cleared, so nothing was deleted: ${error.message}`
}

/** Deletes data of one kind, batch by batch. `ids` are those of the rows, or of the stores that have them. Answers null, or why not. */
async function removeRows(kind: Kind, column: 'id' | 'account_id', ids: string[]): Promise<string | null> {
  const rows = () => client.from(KINDS[kind].table as 'rn_payments')
  for (const some of batches(ids)) {
    // oxlint-disable-next-line fieldhand/one-way -- deletes test data after a question
    const answer = await rows().delete().in(column, some).select('id')
    const why = await deleteRefusal(answer, Infinity, () => rows().select('id').in(column, some).limit(1))
    if (why !== null) return why
  }
  return null
}

/** Deletes calls with their documents. If only the documents could be deleted, the answer says so. */
async function removeCalls(papers: Paper[], column: 'id' | 'account_id', ids: string[]): Promise<string | null> {
  const purgeProblem = await purgeDocuments(papers)
  if (purgeProblem !== null) return purgeProblem
  const why = await removeRows('visits', column, ids)
  return why !== null && papers.length
    ? `${counted(papers.length, 'document')} deleted, but not their visits: ${why}`
    : why
}

/** Why a call can't be deleted, or null. If a rep has saved it again since the question, more would be lost than the question said. */
async function whyNotDeleted({ id, updated_at }: Call): Promise<string | null> {
  const answer = await client.from('rn_visits').select('id').eq('id', id).eq('updated_at', updated_at)
  if (!isLive(answer)) return answer.error?.message ?? NO_SIGNAL
  return answer.data?.length ? null : 'The call has changed since you opened it.'
}

/** Asks, deletes, logs the outcome and reads everything again. */
function askAndDelete(
  title: string,
  body: Markup,
  mustTypeWord: boolean,
  work: () => Promise<string | null>,
  doneWords: string,
): void {
  askRemoval({
    title,
    body,
    act: 'Delete',
    word: mustTypeWord && 'DELETE',
    work: async () => {
      const why = await work()
      log(why === null ? `✓ ${doneWords}` : `✗ ${why}`)
    },
    run: () => refresh(),
  })
}

/**
 * The documents that are deleted with a kind of data, or with one call; null if they can't be read. Meanwhile no other store can be chosen, because the
 * question before the deletion names the chosen one.
 */
async function papersOf(kind: Kind, call?: string): Promise<Paper[] | null> {
  if (kind !== 'documents' && kind !== 'visits') return []
  const answer = await withViewLocked('scope', () =>
    call
      ? rnFetchAll(() => client.from('rn_invoices').select('id, status, visit_id').eq('visit_id', call))
      : readPapers(chosenAccountIds(page)),
  )
  if (!isLive(answer)) {
    log(`✗ ${answer.error?.message ?? NO_SIGNAL}`)
    return null
  }
  return kind === 'documents' ? answer.data : answer.data.filter(({ visit_id }) => visit_id)
}

function alsoDeletedWords(kind: Kind, papers: Paper[]): Markup | false {
  const signedCount = countSigned(papers)
  if (kind === 'documents')
    return html`<p>${counted(papers.length, 'document')}${signedCount > 0 && html`, <b>${signedCount} of them signed for</b>`}. Their stock movements go with
    them, so the van count returns to what it was before these sales.</p>`
  return (
    papers.length > 0 &&
    html`<p>The <b>${counted(papers.length, 'document')}</b> these calls raised go too, with their stock movements.</p>`
  )
}

/** Whether there is data of this kind to delete. Also false if a number that the question before the deletion needs could not be read. */
export function mayClear(kind: Kind): boolean {
  const { visits, documents } = page.COUNTS
  return !!(kind === 'visits' ? visits && typeof documents === 'number' : page.COUNTS[kind])
}

/** Asks before all data of one kind is deleted from the chosen stores. */
export async function askClear(kind: Kind): Promise<void> {
  await reread(`[data-clear="${kind}"]`)
  // `reread` has just redrawn the numbers. If there is nothing left to delete, or it can't be read, they show that, and no question is needed.
  if (!mayClear(kind)) return
  const papers = await papersOf(kind)
  if (!papers) return
  const { ACCT, ACCTS } = page
  const { label } = KINDS[kind]
  const placeWords = chosenPlace()
  const ids = chosenAccountIds(page)
  askAndDelete(
    `Delete ${label}?`,
    html`<p>From <b>${placeWords}</b>${!ACCT && ` — all ${counted(ACCTS!.length, 'account')}`}. This cannot be undone.</p>${alsoDeletedWords(kind, papers)}`,
    !ACCT || kind === 'documents',
    async () => {
      if (kind === 'documents') return purgeDocuments(papers)
      return kind === 'visits' ? removeCalls(papers, 'account_id', ids) : removeRows(kind, 'account_id', ids)
    },
    `cleared ${label} from ${placeWords}`,
  )
}

/** Asks before one call is deleted, with its documents. */
export async function askDelete(id: string): Promise<void> {
  await reread(`[data-delete="${id}"]`)
  const call = page.VISITS?.find(visit => visit.id === id)
  const papers = call && (await papersOf('visits', id))
  if (!papers) return
  const signedCount = countSigned(papers)
  const documentsWords = counted(papers.length, 'document')
  askAndDelete(
    `Delete the visit of ${call.visit_date}?`,
    html`<p><b>${page.ACCTS?.find(account => account.id === call.account_id)?.name ?? '—'}</b> — ${counted(call.lines, 'line')}${
      papers.length > 0 &&
      html`, and the <b>${documentsWords}</b> it raised${signedCount > 0 && ` (${signedCount} signed for)`}. Their stock movements go too, so the van count
      returns to what it was`
    }. This cannot be undone.</p>`,
    signedCount > 0,
    async () => (await whyNotDeleted(call)) ?? removeCalls(papers, 'id', [id]),
    `deleted the visit of ${call.visit_date}${papers.length > 0 ? ` and its ${documentsWords}` : ''}`,
  )
}
