// Opens the page for the person who has signed in: with the list of the territory, or with the store that the address names.
import { client, isOthersTerritory, mayUseRepPage, readTerritories, settleTerritory, yourLogin } from '../page/index.ts'
import { rnLoadWeekEnd, rnParam, rnViewUrl, type Profile } from '../session/index.ts'
import { html, whenIdle } from '../theme/index.ts'
import { openAccount } from './call/open.ts'
import { beginSheet } from './call/read.ts'
import { loadCanon } from './catalogue.ts'
import { loadHeld } from './held/jobs.ts'
import { beginList, loadMarks, loadStock, loadStores } from './list/load.ts'
import { renderPick } from './list/pick.ts'
import { loadRules, loadVanRules, renewRules } from './rules.ts'
import { accountWith, page } from './state.ts'
import { show } from './views.ts'
import { warmQuietly } from './warm.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!mayUseRepPage(role, html`Visits are recorded by reps. ${yourLogin(role)}`)) return
  const territoryId = rnParam('t') ?? territory_id ?? null
  // These requests leave in the order in which their answers are needed, because a weak connection carries only a few at a time.
  const territories = Promise.resolve(readTerritories())
  const storeId = rnParam('a')
  const startsNew = rnParam('new') === '1'
  if (territoryId && storeId && !startsNew) void beginSheet(storeId)
  if (territoryId) beginList(territoryId, !!storeId)
  // Reads on which day the distributor's weeks end.
  const weekEndRead = rnLoadWeekEnd(client, distributor_id)
  // If the address names a store, its sheet opens first, and the device's copy of the settings for calls (`rules.ts`) is good enough: they hardly
  // ever change, and the rep is waiting. `renewRules` reads them from the server below.
  const rules = territoryId ? loadRules(territoryId, { fromDevice: !!storeId }) : null
  void loadCanon()
  // Whether another rep covers the territory.
  const isOthers = territoryId ? isOthersTerritory(territoryId, me) : false
  // What the page asks when it isn't known which territory to open.
  const territoryQuestion = { page: 'visit.html', what: 'A call is made on one account, in one territory' }
  page.TERR = await settleTerritory(me, territoryId, territoryQuestion, territories)
  if (!page.TERR) return
  page.IS_OTHERS = await isOthers
  const { id } = page.TERR
  void rules?.then(loadStock)
  void whenIdle().then(() => (storeId ? renewRules(id) : loadVanRules(id)))
  await Promise.all([loadStores(!storeId), loadHeld(), rules, weekEndRead])
  // Takes `new` off the address: at the next reload it would begin another call, and what was typed on this one would be thrown away.
  if (startsNew) history.replaceState(history.state, '', rnViewUrl({ t: page.TERR.id, a: storeId }))
  if (accountWith(storeId)) {
    void whenIdle().then(loadMarks).then(renderPick)
    await openAccount(storeId!, { isInAddress: true, startsNew })
  } else {
    await loadMarks()
    renderPick()
    show('pick')
    warmQuietly()
  }
}
