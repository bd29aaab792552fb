// What the page reads. A document belongs to a territory by the account's present one: what it did elsewhere before has come along.
import { forIds, rnFetchAll, type Client, type ReadError } from '../data/index.ts'
import { filedWithin, readPrices, rnAddDays, rnCompleted, slipValue, type SlipValue } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import type { Doc } from './state.ts'

interface Query extends PromiseLike<{ data: unknown[] | null; error: ReadError | null; statusText: string }> {
  in(column: string, ids: string[]): unknown
}

/** Without `ids` it is all that the login may see. That is long, so its weeks are read side by side. */
const ofWeeks = <Asked extends Query>(
  weeks: string[],
  ids: string[] | null,
  ask: (from: string, to: string) => Asked,
) =>
  ids
    ? forIds(ids, some => rnFetchAll(() => ask(...filedWithin({ list: weeks })).in('account_id', some) as Asked))
    : forIds(weeks, week => rnFetchAll(() => ask(...filedWithin({ list: week }))), 1)

export const docColumns =
  `id, account_id, kind, status, week_ending, billed_total, cost_total, incentive_total, signed_at, signed_on_paper,
  delivered_at, voided_at` as const

/** Under the week endings that they were filed under, as are the calls. */
export const readDocs = (client: Client, weeks: string[], ids: string[] | null) =>
  ofWeeks(weeks, ids, (from, to) =>
    client.from('rn_invoice_summary').select(docColumns).gte('week_ending', from).lte('week_ending', to),
  )

export const readVisits = (client: Client, weeks: string[], ids: string[] | null) =>
  ofWeeks(weeks, ids, (from, to) =>
    client.from('rn_visits').select('id, account_id, week_ending').gte('week_ending', from).lte('week_ending', to),
  )

export const readSheets = (client: Client, distributor: string) =>
  rnFetchAll(() =>
    client
      .from('rn_week_checkins')
      .select('territory_id, week_ending, submitted_at, ending_mileage')
      .eq('distributor_id', distributor),
  )

/** The old calls of these weeks: one territory's, one account's, or all. */
export const readOldCalls = (client: Client, weeks: string[], scope: { territory_id?: string; account_id?: string }) =>
  rnFetchAll(() =>
    client
      .from('rn_history_visits')
      .select('id, territory_id, account_id, visit_date, cost, cost_incentive')
      .match(scope)
      .gte('visit_date', rnAddDays(weeks[0]!, -6))
      .lte('visit_date', weeks.at(-1)!),
  )

/** What the completed slips are worth that have no value yet. Of a reading that failed nothing is kept, so they are asked for again. */
export async function priceSlips(
  client: Client,
  docs: Doc[],
  known: ReadonlyMap<string, SlipValue>,
): Promise<{ values: [string, SlipValue][]; error: string | null }> {
  const slips = docs.filter(doc => doc.kind === 'oem' && rnCompleted(doc) && !known.has(doc.id))
  if (!slips.length) return { values: [], error: null }
  const reading = forIds(
    slips.map(({ id }) => id),
    some =>
      rnFetchAll(() =>
        client
          .from('rn_invoice_lines')
          .select('id, invoice_id, product_id, part_no, description, qty')
          .in('invoice_id', some),
      ),
  )
  const prices = await readPrices(client, slips, reading)
  if (prices.error) return { values: [], error: prices.error.message }
  const lines = grouped((await reading).data, ({ invoice_id }) => invoice_id)
  return {
    values: slips.map(({ id, account_id }) => [id, slipValue(account_id, lines.get(id) ?? [], prices)]),
    error: null,
  }
}
