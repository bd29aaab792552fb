// The newest calls, each with a button that deletes it.
import { $, html, redraw } from '../theme/index.ts'
import { askDelete } from './clear.ts'
import { callsPerPress, showMore } from './load.ts'
import { page, whenChanged } from './state.ts'

function drawCalls(): void {
  const { VISITS, LEFT, COUNTS, ACCTS } = page
  // The names of the stores, by their ids.
  const names = new Map(ACCTS?.map(({ id, name }) => [id, name]))
  $('callTable').hidden = !VISITS?.length
  $('noCalls').hidden = !!VISITS?.length
  $('moreCalls').hidden = !LEFT
  $('moreCalls').textContent = `See ${Math.min(LEFT, callsPerPress)} more`
  $('noCalls').textContent = VISITS ? 'No visits recorded.' : 'The visits could not be read.'
  redraw(
    $('callRows'),
    html`${VISITS?.map(
      ({ id, account_id, visit_date, status, lines }) => html`<tr>
      <td>${names.get(account_id) ?? '—'}</td><td class="below"><b>${visit_date}</b></td><td class="below">${status}</td><td class="n below" data-label="Lines">${lines}</td>
      <td>${typeof COUNTS.documents === 'number' && html`<button type="button" class="btn sm danger" data-delete="${id}" aria-label="Delete the visit of ${visit_date}">Delete</button>`}</td></tr>`,
    )}`,
  )
}

export function wireCalls(): void {
  whenChanged(['found'], drawCalls)
  $('moreCalls').addEventListener('click', () => void showMore())
  $('callRows').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-delete]')
    if (button) void askDelete(button.dataset.delete!)
  })
}
