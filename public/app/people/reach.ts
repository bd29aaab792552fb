// Everybody reads the names of all territories, but not what stands on them: what is out of reach is never "none".
import { rnIsAdmin, rnToday } from '../../session/index.ts'
import { page } from '../state.ts'
import { coveredBy } from './places.ts'

/** Runs or oversees the territory. */
export function holds(territory: string): boolean {
  const { id, role, territory_id = null } = page.ME ?? {}
  if (rnIsAdmin(role) || territory === territory_id) return true
  return !!id && !!role && coveredBy({ id, role, territory_id }, page.ASSIGNS, rnToday()).includes(territory)
}

/** May read its stores, should it have any. */
export const reaches = (territory: string): boolean => page.SEES_ALL || page.ACCT_BY.has(territory) || holds(territory)

/** A manager to whom nobody has given a territory yet. */
export const reachesNone = (): boolean =>
  page.TERRS.length > 0 && !page.FAILED.has('coverage') && !page.TERRS.some(({ id }) => reaches(id))

export const NOT_YOURS = 'not one of your territories'
