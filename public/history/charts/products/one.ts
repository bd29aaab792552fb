// The cards on one product: what one dealer sold of it, month by month, or else which territories or dealers sold it.
import { withCommas } from '../../../session/index.ts'
import { html, type Markup } from '../../../theme/index.ts'
import { dMonths, inScope, isUnknown, monthsOf, spanWords, sumTo } from '../../figures.ts'
import { pct, pctCell, usd, usdBefore } from '../../formats.ts'
import type { Report } from '../../report.ts'
import { isLine, productName } from '../../rows.ts'
import { card } from '../../rungs/frame.ts'
import { withBar } from '../../rungs/tables.ts'
import { chosen, page } from '../../state.ts'
import { drillAttr } from '../../target.ts'
import { quartersRing } from '../dealer.ts'
import { correctionOf, priceCell, priceWords } from '../prices/cell.ts'
import { shareCard } from '../sets.ts'
import { guide } from '../words.ts'
import { monthsTable } from './months.ts'
import { isByDealer, partSums, sellerSums } from './sums.ts'
import { throughWords } from './table.ts'

const chosenProductName = (): string => productName(chosen.product!, page.SALES)

/** The card beside a product's months: its sales at the chosen dealer by quarter, or else who sold how much of it. */
export function productShareCard(report: Report): Markup {
  const { year, upto } = report
  if (chosen.dealer) {
    const months = monthsOf(year, inScope, 'revenue')
    return card(
      'hShare',
      html`${chosenProductName()} by quarter${guide}`,
      `What was reported sold of it, ${year}.`,
      quartersRing(months, year),
    )
  }
  const [one, many] = isByDealer() ? ['account', 'accounts'] : ['territory', 'territories']
  return shareCard(
    html`${chosenProductName()} by ${one}${guide}`,
    `Each ${one}'s share of what was reported sold of it, ${year}, ${spanWords(upto)}.`,
    sellerSums(report),
    many,
  )
}

export const productCard = (report: Report): Markup => (chosen.dealer ? dealersProduct(report) : sellersCard(report))

/** The chosen product at one dealer: its prices, and its sales month by month. */
function dealersProduct({ year, upto }: Report): Markup {
  /** Whether several parts are reported under the product's name. */
  const hasParts = isLine(chosen.product!)
  const rows = page.SALES.filter(row => row.year <= year && row.year >= year - 2 && inScope(row)).sort(
    (a, b) => b.year - a.year,
  )
  const sub = html`What this dealer reported selling of it, by month, three years across.${priceWords()}`
  const pricesHtml = html`<div class="scroll">
    <table data-nosort class="prices">
      <thead>
        <tr>
          <th>Year</th>
          ${hasParts && html`<th>Part</th>`}
          <th class="n">Services</th>
          <th class="n">Per service</th>
          <th class="n">Reported</th>
          <th class="n">Restated</th>
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          row =>
            html`<tr>
              <td>${row.year}</td>
              ${hasParts && html`<td>${row.product_code}</td>`}
              <td class="n">${row.units ? withCommas(row.units) : '—'}</td>
              <td class="n">${priceCell(row)}</td>
              <td class="n">${usd(row.total)}</td>
              <td class="n">${correctionOf(row) ? usd(sumTo(row.months)) : '—'}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
  const years = [0, 1, 2].map(ago => ({ year: year - ago, months: monthsOf(year - ago, inScope, 'revenue') }))
  return card('hProduct', html`${chosenProductName()}${guide}`, sub, html`${pricesHtml}${monthsTable(years, upto)}`)
}

/** Which dealers sold the chosen product or, in the report on all territories, which territories. */
function sellersCard(report: Report): Markup {
  const { year, upto } = report
  const rows = sellerSums(report)
  const [sellerWord, heading] = isByDealer() ? ['dealer', 'Dealer'] : ['territory', 'Territory']
  const largest = Math.max(0, ...rows.map(({ ytd }) => ytd))
  const sum = (of: 'ytd' | 'pytd') => rows.reduce((total, row) => total + row[of], 0)
  const figureCells = (ytd: number, pytd: number, first: Markup) =>
    html`<td class="n">${first}</td>
      <td class="n">${usdBefore(pytd, upto)}</td>
      <td class="n">${pctCell(pct(ytd, pytd))}</td>`
  const table = html`<div class="scroll">
    <table class="ranked">
      <thead>
        <tr>
          <th class="name">${heading}</th>
          <th class="n">Revenue ${year}</th>
          <th class="n">Same months ${year - 1}</th>
          <th class="n">YoY</th>
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          ({ name, data, ytd, pytd }) =>
            html`<tr class="click"${drillAttr(data)}>
              <td class="name"><button type="button" class="plain">${name}</button></td>
              ${figureCells(ytd, pytd, withBar(ytd, largest))}
            </tr>`,
        )}
      </tbody>
      <tfoot>
        <tr>
          <td>Total</td>
          ${figureCells(sum('ytd'), sum('pytd'), html`${usd(sum('ytd'))}`)}
        </tr>
      </tfoot>
    </table>
  </div>`
  const sub = `Reported sales of this product, ${year} ${spanWords(upto)}, against the same months ${year - 1}. Click a row to go down a level with the product kept.`
  return card('hProduct', html`${chosenProductName()} by ${sellerWord}${guide}`, sub, table)
}

/** The card with the parts of a product line. A product line is a name that several parts are reported under. */
export function lineCard(report: Report): Markup | null {
  const parts = isLine(chosen.product!) ? partSums(report) : []
  if (!parts.length) return null
  const { year, upto } = report
  const sub = `The parts reported under this line, ${year}${throughWords(upto)} against the same months ${year - 1}. Set on each product's catalogue page (Reports as).`
  const table = html`<div class="scroll">
    <table>
      <thead>
        <tr>
          <th>Part</th>
          <th>Product</th>
          <th class="n">${year}</th>
          <th class="n">Same months ${year - 1}</th>
          <th class="n">YoY</th>
        </tr>
      </thead>
      <tbody>
        ${parts.map(
          ({ code, name, ytd, pytd }) =>
            html`<tr>
              <td>${code}</td>
              <td>${name}</td>
              <td class="n">${usd(ytd)}</td>
              <td class="n">${usdBefore(pytd, upto)}</td>
              <td class="n">${pctCell(pct(ytd, pytd))}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
  return card('hLineParts', html`What makes up ${chosenProductName()}${guide}`, sub, table)
}

/** The card with a dealer's months in the chosen year and in the two years before it. */
export function monthsCard(report: Report): Markup {
  const { year, upto, figureName, cur, prev, prev2 } = report
  const years = [cur, prev, prev2].map((months, ago) => ({
    year: year - ago,
    months,
    calls: ago < 2 ? dMonths(chosen.dealer!, year - ago, 'visits') : undefined,
  }))
  const sub = `${figureName}, three years across, with the calls each month. The year line compares ${year}'s months so far with the same months of ${year - 1}.`
  return card('hMonths', 'Month by month', sub, monthsTable(years, upto, isUnknown(report)))
}
