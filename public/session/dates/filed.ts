// In which week something counts. Sales, payments, calls and payouts are filed under the day that ends their week. That day may be off, because
// somebody mistyped it, or because the weeks ended on another weekday then. So a week has everything that is filed up to three days after its end.
import { rnAddDays } from './dates.ts'
import type { CheckinPeriod } from './periods.ts'

/** Weeks, oldest first. `before`: the last week that was turned in before them. What counts in that week doesn't count in these. */
export type Weeks = Pick<CheckinPeriod, 'list'> & Partial<Pick<CheckinPeriod, 'start' | 'startKnown' | 'before'>>

/** The earliest `week_ending` that a sale or a payment can have to count in these weeks. */
const firstDay = ({ list, start, startKnown }: Weeks): string => (startKnown ? start! : rnAddDays(list[0]!, -3))

/** The first and the last `week_ending` that a sale or a payment can have to count in these weeks. */
export const filedWithin = (weeks: Weeks): [from: string, to: string] => [
  firstDay(weeks),
  rnAddDays(weeks.list.at(-1)!, 3),
]

/** Whether a sale or a payment with the week ending `filed` counts in `week` or in an earlier one: `filed` may be up to three days late. */
export const isFiledBy = (filed: string, week: string): boolean => filed <= rnAddDays(week, 3)

/** The week in which a sale or a payment with the week ending `filed` counts; undefined if that is none of `weeks`. */
export function weekOf(weeks: Weeks, filed: string): string | undefined {
  if (filed < firstDay(weeks) || (weeks.before && isFiledBy(filed, weeks.before))) return undefined
  return weeks.list.find(week => isFiledBy(filed, week))
}

/** The rows that count in these weeks. `week_ending` becomes the week in which a row counts, and `filed` has the week ending from the database. */
export const inWeeks = <Found extends { week_ending: string | null }>(weeks: Weeks, rows: Found[]) =>
  rows.flatMap(row => {
    const filed = row.week_ending
    const week_ending = filed && weekOf(weeks, filed)
    return week_ending ? { ...row, week_ending, filed } : []
  })
