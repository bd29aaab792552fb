// Opens the page on the payouts of one territory or, for admins and managers, of all.
import { boxOf, client, mayUseRepPage, scopeWords, settleScope, startLater } from '../page/index.ts'
import { RN_WEEK_END_ERROR, rnLevel, rnLoadWeekEnd, rnParam, rnScopeControl, type Profile } from '../session/index.ts'
import { $, assign, draw, html, rnMakeCollapsible } from '../theme/index.ts'
import { askAccounts } from './load.ts'
import { page } from './state.ts'
import { showFirstWeek } from './week.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!mayUseRepPage(role, 'Incentive payouts are for reps and distributor admins.')) return
  const readingWeekEnd = rnLoadWeekEnd(client, distributor_id)
  const wantedTerritory = rnParam('t') ?? (rnLevel(role) === 'distributor' ? null : territory_id)
  if (wantedTerritory) askAccounts.begin(wantedTerritory)
  // Which territory the page shows, or that it shows all of them. Null if the person is asked to pick one, or if the territories can't be read.
  const scope = await settleScope(me, wantedTerritory, {
    page: 'spiffs.html',
    what: 'Payouts are submitted one territory at a time',
  })
  if (!scope) return
  assign(page, scope)
  drawHead(role)
  await readingWeekEnd
  // Nothing is listed until it is known on which day the week ends: with a wrong day, payouts would be missing from the lists.
  if (RN_WEEK_END_ERROR) return startLater('on which day the week ends', RN_WEEK_END_ERROR)
  $('weekBar').hidden = false
  await showFirstWeek()
}

function drawHead(role: Profile['role'] | undefined): void {
  const { TERR, MYTERRS } = page
  draw(
    $('crumb'),
    html`<a href="app.html">Home</a> ›
    ${TERR && html`<a href="app.html?t=${TERR.id}">Territory ${TERR.name}</a> › `}Incentives`,
  )
  if (page.ORG) $('title').textContent = `Incentive payouts — ${scopeWords(page)}`
  rnScopeControl($('scope'), 'spiffs.html', TERR?.id, MYTERRS, role, () => ({ week: boxOf('week').value }))
  window.RN_CARD_SCREENS = true
  for (const card of ['cAccounts', 'cMove', 'cSetup', 'cRings']) rnMakeCollapsible(card)
}
