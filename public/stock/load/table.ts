// Draws the lines of the load ticket. Their boxes hold the requested quantities, or, while the load is being received, the quantities that came.
import { drawRows, tellSum, typedIn } from '../../page/index.ts'
import { rnKeypad, sum } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { billOf, isOemPart, keyOf, nameOf, oemOf } from '../parts.ts'
import { page } from '../state.ts'
import { caseCellHtml } from './cases.ts'
import { copyFromTicket } from './picker/list.ts'
import { boxField, figure, isReceiving, type LoadLine } from './ticket.ts'
import { toneTitle, vanTone } from './usual.ts'

/** The normalized numbers of the parts whose reason for being on the ticket is unfolded. */
export const OPENWHY = new Set<string>()

/** Whether a line's box can't be typed into. OEM parts are requested in whole cases, by the arrows. What arrived is typed as it is. */
const isLocked = ({ part_no, cq }: LoadLine): boolean => !isReceiving() && isOemPart(part_no) && (cq ?? 0) > 1

function boxCell(line: LoadLine): Markup {
  const [bill, value] = [billOf(line.part_no), line[boxField()]]
  const why = `${oemOf(line.part_no)} — ordered in whole cases of ${line.cq}, so it moves by the case arrows rather than being typed.`
  const locked = isLocked(line) && html` readonly title="${why}"`
  return html`<td class="n"><input data-number min="0" inputmode="decimal" autocomplete="off" class="num" data-box value="${value}"
    aria-label="${isReceiving() ? 'Received' : 'Request'} of ${bill}"${locked}></td>`
}

function descriptionCell({ part_no, why, special }: LoadLine): Markup {
  const isOpen = OPENWHY.has(keyOf(part_no))
  return html`<td class="what"><span title="${why}">${nameOf(part_no)}</span>${
    why &&
    (special || !isReceiving()) &&
    html`
    <button type="button" class="why" title="Why this line is suggested" aria-label="Why this line is suggested" aria-expanded="${String(isOpen)}">i</button>
    <small class="reason"${!isOpen && html` hidden`}>${why}</small>`
  }</td>`
}

/** How many the van has of the part. */
function onVanCell({ part_no, have }: LoadLine): Markup {
  const key = keyOf(part_no)
  const tone = vanTone(key, have ?? page.VANQTY.get(key) ?? 0)
  return html`<td class="n have"><span class="${tone}" title="${toneTitle(key, tone)}">${tone === 'unknown' ? '—' : tidy(have)}</span></td>`
}

const rowToRequest = (line: LoadLine): Markup => html`<tr data-id="${line.id}">
  <td class="mono">${billOf(line.part_no)}</td>${descriptionCell(line)}
  <td class="n spare">${tidy(line.demand)}</td><td class="n spare">${tidy(line.forecast)}</td>${onVanCell(line)}<td class="n spare">${tidy(line.need)}</td>
  ${boxCell(line)}<td class="case">${caseCellHtml(line, line.request)}</td></tr>`

const rowToReceive = (line: LoadLine): Markup => html`<tr data-id="${line.id}">
  <td class="mono"><label class="tick" title="On the van">
    <input type="checkbox" data-tick${line.checked && html` checked`}><span>${billOf(line.part_no)}</span></label></td>
  ${descriptionCell(line)}<td class="n">${tidy(figure(line.request))}</td>${boxCell(line)}<td class="case">${caseCellHtml(line, line.received)}</td></tr>`

/** Whether the text is in a line's part number or name. */
const containsText =
  (text: string) =>
  ({ part_no }: LoadLine) =>
    [part_no, billOf(part_no), nameOf(part_no)].some(words => words.toLowerCase().includes(text))

export function renderLoad(): void {
  const shown = page.LROWS.filter(containsText(typedIn('lq').toLowerCase()))
  drawRows($('loadRows'), html`${shown.map(isReceiving() ? rowToReceive : rowToRequest)}`)
  rnKeypad.claim($('loadRows'), 'input.num:not([readonly])')
  $('loadEmpty').hidden = page.LROWS.length > 0
  $('loadEmpty').textContent = isReceiving()
    ? 'This ticket has no lines on it.'
    : 'Empty ticket. Add a part number, or press Suggest.'
  paintCheckAll()
  loadTotals()
  copyFromTicket()
}

function loadTotals(): void {
  const lines = page.LROWS.map(line => ({ qty: figure(line[boxField()]), cq: line.cq }))
  tellSum('lLines', lines.filter(({ qty }) => qty > 0).length, 'line')
  tellSum('lUnits', sum(lines.map(({ qty }) => qty)), 'unit')
  tellSum('lCases', sum(lines.map(({ qty, cq }) => (cq ? Math.floor(qty / cq) : 0))), 'full case')
}

export function paintCheckAll(): void {
  const all = $('loadHead').querySelector('input')
  if (!all) return
  const [n, ticked] = [page.LROWS.length, page.LROWS.filter(({ checked }) => checked).length]
  all.checked = n > 0 && ticked === n
  all.indeterminate = ticked > 0 && ticked < n
  all.closest('label')!.title =
    `${ticked} of ${n} ticked — ${all.checked ? 'untick to clear them all' : 'tick to tick every line'}`
}

/** Redraws the number of cases and the arrows for another quantity. The arrow that was pressed keeps the focus. */
export function paintCaseCell(cell: Element, line: Pick<LoadLine, 'cq'>, value: string): void {
  const step = cell.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset.step
  draw(cell, caseCellHtml(line, value))
  if (step) cell.querySelector<HTMLElement>(`[data-step="${step}"]:enabled`)?.focus({ preventScroll: true })
}

/** The row of a line on the ticket; null if the filter hides it. */
export const rowOf = ({ id }: LoadLine): HTMLElement | null => $('loadRows').querySelector(`[data-id="${id}"]`)

/** Redraws all that depends on a line's quantity, but not its box: somebody may be typing there. */
export function paintLine(line: LoadLine): void {
  const cell = rowOf(line)?.querySelector('.case')
  if (cell) paintCaseCell(cell, line, line[boxField()])
  loadTotals()
  copyFromTicket(line.part_no)
}

/** Highlights the row that is being worked on. */
export function workRow(row: Element): void {
  for (const other of row.parentElement!.children) other.classList.toggle('worked', other === row)
}
