// Says which documents a call has: above its sheet, above its summary, and under each line that one of them bills.
import { rnDocName, rnDocTitle } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { page, whenChanged, type Paper } from '../state.ts'
import { isBesideOlder } from './owed.ts'
import { inOthersHands, isChangeable, kindsInWords, paperOf } from './status.ts'

/** A document's name as a link, with its status, its lines and its total. */
const link = (doc: Paper): Markup =>
  html`<a href="#" data-doc="${doc.id}">${rnDocTitle(doc)}</a> ${doc.status}, ${counted(doc.line_count ?? 0, 'line')}${
    doc.kind !== 'oem' && doc.invoice_total !== null && `, ${usd(Number(doc.invoice_total))}`
  }`

/** What is said above the sheet and the summary about the call's documents. Null if there are none. */
function docsSentence(): Markup | null {
  const docs = page.PAPER
  if (!docs.length) return null
  // The kinds of the documents that were submitted for delivery, and that the rep can still change.
  const changeableKinds = docs
    .filter(doc => doc.ordered_at && isChangeable(doc) && !isBesideOlder(doc, docs))
    .map(({ kind }) => kind)
  const whichLines = docs.some(inOthersHands) ? `The ${kindsInWords(changeableKinds)} lines are` : 'The order is'
  return html`${docs.map((doc, i) => html`${i > 0 && ' · '}${link(doc)}`)} — already raised on this call${
    docs.some(({ status }) => status !== 'signed') && '; the call completes when every document is signed'
  }.${changeableKinds.length > 0 && ` ${whichLines} still yours to change — Save, Invoice or Submit writes the changes onto the paper.`}`
}

/** Says under each line which document bills it. The sheet of a finished call doesn't say it: that only shows the shelf as it was that day. */
export function paintPaperNotes(): void {
  for (const note of document.querySelectorAll<HTMLElement>('[data-paper]')) {
    const isRecord = page.READONLY && $('sheetRows').contains(note)
    const line = isRecord ? undefined : page.LINES[Number(note.dataset.paper)]
    const doc = line && paperOf(line)
    note.textContent = doc ? `on ${rnDocName(doc)} — ${doc.status}` : ''
  }
}

/** Writes above the sheet and the summary which documents the call has. */
function sayDocs(): void {
  const sentence = docsSentence()
  for (const id of ['sumDocs', 'sheetPaper']) {
    $(id).hidden = !sentence || (page.READONLY && id === 'sheetPaper')
    draw($(id), sentence ?? html``)
  }
  paintPaperNotes()
}

export const wirePaperNotes = (): void => whenChanged(['paper'], sayDocs)
