// A series that is given another day to run from.
import { client, refusal } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { dowOf } from '../words.ts'
import type { Account } from './work.ts'

/** The frequency stays as it is on file: another page may just have changed it. */
export const anchorSeries = ({ id: account_id, distributor_id }: Account, day: string) =>
  client.from('rn_account_settings').upsert({
    account_id, distributor_id, call_anchor: day, call_dow: dowOf(day), updated_at: new Date().toISOString(),
  }, { onConflict: 'account_id' }).select()

/** Takes off what the series itself has planned from today on. Whatever somebody placed or moved by hand stays. */
export const clearSeries = (account: string) => client.from('rn_planned_calls').delete()
  .eq('account_id', account).eq('pinned', false).eq('status', 'planned').gte('planned_on', rnToday())

/** The next load writes the calls of the new series. Answers why the series stays where it is; null when it moved. */
export async function moveSeries(account: Account, day: string): Promise<string | null> {
  const why = refusal(await anchorSeries(account, day))
  if (!why) await clearSeries(account.id)
  return why
}
