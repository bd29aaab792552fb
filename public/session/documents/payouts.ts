// Reads what stores paid their people, each payout with its week.
import { forIds, rnFetchAll, type Client } from '../../data/index.ts'
import { filedWithin, weekOf, type Weeks } from '../dates/filed.ts'

/**
 * Reads the payouts of these weeks, each with its week. Cash that was handed over after its week was turned in counts in that week here, although a
 * later check-in sheet has it. `ids`: the stores; null for all that the login may see.
 */
export async function readPayoutLines(client: Client, weeks: Weeks, ids: string[] | null) {
  const [from, to] = filedWithin(weeks)
  const ask = () =>
    client
      .from('rn_spiff_lines')
      .select('id, account_id, employee_id, payee_name, paid, method, payout_type, rn_spiff_runs!inner(week_ending)')
      .gte('rn_spiff_runs.week_ending', from)
      .lte('rn_spiff_runs.week_ending', to)
  // Sorted by `run_id`: a run is one store's list of payouts, and a week has few of them. Sorted by store or by id, the database would go through all
  // that was ever paid.
  const answer = await (ids
    ? forIds(ids, some => rnFetchAll(() => ask().in('rn_spiff_runs.account_id', some), ['run_id', 'id']))
    : rnFetchAll(ask, ['run_id', 'id']))
  const data = answer.data.flatMap(line => {
    const week_ending = weekOf(weeks, line.rn_spiff_runs.week_ending!)
    return week_ending ? { ...line, rn_spiff_runs: { week_ending } } : []
  })
  return { ...answer, data }
}

/**
 * Payouts of one store as a check-in sheet has them: those of one week with the same method and type are added up. Cash that was handed over after
 * its week was turned in is on the next sheet.
 */
export interface SheetPayout {
  /** The id of one of the payouts that `paid` adds up. */
  id: string
  account_id: string
  /** The week in which the payouts count. For cash that was handed over late, that is a later week than the one in which it was paid. */
  week_ending: string
  /** The week ending in the database. If weeks ended on another weekday then, it is some days off the week in which the payouts count. */
  filed: string
  /** The week in which the payouts were paid. */
  paid_week: string
  /** The sum of the payouts, in dollars. */
  paid: number
  /** `cash` if the rep has paid it, `card` or `check` if the bank sends it. */
  method: string | null
  /** “Spiff”, “Rebate”, or the name of a maker of OEM parts. */
  payout_type: string | null
  /** The id of the turned-in sheet on which the rep claims this cash back; null if it is on none yet. */
  claimed_on: string | null
}
