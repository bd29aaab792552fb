// Draws the cells of a row on the order summary: how much is ordered, in how many cases, and for how much.
import { rnCaseChips } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { caseOf, isOem } from '../catalogue.ts'
import { tidyCount, usd } from '../figures.ts'
import { isFixed as isOnPaper, lockedFor, submittedFor } from '../paper/status.ts'
import { eachOf } from '../pricing.ts'
import { reqLine } from '../requests/words.ts'
import { orderClass } from '../sheet/rows.ts'
import { availLine } from '../sheet/van.ts'
import { isThrowCall, page, type Line } from '../state.ts'
import { unitsToBill } from './order.ts'

/** Whether a line can't be changed on the summary. */
const isFixed = (line: Line): boolean => page.READONLY || lockedFor(line) || isOnPaper(line)

/** How many units are in a case. Null if that isn't known, and for thrown-away goods, which are counted by the piece. */
const caseSizeOf = (line: Line): number | null => (isThrowCall() ? null : caseOf(line))

/** For instance "2 of 12/case". Firefox would begin a new line behind the slash, and make the column too narrow for "12/case". */
export const casesCell = (line: Line): Markup => {
  const [qty, size] = [unitsToBill(line), caseSizeOf(line)]
  return size && qty > 0 ? html`${tidyCount(qty / size)} of <span class="nowrap">${size}/case</span>` : html`—`
}

/** Buttons that change a line's quantity: to whole cases, or from a sale to a return of as many units, and back. */
export function sumChips(line: Line): Markup {
  if (isFixed(line)) return html``
  const [qty, size] = [line.ordered ?? 0, caseSizeOf(line)]
  const turnButton =
    !isOem(line) &&
    qty !== 0 &&
    (qty < 0
      ? html`<button type="button" class="btn sm gold" data-turn title="Back to a sale: this many going out to the store">↪ Sell</button>`
      : html`<button type="button" class="btn sm" data-turn title="Coming back: this many returned by the store, on a credit memo">↩ Return</button>`)
  if (!size || qty < 0) return html`${turnButton}`
  // The note comes after the buttons for whole cases, so that they don't move under a finger when it appears.
  const exactly =
    qty > 0 &&
    qty % size === 0 &&
    html`<span class="muted">${tidyCount(qty / size)} case${qty !== size && 's'} exactly</span>`
  return html`${rnCaseChips(qty, size, { glow: true })} ${exactly} ${turnButton}`
}

/** The price of one unit, or why there is none. */
function eachCell(line: Line): Markup {
  if (isOem(line))
    return html`<span class="muted" title="OEM lines go on their own OEM slip — no price from us">slip</span>`
  const each = eachOf(line)
  return each === null
    ? html`<span class="muted" title="No price on file for this part">no price</span>`
    : html`${usd(each)}`
}

/** The price of the line's units, without those on paper that the rep can't change any more. */
export function totCell(line: Line): Markup {
  const each = eachOf(line)
  if (each === null) return html`<span class="muted">—</span>`
  const total = usd(each * unitsToBill(line))
  return unitsToBill(line) < 0 ? html`<span class="gold">${total}</span>` : html`${total}`
}

/** Says of a line whose goods come back that it goes on the credit memo. */
export const retLine = (line: Line): Markup =>
  html`${(line.ordered ?? 0) < 0 && html`<span class="gold">coming back — goes on the credit memo</span>`}`

/** The tooltip of the box for a line's order. */
function orderTitle(line: Line): string {
  if (page.READONLY) return ''
  if (lockedFor(line)) return 'This line is on paper somebody else is working against. Start a new order to add to it.'
  if (isOnPaper(line)) return 'Ordered, but not on the documents below yet. Change it on the sheet.'
  return submittedFor(line)
    ? 'Submitted, but nobody else has pulled it — a change you save is written onto the paper.'
    : ''
}

export const sumRow = (
  line: Line,
  i: number,
): Markup => html`<tr data-line="${i}" data-id="${i} ${line.part_no}${isFixed(line) && ' fixed'}">
  <td class="part"><b>${line.part_no}</b>${line.service_label && html`<small class="label">${line.service_label}</small>`}
    <small class="van">${availLine(line)}</small><small class="request">${reqLine(line)}</small><small class="back">${retLine(line)}</small>
    <small class="paper" data-paper="${i}"></small></td>
  <td class="n muted">${tidyCount(line.par_at_visit) || '—'}</td>
  <td class="n">${line.counted === null ? html`<i class="muted">not counted</i>` : tidyCount(line.counted)}</td>
  <td class="n"><input data-number inputmode="numeric" autocomplete="off" data-box="order" class="${orderClass(line)}" value="${line.ordered && unitsToBill(line)}"
    title="${orderTitle(line)}" aria-label="Order of ${line.part_no}"${isFixed(line) && html` disabled`}></td>
  <td class="cases muted below">${casesCell(line)}</td>
  <td class="below"><div class="chips">${sumChips(line)}</div></td>
  <td class="n each below">${eachCell(line)}</td>
  <td class="n total">${totCell(line)}</td></tr>`
