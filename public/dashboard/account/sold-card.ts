// What sold off an account's shelf this year, with a row for each part.
import { counted, html, type Markup } from '../../theme/index.ts'
import { shareOf } from '../cards/sold-rows.ts'
import { muted, number, usd } from '../figures.ts'
import type { Figures } from './read.ts'
import { totals, type Part } from './sold.ts'

export function soldCard({ year, descriptions }: Figures, parts: Part[]): Markup {
  /** The sums of all parts. `unpriced`: how many of them sold without a price. */
  const { sold, restocked, revenue, unpriced } = totals(parts)
  const rowHtml = (part: Part) => html`<tr>
    <td class="mono">${part.key}</td><td>${descriptions.get(part.key)}</td><td class="n">${part.spans}</td><td class="n">${number(part.sold)}</td>
    <td class="n">${number(part.restocked)}</td><td class="n">${shareOf(part)}</td>
    <td class="n">${part.price ? usd(part.price) : html`<span class="gold" title="no service price on the Pricing tab">unpriced</span>`}</td>
    <td class="n">${part.revenue === null ? muted('—') : usd(part.revenue)}</td>
  </tr>`
  return html`<section id="soldCard" class="card">
    <h2>Sold versus restocked, ${year}</h2>
    <p class="sub">What left the shelf between two counts, against what was put on it. A part counts only between visits where it was counted; a short delivery counts what actually went. Returns and breakage read as sold. Revenue is the store's: sold × services per container × its own service price from the Pricing tab.</p>
    ${
      parts.length
        ? html`<div class="scroll"><table>
          <thead><tr><th>Part</th><th>Description</th>${[
            'Counted spans',
            'Sold',
            'Restocked',
            'Sold vs restocked',
            'Service price',
            'Revenue',
          ].map(heading => html`<th class="n">${heading}</th>`)}</tr></thead>
          <tbody>${parts.map(rowHtml)}</tbody>
          <tfoot><tr><td colspan="3">Total</td><td class="n">${number(sold)}</td><td class="n">${number(restocked)}</td>
            <td class="n" colspan="2">${number(restocked - sold)} shelf change</td>
            <td class="n">${usd(revenue)}${unpriced > 0 && html`<small>${counted(unpriced, 'unpriced part')} not counted</small>`}</td></tr></tfoot>
        </table></div>`
        : html`<p class="muted">Nothing to measure yet — it needs two visits this year where the same part was counted.</p>`
    }
  </section>`
}
