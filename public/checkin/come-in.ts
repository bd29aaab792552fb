// Opens the page on the check-in sheet of one territory or, for admins and managers, on those of all.
import { boxOf, client, mayUseRepPage, scopeWords, settleScope, startLater, yourLogin } from '../page/index.ts'
import {
  RN_SHEETS_ERROR,
  RN_WEEK_END_ERROR,
  rnLevel,
  rnLoadPeriods,
  rnLoadWeekEnd,
  rnParam,
  rnScopeControl,
  type Profile,
} from '../session/index.ts'
import { $, assign, draw, html } from '../theme/index.ts'
import { readTerritoryFacts } from './load.ts'
import { drawPast } from './past.ts'
import { page } from './state.ts'
import { showFirstWeek } from './week.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!mayUseRepPage(role, html`Check-in is for reps and distributor admins. ${yourLogin(role)}`)) return
  const wantedTerritory = rnParam('t')
  // On which weekday weeks end, and which of them are turned in.
  const weeks = Promise.all([rnLoadWeekEnd(client, distributor_id), rnLoadPeriods(client, distributor_id)])
  // The territory that the page will most likely show: it is read ahead.
  const home = wantedTerritory ?? (rnLevel(role) === 'distributor' ? null : territory_id)
  if (home) readTerritoryFacts.begin(home)
  // Which territory the page shows, or that it shows all of them. Null if the person is asked to pick one, or if the territories can't be read.
  const scope = await settleScope(me, wantedTerritory, {
    page: 'checkin.html',
    what: 'A check-in sheet is one territory’s week',
  })
  if (!scope) return
  assign(page, scope)
  drawHead(role)
  await weeks
  const unread = RN_WEEK_END_ERROR ?? RN_SHEETS_ERROR
  if (unread) return startLater('which weeks are turned in', unread)
  drawPast()
  $('weekBar').hidden = false
  await showFirstWeek()
}

function drawHead(role: Profile['role'] | undefined): void {
  const { TERR, MYTERRS } = page
  draw(
    $('crumb'),
    html`<a href="app.html">Home</a> ›
    ${TERR && html`<a href="app.html?t=${TERR.id}">Territory ${TERR.name}</a> › `}Check-in`,
  )
  if (page.ORG) $('title').textContent = `Check-in — ${scopeWords(page)}`
  rnScopeControl($('scope'), 'checkin.html', TERR?.id, MYTERRS, role, () => ({ week: boxOf('week').value }))
}
