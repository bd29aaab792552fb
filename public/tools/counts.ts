// Shows how many rows of each kind of data there are, each with a button that deletes them.
import { $, html, redraw } from '../theme/index.ts'
import { askClear, mayClear } from './clear.ts'
import { page, whenChanged, type Kind } from './state.ts'

function drawCounts(): void {
  const { ACCTS, COUNTS } = page
  // `kind`: what the button beside the number deletes.
  const rows: [label: string, kind: Kind, count: number | null | undefined][] = [
    ['Visits', 'visits', COUNTS.visits],
    ['Visit lines', 'visits', COUNTS.lines],
    ['Shelf lines', 'shelf', COUNTS.shelf],
    ['Contacts', 'contacts', COUNTS.contacts],
    ['Advisors, technicians & parts', 'employees', COUNTS.employees],
    ['Account settings', 'settings', COUNTS.settings],
    ['Invoices, OEM slips & credit memos', 'documents', COUNTS.documents],
    ['Payments & ROAs', 'payments', COUNTS.payments],
    ['Incentive payout runs', 'spiffruns', COUNTS.spiffruns],
  ]
  const isEmpty = ACCTS && !ACCTS.length
  redraw(
    $('counts'),
    isEmpty
      ? html`<tr><td colspan="3" class="empty">No accounts in this territory.</td></tr>`
      : html`${rows.map(
          ([
            label,
            kind,
            count,
          ]) => html`<tr><td>${label}</td><td class="n">${count === undefined ? '…' : (count ?? '—')}</td>
          <td>${!!count && mayClear(kind) && html`<button type="button" class="btn sm danger" data-clear="${kind}" aria-label="Clear ${label}">Clear</button>`}</td></tr>`,
        )}`,
  )
}

export function wireCounts(): void {
  whenChanged(['found'], drawCounts)
  $('counts').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-clear]')
    if (button) void askClear(button.dataset.clear as Kind)
  })
}
