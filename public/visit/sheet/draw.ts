// Draws a call's sheet, and repaints a row in place while somebody types: a table that was built anew would take the cursor and the keypad away.
import { clipFarRows, isUnread } from '../../page/index.ts'
import { rnKeypad, tidy, totOf } from '../../session/index.ts'
import { $, afterPaint, draw, html, redraw, type Markup } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { paintPaperNotes } from '../paper/notes.ts'
import { eachOf, loadAccountPricing, netOf } from '../pricing.ts'
import { isThrowCall, page, type Line } from '../state.ts'
import { drawPastControls, pastCells, pastHeads } from './past.ts'
import { dropChip, fillOf, notesOf, orderClass, rowClass, sheetHead, sheetRows } from './rows.ts'
import { throwHead, throwRows, throwValueCell, valuedAt } from './throw-away.ts'

/** The row of `page.LINES[i]`; null if it isn't drawn yet. */
export const rowOf = (i: number): HTMLElement | null => $('sheetRows').querySelector(`[data-line="${i}"]`)

/** More rows than any screen shows of the sheet at once. */
const screenful = 18
/**
 * How many milliseconds the rows after the first `screenful` wait. Drawing them takes an old tablet a third of a second, in which it answers no
 * press. Presses that come within this time are answered first.
 */
const restDelay = 100
/** How often the sheet was drawn. By this number, an earlier drawing that isn't complete yet sees that it was replaced, and stops. */
let drawings = 0

/**
 * Draws the sheet. `comesIn`: the sheet is just opening. Of a long shelf, only the rows that will show are drawn at once, and the others afterwards.
 */
export function renderSheet({ comesIn = false } = {}): void {
  const isThrow = isThrowCall()
  // The number of this drawing.
  const drawing = ++drawings
  // Whether only the first rows are drawn now, and the others a moment later.
  const isLong = comesIn && !isThrow && page.LINES.length > screenful
  $('addRow').hidden = !page.ACCOUNT || page.READONLY
  $('addLabel').textContent = isThrow ? 'Write off a part' : 'Add a product'
  $<HTMLInputElement>('addQty').placeholder = isThrow ? 'how many' : 'how many to order'
  draw($('sheetHead'), isThrow ? throwHead() : sheetHead())
  draw($('sheetRows'), isThrow ? throwRows() : sheetRows(0, isLong ? screenful : undefined))
  $('sheetNone').hidden = page.LINES.length > 0
  const shelfHint = isThrow ? '' : ' Its lines come from the account’s shelf: Products / Pricing on its record.'
  $('sheetNone').textContent = page.READONLY
    ? 'Nothing was counted or ordered on this call.'
    : `Nothing on this sheet yet. Add a part below.${shelfHint}`
  $('sheet').classList.toggle('throw', isThrow)
  if (isThrow) {
    $('legend').hidden = true
    $('historyControls').hidden = false
    sayValuedAt()
  } else {
    drawPastControls()
  }
  wireRows()
  totals()
  void priceOthers(drawing)
  const drawOthers = () => {
    // If the sheet was drawn again meanwhile, that drawing adds its own rows.
    if (drawing === drawings) addRows(sheetRows(screenful))
  }
  if (isLong) afterPaint(() => setTimeout(drawOthers, restDelay))
  else clipFarRows(rowsNow())
}

/** Says by which price list thrown-away goods are valued. */
const sayValuedAt = () => draw($('historyControls'), html`<span>${valuedAt()}</span>`)

/** Reads the prices of parts that aren't on the shelf from the store's price list, and adds up again. */
async function priceOthers(drawing: number): Promise<void> {
  // The store's id.
  const account = page.ACCOUNT?.id
  if (!account) return
  await loadAccountPricing(
    account,
    page.LINES.filter(({ shelf_id }) => !shelf_id),
  )
  if (drawing !== drawings) return
  // The sheet of a throw-away account shows the prices. If the list could not be read before the sheet was drawn, they are known only now. By then
  // `page` may hold another store, whose sheet isn't drawn yet.
  if (isThrowCall() && page.ACCOUNT?.id === account) {
    sayValuedAt()
    redrawRows()
  }
  totals()
}

/** The rows of the sheet that are drawn already. */
const rowsNow = () => [...$<HTMLTableSectionElement>('sheetRows').rows]

/** Adds to new rows what was typed there and is no number, which documents bill them, and our own keypad. */
function wireRows(): void {
  // This can't be drawn as a box's `value`: `isUnread` takes a count below 0 for right if the box was drawn with it.
  for (const [i, { notNumbers }] of page.LINES.entries())
    for (const [what, text] of Object.entries(notNumbers)) {
      const box = rowOf(i)?.querySelector<HTMLInputElement>(`[data-box=${what}]`)
      if (box) box.value = text
    }
  paintPaperNotes()
  if (!page.READONLY) rnKeypad.claim($('sheetRows'))
}

/** Adds the rows of a long shelf that `renderSheet` has left out at first. */
function addRows(rows: Markup): void {
  const host = document.createElement('template')
  draw(host, rows)
  $('sheetRows').append(host.content)
  wireRows()
  clipFarRows(rowsNow())
}

/** Repaints the row of `page.LINES[i]` in place: the rep may be typing in it. */
export function redrawRow(i: number): void {
  const [row, line] = [rowOf(i), page.LINES[i]]
  if (!row || !line) return
  if (isThrowCall()) return redraw(row.querySelector('.value')!, throwValueCell(line))
  if (row.className !== rowClass(line)) row.className = rowClass(line)
  redraw(row.querySelector('.chip')!, html`${dropChip(line)}`)
  redraw(row.querySelector('.fill')!, fillOf(line))
  redraw(row.querySelector('.notes')!, notesOf(line))
  row.querySelector('[data-box=par]')!.classList.toggle('changed', line.parChanged)
  const order = row.querySelector<HTMLInputElement>('[data-box=order]')!
  if (order.className !== orderClass(line)) order.className = orderClass(line)
  const value = String(line.ordered ?? '')
  if (order !== document.activeElement && order.value !== value && (value || !isUnread(order))) order.value = value
}

export const redrawRows = (): void => {
  for (const i of page.LINES.keys()) redrawRow(i)
}

/** Draws the columns of past calls again, and leaves the lines alone: the rep may be typing in one. */
export function redrawPast(): void {
  if (isThrowCall()) return
  const host = document.createElement('template')
  for (const [i, row] of [$('sheetHead').firstElementChild!, ...$('sheetRows').children].entries()) {
    for (const cell of row.querySelectorAll('.hist')) cell.remove()
    draw(host, i ? pastCells(page.LINES[i - 1]!) : pastHeads())
    row.append(host.content)
  }
  drawPastControls()
  redrawRows()
}

/** Writes a total of the sheet: the figure in bold, and the words after it. */
const writeTotal = (id: string, figure: string, after: string) => {
  redraw($(id).querySelector('b')!, figure)
  redraw($(id).querySelector('span')!, after)
}

/**
 * Adds up all lines of the call. Goods that come back are counted apart: `returning` are their units, and `credit` is their price. `sale`: the price
 * of what is sold; `net`: the same without incentives. `items`: the units ordered; `ordered`: the lines.
 */
function sumsOfCall() {
  const all = { sale: 0, net: 0, returning: 0, credit: 0, items: 0, ordered: 0 }
  const add = (line: Line, qty: number) => {
    const each = eachOf(line) ?? 0
    if (qty < 0) {
      all.returning -= qty
      all.credit -= each * qty
    } else {
      all.items += qty
      all.ordered += 1
      all.sale += each * qty
      all.net += (netOf(line) ?? each) * qty
    }
  }
  for (const line of page.LINES) if (line.ordered) add(line, line.ordered)
  const isBilled = page.READONLY && page.PAPER.length > 0
  return { ...all, ...(isBilled && billedSums()), isBilled }
}

/** What a finished call has sold is what its paper bills, whatever the prices are by now. */
function billedSums() {
  const totalOf = (kind: string, total: 'invoice_total' | 'incentive_total') =>
    totOf(
      page.PAPER.filter(doc => doc.kind === kind),
      total,
    )
  const sale = totalOf('product', 'invoice_total')
  return { sale, net: sale - totalOf('product', 'incentive_total'), credit: -totalOf('credit', 'invoice_total') }
}

/** Adds up the call, and writes the totals below the sheet. */
export function totals(): void {
  const isThrow = isThrowCall()
  // `sale`, `net` (without incentives) and `credit` are money, `items` and `returning` are units. `ordered`: how many lines. `isBilled`: the money is
  // that of a finished call's paper.
  const { sale, net, returning, credit, items, ordered, isBilled } = sumsOfCall()
  const countedLines = page.LINES.filter(line => line.counted !== null).length
  $('totCounted').hidden = isThrow
  writeTotal('totCounted', `${countedLines} of ${page.LINES.length}`, 'counted')
  writeTotal(
    'totItems',
    tidy(items),
    `${items === 1 ? 'item' : 'items'} ${isThrow ? '' : page.READONLY ? 'ordered' : 'to order'}`.trim(),
  )
  writeTotal('totLines', String(ordered), ordered === 1 ? 'line' : 'lines')
  const sold = isBilled || !sale ? 'sold' : 'at today’s prices'
  writeTotal('totSale', usd(sale), isThrow ? 'written off' : page.READONLY ? sold : 'sale')
  // The total without spiffs keeps its room while it is hidden, so that the bar never changes its height under a thumb.
  $('totNet').style.visibility = Math.abs(sale - net) < 0.005 ? 'hidden' : ''
  redraw($('totNet'), `${usd(net)} without spiffs`)
  // `toggleAttribute` leaves an element alone that is hidden already. Setting `hidden` would write the attribute at every key.
  $('totBack').toggleAttribute('hidden', !returning)
  writeTotal('totBack', tidy(returning), `returning · ${usd(credit)} credit`)
}
