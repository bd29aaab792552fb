// Days as the calendar writes them, and when a store was last called.
import { daysFrom, RN_DAYS, rnMidday, rnPayWeek, rnToday } from '../session/index.ts'

/** The weekday as a number, from 0 for Sunday to 6 for Saturday. */
export const dowOf = (day: string): number => rnMidday(day).getDay()

/** "Monday" */
export const weekdayOf = (day: string): string => RN_DAYS[dowOf(day)]!
/** "Mon" */
export const shortWeekdayOf = (day: string): string => weekdayOf(day).slice(0, 3)

/** "9/28" */
export function shortDay(day: string): string {
  const [, month, date] = day.split('-').map(Number)
  return `${month}/${date}`
}

/** "9/28 to 9/30", or one day alone. */
export const fromTo = (first: string, last: string): string =>
  first === last ? shortDay(first) : `${shortDay(first)} to ${shortDay(last)}`

/** "Monday 9/28" */
export const dated = (day: string): string => `${weekdayOf(day)} ${shortDay(day)}`

/** "called Fri 9/25 · last week". Weeks are payout weeks (`rnPayWeek`): on Monday, last Friday's call is last week's already. */
export function calledLabel(last: string | null | undefined, today = rnToday()): string {
  if (!last) return 'never called'
  const weeks = Math.round(daysFrom(rnPayWeek(last), rnPayWeek(today)) / 7)
  const ago = weeks <= 0 ? 'this week' : weeks === 1 ? 'last week' : `${weeks} weeks ago`
  return `called ${shortWeekdayOf(last)} ${shortDay(last)} · ${ago}`
}
