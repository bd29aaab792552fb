// Submits the document on screen, offers to undo that, and opens another document of the call or leaves the document.
import { whyNot } from '../../data/index.ts'
import type { CallPaper, PaperView, Signed } from '../../data/index.ts'
import { isInked, rnDocName, rnKindWord, rnOfferUndo, rnReturnTo, rnViewUrl } from '../../session/index.ts'
import { $, html, type Markup } from '../../theme/index.ts'
import { CHANGED } from '../doc/clear.ts'
import { sayGone } from '../doc/gone.ts'
import { openDoc, say, showPaper, withDocLocked } from '../doc/open.ts'
import { load } from '../list/read.ts'
import { page } from '../state.ts'
import { originUrl, toList } from '../leave.ts'
import { wireCheck } from './check.ts'
import { submit } from './send.ts'
import { notEnoughWords } from './van.ts'

async function submitShown(): Promise<void> {
  /** `mark`: a fingerprint of all that the document says. `call`: all documents of its call. */
  const { doc, mark, call } = page.PAPER!
  say('')
  if (!isInked(doc)) return say('Capture the signature first — Submit is the last step.')
  /** The document on screen, as the list of the call's documents has it. */
  const own = call.find(({ id }) => id === doc.id)!
  const answer = await submit([own], { docs: [{ id: doc.id, mark }] })
  if (!answer) return
  const { data: signed, error } = answer
  if (!signed) return say(whyNot('Could not submit', error!.message))
  if (signed.stops) return say(notEnoughWords(signed, true))
  if (!signed.moved.includes(doc.id)) return finishSubmit(signed, [doc.id])
  await showPaper(signed.paper)
  if (!signed.paper) return sayGone(doc, 'submitted')
  /** Whether the document was a draft, and isn't one any more. */
  const isGone = doc.status === 'draft' && signed.paper?.doc.status !== 'draft'
  say(isGone ? 'This document is no longer a draft — reloading it.' : CHANGED)
}

/** What else to tell the rep after a document was signed: what was paid, and what was not done as expected. Each may be blank. */
export interface Remarks {
  paid: string
  warning: string
}
export const remarkHtml = ({ paid, warning }: Remarks): Markup =>
  html`${paid && ` ${paid}`}${warning && html` <span class="gold">${warning}</span>`}`

/**
 * Offers to undo what was submitted, then opens another document of the call, or leaves the document. `ids`: the documents that were submitted
 * together.
 */
export async function finishSubmit(
  { paper, moved }: Signed,
  ids: string[],
  remarks: Remarks = { paid: '', warning: '' },
): Promise<void> {
  const submitted = ids.filter(id => !moved.includes(id)).map(id => paper!.call.find(one => one.id === id)!)
  offerUndo(submitted)
  // A rep who has gone back to the list meanwhile, and perhaps opened another document, isn't led on from there.
  if (page.SHOWING?.id !== paper!.doc.id) return load()
  await withDocLocked(() => afterSubmit(paper!, remarks))
}

function offerUndo(docs: CallPaper[]): void {
  const [first, ...more] = docs as [CallPaper, ...CallPaper[]]
  const numbers = docs.flatMap(({ document_no }) => document_no ?? []).join(', ')
  const label = more.length
    ? `Submitted ${docs.length} documents${numbers && `: ${numbers}`}. Undo voids them, signature and all.`
    : `Submitted ${rnDocName(first)}. Undo voids it, signature and all.`
  rnOfferUndo(label, rnViewUrl({ t: page.TERR?.id, i: first.id, more: more.map(({ id }) => id).join(',') }))
}

/** Opens another document of the call that isn't finished. If there is none, leads back to where the call was opened, or to the list. */
async function afterSubmit({ doc, call, visit }: PaperView, remarks: Remarks): Promise<void> {
  /** Another document of the call that can be signed or submitted now. */
  const nextDoc = call.find(one => one.id !== doc.id && ['draft', 'issued'].includes(one.status) && !one.delivered_at)
  if (nextDoc) {
    await Promise.all([load(), openDoc(nextDoc.id)])
    const next = `Now the ${rnKindWord(nextDoc.kind)} from the same call.`
    return say(
      html`Submitted. Signed and on file. Email a copy is on the document if the store wants one.${remarkHtml(remarks)} ${next}`,
      'ok',
    )
  }
  /** Says that the call is complete, if it is. */
  const settled = visit === 'complete' ? ' All of this call’s paper is settled — the visit is complete.' : ''
  const origin = originUrl()
  const { paid, warning } = remarks
  if (origin) return rnReturnTo(origin, [`Submitted and signed.${settled}`, paid, warning].filter(Boolean).join(' '))

  toList()
  await load()
  say(html`Submitted and signed.${settled}${remarkHtml(remarks)}`, 'ok')
}

export function wireSubmit(): void {
  wireCheck()
  $('issueDoc').addEventListener('click', () => {
    if (page.SHOWING && !$('v-doc').inert) void withDocLocked(submitShown)
  })
}
