// Finds out which planned calls were made: those that a visit can be found for.
import type { Row } from '../../data/index.ts'
import { grouped } from '../../theme/index.ts'
import { countsAsCall, type Call, type Plan } from './plan-changes.ts'

export type Visit = Pick<Row<'rn_visits'>, 'id' | 'account_id' | 'visit_date'>

/** The planned calls up to today for which no visit is known yet, the oldest first. */
export function openCalls({ accounts, calls }: Pick<Plan, 'accounts' | 'calls'>, today: string): Call[] {
  /** The ids of the territory's stores. */
  const ours = new Set(accounts.map(({ id }) => id))
  return calls
    .filter(call => call.status === 'planned' && call.planned_on <= today && ours.has(call.account_id))
    .sort((a, b) => a.planned_on.localeCompare(b.planned_on))
}

/**
 * Finds the visits with which planned calls (`open`) were made. A late visit counts until the store's next call is due. No visit counts for two
 * calls.
 */
export function madeCalls(open: Call[], calls: Call[], visits: Visit[]): { call: Call; visit: Visit }[] {
  /** The ids of the visits that belong to a planned call already. */
  const used = new Set(calls.map(({ visit_id }) => visit_id))
  /** The planned calls of each store, by the store's id. */
  const callsOf = grouped(calls.filter(countsAsCall), ({ account_id }) => account_id)
  /** The visits to each store, by the store's id, the oldest first. */
  const visitsOf = grouped(
    visits.toSorted((a, b) => a.visit_date.localeCompare(b.visit_date)),
    ({ account_id }) => account_id,
  )
  return open.flatMap(call => {
    const laterDays = (callsOf.get(call.account_id) ?? [])
      .map(({ planned_on }) => planned_on)
      .filter(day => day > call.planned_on)
    /** The day of the store's next planned call after this one. */
    const next = laterDays.sort()[0]
    const visit = visitsOf
      .get(call.account_id)
      ?.find(({ id, visit_date }) => !used.has(id) && visit_date >= call.planned_on && (!next || visit_date < next))
    if (!visit) return []
    used.add(visit.id)
    return { call, visit }
  })
}
