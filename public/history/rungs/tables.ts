// Tables that rank territories, accounts or dealers. A press on a row shows the report on the territory or dealer that the row names.
import { withCommas } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { accountLink } from '../accounts.ts'
import { addUp, isUnknown, type Ranked } from '../figures.ts'
import { pct, pctCell, usd, usdBefore } from '../formats.ts'
import type { Report } from '../report.ts'
import { page } from '../state.ts'
import { drillAttr } from '../target.ts'

/** What the rows are: territories; accounts of all territories, numbered by rank; or the dealers of one territory. */
type Kind = 'terr' | 'acct' | 'dealer'

const maxBarWidth = 160

/** The rows, sorted by the year's figure, the highest first. */
export const byYtd = (rows: Ranked[]): Ranked[] => rows.toSorted((a, b) => b.ytd - a.ytd)

/** A figure after a bar that shows how it compares with the largest of its column. */
export const withBar = (figure: number, largest: number): Markup =>
  html`<span class="share" style="--w:${Math.round((Math.max(0, figure) / Math.max(1, largest)) * maxBarWidth)}"></span
    >${usd(figure)}`

const dash = html`<span class="muted">—</span>`

export function rankedTable(rows: Ranked[], kind: Kind, { year, figureName }: Report): Markup {
  const ranked = byYtd(rows)
  const largest = Math.max(1, ...ranked.map(({ ytd }) => ytd))
  const totals = addUp(rows)
  /** The cells of one row. `first`: what the cell for the year's figure shows. */
  const figures = (row: Pick<Ranked, 'ytd' | 'pytd' | 'prior' | 'visits' | 'isUnread' | 'isAlone'>, first: Markup) => {
    const { ytd, pytd, prior, visits } = row
    return html`<td class="n">${isUnknown(row) && !ytd ? dash : first}</td>
      <td class="n">${isUnknown(row) && !pytd ? dash : usdBefore(pytd, !row.isAlone)}</td>
      <td class="n">${isUnknown(row) ? dash : pctCell(pct(ytd, pytd))}</td>
      <td class="n">${isUnknown(row) && !prior ? dash : usd(prior)}</td>
      <td class="n">${row.isUnread && !visits ? dash : withCommas(visits)}</td>`
  }
  const head = { terr: 'Territory', acct: 'Account', dealer: 'Dealer' }[kind]
  return html`<div class="scroll">
    <table class="ranked">
      <thead>
        <tr>
          ${kind === 'acct' && html`<th class="n">#</th>`}
          <th class="name">${head}</th>
          ${kind === 'terr' && html`<th class="n">Dealers</th>`} ${kind === 'acct' && html`<th>Territory</th>`}
          <th class="n">${figureName} ${year}</th>
          <th class="n">Same months ${year - 1}</th>
          <th class="n">YoY</th>
          <th class="n">${year - 1} full</th>
          <th class="n">Calls</th>
        </tr>
      </thead>
      <tbody>
        ${ranked.map(
          (row, i) =>
            html`<tr class="click"${drillAttr(row.data)}>
              ${kind === 'acct' && html`<td class="n muted">${i + 1}</td>`}
              <td class="name">
                <button type="button" class="plain">${row.name}</button>
                ${kind !== 'terr' && accountLink(page.DEALERS.get(row.data.dealer!))}
              </td>
              ${kind === 'terr' && html`<td class="n">${row.dealers}</td>`}
              ${kind === 'acct' && html`<td>${row.terr}</td>`} ${figures(row, withBar(row.ytd, largest))}
            </tr>`,
        )}
      </tbody>
      <tfoot>
        <tr>
          ${kind === 'acct' && html`<td></td>`}
          <td>${kind === 'acct' ? 'Shown' : 'Total'}</td>
          ${kind === 'terr' && html`<td class="n">${rows.reduce((total, { dealers }) => total + (dealers ?? 0), 0)}</td>`} ${kind === 'acct' && html`<td></td>`}
          ${figures(totals, html`${usd(totals.ytd)}`)}
        </tr>
      </tfoot>
    </table>
  </div>`
}
