// The distributor's figures by territory, in one answer of the database: three tables and most of the badges.
// The views hold an element for each table: `orginvRoll`, `orginvoiceRoll`, `orgcalRoll`.
import { rnPayWeek, rnToday } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { orgBadges } from './grid.ts'
import { loadTerrCounts, renderWarehouse } from './inventory.ts'
import { client, page, type Store } from './state.ts'
import { rollUp, STATUSES, type OrgWeek, type Rollup, type TerritoryFigures } from './sums.ts'
import { accountsLine, renderTiles, unread } from './territory-home.ts'

/** Null until the database has answered; then the last answer. */
export let ORG_ROLLUP: Map<string, TerritoryFigures> | null = null
export let ORG_WEEK: OrgWeek | null = null
export let ORG_WH: Pick<Rollup, 'locs' | 'hand'> | null = null

let asked = 0

export async function loadOrgRollup(): Promise<void> {
  const mine = ++asked
  const today = rnToday()
  const week = rnPayWeek(today)
  const { data, error } = await client.rpc('rn_home_rollup', { p_week: week, p_today: today })
  // Visits and documents come by account: without the accounts they would add up to nothing.
  if (mine !== asked || error || !data || unread()) return
  const answer = data as unknown as Rollup
  ORG_WEEK = { week, turnedIn: answer.sheets.filter(({ submitted }) => submitted).length, paid: Number(answer.spiff_paid) || 0 }
  ORG_ROLLUP = rollUp(answer, page.TERRS, page.ACCT_BY)
  ORG_WH = { locs: answer.locs, hand: answer.hand }
  orgBadges()
  renderOrgRollup()
}

interface Column { head: string, figure: (of: TerritoryFigures) => number, tone?: (n: number) => string }

const muted = () => 'muted'

/** Each row leads to that territory's own page. */
function table(leadsTo: string, columns: Column[]): Markup {
  const row = ({ id, name }: { id: string, name: string }) => {
    const figures = ORG_ROLLUP!.get(id)
    return html`<tr class="click">
      <td><a href="${leadsTo}?t=${id}"><b>${name}</b></a></td>
      ${page.ACCT_BY.get(id)?.length
        ? columns.map(({ figure, tone }) => {
          const n = figures ? figure(figures) : 0
          return html`<td class="n ${tone?.(n)}">${n}</td>`
        })
        : html`<td colspan="${columns.length}" class="muted"><i>no accounts yet — nothing imported for this territory</i></td>`}
      <td class="n muted">open ›</td>
    </tr>`
  }
  return html`<div class="scroll"><table>
    <thead><tr><th>Territory</th>${columns.map(({ head }) => html`<th class="n">${head}</th>`)}<th></th></tr></thead>
    <tbody>${page.TERRS.length ? page.TERRS.map(row) : html`<tr><td colspan="${columns.length + 2}" class="muted">No territories yet.</td></tr>`}</tbody>
  </table></div>`
}

export function renderOrgRollup(): void {
  if (!ORG_ROLLUP) return
  draw($('orginvRoll'), table('stock.html', [
    { head: 'Stock locations', figure: of => of.locs },
    { head: 'Parts on hand', figure: of => of.parts },
  ]))
  if (ORG_WH) renderWarehouse(ORG_WH.locs, ORG_WH.hand)
  void loadTerrCounts()
  draw($('orginvoiceRoll'), table('invoice.html', [
    ...STATUSES.map(status => ({
      head: status[0]!.toUpperCase() + status.slice(1), figure: ({ inv }: TerritoryFigures) => inv[status], ...status === 'void' && { tone: muted },
    })),
    { head: 'All', figure: ({ inv }) => inv.all, tone: muted },
  ]))
  draw($('orgcalRoll'), table('calendar.html', [
    { head: 'Planned', figure: of => of.planned },
    { head: 'Called', figure: of => of.called },
    { head: 'Overdue', figure: of => of.overdue, tone: n => (n ? 'gold' : '') },
  ]))
}

/** A press anywhere on a row is a press on its link. */
export function wireRollup(): void {
  document.addEventListener('click', event => {
    const pressed = event.target as Element
    if (!pressed.closest('a')) pressed.closest(':is(#orginvRoll, #orginvoiceRoll, #orgcalRoll) tr.click')?.querySelector('a')?.click()
  })
}

/** Who looks after every territory and runs one of them finds their own at the top. */
export function renderMyTerritory(accountsBy: Map<string, Store[]>, configured: Set<string>): void {
  const territory = page.LEVEL === 'distributor' && page.TERRS.find(({ id }) => id === page.ME?.territory_id)
  $('mineCard').hidden = !territory
  $('orgTitle').textContent = territory ? `${page.ORG_NAME || 'The distributor'} — every territory` : 'Home'
  if (!territory) return
  const accounts = accountsBy.get(territory.id) ?? []
  $('mineTitle').textContent = `Territory ${territory.name} — yours`
  $('mineSub').textContent = accountsLine(accounts, configured)
  renderTiles(territory, accounts, 'mineTiles')
}
