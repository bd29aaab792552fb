// The days on which a store is to be called, and those on which it has no call yet.
import type { Row } from '../../data/index.ts'
import { daysFrom, rnAddDays, rnToday } from '../../session/index.ts'
import { isWeekend, type View } from '../view/days.ts'

/** A store's repeating calls: how many weeks apart they are, and the day and the weekday that they run from. */
export type Series = Pick<Row<'rn_account_settings'>, 'call_frequency_weeks' | 'call_anchor' | 'call_dow'>

/** Whether it is known from which day the store's repeating calls run. */
export const isAnchored = (series: Series): boolean => !!series.call_anchor && series.call_dow !== null

/** The occurrences of a store's series between two days, both included. */
export function expectedDates(series: Series | undefined, from: string, to: string): string[] {
  if (!series?.call_frequency_weeks || !isAnchored(series)) return []
  /** The day from which the series runs. */
  const anchor = series.call_anchor!
  /** How many days are between two calls. */
  const step = 7 * Math.max(1, series.call_frequency_weeks)
  /** How many calls of the series were due before `from`. */
  const passed = Math.max(0, Math.ceil(daysFrom(anchor, from) / step))
  const dates = []
  for (let day = rnAddDays(anchor, passed * step); day <= to; day = rnAddDays(day, step)) dates.push(day)
  return dates
}

/** One key for a store and a day. */
export const storeDayKey = (account: string, day: string): string => `${account}|${day}`

/**
 * The closest day on which the store can be called: `day` itself, or a later one; with a negative `dir` an earlier one. Null when there is none from
 * today on. `taken` holds the `storeDayKey` of every call.
 */
export function nextFree(
  day: string,
  dir: number,
  taken: Set<string>,
  account: string,
  { SHOW_WEEKEND }: Pick<View, 'SHOW_WEEKEND'>,
  today = rnToday(),
): string | null {
  const step = dir < 0 ? -1 : 1
  for (let i = 0, next = day; i < 400; i++, next = rnAddDays(next, step)) {
    if (step < 0 && next < today) return null
    if (next >= today && (SHOW_WEEKEND || !isWeekend(next)) && !taken.has(storeDayKey(account, next))) return next
  }
  return null
}
