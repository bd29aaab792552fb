// The queries that read a week's payouts.
import { forIds, rnFetchAll, type Client, type ReadResult } from '../data/index.ts'
import { filedWithin, rnMidday } from '../session/index.ts'
import { newSince } from './people/rows.ts'
import type { Account, CashClaim, EarlierCopy, Payout } from './state.ts'

/** A week's payouts at all stores that the login may see, and the stores themselves. */
export async function readEveryPayout(
  client: Client,
  week: string,
): Promise<ReadResult & { data: { accounts: Account[]; lines: Payout[] } }> {
  const [p_from, p_to] = filedWithin({ list: [week] })
  const { data, error, statusText } = await client.rpc('rn_payouts', { p_from, p_to }, { get: true })
  const found = (data ?? { accounts: [], lines: [] }) as unknown as { accounts: Account[]; lines: Payout[] }
  return { data: found, error, statusText }
}

/** The payouts of the stores that are on a territory now, including those from when they were on another one. */
export function readPayouts(client: Client, week: string, accounts: string[]) {
  const [from, to] = filedWithin({ list: [week] })
  return forIds(accounts, some =>
    rnFetchAll(
      () =>
        client
          .from('rn_spiff_lines')
          .select(
            `id, account_id, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid, list_week,
            rn_spiff_runs!inner(week_ending),
            rn_account_employees(account_number, employee_id, address, city, state, postal_code, created_at, source, email, phone, dob)`,
          )
          .gte('rn_spiff_runs.week_ending', from)
          .lte('rn_spiff_runs.week_ending', to)
          .in('rn_spiff_runs.account_id', some),
      ['payee_name', 'id'],
    ),
  )
}

/** Who has copied the week's payouts for the bank. Each store counts for the territory that it is on now. */
export async function readCopies(
  client: Client,
  p_week: string,
  p_territory?: string,
): Promise<ReadResult & { data: EarlierCopy[] }> {
  const { data, error, statusText } = await client.rpc('rn_payouts_told', { p_week, p_territory }, { get: true })
  return { data: (data ?? []) as unknown as EarlierCopy[], error, statusText }
}

/** The cash that reps claim back with this week's check-in: of one territory, or of all that the login may see. */
export async function readCash(
  client: Client,
  week: string,
  p_territory?: string,
): Promise<ReadResult & { data: CashClaim[] }> {
  const [p_from, p_to] = filedWithin({ list: [week] })
  const { data, error, statusText } = await client.rpc('rn_sheet_cash', { p_from, p_to, p_territory }, { get: true })
  return { data: (data ?? []) as unknown as CashClaim[], error, statusText }
}

/** The week's runs: what each store has entered for it. */
export function readRuns(client: Client, week: string, accounts: string[]) {
  const [from, to] = filedWithin({ list: [week] })
  return forIds(accounts, some =>
    rnFetchAll(
      () =>
        client
          .from('rn_spiff_runs')
          .select('id, account_id, run_date, week_ending, updated_at')
          .gte('week_ending', from)
          .lte('week_ending', to)
          .in('account_id', some),
      ['run_date', 'id'],
    ),
  )
}

/** Earlier payments to people who were added to a store's People card lately. Only these people can be new to the bank. */
export const readEarlier = (client: Client, week: string, accounts: string[]) =>
  forIds(accounts, some =>
    rnFetchAll(() =>
      client
        .from('rn_spiff_lines')
        .select('id, employee_id, rn_spiff_runs!inner(week_ending), rn_account_employees!inner(created_at)')
        .lt('rn_spiff_runs.week_ending', filedWithin({ list: [week] })[0])
        .gte('rn_account_employees.created_at', rnMidday(newSince(week)).toISOString())
        .in('account_id', some),
    ),
  )
