// In which week something counts. Sales, payments, calls and payouts are filed under a week ending, which somebody may have typed a day off, and
// which another day may have closed then: they count in the week that ends nearest.
import { rnAddDays, rnSnapWeekEnd } from './dates.ts'
import type { CheckinPeriod } from './periods.ts'

/** Weeks, oldest first. A period has a first day: what was turned in before it stays there. */
export type Weeks = Pick<CheckinPeriod, 'list'> & Partial<Pick<CheckinPeriod, 'start' | 'startKnown'>>

const firstDay = ({ list, start, startKnown }: Weeks): string => (startKnown ? start! : rnAddDays(list[0]!, -3))

/** The days under which it may be filed. */
export const filedWithin = (weeks: Weeks): [from: string, to: string] => [
  firstDay(weeks),
  rnAddDays(weeks.list.at(-1)!, 3),
]

export function weekOf(weeks: Weeks, filed: string): string | undefined {
  const since = firstDay(weeks)
  const nearest = rnSnapWeekEnd(filed)
  if (filed < since || nearest < since) return undefined
  return weeks.list.find(week => week >= filed || week >= nearest)
}

/** What counts in these weeks, each with its own. */
export const inWeeks = <Found extends { week_ending: string | null }>(weeks: Weeks, rows: Found[]): Found[] =>
  rows.flatMap(row => {
    const week_ending = row.week_ending && weekOf(weeks, row.week_ending)
    return week_ending ? { ...row, week_ending } : []
  })
