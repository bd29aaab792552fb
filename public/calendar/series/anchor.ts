// A series that is given another day to run from.
import { client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { frequencyOf, page } from '../state.ts'
import { dowOf } from '../words.ts'
import { stands, type Account } from './work.ts'

export const runsFrom = (account: string, day: string): boolean =>
  !!frequencyOf(account) && page.SETTINGS.get(account)?.call_anchor === day

/** The frequency stays as it is on file: another page may just have changed it. Where it has taken it away, there is nothing to move. */
export const anchorSeries = ({ id }: Account, day: string) =>
  client
    .from('rn_account_settings')
    .update({ call_anchor: day, call_dow: dowOf(day), updated_at: new Date().toISOString() })
    .eq('account_id', id)
    .gt('call_frequency_weeks', 0)
    .select()

/** Takes off what the series itself has planned from today on. Whatever somebody placed or moved by hand stays, and so does `but`. */
export function clearSeries(account: string, but?: string) {
  const clearing = client
    .from('rn_planned_calls')
    .delete()
    .eq('account_id', account)
    .eq('pinned', false)
    .eq('status', 'planned')
    .gte('planned_on', rnToday())
  return but ? clearing.neq('id', but) : clearing
}

/** Whoever puts a series on a day wants the store called there, also where an occurrence was taken off that day before. */
const bringBack = (account: string, day: string) =>
  client
    .from('rn_planned_calls')
    .update({ status: 'planned', pinned: false, rule_date: day, updated_at: new Date().toISOString() })
    .eq('account_id', account)
    .eq('planned_on', day)
    .eq('status', 'skipped')
    .select('id')

/**
 * The next load writes the calls of the new series, and takes off what is left of the old one. `left` says why something is: the series has
 * moved all the same.
 */
export async function moveSeries(account: Account, day: string) {
  const { id } = account
  if (day >= rnToday() && page.CALLS.some(call => call.account_id === id && call.planned_on === day && !stands(call))) {
    const back = await bringBack(id, day)
    if (back.error) return { ...back, left: null }
  }
  const answer = await anchorSeries(account, day)
  const cleared = answer.data?.length ? await clearSeries(id) : null
  return { ...answer, left: cleared?.status ? cleared.error : null }
}
