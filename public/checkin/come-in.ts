// From the person who has signed in to a territory's sheet, or to every territory's for those who look after them all.
import { client, isForReps, startLater, yourLogin } from '../page/index.ts'
import {
  RN_SHEETS_ERROR,
  RN_WEEK_END_ERROR,
  rnLevel,
  rnLoadPeriods,
  rnLoadWeekEnd,
  rnMyTerritories,
  rnNav,
  rnParam,
  rnPickTerritory,
  rnScopeControl,
  rnViewUrl,
  type Profile,
} from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { askAround } from './load.ts'
import { drawPast } from './past.ts'
import { page } from './state.ts'
import { showFirstWeek } from './week.ts'

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  if (!isForReps(role, html`Check-in is for reps and distributor admins. ${yourLogin(role)}`)) return
  const wanted = rnParam('t')
  const weeks = Promise.all([rnLoadWeekEnd(client, distributor_id), rnLoadPeriods(client, distributor_id)])
  const home = wanted ?? (rnLevel(role) === 'distributor' ? null : territory_id)
  if (home) askAround.begin(home)
  const all = Promise.resolve(
    client.from('territories').select('id, name').eq('distributor_id', distributor_id!).order('name'),
  )
  const mine = rnMyTerritories(
    client,
    all.then(({ data }) => data ?? []),
    role,
    territory_id,
  )
  const { data, error } = await all
  if (error) return startLater('the territories', error.message)
  page.TERRS = data
  page.MYTERRS = await mine
  page.TERR = data.find(({ id }) => id === wanted) ?? null
  page.ORG = !page.TERR && rnLevel(role) === 'distributor'
  if (!page.TERR && !page.ORG && !goToOnlyOne()) {
    rnNav('checkin.html', role, null, territory_id)
    rnPickTerritory(
      page.MYTERRS.length ? page.MYTERRS : data,
      'checkin.html',
      'A check-in sheet is one territory’s week',
      { wide: false },
    )
    return
  }
  drawHead(role, territory_id)
  await weeks
  const unread = RN_WEEK_END_ERROR ?? RN_SHEETS_ERROR
  if (unread) return startLater('which weeks are turned in', unread)
  drawPast()
  $('weekBar').hidden = false
  await showFirstWeek()
}

/** Who works a single territory is asked nothing, and "back" does not lead to the question either. */
function goToOnlyOne(): boolean {
  const [only, ...others] = page.MYTERRS
  if (!only || others.length) return false
  page.TERR = only
  history.replaceState(history.state, '', rnViewUrl({ t: only.id }))
  return true
}

function drawHead(role: Profile['role'] | undefined, home: string | null | undefined): void {
  const { TERR, MYTERRS } = page
  rnNav('checkin.html', role, TERR?.id, home)
  draw(
    $('crumb'),
    html`<a href="app.html">Home</a> ›
    ${TERR && html`<a href="app.html?t=${TERR.id}">Territory ${TERR.name}</a> › `}Check-in`,
  )
  if (page.ORG) $('title').textContent = 'Check-in — every territory'
  rnScopeControl($('scope'), 'checkin.html', TERR?.id, MYTERRS, role)
}
