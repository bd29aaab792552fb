// The organisation load: seven reads at once, and every view of this page drawn from them.
import { RN_DATA } from '../data/index.ts'
import { rnConfigured, rnFetchAll, rnIsAdmin, rnLoadWeekEnd, rnParam, rnToday } from '../session/index.ts'
import { loadCaps, renderCaps } from './capabilities.ts'
import { renderOrgDomains } from './grid.ts'
import { grouped } from './grouped.ts'
import { renderInternalButton } from './internal.ts'
import { loadOrgRollup, renderMyTerritory } from './rollup.ts'
import { loadWhSettings } from './rules.ts'
import { client, page, type OrgRead } from './state.ts'
import { renderTerritories } from './territories.ts'
import { renderHome } from './territory-home.ts'
import { loadGrantable, renderOrgUsers } from './users.ts'

let newest = Promise.resolve()
let asked = 0

/** Of two loads the later one draws, and the callers of both go on when it has. */
export function loadTerritories(): Promise<void> {
  newest = load(++asked)
  return newest
}

async function load(mine: number): Promise<void> {
  const copies = RN_DATA.fromCache
  const distributor = page.ME?.distributor_id
  const [territories, accounts, people, settings, territorySettings, organisation, coverage] = await Promise.all([
    client.from('territories').select('id, name, distributor_id').order('name'),
    rnFetchAll(() => client.from('accounts').select('id, territory_id, name, group_id')),
    rnFetchAll(() => client.from('profiles').select('id, name, email, role, territory_id, dealer_id, distributor_id')),
    rnFetchAll(() => client.from('rn_account_settings').select('*')),
    client.from('rn_territory_settings').select('*'),
    distributor ? client.from('distributors').select('name').eq('id', distributor).maybeSingle() : { data: null, error: null },
    rnFetchAll(() => client.from('role_assignments').select('person_id, person_name, role, scope_kind, scope_id, starts_on, ends_on')
      .eq('scope_kind', 'territory').lte('starts_on', rnToday())),
    // Every pay week that is reckoned below is the distributor's.
    rnLoadWeekEnd(client, distributor),
  ])
  if (mine !== asked) return newest

  // What could not be read stays as it was. An answer from the device's copy is good enough to draw, not to write by.
  const copied = RN_DATA.fromCache > copies
  page.FAILED.clear()
  const take = <T>(read: OrgRead, { data, error }: { data: T | null, error: unknown }, keep: (data: T) => void) => {
    if (error || copied) page.FAILED.add(read)
    if (!error && data) keep(data)
  }
  take('territories', territories, rows => { page.TERRS = rows })
  take('distributor', organisation, ({ name }) => { page.ORG_NAME = name })
  take('profiles', people, rows => { page.PROFS = rows })
  take('coverage', coverage, rows => { page.ASSIGNS = rows })
  take('territory settings', territorySettings, rows => { page.TERRSET = new Map(rows.map(row => [row.territory_id, row])) })
  take('accounts', accounts, rows => { page.ACCT_BY = grouped(rows, ({ territory_id }) => territory_id ?? '') })
  take('account settings', settings, rows => {
    page.SETT_BY = new Map(rows.map(row => [row.account_id, row]))
    page.CONFIGURED = new Set(rows.filter(rnConfigured).map(row => row.account_id))
  })
  if (page.WANT_T && page.WANT_T !== page.ME?.territory_id) page.VIEWING = page.TERRS.find(({ id }) => id === page.WANT_T) ?? null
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
  const users = Promise.all([loadGrantable(), loadCaps()]).then(() => {
    renderOrgUsers(page.PROFS)
    renderCaps()
  })
  // The function that knows the roles can take seconds: only the view that shows them waits for it.
  if (rnParam('v') === 'orgusers') await users
}
