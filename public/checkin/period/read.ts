// Reads a period: one territory's by its accounts, or everybody's at once.
import { isLive, type Client, type Row } from '../../data/index.ts'
import {
  filedWithin,
  inWeeks,
  priceTable,
  readPrices,
  rnAddDays,
  rnCompleted,
  type CheckinPeriod,
  type Price,
  type Prices,
} from '../../session/index.ts'
import type { Doc, LostLine, Payment, PeriodReading, Unread } from './reading.ts'
import type { Left } from './slices.ts'

const idsOf = (rows: { id: string }[]): string[] => rows.map(({ id }) => id)

/** What was lent before a period's first day stands on the sheet that was turned in then. */
const sinceOf = ({ end, weeks, start, startKnown }: CheckinPeriod): string =>
  startKnown ? start : rnAddDays(end, 1 - 7 * weeks)

type Paid = Row<'rn_payments'> & Pick<Row<'rn_sheet_payments'>, 'document_no' | 'is_gone'>

interface Found extends Omit<PeriodReading, 'pays' | 'lost' | 'done' | 'unread' | keyof Prices> {
  pays: Paid[]
  lost: (LostLine & { week_ending: string })[]
  accounts: (Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'> & { internal_kind: string | null })[]
  left: Left[]
  lists: { account_id: string; price_list_id: string | null }[]
}

const nothing: Found = {
  allInv: [],
  lines: [],
  spiff: [],
  pays: [],
  earlier: [],
  visits: [],
  lost: [],
  agree: [],
  machines: [],
  accounts: [],
  left: [],
  lists: [],
}

const told = <One>(data: One[]) => ({ data, error: null, statusText: '' })

const asked = (period: CheckinPeriod) => {
  const [p_from, p_to] = filedWithin(period)
  return { p_from, p_to, p_since: sinceOf(period), p_end: period.end }
}

/** What of it counts in these weeks, each with its own. */
function within(period: CheckinPeriod, found: Found) {
  const [allInv, visits] = [inWeeks(period, found.allInv), inWeeks(period, found.visits)]
  const done = allInv.filter(rnCompleted)
  const isDone = new Set(idsOf(done))
  return {
    ...found,
    allInv,
    visits,
    done,
    lines: inWeeks(period, found.lines).filter(({ invoice_id }) => isDone.has(invoice_id)),
    spiff: inWeeks(period, found.spiff),
    pays: withNumbers(inWeeks(period, found.pays), allInv),
    lost: inWeeks(period, found.lost),
  }
}

const all: Unread[] = ['allInv', 'spiff', 'pays', 'visits', 'agree']

/** All that the login may see, but for the lost sales, and its accounts. */
export async function readEverybody(
  client: Client,
  period: CheckinPeriod,
): Promise<PeriodReading & Pick<Found, 'accounts' | 'left'>> {
  const { data, error } = await client.rpc('rn_checkin_period', asked(period), { get: true })
  const found = within(period, error ? nothing : (data as unknown as Found))
  const slips = found.done.filter(({ kind }) => kind === 'oem')
  const {
    isWhole,
    error: _,
    ...prices
  } = await readPrices(client, slips, Promise.resolve(told(found.lines)), told(found.lists))
  const unread: Unread[] = error ? ['accounts', ...all] : []
  if (!isWhole) unread.push('oemPrice')
  return { ...found, ...prices, unread }
}

/** A territory's sheet: as it was turned in or, while it is open, as things stand. */
export async function readSheet(
  client: Client,
  period: CheckinPeriod,
  p_territory: string,
): Promise<PeriodReading & Pick<Found, 'accounts'>> {
  const answer = await client.rpc('rn_checkin_sheet', { p_territory, ...asked(period) }, { get: true })
  const { prices, hidden, ...found } = {
    ...nothing,
    prices: [],
    hidden: [],
    ...(answer.data as unknown as (Found & { prices: Price[]; hidden: string[]; isKept: boolean }) | null),
  }
  return {
    ...within(period, found),
    ...priceTable(found.lists, prices, hidden),
    unread: isLive(answer) ? [] : [...all],
  }
}

/** A check may settle a document of an earlier period. */
function withNumbers(paid: Paid[], ofPeriod: Doc[]): Payment[] {
  const here = new Set(idsOf(ofPeriod))
  return paid.map(({ document_no, is_gone, ...payment }): Payment => {
    if (is_gone) return { ...payment, docGone: true }
    return !payment.invoice_id || here.has(payment.invoice_id) ? payment : { ...payment, docNo: document_no }
  })
}
