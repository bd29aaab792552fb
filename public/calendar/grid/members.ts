// Which stores the calendar's list "Accounts" (the pool) shows, and in which order.
import type { Row } from '../../data/index.ts'
import { contains } from '../../session/index.ts'
import { countsAsCall, type Account, type Call } from '../series/plan-changes.ts'

/** What the list of stores (the pool) is made from. `SETTINGS` and `LASTVISIT` (the day of the last call) are by the store's id. */
interface Pool {
  ACCTS: Account[]
  SETTINGS: Map<string, Pick<Row<'rn_account_settings'>, 'in_call_pool' | 'internal_kind'>>
  LASTVISIT: Map<string, string | null>
  /** `az`: sorted by name. `last`: by the day of the last call. */
  POOL_SORT: string
  /** Whether the list of stores (the pool) shows the hidden ones, instead of the others. */
  SHOW_HIDDEN: boolean
}

/** Whether somebody has hidden the store in the list of stores (the pool). Stores without a setting are listed. */
export const isHidden = ({ SETTINGS }: Pick<Pool, 'SETTINGS'>, id: string): boolean =>
  SETTINGS.get(id)?.in_call_pool === false

/** Whether a store's name contains what was typed into the search box (`filter`). */
export const matchesSearch = (name: string, filter: string): boolean => contains(name, filter)

/** The stores that the list of stores (the pool) shows: either the hidden ones or all others. */
export function poolMembers(pool: Pool): Account[] {
  const { ACCTS, SETTINGS, LASTVISIT, POOL_SORT, SHOW_HIDDEN } = pool
  // When the list is sorted by the day of the last call, stores that were never called come first.
  const lastCall = ({ id }: Account) => (POOL_SORT === 'az' ? '' : (LASTVISIT.get(id) ?? ''))
  return ACCTS.filter(({ id }) => !SETTINGS.get(id)?.internal_kind && isHidden(pool, id) === SHOW_HIDDEN).sort(
    (a, b) => lastCall(a).localeCompare(lastCall(b)) || a.name.localeCompare(b.name),
  )
}

/** The day of each store's next planned call, by the store's id. That day may not be on the screen. */
export function nextCalls(calls: Call[], today: string): Map<string, string> {
  const next = new Map<string, string>()
  for (const call of calls) {
    const { account_id, planned_on, status } = call
    const known = next.get(account_id)
    if (countsAsCall(call) && status === 'planned' && planned_on >= today && !(known && known <= planned_on))
      next.set(account_id, planned_on)
  }
  return next
}
