// What each territory sold, week by week or by month.
import { totOf } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { chart, legend } from '../chart.ts'
import { muted, usd, warning } from '../figures.ts'
import { byTerritory, countedSlips, salesOf, weeksOf, type TerritoryAccounts, type Week } from '../sales.ts'
import { columnsOf, isByMonth } from '../span.ts'
import { page, whenChanged } from '../state.ts'
import { cardWords, oemWords } from '../words.ts'

/** A week's figures: regular and OEM sales as invoiced, both without the incentives for the stores' people (`Net`), and the number of calls. */
type Field = 'reg' | 'regNet' | 'oem' | 'oemNet' | 'calls'

/** A row of the table: a territory, and its sums for each week. */
interface TerritoryLine extends TerritoryAccounts {
  weeks: Week[]
  /** The territory's weeks, grouped by the columns that they are drawn in. */
  columns: Week[][]
}

const oemLine = (amount: number) => !!amount && html`<small class="gold">OEM ${usd(amount)}</small>`

/** What a territory sold in the weeks of one column. */
function cell(weeks: Week[]): Markup {
  const [reg, oem, calls] = [totOf(weeks, 'reg'), totOf(weeks, 'oem'), totOf(weeks, 'calls')]
  if (!reg && !oem && !calls) return html`<td class="n">${muted('—')}</td>`
  return html`<td class="n">${usd(reg)}${oemLine(oem)}${!!calls && html`<small>${counted(calls, 'call')}</small>`}</td>`
}

const rowHtml = ({ terr, weeks, columns }: TerritoryLine) => html`<tr>
  <td>${terr.id ? html`<a href="checkin.html?t=${terr.id}">${terr.name}</a>` : warning(terr.name)}</td>
  ${columns.map(cell)}
  <td class="n">${usd(totOf(weeks, 'reg'))}${oemLine(totOf(weeks, 'oem'))}</td>
</tr>`

/** The rows at the foot of the table. */
const totalRows: [label: string, field: Field][] = [
  ['Regular invoiced', 'reg'],
  ['Regular V&O net', 'regNet'],
  ['OEM invoiced', 'oem'],
  ['OEM V&O net', 'oemNet'],
  ['Calls', 'calls'],
]

function salesCard(): Markup {
  /** `TERR`: the page's territory; null for all (`TERRS`). `DATA`: what was sold to `ACCTS` in `WEEKS`. `OEMV`: what each OEM slip is worth. */
  const { WEEKS, TERRS, TERR, ACCTS, DATA, OEMV } = page
  const isMonths = isByMonth(WEEKS)
  const columns = columnsOf(WEEKS)
  const slips = countedSlips(page)
  const lines = byTerritory(TERR ? [TERR] : TERRS, ACCTS).map((territory): TerritoryLine => {
    const weeks = weeksOf(WEEKS, salesOf(territory, slips, OEMV, page))
    return {
      ...territory,
      weeks,
      columns: columns.map(column => weeks.filter(({ week }) => column.weeks.includes(week))),
    }
  })
  /** One of the figures for each column, summed over all territories. */
  const totals = (field: Field) =>
    columns.map((_, i) =>
      totOf(
        lines.flatMap(line => line.columns[i]!),
        field,
      ),
    )
  const footHtml = ([label, field]: (typeof totalRows)[number]) => {
    const figures = totals(field)
    const written = (n: number) => (field === 'calls' ? n : usd(n))
    const all = figures.reduce((sum, n) => sum + n, 0)
    return html`<tr><td>${label}</td>${figures.map(n => html`<td class="n">${n || field === 'calls' ? written(n) : muted('—')}</td>`)}<td class="n">${written(all)}</td></tr>`
  }
  const labels = columns.map(({ label }) => label)
  return html`<h2>Sales by ${isMonths ? 'month' : 'week'}</h2>
    <p class="sub">Completed documents (signed and submitted), by the week the sale was filed under${isMonths && ', summed into the month each week ends in'}. Regular and OEM are kept apart: each territory's cell is its regular sales with OEM beneath in gold, and the foot gives both as invoiced and as V&amp;O net (invoiced less the spiff). An OEM slip states quantities only, so OEM is priced from each account's price list. Calls are every visit recorded.${cardWords()}${oemWords(DATA.slips)}</p>
    ${chart(labels, totals('reg'), totals('oem'))}
    ${legend}
    <div class="scroll"><table id="salesTbl" class="weeks" data-nosort>
      <thead><tr><th>Territory</th>${labels.map(label => html`<th class="n">${label}</th>`)}<th class="n">Total</th></tr></thead>
      <tbody>${lines.map(rowHtml)}</tbody>
      <tfoot>${totalRows.map(footHtml)}</tfoot>
    </table></div>`
}

/**
 * Scrolls a table to its last weeks, which people come for, if not all weeks fit. The column with the names takes the room that is left, so that no
 * week is cut in half.
 */
export function showNewest(card: HTMLElement): void {
  const table = card.querySelector<HTMLTableElement>('.weeks')!
  const scroller = table.parentElement!
  const toEnd = () => {
    scroller.scrollLeft = scroller.scrollWidth
  }
  toEnd()
  if (!scroller.scrollLeft) return
  /** Where the headings are on the screen: first the one above the territories' names, then those of the weeks. */
  const [names, ...columns] = Array.from(table.rows[0]!.cells, cell => cell.getBoundingClientRect())
  /** The first week that isn't partly hidden behind the names, which stay in place. */
  const first = columns.find(({ left }) => left >= names!.right)
  if (first) table.rows[0]!.cells[0]!.style.minWidth = `${names!.width + first.left - names!.right}px`
  toEnd()
}

export const wireSales = (): void =>
  whenChanged(['period'], () => {
    // If the documents could not be read, the table is hidden: every row would be empty, and pass for weeks without a sale.
    $('sales').hidden = page.UNREAD.includes('the documents and calls')
    draw($('sales'), salesCard())
    showNewest($('sales'))
  })
