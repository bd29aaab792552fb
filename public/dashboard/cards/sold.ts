// What sold off the shelves this year against what was put on them. The database adds it up, over every call of the year.
import { client, newest, scopeWords } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, capital, counted, draw, html, type Markup } from '../../theme/index.ts'
import { number, usd } from '../figures.ts'
import { byTerritory } from '../sales.ts'
import { changed, page, whenChanged } from '../state.ts'
import { mostSold, shareOf, soldTotals, type SoldPart, type SoldTotals } from './sold-rows.ts'

/** Reads what sold this year. Once is enough, because the weeks that are chosen on the page make no difference. */
export const readSold = newest(
  async () =>
    client.rpc('rn_sold_vs_restocked_json', {
      p_year: Number(rnToday().slice(0, 4)),
      // Null stands for every account that the login may see.
      p_accounts: page.TERR ? page.ACCTS.map(({ id }) => id) : (null as never),
    }),
  async ({ data, error }) => {
    page.SOLD = { rows: (data ?? []) as unknown as SoldPart[], error: error?.message ?? null }
    await changed('sold')
    return !error
  },
)

const figureCells = ({ sold, restocked }: SoldTotals) =>
  [sold, restocked, restocked - sold].map(n => html`<td class="n">${number(n)}</td>`)

function soldTables(rows: SoldPart[]): Markup {
  const { TERR, TERRS, ACCTS } = page
  const all = soldTotals(rows)
  const rowHtml = ({ terr }: ReturnType<typeof byTerritory>[number]) => {
    const own = soldTotals(rows.filter(({ territory_id }) => territory_id === terr.id))
    return html`<tr><td>${terr.name}</td><td class="n">${number(own.shelves)}</td>${figureCells(own)}<td class="n">${usd(own.revenue)}</td></tr>`
  }
  return html`<div class="scroll"><table id="soldTbl">
      <thead><tr><th>Territory</th>${['Parts measured', 'Sold', 'Restocked', 'Shelf change', 'Revenue'].map(
        heading => html`<th class="n">${heading}</th>`,
      )}</tr></thead>
      <tbody>${byTerritory(TERR ? [TERR] : TERRS, ACCTS).map(rowHtml)}</tbody>
      <tfoot><tr><td>${TERR ? 'Total' : capital(scopeWords(page))}</td><td></td>${figureCells(all)}<td class="n">${usd(all.revenue)}</td></tr></tfoot>
    </table></div>
    ${
      all.unpriced > 0 &&
      html`<p class="muted">${counted(all.unpriced, 'account-part')} sold with no service price on the Pricing tab, counted in units and not in revenue.</p>`
    }
    <h3>Most sold parts</h3>
    <div class="scroll"><table id="mostSold">
      <thead><tr><th>Part</th>${['Sold', 'Restocked', 'Sold vs restocked', 'Revenue'].map(
        heading => html`<th class="n">${heading}</th>`,
      )}</tr></thead>
      <tbody>${mostSold(rows).map(
        part => html`<tr><td class="mono">${part.part}</td><td class="n">${number(part.sold)}</td><td class="n">${number(part.restocked)}</td>
          <td class="n">${shareOf(part)}</td><td class="n">${usd(part.revenue)}</td></tr>`,
      )}</tbody>
    </table></div>
    <p class="muted">A part counts only between two visits where it was counted; a short delivery counts what actually went. Returns, breakage and stock pulled back read as sold -- the shelf cannot tell them apart.</p>`
}

function soldBody(): Markup {
  if (!page.SOLD) return html`<p class="muted">Reading every visit line for the year…</p>`
  const { rows, error } = page.SOLD
  return error === null ? soldTables(rows) : html`<p class="msg">Could not compute it: ${error}</p>`
}

const soldCard = () => html`<h2>Sold versus restocked, this year</h2>
  <p class="sub">What actually left the shelves between counts, against what was put on them. They differ whenever a stock level moves or a fill is rounded to cases -- and incentives are paid at the part level, which is where the difference lives. Revenue is each store's: sold × services per container × its own service price.</p>
  ${soldBody()}`

export const wireSold = (): void => whenChanged(['period', 'sold'], () => draw($('sold'), soldCard()))
