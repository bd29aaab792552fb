// Saves how often a store is called, or from which day on, together with the planned calls that change with it.
import { asJson } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import type { Answer } from '../change.ts'
import { DAY_TAKEN } from '../message.ts'
import { frequencyOf, page } from '../state.ts'
import { closestCall, newCall, shiftSeries, withUnwritten, type Planned } from './follow.ts'

/** Whether the store's repeating calls run from this day, by the plan that was last read. */
export const seriesRunsFrom = (account: string, day: string): boolean =>
  !!frequencyOf(account) && page.SETTINGS.get(account)?.call_anchor === day

export const callsOf = (account: string): Planned[] => page.CALLS.filter(({ account_id }) => account_id === account)

/**
 * Saves the series and its calls together. If somebody has changed the series or one of the calls since this page read them, nothing is written and
 * no row comes back. `weeks` is null if the store gets no frequency, and `day` if the series keeps its day.
 */
export async function changeSeries(
  account: string,
  weeks: number | null,
  day: string | null,
  calls: Planned[],
): Promise<Answer> {
  /** The store's calls as this page has read them. */
  const before = callsOf(account)
  const { call_frequency_weeks = null, call_anchor = null } = page.SETTINGS.get(account) ?? {}
  const { data, ...answer } = await client.rpc('rn_series_change', {
    p_account: account,
    p_seen: { call_frequency_weeks, call_anchor },
    p_series: { call_frequency_weeks: weeks, call_anchor: day ?? call_anchor },
    p_gone: asJson(before.filter(call => !calls.includes(call))),
    p_calls: asJson(calls.filter(call => !before.includes(call))),
  })
  return { ...answer, data: data ? [data] : [] }
}

/** Moves a store's repeating calls: `call` goes to `day`, and the later ones follow it. */
export async function moveSeries(account: string, day: string, call: Planned, own = callsOf(account)): Promise<Answer> {
  const series = page.SETTINGS.get(account)!
  const calls = shiftSeries(own, series, call, day, rnToday())
  if (!calls.some(({ id }) => id === call.id)) return { data: null, error: { message: DAY_TAKEN }, status: 409 }
  return changeSeries(account, series.call_frequency_weeks, day, calls)
}

/** Makes a store's series run from `day`, the day to which the store was dragged. The planned call that is closest to that day moves there. */
export function startSeriesOn(account: string, day: string): Promise<Answer> {
  /** The store's calls, also those of its series that have no row yet. */
  const own = withUnwritten(day, callsOf(account), page.SETTINGS.get(account), rnToday())
  return moveSeries(account, day, closestCall(day, own, rnToday()) ?? newCall(day), own)
}
