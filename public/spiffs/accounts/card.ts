// Lists the territory's stores with the payouts entered for each, and a link to enter more.
import { contains, money, usDate } from '../../session/index.ts'
import { $, draw, grouped, html } from '../../theme/index.ts'
import { boxOf } from '../../page/index.ts'
import { payeeOf, sumPaid } from '../bank/rows.ts'
import { page, whenChanged, type Account, type Payout } from '../state.ts'

const rowHtml = ({ id, name }: Account, lines: Payout[] = []) => html`<tr>
  <td><a href="accounts.html?t=${page.TERR!.id}&amp;a=${id}&amp;week=${page.WEEK}#incentives">${name}</a></td>
  <td class="n">${new Set(lines.map(payeeOf)).size || '—'}</td>
  <td class="n">${lines.length ? money(sumPaid(lines)) : html`<span class="muted">nothing yet</span>`}</td>
</tr>`

function drawAccounts(): void {
  $('cAccounts').hidden = page.ORG || page.FAILED !== null
  if (page.ORG) return
  // The payouts of each store, by the store's id.
  const entered = grouped(page.LINES, ({ account_id }) => account_id)
  const liveStores = page.ACCTS.filter(({ id, archived_at }) => !archived_at && !page.INTERNAL.has(id))
  const doneCount = liveStores.filter(({ id }) => entered.has(id)).length
  $('accountsDone').textContent =
    `${doneCount} of ${liveStores.length} have something entered for the week ending ${usDate(page.WEEK)}`
  draw($('accountsRows'), html`${liveStores.map(account => rowHtml(account, entered.get(account.id)))}`)
  filterRows()
}

/** Shows only the stores whose name contains the typed text. */
function filterRows(): void {
  const wanted = boxOf('accountsFind').value.trim()
  const rows = [...$<HTMLTableSectionElement>('accountsRows').rows]
  for (const row of rows) row.hidden = !contains(row.cells[0]!.textContent, wanted)
  const hidden = rows.filter(row => row.hidden).length
  $('accountsNote').textContent = wanted && `${rows.length - hidden} shown, ${hidden} hidden.`
}

export function wireAccounts(): void {
  whenChanged(['week'], drawAccounts)
  $('accountsFind').addEventListener('input', filterRows)
}
