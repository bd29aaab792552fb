// Reads what all views of this page are drawn from: territories, stores, people and their settings, all at the same time.
import { rnFetchAll } from '../data/index.ts'
import { client, newest, readCoverage } from '../page/index.ts'
import { rnConfigured, rnLoadWeekEnd } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import { byName } from './people/places.ts'
import { mayReadStores } from './people/reach.ts'
import { changed, keepAnswer, page } from './state.ts'

/**
 * Reads everybody whom the signed-in person may see, and the territories that they oversee. All callers share this one reading, so that an older
 * answer never replaces a newer one.
 */
const loadPeople = newest(
  () =>
    Promise.all([
      rnFetchAll(() =>
        client.from('profiles').select('id, name, email, role, territory_id, dealer_id, distributor_id'),
      ),
      readCoverage(),
    ]),
  ([people, coverage]) => {
    keepAnswer('profiles', people, rows => {
      page.PROFS = byName(rows)
    })
    keepAnswer('coverage', coverage, rows => {
      page.ASSIGNS = rows
    })
  },
)

/** Called after every change to a login, to show what the login service has really saved. */
export async function refreshPeople(): Promise<void> {
  await loadPeople()
  await changed('people')
  if (page.FAILED.has('profiles') || page.FAILED.has('coverage')) loadTerritories.later()
}

function readOrganisation() {
  const distributorId = page.ME?.distributor_id
  return Promise.all([
    client.from('territories').select('id, name, distributor_id').order('name'),
    rnFetchAll(() => client.from('accounts').select('id, territory_id, name, group_id, archived_at')),
    rnFetchAll(() => client.from('rn_account_settings').select('*')),
    client.from('rn_territory_settings').select('*'),
    client.from('rn_stock_locations').select('id, territory_id').eq('kind', 'territory'),
    page.ME?.role === 'sales_manager'
      ? client
          .from('rn_role_capabilities')
          .select('id')
          .match({ role: 'sales_manager', capability: 'see_all_territories' })
      : { data: [], error: null, statusText: '' },
    distributorId
      ? client.from('distributors').select('name').eq('id', distributorId).maybeSingle()
      : { data: null, error: null, statusText: '' },
    // The day on which the distributor's pay week ends: the cards need it to work out the current week.
    rnLoadWeekEnd(client, distributorId),
    loadPeople(),
  ])
}

/** Reads territories, stores, people and settings, and redraws the page. */
export const loadTerritories = newest(
  readOrganisation,
  // `grants` has a row if the signed-in sales manager may see every territory. `organisation` is the distributor, with its name.
  async ([territories, accounts, settings, territorySettings, vans, grants, organisation]) => {
    keepAnswer('territories', territories, rows => {
      page.TERRS = rows
    })
    keepAnswer('distributor', organisation, ({ name }) => {
      page.ORG_NAME = name
    })
    keepAnswer('territory settings', territorySettings, rows => {
      page.TERRSET = new Map(rows.map(row => [row.territory_id, row]))
    })
    keepAnswer('vans', vans, rows => {
      page.VANS = grouped(rows, ({ territory_id }) => territory_id)
    })
    keepAnswer('grants', grants, rows => {
      page.SEES_ALL = rows.length > 0
    })
    keepAnswer('accounts', accounts, rows => {
      page.ACCT_BY = grouped(rows, ({ territory_id }) => territory_id ?? '')
    })
    keepAnswer('account settings', settings, rows => {
      page.SETT_BY = new Map(rows.map(row => [row.account_id, row]))
      page.CONFIGURED = new Set(rows.filter(rnConfigured).map(row => row.account_id))
    })
    // The id of the territory to open: the one that the address names, unless it is the person's own, or else the one that is open already.
    const viewed = page.WANT_T && page.WANT_T !== page.ME?.territory_id ? page.WANT_T : page.VIEWING?.id
    page.VIEWING = page.TERRS.find(({ id }) => id === viewed && mayReadStores(id)) ?? null
    page.WANT_T = null
    await changed('place', page.LEVEL === 'distributor' ? 'distributor' : 'territory')
    return !page.FAILED.size
  },
)
