// What a territory's check-in sheet says was sold in its period: as it was turned in or, while it is open, as things stand.
import type { Client, Row } from '../data/index.ts'
import {
  filedWithin,
  inWeeks,
  priceTable,
  rnCompleted,
  rnVoid,
  slipValue,
  totOf,
  type CheckinPeriod,
  type Price,
  type SheetPayout,
  type SlipValue,
} from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import { callSales, saleOf, type Sale } from './sales.ts'
import type { Slip } from './state.ts'

/** A payout on the check-in sheet. */
type Paid = Pick<SheetPayout, 'week_ending' | 'method' | 'paid'>

export interface SheetSales {
  /** Documents, OEM slips and calls, one entry for each: a week's sums are made from them. */
  sales: Sale[]
  /** What each slip for the manufacturers' parts is worth, by the prices that came with the check-in sheet. */
  slips: SlipValue[]
  /** What was billed for incentives, and what was paid out by card and by check. */
  incentive: number
  paid: Paid[]
  /** How many documents still have to be signed or handed over. */
  waiting: number
}

/** A line of a document, with the week in which the check-in sheet lists it. */
type Line = Pick<
  Row<'rn_invoice_lines'>,
  'invoice_id' | 'product_id' | 'part_no' | 'description' | 'qty' | 'net_amount' | 'incentive_amount' | 'amount'
> & { week_ending: string }

/** The database's answer for a check-in sheet without any rows. */
const emptySheet = {
  accounts: [] as { id: string; internal_kind: string | null }[],
  /** All documents on the check-in sheet, whatever their kind. */
  allInv: [] as Slip[],
  lines: [] as Line[],
  /** The payouts on the check-in sheet, also cash for earlier weeks that was entered after those weeks had been turned in. */
  spiff: [] as Paid[],
  visits: [] as { account_id: string; week_ending: string }[],
  /** Which price list each account has. */
  lists: [] as { account_id: string; price_list_id: string | null }[],
  prices: [] as Price[],
  /** The ids of the price lists that this login can't read. */
  hidden: [] as string[],
}

function salesOn(period: CheckinPeriod, answer: typeof emptySheet): SheetSales {
  const thrownAway = new Set(answer.accounts.flatMap(({ id, internal_kind }) => (internal_kind ? id : [])))
  const inPeriod = <Found extends { account_id: string; week_ending: string | null }>(rows: Found[]) =>
    inWeeks(period, rows).filter(({ account_id }) => !thrownAway.has(account_id))
  /** The period's documents, without those of throw-away accounts. */
  const papers = inPeriod(answer.allInv)
  // A document that was voided after its check-in sheet was turned in is on a later one, too, with amounts below 0. So its lines are grouped by week.
  const lines = grouped(inWeeks(period, answer.lines), line => `${line.invoice_id} ${line.week_ending}`)
  const completed = papers
    .filter(rnCompleted)
    .map(paper => ({ ...paper, lines: lines.get(`${paper.id} ${paper.week_ending}`) ?? [] }))
  const prices = priceTable(answer.lists, answer.prices, answer.hidden)
  const slips = completed
    .filter(({ kind }) => kind === 'oem')
    .map(slip => ({ ...slip, ...slipValue(slip, slip.lines, prices) }))
  /** The completed documents with regular sales. */
  const sold = completed.filter(({ kind }) => kind !== 'oem')
  return {
    sales: [
      ...sold.map(({ week_ending, lines: of }) =>
        saleOf({ week_ending, reg: totOf(of, 'amount'), regNet: totOf(of, 'net_amount') }),
      ),
      ...slips.map(({ week_ending, gross, net }) => saleOf({ week_ending, oem: gross, oemNet: net })),
      ...callSales(inPeriod(answer.visits)),
    ],
    slips,
    incentive: totOf(
      completed.flatMap(paper => paper.lines),
      'incentive_amount',
    ),
    paid: inWeeks(period, answer.spiff).filter(({ method }) => method !== 'cash'),
    waiting: papers.filter(paper => !rnVoid(paper) && !rnCompleted(paper)).length,
  }
}

/** Reads what a territory's check-in sheet has for a period. */
export async function readSheet(client: Client, period: CheckinPeriod, p_territory: string) {
  const [p_from, p_to] = filedWithin(period)
  const { data, ...answer } = await client.rpc(
    'rn_checkin_sheet',
    { p_territory, p_from, p_to, p_since: p_from, p_end: period.end },
    { get: true },
  )
  return { ...answer, data: salesOn(period, { ...emptySheet, ...(data as Partial<typeof emptySheet> | null) }) }
}
