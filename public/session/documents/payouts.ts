// What stores paid their people, by the week in which it counts.
import { forIds, rnFetchAll, type Client } from '../../data/index.ts'
import { filedWithin, weekAmong } from '../dates/dates.ts'
import type { CheckinPeriod } from '../dates/periods.ts'

/** One week, or a period: what was turned in before its first day stays there. */
type Weeks = Pick<CheckinPeriod, 'list'> & Partial<Pick<CheckinPeriod, 'start' | 'startKnown'>>

/** Each payment comes with the week that it counts in. Without `ids` it is all that the login may see. */
export async function readPaid(client: Client, { list, start, startKnown }: Weeks, ids: string[] | null) {
  const [from, to] = filedWithin(list)
  const ask = () =>
    client
      .from('rn_spiff_lines')
      .select('id, account_id, employee_id, payee_name, paid, method, payout_type, rn_spiff_runs!inner(week_ending)')
      .gte('rn_spiff_runs.week_ending', startKnown && start! > from ? start! : from)
      .lte('rn_spiff_runs.week_ending', to)
  const answer = await (ids ? forIds(ids, some => rnFetchAll(() => ask().in('account_id', some))) : rnFetchAll(ask))
  const data = answer.data.flatMap(line => {
    const week_ending = weekAmong(list, line.rn_spiff_runs.week_ending!)
    return week_ending ? { ...line, rn_spiff_runs: { week_ending } } : []
  })
  return { ...answer, data }
}
