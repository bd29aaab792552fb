// The table of what was reported sold, product by product.
import { html, type Markup } from '../../../theme/index.ts'
import { activeMonths } from '../../figures.ts'
import { MON, pct, pctCell, usdBefore } from '../../formats.ts'
import type { Report } from '../../report.ts'
import { card } from '../../rungs/frame.ts'
import { withBar } from '../../rungs/tables.ts'
import { chosen, isStorePage, page } from '../../state.ts'
import { drillAttr } from '../../target.ts'
import { priceCell } from '../prices/cell.ts'
import { guide } from '../words.ts'
import { productSums, type ProductSum } from './sums.ts'

/** At most so many products are listed, except for a single dealer. */
const maxShown = 25

/** The report's year, and how many of its months are compared with the year before. */
type ReportMonths = Pick<Report, 'year' | 'upto'>

/** The words " through Aug" if only the months up to August are compared; no words for a whole year, or if nothing can be compared. */
export const throughWords = (upto: number): string => (upto && upto < 12 ? ` through ${MON[upto - 1]}` : '')

function subtitle({ year, upto }: ReportMonths): string {
  const [who, how] = chosen.dealer
    ? [isStorePage() ? 'you' : 'this dealer', 'month by month']
    : chosen.terr
      ? ['the territory', "across the territory's dealers"]
      : page.VIEW === 'stores'
        ? ['your stores', 'across them']
        : [page.EVERYWHERE ? 'the company' : 'your territories', 'across territories']
  return `What ${who} reported selling by product, ${year}${throughWords(upto)}, against the same months ${year - 1}. Off the Revenue sheet, which the reps extrapolate — a guide.${chosen.dealer ? '' : ` Top ${maxShown}.`} Click a product to compare it ${how}.`
}

/** The part numbers of a product, none of them broken at its hyphen. */
const codesHtml = (code: string): Markup[] =>
  code.split(', ').map((one, i) => html`${i > 0 && ', '}<span class="nowrap">${one}</span>`)

/** The price of a product at the chosen dealer; a dash if several parts are reported under its name. */
function priceOf({ rows }: ProductSum): Markup {
  if (rows.length === 1) return priceCell(rows[0]!)
  const why = rows.length > 1 && html` title="More than one part this year -- open the line to see each one priced"`
  return html`<span class="muted"${why}>—</span>`
}

/** The table of the products in the report, and the sentence above it (`sub`). Null when nothing was sold in the year or the one before. */
export function productsTable(
  report: ReportMonths = { year: chosen.year, upto: activeMonths(chosen.year, 'revenue') },
  products = productSums(report),
): { sub: string; table: Markup } | null {
  if (!products.length) return null
  const { year, upto } = report
  const shown = chosen.dealer ? products : products.slice(0, maxShown)
  const largest = Math.max(...shown.map(({ ytd }) => ytd))
  const row = (product: ProductSum) =>
    html`<tr class="click"${drillAttr(product.data)}>
      <td>${codesHtml(product.code)}</td>
      <td class="name"><button type="button" class="plain">${product.name || product.code || '?'}</button></td>
      ${chosen.dealer && html`<td class="n">${priceOf(product)}</td>`}
      <td class="n">${withBar(product.ytd, largest)}</td>
      <td class="n">${usdBefore(product.pytd, upto)}</td>
      <td class="n">${pctCell(pct(product.ytd, product.pytd))}</td>
    </tr>`
  const table = html`<div class="scroll">
    <table class="ranked">
      <thead>
        <tr>
          <th>Part</th>
          <th class="name">Product</th>
          ${chosen.dealer && html`<th class="n">Per service ${year}</th>`}
          <th class="n">Revenue ${year}</th>
          <th class="n">Same months ${year - 1}</th>
          <th class="n">YoY</th>
        </tr>
      </thead>
      <tbody>
        ${shown.map(row)}
      </tbody>
    </table>
  </div>`
  return { sub: subtitle(report), table }
}

export function productsCard(report: ReportMonths, products: ProductSum[]): Markup | null {
  const found = productsTable(report, products)
  return found && card('hProds', html`Sold by product${guide}`, found.sub, found.table)
}
