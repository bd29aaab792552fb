// The calls of each day, in the order in which they are driven.
import { grouped } from '../../theme/index.ts'
import { stands, type Call } from '../series/work.ts'
import { nameOf, page } from '../state.ts'

const inRoute = (a: Call, b: Call) =>
  (a.sort ?? 0) - (b.sort ?? 0) || nameOf(a.account_id).localeCompare(nameOf(b.account_id))

export const routeOf = (day: string): Call[] =>
  page.CALLS.filter(call => call.planned_on === day && stands(call)).sort(inRoute)

/** The calls of every day at once, for drawing the whole grid. */
export function routes(): Map<string, Call[]> {
  const days = grouped(page.CALLS.filter(stands), ({ planned_on }) => planned_on)
  for (const calls of days.values()) calls.sort(inRoute)
  return days
}
