// Local calendar dates as text (YYYY-MM-DD), and the weeks that work is booked under.
import { rnTrueNow, type Client } from '../../data/index.ts'

export const RN_DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

/** The weekday that closes the week, 0 for Sunday; Friday until the distributor's own is loaded. */
export let RN_WEEK_END = 5
/**
 * Why the weekday that closes the week could not be read; null once it was. As long as that day isn't known, work could be booked under a day that
 * ends no week.
 */
export let RN_WEEK_END_ERROR: string | null = 'not read yet'

const twoDigits = (n: number) => String(n).padStart(2, '0')

/** The local day of a date: 2026-03-06. */
export const rnIsoOf = (date: Date): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`

/** The local day of a moment: 2026-03-06. Without `instant`, that is today. */
export const rnToday = (instant: Date | string | number = rnTrueNow()): string => rnIsoOf(new Date(instant))

/** Midday of a day, as a moment to calculate with: at midday, the hour that daylight saving adds or takes can't lead to another day. */
export const rnMidday = (date: string): Date => new Date(`${date}T12:00:00`)

export function rnAddDays(date: string, days: number): string {
  const day = rnMidday(date)
  day.setDate(day.getDate() + days)
  return rnIsoOf(day)
}

export const rnDayAfter = (date: string): string => rnAddDays(date, 1)

/**
 * Whether the calendar has this day. It has no 2026-02-30, for instance. 0026-02-03 is none either, because `rnIsoOf` writes that year as 26: browsers
 * take a date for that if its year was typed with two digits.
 */
export const rnIsRealDate = (date: string | null | undefined): boolean =>
  !!date && /^\d{4}-\d\d-\d\d$/.test(date) && rnIsoOf(rnMidday(date)) === date

/** A weekday as the settings may have it: 0 for Sunday, blank for none. */
type Day = number | string | null | undefined

/** Notes the weekday that closes the week. If `day` is no weekday, the one known before stays. `error`: why it could not be read. */
function storeWeekEnd(day: Day, error: string | null = null): number {
  const n = day === null || day === undefined || day === '' ? NaN : Number(day)
  if (n >= 0 && n <= 6) RN_WEEK_END = n
  RN_WEEK_END_ERROR = error
  return RN_WEEK_END
}

/** How often `rnSetWeekEnd` has run. If it runs while the distributor's settings are being read, their answer is out of date. */
let timesSet = 0

/** Sets the weekday that closes the week. `error`: why the distributor's settings could not be read. The old weekday then stays, and may be wrong. */
export function rnSetWeekEnd(day: Day, error: string | null = null): number {
  timesSet += 1
  return storeWeekEnd(day, error)
}

/** Reads the weekday that closes the distributor's weeks, and answers it: 0 for Sunday. */
export async function rnLoadWeekEnd(
  client: Client | null | undefined,
  distributorId: string | null | undefined,
): Promise<number> {
  if (!client || !distributorId) return storeWeekEnd(null)
  const timesSetBefore = timesSet
  try {
    const { data, error } = await client
      .from('rn_distributor_settings')
      .select('week_ends_on')
      .eq('distributor_id', distributorId)
      .maybeSingle()
    return timesSetBefore === timesSet ? storeWeekEnd(data?.week_ends_on, error?.message) : RN_WEEK_END
  } catch (cause) {
    return storeWeekEnd(null, String(cause))
  }
}

/** The weekday that closes the week, 0 for Sunday. */
export const rnWeekEndsOn = (): number => RN_WEEK_END
export const rnWeekEndName = (): string => RN_DAYS[RN_WEEK_END]!

/** Days since the last day that closed a week: 0 on such a day, 6 on the day before the next. */
const sinceWeekEnd = (date: string): number => (rnMidday(date).getDay() - RN_WEEK_END + 7) % 7

/** The last day that closed a week, if that was at most `daysBack` days before `date`; otherwise the next one. */
const bookedWithin = (date: string, daysBack: number): string => {
  const since = sinceWeekEnd(date)
  return rnAddDays(date, since <= daysBack ? -since : 7 - since)
}

/** Whether a week of the distributor ends on this day. It has nothing to do with Saturday and Sunday. */
export const rnIsWeekEnd = (date: string | null | undefined): boolean => !!date && sinceWeekEnd(date) === 0

/** Moves a typed date to the nearest day on which a week ends. A text that is no date comes back as it is. */
export const rnSnapWeekEnd = (date: string): string =>
  date && !Number.isNaN(sinceWeekEnd(date)) ? bookedWithin(date, 3) : date

/** Work that is done up to so many days after a week's end is still booked under that week. */
const LATE = 2

/** The week that work of this day is booked under, named by its last day. */
export const rnPayWeek = (date = rnToday()): string => bookedWithin(date, LATE)

/** The weekdays whose work is still booked under the week that ended just before, if weeks end on `weekEndsOn`. */
export const rnLateDays = (weekEndsOn: number): string[] =>
  Array.from({ length: LATE }, (_, i) => RN_DAYS[(weekEndsOn + 1 + i) % 7]!)

/** The week to save with this day's work. Null while the day that closes the weeks isn't known: then the database fills it in. */
export const rnBookedWeek = (date = rnToday()): string | null => (RN_WEEK_END_ERROR ? null : rnPayWeek(date))

/** The next day after today on which a week ends. On the last day of a week, that is the end of the following week, which people plan then. */
export function rnNextWeekEnd(today = rnToday()): string {
  const end = rnPayWeek(today)
  return end > today ? end : rnAddDays(end, 7)
}

/** The latest day on which a week ended: `from` itself, or one of the six days before it. */
export const rnLastWeekEnd = (from = rnToday()): string => bookedWithin(from, 6)

/** The week that the check-in sheet opens on, named by its last day: the one whose end is nearest to `from`. */
export const rnCheckinWeek = (from = rnToday()): string => bookedWithin(from, 3)

/** How many weeks apart the calls on a store can be: the choices that buttons offer. */
export const FREQ_STEPS = [1, 2, 3, 4, 6, 8, 12]
