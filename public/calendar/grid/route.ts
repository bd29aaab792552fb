// The calls of each day, in the order in which they are driven.
import { grouped } from '../../theme/index.ts'
import { countsAsCall, type Call } from '../series/plan-changes.ts'
import { nameOf, page } from '../state.ts'

const byRouteOrder = (a: Call, b: Call) =>
  (a.sort ?? 0) - (b.sort ?? 0) || nameOf(a.account_id).localeCompare(nameOf(b.account_id))

/** The calls of a day, in the order in which they are driven. */
export const routeOf = (day: string): Call[] =>
  page.CALLS.filter(call => call.planned_on === day && countsAsCall(call)).sort(byRouteOrder)

/** The calls of every day at once, by the day, for drawing the whole grid. */
export function routesByDay(): Map<string, Call[]> {
  const days = grouped(page.CALLS.filter(countsAsCall), ({ planned_on }) => planned_on)
  for (const calls of days.values()) calls.sort(byRouteOrder)
  return days
}
