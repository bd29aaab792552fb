// The organisation load: seven reads at once, and every view of this page drawn from them.
import { RN_DATA, rnFetchAll } from '../data/index.ts'
import { rnConfigured, rnIsAdmin, rnLoadWeekEnd, rnParam } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { loadCaps, renderCaps } from './capabilities.ts'
import { renderOrgDomains } from './grid.ts'
import { grouped } from './grouped.ts'
import { renderInternalButton } from './internal.ts'
import { loadOrgRollup, renderMyTerritory } from './rollup.ts'
import { loadWhSettings } from './rules.ts'
import { client, ORG_READS, page, take } from './state.ts'
import { renderTerritories } from './territories.ts'
import { renderHome } from './territory-home.ts'
import { loadGrantable, readPeople, renderOrgUsers, takePeople } from './users.ts'

let newest = Promise.resolve()
let asked = 0

/** Of two loads the later one draws, and the callers of both go on when it has. */
export function loadTerritories(): Promise<void> {
  newest = load(++asked)
  return newest
}

async function load(mine: number): Promise<void> {
  page.BEHIND = false
  const copies = RN_DATA.fromCache
  const distributor = page.ME?.distributor_id
  const [territories, accounts, people, settings, territorySettings, organisation] = await Promise.all([
    client.from('territories').select('id, name, distributor_id').order('name'),
    rnFetchAll(() => client.from('accounts').select('id, territory_id, name, group_id')),
    readPeople(),
    rnFetchAll(() => client.from('rn_account_settings').select('*')),
    client.from('rn_territory_settings').select('*'),
    distributor ? client.from('distributors').select('name').eq('id', distributor).maybeSingle() : { data: null, error: null },
    // Every pay week that is reckoned below is the distributor's.
    rnLoadWeekEnd(client, distributor),
  ])
  if (mine !== asked) return newest

  take('territories', territories, rows => { page.TERRS = rows })
  take('distributor', organisation, ({ name }) => { page.ORG_NAME = name })
  takePeople(people)
  take('territory settings', territorySettings, rows => { page.TERRSET = new Map(rows.map(row => [row.territory_id, row])) })
  take('accounts', accounts, rows => { page.ACCT_BY = grouped(rows, ({ territory_id }) => territory_id ?? '') })
  take('account settings', settings, rows => {
    page.SETT_BY = new Map(rows.map(row => [row.account_id, row]))
    page.CONFIGURED = new Set(rows.filter(rnConfigured).map(row => row.account_id))
  })
  // An answer from the device's copy is good enough to draw, not to write by.
  if (RN_DATA.fromCache > copies) page.FAILED = new Set(ORG_READS)
  const viewed = page.WANT_T && page.WANT_T !== page.ME?.territory_id ? page.WANT_T : page.VIEWING?.id
  page.VIEWING = page.TERRS.find(({ id }) => id === viewed) ?? null
  page.WANT_T = null

  if (page.LEVEL === 'distributor') await drawOrganisation()
  else {
    renderHome(page.ACCT_BY, page.CONFIGURED)
    renderMyTerritory(page.ACCT_BY, page.CONFIGURED)
  }
}

async function drawOrganisation(): Promise<void> {
  renderTerritories(page.ACCT_BY, page.PROFS, page.CONFIGURED)
  renderInternalButton()
  renderOrgDomains()
  void loadOrgRollup()
  if (rnIsAdmin(page.ME?.role)) void loadWhSettings()
  if (page.VIEWING || page.ME?.territory_id) renderHome(page.ACCT_BY, page.CONFIGURED)
  renderMyTerritory(page.ACCT_BY, page.CONFIGURED)
  // The function that knows the roles can take seconds: only the view that shows them waits for it.
  if (!$('userTree').hasChildNodes()) draw($('userTree'), html`<p class="muted">Loading…</p>`)
  const users = Promise.all([loadGrantable(), loadCaps()]).then(() => {
    renderOrgUsers(page.PROFS)
    renderCaps()
  })
  if (rnParam('v') === 'orgusers') await users
}
