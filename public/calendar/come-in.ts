// Opens the calendar for the person who has signed in: one territory's, or the one of all territories.
import {
  client,
  isOthersTerritory,
  mayUseRepPage,
  readTerritories,
  sayNotYours,
  sentToStorePage,
  startLater,
  tell,
  whyAsked,
} from '../page/index.ts'
import {
  rnLevel,
  rnLoadWeekEnd,
  rnMyTerritories,
  rnNav,
  rnParam,
  rnPickTerritory,
  rnScopeControl,
  rnTakeArrivalMessage,
  type Profile,
  type Territory,
} from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { loadAll, readPlan } from './load.ts'
import { beginOrg, loadOrg } from './org/load.ts'
import { page } from './state.ts'

/** Offers people who look after several territories a way to switch between them. */
async function offerTerritories(territories: Territory[], { role, territory_id }: Partial<Profile>): Promise<void> {
  if (rnLevel(role) !== 'distributor') return
  page.MYTERRS = await rnMyTerritories(client, territories, role, territory_id)
  rnScopeControl($('scope'), 'calendar.html', page.TERR?.id, page.MYTERRS, role)
}

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (sentToStorePage(role)) return
  rnNav('calendar.html', role, null, territory_id)
  if (!mayUseRepPage(role, 'Planning is for reps and distributor admins.')) return
  const isDistributorLevel = rnLevel(role) === 'distributor'
  /** The id of the territory whose calendar is to open; null if none is named. */
  const wanted = rnParam('t') ?? (isDistributorLevel ? null : territory_id) ?? null
  page.ORG = !wanted && isDistributorLevel
  if (wanted) readPlan.begin(wanted)
  if (page.ORG) beginOrg()
  /** `isBarred`: whether only other people look after the wanted territory. */
  const [{ data: territories, error }, isBarred] = await Promise.all([
    readTerritories(),
    wanted ? isOthersTerritory(wanted, me) : false,
    rnLoadWeekEnd(client, distributor_id),
  ])
  if (error) return startLater('the territories', error.message)
  if (page.ORG) {
    await Promise.all([loadOrg(territories), offerTerritories(territories, me)])
  } else {
    page.TERR = territories.find(({ id }) => id === wanted) ?? null
    rnNav('calendar.html', role, page.TERR?.id, territory_id)
    if (!page.TERR) {
      const mine = await rnMyTerritories(client, territories, role, territory_id)
      const what = 'A week is planned one territory at a time'
      rnPickTerritory(mine.length ? mine : territories, 'calendar.html', what, whyAsked(role, wanted))
      return
    }
    const { id, name } = page.TERR
    if (isBarred) return sayNotYours(name, 'its calls are planned', 'calendar.html')
    draw($('crumb'), html`<a href="app.html">Home</a> › <a href="app.html?t=${id}">Territory ${name}</a> › Calendar`)
    $('title').textContent = `Calendar — territory ${name}`
    for (const id of ['offBtn', 'noteBtn']) $<HTMLButtonElement>(id).disabled = false
    await Promise.all([loadAll(), offerTerritories(territories, me)])
  }
  const message = rnTakeArrivalMessage()
  if (message) tell('arrive', message, 'ok')
}
