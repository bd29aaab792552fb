// Undoes Submit: voids the document that shows, and the others that were submitted under the same signature. After Submit, a link Undo shows for a
// few seconds and leads here.
import { askKeptOn, client } from '../../page/index.ts'
import { rnDocName, rnKindWord } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { page, type Doc } from '../state.ts'
import { readAgain, say, withDocLocked, type SayArguments } from './open.ts'
import type { Sibling } from './call.ts'
import {
  docsToVoid,
  goneWords,
  keptWords,
  poWords,
  reopenedWords,
  signedStayWords,
  takeBack,
  voidDoc,
  type ToVoid,
} from './void.ts'

/** Voids `doc` and the documents that were submitted together with it (`more`: their ids). Answers what to tell the rep. */
async function takeAllBack(doc: Doc, more: string[]): Promise<SayArguments> {
  const { data, error } = await client
    .from('rn_invoices')
    .select('id, visit_id, kind, status, document_no')
    .in('id', more)
  /** The documents that were submitted together with `doc`, without those that are void already. */
  const others = (data ?? [])
    .filter(({ status }) => status !== 'void')
    .sort((a, b) => more.indexOf(a.id) - more.indexOf(b.id))
  /** The documents that are void now, as they were before. */
  const voided: Sibling[] = []
  /** Other documents of the call that had to be deleted or voided as well, as they were before. */
  const gone: Sibling[] = []
  /** The call's documents that stay, because their goods were handed over. */
  let signed: ToVoid['signed'] = []
  /** What could not be voided, in words, and why. */
  const kept = error ? [`the other documents: ${error.message}`] : []
  /** The ids of all documents that may be void now. The rep is asked what became of money that was taken on them. */
  const clearedIds = [doc.id, ...more]
  for (const one of [doc, ...others]) {
    /** The document and the others of its call, or in words why it can't be voided. */
    const paper = await docsToVoid(one, true)
    const back = typeof paper === 'string' ? { why: paper, gone: [], kept: [] } : await takeBack(paper)
    if (back.why) kept.push(`the ${rnDocName(one)}: ${back.why}`)
    if (typeof paper !== 'string') {
      if (!back.why) voided.push(paper.doc)
      ;({ signed } = paper)
      clearedIds.push(...paper.open.map(({ id }) => id))
    }
    gone.push(...back.gone)
    kept.push(...back.kept)
  }
  const [first, ...rest] = voided.map(({ kind, document_no }) => document_no ?? rnKindWord(kind))
  /** Signed documents of the call that this press on Undo was not for. */
  const stillSigned = signed.filter(({ id }) => id !== doc.id && !more.includes(id))
  /** What to tell the rep about money that was taken on the documents that were to be voided. */
  const [money, tone] = await askKeptOn(doc.account_id, clearedIds)
  const [opened] = await Promise.all([reopenedWords(doc), readAgain(doc)])
  return [
    html`${first && `Undone. Voided ${first}${rest.length ? ` and ${rest.join(', ')}` : ''}${goneWords(gone) || ''}.`}${money}${opened}${opened && poWords([...voided, ...gone])}${keptWords({ kept })}${signedStayWords(stillSigned)}`,
    kept.length ? 'busy' : tone,
  ]
}

/** `more`: the ids of the documents that were submitted together with the one on screen. */
export async function undoSubmit(more: string[]): Promise<void> {
  const doc = page.SHOWING!
  if (more.length) say(...(await withDocLocked(() => takeAllBack(doc, more))))
  else await voidDoc(doc, { undo: true })
}
