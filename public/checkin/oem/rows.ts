// Makes the rows of the OEM slips: documents for parts that the manufacturer bills. The goods are worth what the store's price list said on the date
// of the slip. The incentive is written on the slip's own lines.
import { slipValue } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { totOf, usDate } from '../figures.ts'
import { bySeq, closedOn, type Placed } from '../period/order.ts'
import type { PeriodReading } from '../period/reading.ts'

/** A row of the card: one OEM slip. */
export interface OemRow extends Placed {
  id: string
  /** The document's number, or its date if it has no number. */
  no: string
  account_id: string
  /** The day of the call, if that lies in the period. */
  called: string | null
  /** How many units the slip has. */
  qty: number
  /** What the goods are worth by the price list, without the incentive. */
  val: number
  /** The incentive on the slip's lines. */
  inc: number
  /** The parts without a price. Empty if the prices could not be read at all. */
  blind: string[]
  /** Whether this login may not see what the store pays. */
  isHidden: boolean
}

/** All slips, with the sums of their rows: `val` is what the goods are worth, `inc` the incentive. */
export interface Slips {
  rows: OemRow[]
  val: number
  inc: number
  /** How many units all slips have. */
  qty: number
  /** The parts without a price, on all slips. */
  blind: string[]
  /** Whether this login may not see what some of the stores pay. */
  isHidden: boolean
}

/** What the rows are made from: a part of all that was read of a check-in period. */
type OemSource = Pick<PeriodReading, 'done' | 'lines' | 'visits' | 'oemList' | 'oemPrice' | 'oemHidden' | 'unread'>

/** Makes the rows and their sums. `accts`: the stores' names, by id. */
export function oemRows(
  { done, lines, visits, unread, ...prices }: OemSource,
  accts: ReadonlyMap<string, string>,
): Slips {
  const linesOf = grouped(lines, ({ invoice_id }) => invoice_id)
  const arePricesRead = !unread.includes('oemPrice')
  const callsById = new Map(visits.map(call => [call.id, call]))
  const rows = done
    .filter(({ kind }) => kind === 'oem')
    .map((slip): OemRow => {
      const slipLines = linesOf.get(slip.id) ?? []
      const call = callsById.get(slip.visit_id ?? '')
      const { qty, net, blind: unpricedParts, isHidden } = slipValue(slip, slipLines, prices)
      return {
        id: slip.id,
        no: slip.document_no ?? usDate(slip.doc_date),
        acct: accts.get(slip.account_id) ?? '(unknown)',
        account_id: slip.account_id,
        date: closedOn(slip.delivered_at) ?? slip.doc_date,
        called: call?.visit_date ?? null,
        at: slip.delivered_at ?? call?.created_at ?? slip.created_at,
        qty,
        inc: totOf(slipLines, 'incentive_amount'),
        val: net,
        blind: arePricesRead && !isHidden ? unpricedParts : [],
        isHidden,
      }
    })
    .sort(bySeq)
  return {
    rows,
    val: totOf(rows, 'val'),
    inc: totOf(rows, 'inc'),
    qty: totOf(rows, 'qty'),
    blind: rows.flatMap(({ blind }) => blind),
    isHidden: rows.some(({ isHidden }) => isHidden),
  }
}
