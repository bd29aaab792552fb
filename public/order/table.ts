// Draws the lines of the stock order: who needs a part, what the warehouse has of it, and how much is bought.
import { drawRows, tellSum, typedIn } from '../page/index.ts'
import { numberIn, rnCaseChips, rnKeypad, sum, tidy } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { casesIn, ordered, type OrderLine, type SpecialOrder } from './lines.ts'
import { page } from './state.ts'

/** The keys of the parts whose list of territories and weeks is open. */
export const OPENWHY = new Set<string>()

/** Rounds to one decimal; blank for 0. */
const unitsText = (qty: number): string => String(Number(qty.toFixed(1)) || '')

function specialRow({ status, account_name, qty, needed_by }: SpecialOrder): Markup {
  const isRequested = status === 'requested'
  return html`<li><span class="pill${isRequested && ' gold'}">special</span> ${account_name} <b>${tidy(qty)}</b>${needed_by && ` by ${needed_by}`}${
    isRequested ? ' · waiting for approval — not counted' : status === 'fulfilled' && ' · set aside in the warehouse'
  }</li>`
}

function descriptionCell({ key, description, oem, terr, specials }: OrderLine): Markup {
  const isOpen = OPENWHY.has(key)
  return html`<td class="what">${description}${oem && html` <span class="pill">OEM</span>`}
    <button type="button" class="why" title="Where it is going" aria-label="Where it is going" aria-expanded="${String(isOpen)}">i</button>
    <ul class="reason"${!isOpen && html` hidden`}>${[...terr].map(([where, qty]) => html`<li>${where} <b>${unitsText(qty)}</b></li>`)}${specials.map(specialRow)}</ul></td>`
}

/** What the warehouse holds of the part, or why nobody knows. */
function warehouseCell({ wh }: OrderLine): Markup {
  if (wh !== null) return html`<td class="n shelf">${tidy(wh)}</td>`
  const why = page.WH ? 'Never counted at the warehouse, so nobody knows.' : 'No warehouse stock location is set up.'
  return html`<td class="n shelf"><span title="${page.isShelfUnread ? 'Could not read what the warehouse holds.' : why}">—</span></td>`
}

/** How many cases are ordered, with buttons for whole ones. */
function caseCell({ cq, order }: OrderLine): Markup {
  if (!cq) return html`<span class="note">case size unknown</span>`
  const qty = ordered({ order })
  const cases = casesIn(qty, cq)
  const areWholeCases = qty > 0 && Number.isInteger(qty / cq)
  return html`<div class="cases">${rnCaseChips(qty, cq)}<span class="note">${
    areWholeCases ? html`${cases} case${qty !== cq && 's'}<span class="long"> exactly</span>` : `${cases} of ${cq}/case`
  }</span></div>`
}

const row = (line: OrderLine): Markup => html`<tr data-id="${line.key}">
  <td class="mono">${line.part_no}</td>${descriptionCell(line)}${line.wk.map(qty => html`<td class="n week">${unitsText(qty)}</td>`)}
  <td class="n special">${tidy(line.special || null)}</td>${warehouseCell(line)}<td class="n">${tidy(Number(line.need.toFixed(1)))}</td>
  <td class="n${line.own && ' own'}"><input data-number min="0" inputmode="decimal" autocomplete="off" class="num" value="${line.order}"
    aria-label="Order of ${line.part_no}"></td>
  <td class="case">${caseCell(line)}</td></tr>`

/**
 * Says that nothing has to be ordered. Approved special orders may still wait then: goods that were pulled for somebody else count as stock until
 * their load has left.
 */
function emptyWords(): string {
  const waiting = page.SOS.filter(({ status }) => status === 'approved').length
  return `Nothing to order: no territory load needs more than it has for the next three weeks, and ${
    waiting
      ? `the warehouse already has what ${waiting === 1 ? '1 approved special order needs' : `${waiting} approved special orders need`}. If it was pulled for somebody else, press Suggest again once it has left.`
      : 'no approved special order is waiting.'
  }`
}

export function render(): void {
  const search = typedIn('oq').toLowerCase()
  const shown = page.LINES.filter(({ part_no, description }) =>
    [part_no, description].some(words => words.toLowerCase().includes(search)),
  )
  document.querySelectorAll('th.week').forEach((head, i) => {
    head.textContent = page.WEEKS[i]!.label
  })
  drawRows($('orderRows'), html`${shown.map(row)}`)
  rnKeypad.claim($('orderRows'))
  $('orderTable').hidden = !page.LINES.length
  // The note that there is nothing to order stays hidden if something could not be read: the order may only seem to be empty.
  $('orderEmpty').hidden = page.LINES.length > 0 || !page.isWhole
  $('orderEmpty').textContent = emptyWords()
  totals()
}

export function totals(): void {
  const lines = page.LINES.filter(line => ordered(line) > 0)
  const casesOf = (line: OrderLine) => ((line.cq ?? 0) > 1 ? Math.floor(ordered(line) / line.cq!) : 0)
  tellSum('oLines', lines.length, 'line')
  tellSum('oUnits', sum(lines.map(ordered)), 'unit')
  tellSum('oCases', sum(lines.map(casesOf)), 'full case')
  tellSum('oSpecials', sum(page.LINES.map(({ special }) => special)), 'special-order unit')
  // If a quantity can't be read, the button stays, and a press on it names the part.
  $<HTMLButtonElement>('orderPlace').disabled =
    page.isPlacing || page.LINES.every(({ order }) => !order.trim() || numberIn(order) === 0)
}

/** The table's row of a line; null while the search box hides the line. */
export const rowOf = ({ key }: OrderLine): HTMLElement | null =>
  $('orderRows').querySelector(`[data-id="${CSS.escape(key)}"]`)

/** Draws what depends on a quantity while that is being typed. A button that was just pressed keeps the focus. */
export function paintLine(line: OrderLine): void {
  const cell = rowOf(line)?.querySelector('.case')
  if (cell) {
    const pressed = [...cell.querySelectorAll('button')].findIndex(button => button === document.activeElement)
    draw(cell, caseCell(line))
    cell.querySelectorAll('button')[pressed]?.focus({ preventScroll: true })
    cell.previousElementSibling!.classList.toggle('own', line.own)
  }
  totals()
}
