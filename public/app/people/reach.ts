// Everybody reads the names of all territories, but not what stands on them: what is out of reach is never "none".
import { rnIsAdmin, rnToday } from '../../session/index.ts'
import { page, type Person } from '../state.ts'
import { coveredBy } from './places.ts'

/** Runs or oversees the territory. */
export function holds(territory: string): boolean {
  const { id, role, territory_id = null } = page.ME ?? {}
  if (rnIsAdmin(role) || territory === territory_id) return true
  return !!id && !!role && coveredBy({ id, role, territory_id }, page.ASSIGNS, rnToday()).includes(territory)
}

/** May read its stores, should it have any. */
export const reaches = (territory: string): boolean => page.SEES_ALL || page.ACCT_BY.has(territory) || holds(territory)

export const reachesAll = (): boolean => page.TERRS.every(({ id }) => reaches(id))

/** May change and delete this login, for all that this page can tell: by the roles that this person issues, and by their reach. */
export function manages({ id, role, territory_id, dealer_id }: Person): boolean {
  if (id === page.ME?.id) return true
  const kind = page.GRANTABLE.find(one => one.role === role)?.scope_kind
  if (kind === 'territory') return rnIsAdmin(page.ME?.role) || (!!territory_id && holds(territory_id))
  if (kind !== 'account') return !!kind
  return rnIsAdmin(page.ME?.role) || [...page.ACCT_BY.values()].some(stores => stores.some(one => one.id === dealer_id))
}

/** May put this person onto the territory, or take them off it: a manager moves reps between those that they hold. */
export const places = ({ id, role, territory_id }: Person, territory: string): boolean =>
  rnIsAdmin(page.ME?.role) ||
  ((id === page.ME?.id || role === 'fieldhand') && holds(territory) && (!territory_id || holds(territory_id)))

/** A manager to whom nobody has given a territory yet. */
export const reachesNone = (): boolean =>
  page.TERRS.length > 0 && !page.FAILED.has('coverage') && !page.TERRS.some(({ id }) => reaches(id))

export const NOT_YOURS = 'not one of your territories'
