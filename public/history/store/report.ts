// The Revenue Report: what sold of each product, by call or by month, and how that compares with the store's repair orders.
import { drawRows } from '../../page/index.ts'
import { rnKeypad, rnToday } from '../../session/index.ts'
import { counted as many, $, draw, html, redraw, type Markup } from '../../theme/index.ts'
import { MON, num1, usD, usd, usMD } from '../formats.ts'
import { markChosen, tile } from '../rungs/frame.ts'
import { keepTyping, orderBox } from './orders.ts'
import {
  daysIn,
  monthsOf,
  penetration,
  periodsOf,
  rate,
  sharesWithin,
  tally,
  wholeShares,
  type Days,
  type Penetration,
  type Period,
  type Share,
  type Span,
  type Tally,
} from './spans.ts'
import { laborCost, lineOf, ownLaborCost, soldSpans, store } from './state.ts'
import { fillBox } from './typed.ts'
import { dash, dollars, ordersCell, ordersFrom, price, rateCell } from './words.ts'

/** A column of the report: the days between two calls, or a month. `isAhead`: no day of the month is over yet. */
interface Column extends Days {
  /** The two lines of the column's heading. */
  head: string
  sub: string
  /** What sold in the column's days. */
  shares: Share[]
  isAhead: boolean
}

/** The columns of the report: periods between calls, or the months of this year. */
function columnsOf(spans: Span[], periods: Period[]): Column[] {
  if (store.by === 'visit')
    return periods.map(({ from, to, closed, spans: some }) => ({
      from,
      to,
      head: closed ? `${usMD(from)} – ${usMD(to)}` : 'Since count',
      sub: closed ? `${daysIn({ from, to })} d` : 'stocked',
      shares: wholeShares(some),
      isAhead: false,
    }))
  return monthsOf(rnToday()).map(({ month, isAhead, ...days }) => ({
    ...days,
    head: MON[month]!,
    sub: isAhead ? 'not yet' : 'prorated',
    shares: isAhead ? [] : sharesWithin(days, spans),
    isAhead,
  }))
}

const costUnknown = 'its cost is not known here'

/** The tiles for the latest period between two calls. `all`: what sold in all periods. */
function lastVisitTiles({ spans, closed, ...days }: Period, all: Span[]): Markup {
  /** What sold in the period: the number of services, and sums in dollars. `isUncosted`: what the goods cost is unknown or hidden. */
  const { services, revenue, purchases, incentives, gross, isUncosted } = tally(wholeShares(spans), laborCost())
  /** How the services that sold compare with the repair orders of the same days. */
  const reading = penetration(days, store.COUNTS, all)
  /** The number of repair orders, on how many days the store has counted them, and whether these are only some of the period's days. */
  const { orders, countedDays, isPartial } = reading
  const putOnShelf = spans.reduce((total, { putNow }) => total + putNow, 0)
  const enteredWords = isPartial ? `${countedDays} of ${reading.days} days counted` : 'for the period'
  const notEntered = html`<span class="muted">not entered</span>`
  return html`${[
    tile('This visit', usD(closed), `${many(spans.length, 'product')} counted`),
    tile('Period', `${usMD(days.from)} – ${usMD(days.to)}`, `${many(reading.days, 'day')} since the visit before`),
    tile('Services sold', num1(services), 'off your shelf in the period'),
    tile('Revenue', dollars(revenue), revenue === null ? costUnknown : 'at your own prices'),
    tile(
      'Bought from V&O',
      isUncosted ? dash : usd(purchases),
      isUncosted
        ? costUnknown
        : `${usd(incentives)} of it came back as incentives · ${usd(purchases - incentives)} net`,
    ),
    tile('Gross', dollars(gross), gross === null ? costUnknown : 'parts and labor'),
    tile('Went on the shelf', num1(putOnShelf), 'on this visit'),
    tile(
      'Customer-pay ROs (CPROs)',
      orders === null ? notEntered : num1(orders),
      orders === null ? 'type it under the column below' : enteredWords,
    ),
    tile('KX penetration', rate(reading) ?? dash, 'services per CPRO'),
  ]}`
}

/** The chosen figure as text: a number of services, or dollars. */
const figureText = (sums: Tally): string =>
  store.figure === 'services' ? num1(sums.services) : usd(sums[store.figure])
/** Whether a cell shows a dash, because the figure is 0 services, or not known. */
const isNothing = (sums: Tally): boolean =>
  store.figure === 'services'
    ? !sums.services
    : sums[store.figure] === null || (['purchases', 'incentives'].includes(store.figure) && sums.isUncosted)
const sumCell = (sums: Tally): Markup => (isNothing(sums) ? dash : html`<b>${figureText(sums)}</b>`)

/** A cell of the table: what sold of one product in one column. */
function cell(sums: Tally | undefined): Markup {
  if (!sums || isNothing(sums)) return html`<td class="n">${dash}</td>`
  const figure = sums.isStocked
    ? html`<span class="muted" title="stocked since the last count, not counted yet">${figureText(sums)}</span>`
    : figureText(sums)
  return html`<td class="n">${figure}</td>`
}

/** A row of the report: what sold of one part. */
interface Product {
  part: string
  name: string
  /** What sold in each column of the report; undefined where none of the product sold. */
  sums: (Tally | undefined)[]
  /** What sold in all columns together. */
  total: Tally
}

/** The rows of the report, one for each product: the highest comes first, by the figure that is shown. */
function productsOf(columns: Column[]): Product[] {
  const costPerHour = laborCost()
  /** What sold of each part, column by column. */
  const shares = new Map<string, Share[][]>()
  for (const [i, column] of columns.entries()) {
    for (const share of column.shares) {
      let own = shares.get(share.span.part)
      if (!own) shares.set(share.span.part, (own = columns.map(() => [])))
      own[i]!.push(share)
    }
  }
  return [...shares]
    .map(([part, own]) => ({
      part,
      name: own.flat()[0]!.span.name,
      sums: own.map(some => (some.length ? tally(some, costPerHour) : undefined)),
      total: tally(own.flat(), costPerHour),
    }))
    .filter(({ total }) => total.sold > 0)
    .sort((a, b) => (b.total[store.figure] ?? 0) - (a.total[store.figure] ?? 0))
}

function productRow({ part, name, sums, total }: Product): Markup {
  const line = lineOf(part)
  const unpricedMark =
    total.isUnpriced &&
    store.figure !== 'services' &&
    html` <small class="gold" title="no service price on your pricing sheet">not priced</small>`
  return html`<tr class="click" data-part="${part}" title="Open ${part}">
    <th scope="row"><button type="button" class="plain">${part}</button>${unpricedMark}<small>${name}</small></th>
    <td class="n">${price(line?.total_service)}</td>
    <td class="n">${line?.labor_time ?? dash}</td>
    ${sums.map(cell)}
    <td class="n">${sumCell(total)}</td>
  </tr>`
}

/** The rows below the products: the total, the repair orders, and the services sold per repair order (`readings`, one for each column). */
function closingRows(columns: Column[], readings: Penetration[], spans: Span[]): Markup {
  const costPerHour = laborCost()
  const wholeSpan = { from: columns[0]!.from, to: columns.findLast(({ isAhead }) => !isAhead)?.to ?? '' }
  /** The services sold per repair order, over all columns. */
  const overall = penetration(wholeSpan, store.COUNTS, spans)
  const totals = tally(
    columns.flatMap(({ shares }) => shares),
    costPerHour,
  )
  const row = (
    id: string,
    name: Markup | string,
    cells: (column: Column, i: number) => Markup | string,
    last: Markup | string,
  ) =>
    html`<tr class="sum" data-id="${id}">
      <th scope="row">${name}</th>
      <td></td>
      <td></td>
      ${columns.map((column, i) => html`<td class="n">${column.isAhead ? dash : cells(column, i)}</td>`)}
      <td class="n">${last}</td>
    </tr>`
  // The row's id names its columns: as long as they are the same, `drawRows` keeps the boxes.
  const ranges = columns.map(({ from, to }) => `${from} ${to}`).join()
  return html`${[
    row('total', 'Total', ({ shares }) => sumCell(tally(shares, costPerHour)), sumCell(totals)),
    row(
      `orders ${ranges}`,
      html`CPROs<small>customer-pay ROs — type each period's</small>`,
      (column, i) => orderBox(column, readings[i]!),
      ordersCell(overall),
    ),
    row(
      'rate',
      'KX penetration',
      (column, i) => rateCell(readings[i]!, ordersFrom(column, readings[i]!)),
      rateCell(overall),
    ),
  ]}`
}

/** The explanation below the report of how its figures are made. */
function aboutReport(): Markup {
  const byMonthWords =
    store.by === 'month' &&
    html`<b>Monthly figures are prorated.</b> We measure what sold between two of our counts; where that period crosses a
      month, it is split into the two months by days. So a month is an estimate, and the By visit view is the
      measurement. `
  const cost = laborCost().toFixed(2)
  return html`${byMonthWords}Services are what sold off your shelf between our counts, priced as your service prices stood on
  those days; a greyed cell is what was stocked since the last count and not counted yet. Revenue is services sold at
  your service price (parts, additional parts and labor); gross is retail less what you pay V&O, plus labor less your
  technician cost. Penetration is services per customer-pay RO (CPRO) over the days your count covers, spread by days
  from whatever ranges you entered; * marks a period only partly counted. Technician cost
  $${cost}/hr${ownLaborCost() === null && ' — a default until you enter yours'}.`
}

function figureWords(): string {
  const what = {
    purchases: 'what you paid V&O for what sold, incentives included · ',
    incentives: 'the incentives priced into what sold, paid back to your advisors and technicians · ',
  }[store.figure as string]
  const how =
    store.by === 'month'
      ? `each month of ${rnToday().slice(0, 4)}, the periods between our counts prorated by days`
      : 'each period between our counts, measured'
  return `${what ?? ''}${how}`
}

/** Fills the box for what an hour of a technician costs the store; blank while the default applies. */
function drawLaborCost(): void {
  const own = ownLaborCost()
  const box = $<HTMLInputElement>('laborCost')
  fillBox(box, own === null ? '' : String(own))
  box.title = own === null ? 'the $35 default — type yours over it' : 'your own figure'
}

/** At most so many periods are printed: the latest ones. */
const maxPrinted = 12

/** The headings of the columns that were last scrolled into sight. */
let shownColumns = ''

/** Scrolls the latest period next to the total, unless the columns are the same as before: the reader may have gone back to an earlier period. */
function showLatest(columns: Column[]): void {
  const key = columns.map(({ head }) => head).join()
  if (key === shownColumns) return
  shownColumns = key
  const heads = [...$('rrHead').querySelectorAll('th')]
  const latest = heads[heads.length - columns.length - 1 + columns.findLastIndex(({ isAhead }) => !isAhead)]!
  const scroller = $('rrTable').querySelector('.scroll')!
  scroller.scrollLeft = latest.offsetLeft + latest.offsetWidth + heads.at(-1)!.offsetWidth - scroller.clientWidth
}

export function drawReport(): void {
  const spans = soldSpans()
  const periods = periodsOf(spans, rnToday())
  const columns = columnsOf(spans, periods)
  const lastPeriod = periods.findLast(({ closed }) => closed)
  $('rrTiles').hidden = !lastPeriod
  if (lastPeriod) draw($('rrTiles'), lastVisitTiles(lastPeriod, spans))
  markChosen('rrFigure', store.figure)
  $('rrNote').textContent = figureWords()
  $('rrNone').hidden = columns.length > 0
  $('rrTable').hidden = !columns.length
  if (!columns.length) return

  redraw(
    $('rrHead'),
    html`<tr>
      <th>Product</th>
      <th class="n" title="Service price on your pricing sheet today — parts, additional parts and labor">Service Price</th>
      <th class="n" title="Labor time per service, hours, on your pricing sheet today">Hrs</th>
      ${columns.map(({ head, sub }) => html`<th class="n">${head}<small>${sub}</small></th>`)}
      <th class="n">Total</th>
    </tr>`,
  )
  const penetrations = columns.map(column => penetration(column, store.COUNTS, spans))
  draw($('rrRows'), html`${productsOf(columns).map(productRow)}`)
  keepTyping(() => drawRows($('rrSums'), closingRows(columns, penetrations, spans)))
  rnKeypad.claim($('rrTable'))
  draw($('rrAbout'), aboutReport())
  /** How many periods are too old to be printed. */
  const left = columns.length - maxPrinted
  const latestWords = left > 0 && `The latest ${maxPrinted} periods. The total counts ${left} more before them. `
  // These words are a row of the table, so that they are printed on the same sheet as the sums.
  draw($('rrPaper'), html`<tr><td colspan="${maxPrinted + 4}">${latestWords}${aboutReport()}</td></tr>`)
  drawLaborCost()
  showLatest(columns)
}
