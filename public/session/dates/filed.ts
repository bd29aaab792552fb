// In which week something counts. Sales, payments, calls and payouts are filed under a week ending, which somebody may have typed a day off, and
// which another day may have closed then: a week has what is filed up to three days after it, whichever day closes the weeks by now.
import { rnAddDays } from './dates.ts'
import type { CheckinPeriod } from './periods.ts'

/** Weeks, oldest first. What was turned in before a period stays there. */
export type Weeks = Pick<CheckinPeriod, 'list'> & Partial<Pick<CheckinPeriod, 'start' | 'startKnown' | 'before'>>

const firstDay = ({ list, start, startKnown }: Weeks): string => (startKnown ? start! : rnAddDays(list[0]!, -3))

/** The days under which it may be filed. */
export const filedWithin = (weeks: Weeks): [from: string, to: string] => [
  firstDay(weeks),
  rnAddDays(weeks.list.at(-1)!, 3),
]

/** Whether the sheet of that week has it, or one before. */
export const isFiledBy = (filed: string, week: string): boolean => filed <= rnAddDays(week, 3)

export function weekOf(weeks: Weeks, filed: string): string | undefined {
  if (filed < firstDay(weeks) || (weeks.before && isFiledBy(filed, weeks.before))) return undefined
  return weeks.list.find(week => isFiledBy(filed, week))
}

/** What counts in these weeks, each with its own, and with the one that it is filed under. */
export const inWeeks = <Found extends { week_ending: string | null }>(weeks: Weeks, rows: Found[]) =>
  rows.flatMap(row => {
    const filed = row.week_ending
    const week_ending = filed && weekOf(weeks, filed)
    return week_ending ? { ...row, week_ending, filed } : []
  })
