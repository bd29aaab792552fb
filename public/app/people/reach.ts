// Which territories and logins the signed-in person may work with. Everybody can read the names of all territories, but not their stores. So
// other people's territories are marked as such (`NOT_YOURS`), and never said to have no stores.
import { rnIsAdmin, rnToday } from '../../session/index.ts'
import { page, type Person } from '../state.ts'
import { coveredBy } from './places.ts'

/** Whether the signed-in person runs or oversees the territory. Admins do so with all of them. */
export function isMyTerritory(territory: string): boolean {
  const { id, role, territory_id = null } = page.ME ?? {}
  if (rnIsAdmin(role) || territory === territory_id) return true
  return !!id && !!role && coveredBy({ id, role, territory_id }, page.ASSIGNS, rnToday()).includes(territory)
}

/** Whether the signed-in person may read the territory's stores, even if it has none yet. */
export const mayReadStores = (territory: string): boolean =>
  page.SEES_ALL || page.ACCT_BY.has(territory) || isMyTerritory(territory)

export const mayReadAllStores = (): boolean => page.TERRS.every(({ id }) => mayReadStores(id))

/** Whether the signed-in person may change and delete this login, as far as this page can tell: by its role, and its territory or store. */
export function mayChangeLogin({ id, role, territory_id, dealer_id }: Person): boolean {
  if (id === page.ME?.id) return true
  // What logins with this role belong to; undefined if the signed-in person can't give the role.
  const kind = page.GRANTABLE.find(one => one.role === role)?.scope_kind
  if (kind === 'territory') return rnIsAdmin(page.ME?.role) || (!!territory_id && isMyTerritory(territory_id))
  if (kind !== 'account') return !!kind
  return rnIsAdmin(page.ME?.role) || [...page.ACCT_BY.values()].some(stores => stores.some(one => one.id === dealer_id))
}

/** Whether the signed-in person may put a login on the territory, or take it off. Managers may move reps between their own territories. */
export const mayMovePerson = ({ id, role, territory_id }: Person, territory: string): boolean =>
  rnIsAdmin(page.ME?.role) ||
  ((id === page.ME?.id || role === 'fieldhand') &&
    isMyTerritory(territory) &&
    (!territory_id || isMyTerritory(territory_id)))

/** Whether the signed-in person is a manager who was not given any territory yet. */
export const hasNoTerritories = (): boolean =>
  page.TERRS.length > 0 && !page.FAILED.has('coverage') && !page.TERRS.some(({ id }) => mayReadStores(id))

export const NOT_YOURS = 'not one of your territories'
