// Reads every call on one dealer in a year: from the old runsheets up to their last call, and from this system's own documents after it.
import { rnFetchAll } from '../../../data/index.ts'
import { client } from '../../../page/index.ts'
import { rnCompleted, totOf } from '../../../session/index.ts'
import { grouped } from '../../../theme/index.ts'
import { onSheets } from '../../rows.ts'
import type { Dealer } from '../../state.ts'

/** A call on a dealer, and what the dealer bought on it. */
export interface Call {
  date: string
  /** What the dealer bought on the call. `total` includes the incentives that are billed with the goods and paid back to the dealer's people. */
  cost: number
  total: number
  /** How many units the dealer bought; null if nobody wrote that down. */
  units: number | null
  /** The documents that bill the call. Only for a call that is known from this system's own documents. */
  documents?: { no: string | null; isTest: boolean }[]
}

const callOf = (date: string, cost: unknown, total: unknown, units: number | null): Call => {
  const net = Number(cost) || 0
  return { date, cost: net, total: Math.max(net, Number(total) || 0), units: units === null ? null : Number(units) }
}

/** Reads a dealer's calls of one year from the old runsheets. `last`: the day of its last call there, in any year. */
async function readSheets({ key }: Dealer, year: number) {
  const { territory_code, dealer_name } = onSheets(key)
  const askCalls = <Columns extends string>(columns: Columns) => {
    const request = client.from('rn_history_visits').select(columns).eq('dealer_name', dealer_name)
    return territory_code === null ? request.is('territory_code', null) : request.eq('territory_code', territory_code)
  }
  const [visits, { data, error }] = await Promise.all([
    rnFetchAll(() =>
      askCalls('id, visit_date, units, cost, cost_incentive')
        .gte('visit_date', `${year}-01-01`)
        .lte('visit_date', `${year}-12-31`),
    ),
    askCalls('visit_date').order('visit_date', { ascending: false }).limit(1),
  ])
  return { visits: visits.data, last: data?.[0]?.visit_date, error: visits.error ?? error }
}

/** Reads a store's completed documents of one year. `after`: the day of its last call on the old runsheets; only later documents count. */
async function readDocuments(account: string, year: number, after: string | undefined, withTest: boolean) {
  /** `notPurchases`: documents for machines and gifts, read only to leave them out. */
  const [documents, notPurchases] = await Promise.all([
    rnFetchAll(() => {
      const request = client
        .from('rn_invoice_summary')
        .select(
          'id, visit_id, doc_date, document_no, units, cost_total, billed_total, signed_at, signed_on_paper, delivered_at, voided_at, status, is_test',
        )
        .eq('account_id', account)
        .eq('kind', 'product')
        .gte('doc_date', `${year}-01-01`)
        .lte('doc_date', `${year}-12-31`)
      return after ? request.gt('doc_date', after) : request
    }),
    rnFetchAll(() =>
      client.from('rn_invoices').select('id').eq('account_id', account).in('product_kind', ['equipment', 'promo']),
    ),
  ])
  const notPurchased = new Set<string | null>(notPurchases.data.map(({ id }) => id))
  const data = documents.data.filter(one => rnCompleted(one) && (withTest || !one.is_test) && !notPurchased.has(one.id))
  return { data, error: documents.error ?? notPurchases.error }
}

type Billing = Awaited<ReturnType<typeof readDocuments>>['data'][number]

/**
 * Makes a call of all documents that bill it. Its day is that of the first one, as in the months (`private.keep_purchases`). A document without a call
 * counts as one.
 */
const billedCalls = (documents: Billing[]): Call[] =>
  [...grouped(documents, ({ visit_id, id }) => visit_id ?? id).values()].map(billings => {
    const inOrder = billings.toSorted((a, b) => (a.doc_date < b.doc_date ? -1 : Number(a.doc_date > b.doc_date)))
    const total = (column: 'cost_total' | 'billed_total' | 'units') => totOf(inOrder, column)
    return {
      ...callOf(inOrder[0]!.doc_date, total('cost_total'), total('billed_total'), total('units')),
      documents: inOrder.map(({ document_no, is_test }) => ({ no: document_no, isTest: !!is_test })),
    }
  })

export async function readCalls(
  dealer: Dealer,
  year: number,
  withTest: boolean,
): Promise<{ data: Call[]; error: string | null }> {
  const sheets = dealer.isLiveOnly ? { visits: [], last: undefined, error: null } : await readSheets(dealer, year)
  // If the runsheets could not be read, no documents are read either: only those after the last call on the runsheets count, and its day is unknown.
  const documents =
    dealer.account_id && !sheets.error
      ? await readDocuments(dealer.account_id, year, sheets.last, withTest)
      : { data: [], error: null }
  const data = [
    ...sheets.visits.map(one => callOf(one.visit_date, one.cost, one.cost_incentive, one.units)),
    ...billedCalls(documents.data),
  ].sort((a, b) => (a.date === b.date ? 0 : a.date < b.date ? -1 : 1))
  const error = sheets.error ?? documents.error
  return { data, error: error?.message ?? null }
}
