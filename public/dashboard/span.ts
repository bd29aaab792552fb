// The weeks that the page is about, and the columns that they are drawn in.
import { rnAddDays, rnPayWeek, rnToday } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import { mmdd } from './figures.ts'

/** A column of the tables and charts: a week, or a month with its weeks. */
interface Column {
  label: string
  weeks: string[]
}

export const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

/** The weeks to show, up to the present one. `choice`: how many, or `ytd` for this year's. */
export function spanWeeks(choice: string, today = rnToday()): string[] {
  const newest = rnPayWeek(today)
  const first = choice === 'ytd' ? `${today.slice(0, 4)}-01-01` : rnAddDays(newest, -7 * (Number(choice) || 13) + 1)
  const weeks: string[] = []
  for (let week = newest; week >= first; week = rnAddDays(week, -7)) weeks.unshift(week)
  return weeks
}

/** Whether the columns are months: more than 26 weeks would not fit side by side. */
export const isByMonth = (weeks: string[]): boolean => weeks.length > 26

/** The columns: single weeks, or months. Each week counts in the month that it ends in. */
export const columnsOf = (weeks: string[]): Column[] =>
  isByMonth(weeks)
    ? [...grouped(weeks, week => week.slice(0, 7))].map(([month, own]) => ({
        label: months[Number(month.slice(5)) - 1]!,
        weeks: own,
      }))
    : weeks.map(week => ({ label: mmdd(week), weeks: [week] }))

/** 07/03 – 09/25 */
export const spanLabel = (weeks: string[]): string =>
  weeks.length ? `${mmdd(weeks[0])} – ${mmdd(weeks.at(-1))}` : 'no week yet'
