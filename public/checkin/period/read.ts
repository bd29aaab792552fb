// Reads what happened in a check-in period: in one territory, or in all at once.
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
import type { LeftStore } from './slices.ts'

const idsOf = (rows: { id: string }[]): string[] => rows.map(({ id }) => id)

/** The first day whose loan agreements belong to the period. Earlier ones are on the previous sheet. */
const sinceOf = ({ end, weeks, start, startKnown }: CheckinPeriod): string =>
  startKnown ? start : rnAddDays(end, 1 - 7 * weeks)

/** A payment with the number of the document that it is for. `is_gone`: that document was deleted. */
type Paid = Row<'rn_payments'> & Pick<Row<'rn_sheet_payments'>, 'document_no' | 'is_gone'>

/** A period as the database answers it. */
interface Found extends Omit<PeriodReading, 'pays' | 'lost' | 'done' | 'unread' | keyof Prices> {
  pays: Paid[]
  lost: (LostLine & { week_ending: string })[]
  accounts: (Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'> & { internal_kind: string | null })[]
  /** The stores that have changed their territory, the earliest change first. */
  left: LeftStore[]
  /** Which price list each store has. */
  lists: { account_id: string; price_list_id: string | null }[]
}

/** Takes the place of the database's answer if none has come. */
const emptyReading: Found = {
  allInv: [],
  lines: [],
  spiff: [],
  pays: [],
  earlier: [],
  visits: [],
  terms: [],
  lost: [],
  agree: [],
  machines: [],
  accounts: [],
  left: [],
  lists: [],
}

/** Rows that are known already, in the form of an answer from the backend. */
const asAnswer = <One>(data: One[]) => ({ data, error: null, statusText: '' })

/** The arguments of the database's functions that read a period. */
const requestFor = (period: CheckinPeriod) => {
  const [p_from, p_to] = filedWithin(period)
  return { p_from, p_to, p_since: sinceOf(period), p_end: period.end }
}

/** Picks the rows that count in the weeks of the period, and notes on each of them in which week it counts. */
function countedIn(period: CheckinPeriod, found: Found) {
  const [allInv, visits] = [inWeeks(period, found.allInv), inWeeks(period, found.visits)]
  const done = allInv.filter(rnCompleted)
  // The ids of the completed documents.
  const doneIds = new Set(idsOf(done))
  return {
    ...found,
    allInv,
    visits,
    done,
    lines: inWeeks(period, found.lines).filter(({ invoice_id }) => doneIds.has(invoice_id)),
    spiff: inWeeks(period, found.spiff),
    pays: withNumbers(inWeeks(period, found.pays), allInv),
    lost: inWeeks(period, found.lost),
    // Sheets that were turned in with an earlier version of Fieldhand don't have the stores' terms of payment.
    terms: found.terms ?? [],
  }
}

/** A sheet as the database answers it. `prices`: for the parts on OEM slips. `hidden`: the price lists that this login can't read. */
type StoredSheet = Found & { prices: Price[]; hidden: string[]; isKept?: boolean }
/** What was read of a territory's period, with its stores. */
type SheetReading = PeriodReading & Pick<Found, 'accounts'>

/** Turns the database's answer into the record from which the page draws a sheet. */
const sheetReading = (period: CheckinPeriod, { prices, hidden, ...found }: StoredSheet): SheetReading => ({
  ...countedIn(period, found),
  ...priceTable(found.lists, prices, hidden),
  unread: [],
})

/** What the page reports as unread if the database didn't answer. */
const allParts: Unread[] = ['allInv', 'spiff', 'pays', 'visits', 'agree']

/** The period of all territories. `kept`: the turned-in sheets, by territory. The rest is what none of them has, as far as the login may see it. */
export interface Everybody extends PeriodReading, Pick<Found, 'accounts' | 'left'> {
  kept: Map<string | null, SheetReading>
}

/** The part of a turned-in sheet that belongs to this period: the sheet may cover other weeks, too. */
function partOf(period: CheckinPeriod, sheet: StoredSheet): SheetReading {
  const [from] = filedWithin(period)
  const reading = sheetReading(period, sheet)
  const agree = reading.agree.filter(({ sheet_date }) => sheet_date >= sinceOf(period) && sheet_date <= period.end)
  // The sheet's payments from weeks before this period.
  const before = sheet.pays.filter(({ week_ending }) => week_ending! < from)
  return { ...reading, agree, earlier: [...reading.earlier, ...before] }
}

/** Reads the period of all territories, without the lost sales. */
export async function readEverybody(client: Client, period: CheckinPeriod): Promise<Everybody> {
  const { data, error } = await client.rpc('rn_checkin_all', requestFor(period), { get: true })
  // `kept`: the turned-in sheets, by territory.
  const { kept: keptSheets, ...rest } = (data ?? { ...emptyReading, kept: null }) as unknown as Found & {
    kept: Record<string, StoredSheet> | null
  }
  const found = countedIn(period, rest)
  const slips = found.done.filter(({ kind }) => kind === 'oem')
  const {
    isWhole,
    error: _,
    ...prices
  } = await readPrices(client, slips, Promise.resolve(asAnswer(found.lines)), asAnswer(found.lists))
  const unread: Unread[] = error ? ['accounts', ...allParts] : []
  if (!isWhole) unread.push('oemPrice')
  const sheets = Object.entries(keptSheets ?? {}).map(([territory, sheet]): [string, SheetReading] => [
    territory,
    partOf(period, sheet),
  ])
  return { ...found, ...prices, unread, kept: new Map(sheets) }
}

/** The sheet of a territory's week: as it was turned in or, while it is open, as things stand. */
export async function readSheet(
  client: Client,
  period: CheckinPeriod,
  p_territory: string,
  p_week = period.end,
): Promise<SheetReading> {
  const answer = await client.rpc('rn_checkin_sheet', { p_territory, ...requestFor(period), p_week }, { get: true })
  const reading = sheetReading(period, {
    ...emptyReading,
    prices: [],
    hidden: [],
    ...(answer.data as unknown as StoredSheet | null),
  })
  return { ...reading, unread: isLive(answer) ? [] : [...allParts] }
}

/** Adds the document's number to payments for documents of another period, or notes that the document was deleted. */
function withNumbers(paid: Paid[], docsOfPeriod: Doc[]): Payment[] {
  const here = new Set(idsOf(docsOfPeriod))
  return paid.map(({ document_no, is_gone, ...payment }): Payment => {
    if (is_gone) return { ...payment, docGone: true }
    return !payment.invoice_id || here.has(payment.invoice_id) ? payment : { ...payment, docNo: document_no }
  })
}
