// Lists all calls of one store. A finished one can be looked at, and an open one resumed.
import { batches, rnFetchAll } from '../../data/index.ts'
import { client, tell } from '../../page/index.ts'
import { tidy } from '../../session/index.ts'
import { $, assign, draw, html } from '../../theme/index.ts'
import { callsOf } from '../held/jobs.ts'
import { totalOf, visitsOf } from '../history.ts'
import { accountWith, page } from '../state.ts'
import { asking, crumb, show } from '../views.ts'

/** Shows all calls of a store. `id`: the store's. */
export async function showHistory(id: string): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  // Tells later whether the rep still waits for the list, and has asked for no other view.
  const isWanted = asking()
  const visits = callsOf(id, await visitsOf(id, true))
  const answers = await Promise.all(
    batches(visits.map(visit => visit.id)).map(some =>
      rnFetchAll(() => client.from('rn_visit_lines').select('visit_id, ordered').in('visit_id', some)),
    ),
  )
  if (!isWanted()) return
  assign(page, { ACCOUNT: account, READONLY: false })
  const isRead = answers.every(({ error }) => !error)
  const lines = answers.flatMap(({ data }) => data)
  crumb('crumbHist', account.name)
  $('histTitle').textContent = `${account.name} — past visits`
  draw(
    $('histRows'),
    html`${visits.map(visit => {
      const own = lines.filter(({ visit_id }) => visit_id === visit.id)
      const items = own.reduce((sum, { ordered }) => sum + Math.max(0, Number(ordered) || 0), 0)
      const isOpen = visit.status === 'open'
      return html`<tr class="click" data-visit="${visit.id}" data-state="${visit.status}">
      <td><b>${visit.visit_date}</b> ${isOpen && html`<span class="pill gold">open</span>`}</td>
      <td class="below" data-label="Week ending">${visit.week_ending ?? '—'}</td>
      <td class="n">${isRead ? own.length : '—'}</td><td class="n">${isRead ? tidy(items) : '—'}</td>
      <td class="n"><button type="button" class="btn">${isOpen ? 'Resume' : 'View'}</button></td></tr>`
    })}`,
  )
  tell('histMsg', visits.length < totalOf(visits) ? 'The earlier calls could not be read.' : '')
  show('history')
}
