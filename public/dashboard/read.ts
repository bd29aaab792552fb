// Reads sales, calls and check-in sheets. A document counts for the territory that its account belongs to now, even if the account was elsewhere at
// the time.
import { forIds, rnFetchAll, type Client, type ReadResult } from '../data/index.ts'
import { inWeeks, readPrices, rnAddDays, rnCompleted, slipValue, type SlipValue, type Weeks } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import type { SalesFigures, Slip } from './state.ts'

/**
 * Reads what was sold, and how many calls were made, by the week endings that they were filed under. Without a territory, it reads all that the login
 * may see.
 */
export async function readSales(
  client: Client,
  p_from: string,
  p_to: string,
  territory: string | null,
): Promise<ReadResult & { data: SalesFigures }> {
  const params = territory ? { p_from, p_to, p_territory: territory } : { p_from, p_to }
  const { data, error, statusText } = await client.rpc('rn_tracker_weeks', params, { get: true })
  return { data: (data as SalesFigures | null) ?? { weeks: [], slips: [] }, error, statusText }
}

/** Picks the figures that belong to `weeks`, and gives each row its week. */
export const salesIn = (weeks: Weeks, told: SalesFigures): SalesFigures => ({
  weeks: inWeeks(weeks, told.weeks),
  slips: inWeeks(weeks, told.slips),
})

/** Reads the check-in sheets of all territories. */
export const readSheets = (client: Client, distributor: string) =>
  rnFetchAll(
    () =>
      client
        .from('rn_week_checkins')
        .select('territory_id, week_ending, submitted_at, ending_mileage')
        .eq('distributor_id', distributor),
    ['territory_id', 'week_ending'],
  )

/** Reads the calls on the old runsheets in these weeks: one territory's, one account's, or all. */
export const readOldCalls = (client: Client, weeks: string[], scope: { territory_id?: string; account_id?: string }) =>
  rnFetchAll(() =>
    client
      .from('rn_history_visits')
      .select('id, territory_id, account_id, visit_date, cost, cost_incentive')
      .match(scope)
      .gte('visit_date', rnAddDays(weeks[0]!, -6))
      .lte('visit_date', weeks.at(-1)!),
  )

/** Reads what completed OEM slips are worth, except those in `known`. After an error it answers no value at all, so that all are asked for again. */
export async function priceSlips(
  client: Client,
  docs: Slip[],
  known: ReadonlyMap<string, SlipValue>,
): Promise<{ values: [string, SlipValue][]; error: string | null }> {
  /** The completed slips whose value isn't known yet. */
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
    values: slips.map(slip => [slip.id, slipValue(slip, lines.get(slip.id) ?? [], prices)]),
    error: null,
  }
}
