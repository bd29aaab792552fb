// Draws the order summary, and repaints one row in place while somebody types.
import { drawRows } from '../../page/index.ts'
import { isInked, rnDocName, rnKindWord, rnKeypad, tidy } from '../../session/index.ts'
import { $, assign, counted, draw, html, withAnd, type Markup } from '../../theme/index.ts'
import { caseOf, isOem } from '../catalogue.ts'
import { shortWhen } from '../figures.ts'
import { paintPaperNotes } from '../paper/notes.ts'
import { inOthersHands, isFixed, kindOfLine, lockedFor, owedOf, partsInWords } from '../paper/status.ts'
import { reqLine } from '../requests/words.ts'
import { orderClass } from '../sheet/rows.ts'
import { availLine } from '../sheet/van.ts'
import { isThrowCall, page, type Paper } from '../state.ts'
import { snapToCase } from '../suggest.ts'
import { casesCell, retLine, sumChips, sumRow, totCell } from './cells.ts'
import { sumTotals } from './totals.ts'

/** The row of `page.LINES[i]`; null if the summary doesn't list it. */
export const sumRowOf = (i: number): HTMLElement | null => $('sumRows').querySelector(`[data-line="${i}"]`)

/** Rounds OEM lines to whole cases, whatever the sheet or an older save says. Answers how many lines have changed. */
function roundCases(): number {
  let n = 0
  for (const i of page.READONLY || isThrowCall() ? [] : page.SUM) {
    // A line isn't rounded while the rep is in its box, but when the box is left.
    if (sumRowOf(i)?.contains(document.activeElement)) continue
    const line = page.LINES[i]!
    const roundedQty =
      isOem(line) && !lockedFor(line) && !isFixed(line) && line.ordered! > 0
        ? snapToCase(line.ordered!, caseOf(line))
        : line.ordered
    if (roundedQty === line.ordered) continue
    assign(line, { ordered: roundedQty, edited: true })
    n += 1
  }
  return n
}

/** Draws the summary. `isFresh`: the call's paper has just been read, so it isn't read again. */
export function renderSummary(isFresh = false): void {
  // How many lines were just rounded to whole cases.
  const rounded = roundCases()
  drawRows(
    $('sumRows'),
    page.SUM.length
      ? html`${page.SUM.map(i => sumRow(page.LINES[i]!, i))}`
      : html`<tr><td colspan="8"><i class="muted">Nothing left to raise on this call — everything ordered is already on the paper below.</i></td></tr>`,
  )
  paintPaperNotes()
  renderOnPaper()
  if (!page.READONLY) rnKeypad.claim($('sumRows'))
  sumTotals(rounded, isFresh)
}

/** Whether a document is signed, but its last step, Submit, is still to come. */
const isToSubmit = (doc: Paper) => isInked(doc) && doc.status !== 'signed'

const stateOf = (doc: Paper): string =>
  isInked(doc)
    ? isToSubmit(doc)
      ? 'signed — submit it'
      : 'signed ✔'
    : doc.warehouse_confirmed_at
      ? 'verified by the warehouse'
      : doc.pulled_at
        ? "pulled — in the warehouse's hands"
        : doc.status

/** A document with its lines, as it shows below the order. */
function docInset(doc: Paper): Markup {
  const lines = page.BILLED.filter(({ invoice_id }) => invoice_id === doc.id)
  const units = lines.reduce((sum, { qty }) => sum + Math.abs(Number(qty)), 0)
  const when = !isToSubmit(doc) && shortWhen(doc.delivered_at ?? doc.signed_at)
  return html`<div class="inset"><p><b>On <a href="#" data-doc="${doc.id}">${rnDocName(doc)}</a></b> <span class="good">${stateOf(doc)}${when && ` ${when}`}</span>
    <span class="muted">· ${counted(lines.length, 'line')}, ${tidy(units)} units — ${!isToSubmit(doc) && 'already billed, '}not part of the order above</span></p>
    <ul>${lines.map(({ part_no, qty }) => html`<li><span class="mono">${part_no}</span> <span class="muted">× ${tidy(Math.abs(Number(qty)))}</span></li>`)}</ul></div>`
}

/** Names the ordered units that no document bills yet, of parts whose document the rep can't change any more. Blank if there are none. */
function unbilledWords(): string {
  const more = owedOf().filter(
    ({ line, isToRequest }) => !isToRequest && page.PAPERLINES.includes(page.LINES.indexOf(line)),
  )
  const papers = [...new Set(more.map(({ line }) => rnKindWord(kindOfLine(line))))]
  const bill = papers.join() === 'invoice' ? 'bills' : papers.length > 1 ? 'take' : 'takes'
  return more.length
    ? `Not on the documents below yet: ${partsInWords(more)}. A new ${withAnd(papers)} ${bill} that.`
    : ''
}

/** Lists the documents that the customer or the warehouse has. They can only be looked at. */
function renderOnPaper(): void {
  const kinds = new Set(page.PAPERLINES.map(i => kindOfLine(page.LINES[i]!)))
  const more = unbilledWords()
  $('sumOnPaper').hidden = !kinds.size
  draw(
    $('sumOnPaper'),
    html`${more && html`<p class="gold">${more}</p>`}
    ${page.PAPER.filter(doc => kinds.has(doc.kind) && inOthersHands(doc)).map(docInset)}`,
  )
}

/** Draws a row again, except for its box, because the rep may be typing there. Then adds up the summary. */
export function redrawSum(i: number): void {
  const [row, line] = [sumRowOf(i), page.LINES[i]]
  if (row && line) {
    const cells: [string, Markup][] = [
      ['.cases', casesCell(line)],
      ['.chips', sumChips(line)],
      ['.total', totCell(line)],
      ['.van', availLine(line)],
      ['.request', reqLine(line)],
      ['.back', retLine(line)],
    ]
    for (const [cell, markup] of cells) draw(row.querySelector(cell)!, markup)
    row.querySelector('[data-box]')!.className = orderClass(line)
  }
  sumTotals()
}
