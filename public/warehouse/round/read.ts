// Reads the driver's round: the deliveries that still have to go out, and those that are completed.
import { batches } from '../../data/index.ts'
import { client, early, newest } from '../../page/index.ts'
import { changed, page, type Delivery } from '../state.ts'
import { readGone } from './gone.ts'

/** The columns of `rn_delivery_queue` without the large signature. A new column of that view has to be added here. */
const QUEUE_COLS = `id, distributor_id, kind, status, doc_date, document_no, customer_no, customer_po, territory_id, ordered_at, pulled_at, pulled_by,
  pulled_by_name, warehouse_confirmed_at, delivered_by, delivered_by_name, bill_to_name, bill_to_address, bill_to_city, bill_to_state,
  bill_to_postal_code, ship_to_name, ship_to_address, ship_to_city, ship_to_state, ship_to_postal_code, ship_to_ref, received_by, delivered_at,
  signed_at, sent_at, printed_at, signed, signed_on_paper, line_count, tax_amount, order_total, may_see_prices, rides_on, salesperson`

/**
 * Reads the deliveries. One answer has 1000 rows at most, so those that still have to go out (`ordered`) come before the completed ones (`signed`).
 * Those of one day are sorted by number and id, so that they don't change places when one of them is saved.
 */
export const readRound = early(async () =>
  client
    .from('rn_delivery_queue')
    .select(QUEUE_COLS)
    .order('status')
    .order('doc_date', { ascending: false })
    .order('document_no')
    .order('id'),
)

/** Reads the names of territories that are not known yet. Answers whether that worked. */
async function nameTerritories(round: Pick<Delivery, 'territory_id'>[]): Promise<boolean> {
  const unknown = new Set(
    round.flatMap(({ territory_id }) => (territory_id && !page.TERRN.has(territory_id) ? territory_id : [])),
  )
  const answers = await Promise.all(
    batches([...unknown]).map(ids => client.from('territories').select('id, name').in('id', ids)),
  )
  for (const { id, name } of answers.flatMap(({ data }) => data ?? [])) page.TERRN.set(id, name)
  return answers.every(({ error }) => !error)
}

/** Reads the driver's round: at the start, and after every change to a delivery. */
export const loadRound = newest(
  () => Promise.all([readRound(), readGone()]),
  async ([{ data, error }, gone]) => {
    const isNamed = await nameTerritories([...(data ?? []), ...(gone ?? [])])
    if (data) page.ROUND = data
    if (gone) page.GONE = gone
    page.ROUND_UNREAD = error?.message ?? ''
    page.MONEY = page.ROUND.some(({ order_total }) => order_total !== null)
    await changed('round')
    return !error && isNamed
  },
)
