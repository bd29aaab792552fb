// Works out where a store's planned calls go when the series of its repeating calls moves to another day, or gets another frequency. It writes
// nothing: `move.ts` does.
import { daysFrom, rnAddDays } from '../../session/index.ts'
import { expectedDates, type Series } from './dates.ts'
import { countsAsCall, type Call } from './plan-changes.ts'

/** The fields of a planned call that may change together with its series. */
export type Planned = Pick<Call, 'id' | 'planned_on' | 'rule_date' | 'pinned' | 'status' | 'sort'>

/** A planned call of a series. `rule_date` is the day that the series wants, and stays if somebody moves the call. */
export const newCall = (day: string): Planned => ({
  id: crypto.randomUUID(),
  planned_on: day,
  rule_date: day,
  pinned: false,
  status: 'planned',
  sort: 0,
})

/**
 * The store's calls, together with calls of its series that are due by `day`, but too far ahead to be in the database yet. Nothing else would add
 * these once the series runs from a later day.
 */
export function withUnwritten(day: string, own: Planned[], series: Series | undefined, today: string): Planned[] {
  /** The days on which the store has a call, and those on which these calls were due. */
  const known = new Set(own.flatMap(({ planned_on, rule_date }) => [planned_on, rule_date]))
  /** The days on which the series wants a call, and has none. */
  const lacking = expectedDates(series, today, day).filter(due => !known.has(due))
  return [...own, ...lacking.map(newCall)]
}

/**
 * Of the planned calls of a store's series, the one that is closest to `day`. When the store is dragged from the list of stores to that day, this
 * call moves there.
 */
export const closestCall = (day: string, own: Planned[], today: string): Planned | undefined =>
  own
    .filter(call => call.status === 'planned' && call.rule_date && call.planned_on >= today)
    .sort((a, b) => Math.abs(daysFrom(a.planned_on, day)) - Math.abs(daysFrom(b.planned_on, day)))[0]

/**
 * The database takes one row for a store and a day, so of two calls on a day only the first stays. A skipped call (`skipped`) goes to the day that it
 * was due, or to the next free one.
 */
function onePerDay(calls: Planned[], skipped: Planned[]): Planned[] {
  const takenDays = new Set<string>()
  const takeDay = (day: string) => !takenDays.has(day) && !!takenDays.add(day)
  return [
    ...calls.filter(({ planned_on }) => takeDay(planned_on)),
    ...skipped.map(one => {
      let free = one.rule_date ?? one.planned_on
      while (!takeDay(free)) free = rnAddDays(free, 1)
      return free === one.planned_on ? one : { ...one, planned_on: free }
    }),
  ]
}

/**
 * Puts `call` on `day`, and the later calls of its series after it, as far apart as the frequency says. Earlier calls stay where they are. So do
 * calls that were moved by hand, which still count as their occurrence of the series. Skipped calls stay skipped.
 */
export function shiftSeries(calls: Planned[], series: Series, call: Planned, day: string, today: string): Planned[] {
  /** The store's calls, also those of its series that have no row yet. */
  const own = withUnwritten(call.planned_on, calls, series, today)
  /** Calls of the series that were due after this day move along with `call`. It is the day of `call` or, if that has passed, yesterday. */
  const from = [call.planned_on, rnAddDays(today, -1)].sort()[1]!
  const isNext = (one: Planned) => one !== call && one.status !== 'done' && !!one.rule_date && one.rule_date > from
  /** The later calls of the series, which follow `call`. */
  const next = own.filter(isNext)
  /** The calls that don't follow `call`. */
  const others = own.filter(one => one !== call && !isNext(one))

  // An occurrence of the series has no row if another call has taken its day. It still counts when the later calls get their new days.
  const dueDays = new Set(own.map(({ rule_date }) => rule_date))
  /** The day on which the last of the later calls was due. */
  const last =
    next
      .map(({ rule_date }) => rule_date!)
      .sort()
      .at(-1) ?? from
  /** The days on which the series wants a call, but for which there is no row. */
  const unwritten = expectedDates(series, rnAddDays(from, 1), last).filter(due => !dueDays.has(due))
  /** The later calls, sorted by the day on which they were due. The first one moves to the first day of the series after `day`, and so on. */
  const inOrder = [...next, ...unwritten.map(newCall)].sort((a, b) => a.rule_date!.localeCompare(b.rule_date!))
  /** The day to which a later call moves. */
  const newDay = (one: Planned) => rnAddDays(day, (inOrder.indexOf(one) + 1) * 7 * series.call_frequency_weeks!)

  /** Whether somebody has moved the call away from the day that the series wants. */
  const isMoved = (one: Planned) => countsAsCall(one) && one.planned_on !== one.rule_date
  /** The calls as they are to be, without those that follow `call` to a new day. */
  const staying = [
    // Some of the calls that stay are no longer wanted by the series. They get a pin, or they would be deleted when the plan is next read.
    ...others.map(one =>
      one.status === 'planned' && one.rule_date && one.rule_date >= day ? { ...one, pinned: true } : one,
    ),
    ...next.filter(isMoved).map(one => ({ ...one, rule_date: newDay(one) })),
    call.status === 'planned' ? { ...call, planned_on: day, rule_date: day, pinned: false } : call,
  ]
  /** The calls that follow `call`, on their new days. */
  const following = next
    .filter(one => !isMoved(one))
    .map(one => ({ ...one, planned_on: newDay(one), rule_date: newDay(one) }))
  return onePerDay(
    [...staying.filter(countsAsCall), ...following.filter(countsAsCall)],
    [
      ...staying.filter(one => !countsAsCall(one) && (one.rule_date ?? one.planned_on) < day),
      ...following.filter(one => !countsAsCall(one)),
    ],
  )
}

/**
 * The store's planned calls after its frequency was changed on the card of `call`: the new series begins with this call. If the frequency was taken
 * away (`weeks` is null), the call stays as a single one.
 */
export function withFrequency(
  calls: Planned[],
  series: Series | undefined,
  call: Planned,
  weeks: number | null,
  today: string,
): Planned[] {
  if (weeks && weeks === series?.call_frequency_weeks) return shiftSeries(calls, series, call, call.planned_on, today)
  /** What changes on `call`: it becomes the first one of the new series, or a single one. */
  const rule = weeks ? { rule_date: call.planned_on, pinned: false } : { rule_date: null, pinned: true }
  return withUnwritten(weeks ? call.planned_on : today, calls, series, today).map(one =>
    one === call && one.status === 'planned' ? { ...one, ...rule } : one,
  )
}
