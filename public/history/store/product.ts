// One product of the Revenue Report: its sales by call and by month, and boxes for the store's own prices. This view has its own address.
import { onDateChosen } from '../../page/index.ts'
import { rnKeypad, rnParam, rnToday, toCents } from '../../session/index.ts'
import { $, assign, draw, html, type Markup } from '../../theme/index.ts'
import { MON, num1 } from '../formats.ts'
import { tile } from '../rungs/frame.ts'
import { fields, lineBox, saveLine, type Field } from './lines.ts'
import {
  monthsOf,
  penetration,
  periodsOf,
  sharesWithin,
  tally,
  wholeShares,
  type Days,
  type Share,
  type Span,
} from './spans.ts'
import { laborCost, lineOf, ownLaborCost, soldSpans, store, type Line } from './state.ts'
import { sendAgain } from './typed.ts'
import { daysWords, dollars, ordersCell, ordersFrom, price, rateCell } from './words.ts'

const twoDecimals = (figure: number | null | undefined): string => toCents(figure ?? 0).toFixed(2)

/** What the store earns on one service; null if the goods' cost isn't known. */
function profit(line: Line | undefined): number | null {
  if (line?.cost_with_incentives === undefined || line.cost_with_incentives === null) return null
  const labor = (line.labor_charge ?? 0) - (line.labor_time ?? 0) * laborCost()
  return (line.retail_parts ?? 0) - line.cost_with_incentives + labor
}

/** The figures above the tables: what one service costs the store, and what it brings. */
function tiles(line: Line | undefined): Markup {
  /** What the store says that an hour of a technician costs it; null if it hasn't said so. */
  const ownCost = ownLaborCost()
  const markup = line?.markup_in_force ?? null
  const markupWords = markup === null ? 'its cost is not known here' : `${(markup * 100).toFixed(0)}% over cost`
  const retailWords = line?.retail_price === null ? markupWords : 'set by you'
  return html`${[
    tile(
      'Cost to you',
      price(line?.cost_with_incentives),
      `per service, spiff of $${twoDecimals(line?.incentive_per_service)} included`,
    ),
    tile('Retail', price(line?.retail_parts), line ? retailWords : ''),
    tile(
      'Labor',
      price(line?.labor_charge),
      `${line?.labor_time ?? 0} hr at $${twoDecimals(line?.labor_rate_in_force)}`,
    ),
    tile('Per service', price(line ? line.total_service : 0), 'parts + additional + labor'),
    tile(
      'Profit per service',
      price(profit(line)),
      ownCost === null
        ? 'parts and labor at the $35 default labor cost'
        : `parts and labor at your $${twoDecimals(ownCost)}/hr`,
    ),
  ]}`
}

/** A row of a table: some days, and what sold of the product in them. */
interface Row extends Days {
  name: Markup | string
  shares: Share[]
}

function table(head: string, rows: Row[], spans: Span[]): Markup {
  const costPerHour = laborCost()
  const headings = ['Services', 'Parts rev', 'Parts gross', 'Labor rev', 'Labor gross', 'Total rev', 'Total gross']
  return html`<table data-nosort>
    <thead>
      <tr>
        <th>${head}</th>
        ${[...headings, 'CPROs', 'Penetration'].map(name => html`<th class="n">${name}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${rows.map(({ name, shares, ...days }) => {
        const sums = tally(shares, costPerHour)
        const reading = penetration(days, store.COUNTS, spans)
        const money = [sums.partsRevenue, sums.partsGross, sums.laborRevenue, sums.laborGross, sums.revenue, sums.gross]
        return html`<tr>
          <td class="nowrap">${name}</td>
          <td class="n">${num1(sums.services)}</td>
          ${money.map(figure => html`<td class="n">${dollars(figure)}</td>`)}
          <td class="n">${ordersCell(reading)}</td>
          <td class="n">${rateCell(reading, ordersFrom(days, reading))}</td>
        </tr>`
      })}
    </tbody>
  </table>`
}

/** A row for each period between two calls, the latest first, and then one for what was put on the shelf since the last count. */
function visitRows(spans: Span[], part: string): Row[] {
  const periods = periodsOf(spans, rnToday()).map(({ closed, spans: all, ...days }) => {
    const shares = wholeShares(all.filter(span => span.part === part))
    const name = closed ? daysWords(days) : html`Since the last count <span class="muted">stocked</span>`
    return { ...days, name, shares, closed }
  })
  const open = periods.filter(({ closed, shares }) => !closed && shares.some(({ span }) => span.sold > 0))
  return [...periods.filter(({ closed }) => closed).reverse(), ...open]
}

/** A row for the year so far, and one for each month that has begun, the latest first. */
function monthRows(spans: Span[]): Row[] {
  const today = rnToday()
  const year = today.slice(0, 4)
  const begun = monthsOf(today).filter(({ isAhead }) => !isAhead)
  const toDate = { from: `${year}-01-01`, to: begun.at(-1)?.to ?? '' }
  const months = begun.reverse().map(({ month, from, to }) => {
    const isNow = from.slice(0, 7) === today.slice(0, 7)
    return { name: `${MON[month]} ${year}${isNow ? ' so far' : ''}`, from, to }
  })
  return [{ name: `${year} to date`, ...toDate }, ...months].map(row => ({ ...row, shares: sharesWithin(row, spans) }))
}

/** The part whose price boxes are on the page. While the page shows this part, a redraw keeps the boxes, and with them what somebody is typing. */
let partOfBoxes: string | null = null

function drawBoxes(part: string): void {
  const host = $('rrPrices')
  const newBoxes = document.createElement('div')
  draw(
    newBoxes,
    html`${(Object.keys(fields) as Field[]).map(
      field => html`<label class="f">${fields[field].label}${lineBox(part, field)}</label>`,
    )}`,
  )
  if (partOfBoxes !== part) {
    host.replaceChildren(...newBoxes.childNodes)
    $<HTMLInputElement>('rrFrom').value = rnToday()
    $('rrMsg').textContent = ''
  }
  partOfBoxes = part
  for (const next of newBoxes.querySelectorAll('input')) {
    const box = host.querySelector<HTMLInputElement>(`[name="${CSS.escape(next.name)}"]`)!
    const { className, title, placeholder, value } = next
    assign(box, { className, title, placeholder, ...(box !== document.activeElement && { value }) })
  }
  $<HTMLInputElement>('rrFrom').max = rnToday()
  rnKeypad.claim(host)
}

export function drawProduct(part: string): void {
  const all = soldSpans()
  const spans = all.filter(span => span.part === part)
  const line = lineOf(part)
  const name = line?.description || line?.service_label || spans[0]?.name
  draw($('rrPart'), html`${part} <span class="muted">${name}</span>`)
  draw($('rrService'), tiles(line))
  drawBoxes(part)
  draw($('rrVisits'), table('Period', visitRows(all, part), spans))
  draw($('rrMonths'), table('Month', monthRows(spans), spans))
}

/** The part that the page's address names; null for the whole report. */
export const partInAddress = (): string | null => rnParam('sp')

/** Marks the entry in the browser's history that was added when a product was opened. */
const productEntry = { rnProduct: true }

function writeAddress(part: string | null, write: (url: URL) => void): void {
  const url = new URL(location.href)
  if (part) url.searchParams.set('sp', part)
  else url.searchParams.delete('sp')
  if (url.href !== location.href) write(url)
}

/** Opens the view of one product, and adds it to the browser's history. `show` draws the page anew. */
export function openProduct(part: string, show: () => void): void {
  store.part = part
  // If the message above the report says that something was saved, it is cleared: it would now stand above the product. A refusal stays.
  if ($('cproMsg').classList.contains('ok')) $('cproMsg').textContent = ''
  writeAddress(part, url => history.pushState(productEntry, '', url))
  show()
  $('cproCard').scrollIntoView()
  // The row that had the focus is gone, so the product's heading takes it.
  $('rrPart').tabIndex = -1
  $('rrPart').focus({ preventScroll: true, focusVisible: false })
}

/** Goes back to where the product was opened. If the product's address was opened directly, there is no way back, and the report takes its place. */
export function closeProduct(show: () => void): void {
  if (partInAddress() && (history.state as typeof productEntry | null)?.rnProduct) return history.back()
  store.part = null
  writeAddress(null, url => history.replaceState(null, '', url))
  show()
  scrollTo(0, 0)
}

export function wireProduct(): void {
  $('rrPrices').addEventListener('change', ({ target }) => {
    const part = partOfBoxes
    saveLine(
      target as HTMLInputElement,
      // The product may be closed when the answer comes: then the report shows the message.
      () => (store.part ? 'rrMsg' : 'cproMsg'),
      () => (partOfBoxes === part ? $<HTMLInputElement>('rrFrom').value : null),
    )
  })
  // A price that was refused because of its date is sent again once the date is corrected.
  onDateChosen('rrFrom', () => sendAgain($('rrPrices')))
}
