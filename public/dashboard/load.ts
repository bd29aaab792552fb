// Reads the Sales Tracker's figures for the weeks that were chosen, and has them drawn.
import { isLive, type ReadResult } from '../data/index.ts'
import { client, early, newest, tell } from '../page/index.ts'
import {
  filedWithin,
  periodOf,
  readPayoutLines,
  RN_SHEETS_ERROR,
  rnCheckinWeek,
  rnLoadPeriods,
  rnPayWeek,
  totOf,
} from '../session/index.ts'
import { $, assign, device, rnLoading, withAnd } from '../theme/index.ts'
import { readOldCalls, readSales, readSheets, salesIn } from './read.ts'
import { cardsOf } from './runsheets.ts'
import { readSheet } from './sheet.ts'
import { loadSlipValues } from './slips.ts'
import { spanWeeks } from './span.ts'
import { changed, page, type RepWeek, type SalesFigures, type Unread } from './state.ts'

/** Where the device keeps how many weeks were chosen. */
const spanKey = 'rn.dashSpan'
const spanBox = () => $<HTMLSelectElement>('span')

/** Sets the box for the weeks to what was last chosen on this device, or else to 13 weeks. */
function restoreSpan(): void {
  spanBox().value = device.read(spanKey) ?? ''
  if (!spanBox().value) spanBox().value = '13'
}

/**
 * Calls `load` when other weeks are chosen. The device keeps the choice, for territories and accounts alike. If somebody else signs in on the open
 * page, their `load` takes the place of the earlier one.
 */
export function followSpan(load: () => unknown): void {
  restoreSpan()
  spanBox().onchange = () => {
    device.write(spanKey, spanBox().value)
    void load()
  }
}

/** The last days of the weeks that are chosen on the page, oldest first. */
export const chosenWeeks = (): string[] => spanWeeks(spanBox().value)

/** These weeks, or the present one if there are none: in the first days of a year, "year to date" has no week yet. */
const weeksOrThis = (weeks: string[]): string[] => (weeks.length ? weeks : [rnPayWeek()])

/** Reads which weeks were turned in with check-in sheets. It can begin early, because the answer doesn't depend on what the page shows. */
export const askPeriods = early((distributor: string) => rnLoadPeriods(client, distributor))

const uniqueWeeks = (weeks: string[]) => [...new Set(weeks)].sort()

/** The sales between two week endings: of one territory or, for null, of all. */
const askSales = early((from: string, to: string, territory: string | null) => readSales(client, from, to, territory))

/** On the page of all territories, requests the sales early: before the accounts have been read. */
export function beginSales(): void {
  restoreSpan()
  if (page.ORG) askSales.begin(...filedWithin({ list: weeksOrThis(chosenWeeks()) }), null)
}

/**
 * New values for the page's record. `unread`: what the backend has not answered, even where the device's copy stands in for it. `UNREAD` names only
 * what is missing altogether.
 */
type Found = Partial<typeof page> & { unread: string[] }

/** Leaves out throw-away accounts: the page of one territory shows its figures without them. */
function reportedOf({ weeks, slips }: SalesFigures): SalesFigures {
  const shown = new Set(page.ACCTS.map(({ id }) => id))
  return {
    weeks: weeks.filter(({ is_internal }) => !is_internal),
    slips: slips.filter(({ account_id }) => shown.has(account_id)),
  }
}

async function readPeriod(): Promise<Found> {
  const { ME, TERR, ACCTS } = page
  const WEEKS = chosenWeeks()
  /** The ids of the territory's accounts; null on the page of all territories. */
  const ids = TERR && ACCTS.map(({ id }) => id)
  const readingSheets = readSheets(client, ME!.distributor_id!)
  await askPeriods(ME!.distributor_id!)
  const week = rnPayWeek()
  /** The check-in period, the same that the Check-in page opens on; null on the page of all territories. */
  const per = TERR && periodOf(rnCheckinWeek(), TERR.id)
  /** The weeks to read: those that are chosen and, for a single territory, the present one. */
  const weeks = TERR ? uniqueWeeks([...WEEKS, week]) : weeksOrThis(WEEKS)
  /**
   * `answer`: what was sold. `sheet`: the territory's present check-in sheet. `sheets`: those of all territories. `spiff`: the payouts of the present
   * week. `oldCalls`: the calls on the old runsheets.
   */
  const [answer, sheet, sheets, spiff, oldCalls] = await Promise.all([
    askSales(...filedWithin({ list: weeks }), TERR?.id ?? null),
    per && readSheet(client, per, TERR.id),
    readingSheets,
    ids && readPayoutLines(client, { list: [week] }, ids),
    WEEKS.length ? readOldCalls(client, WEEKS, TERR ? { territory_id: TERR.id } : {}) : null,
  ])
  /** What was sold; for a single territory, without its throw-away accounts. */
  const sales = TERR ? reportedOf(answer.data) : answer.data
  /** Why some OEM slips have no value; null when all have one. */
  const OEM_ERR = await loadSlipValues(sales.slips)
  const REP: RepWeek | null = per &&
    sheet &&
    spiff && {
      week,
      per,
      sheet: sheet.data,
      collected: totOf(salesIn({ list: [week] }, sales).weeks, 'incentive'),
      spiff: spiff.data,
      // An error with the check-in sheets is shown, too: without them every period looks open.
      err: (answer.error ?? sheet.error ?? spiff.error)?.message ?? RN_SHEETS_ERROR,
    }
  /** For each thing that was read: its name in messages, its answer, and whether nothing at all is known of it. */
  const answers: [Unread, ReadResult, isNone: boolean][] = [
    ['the documents and calls', answer, !!answer.error],
    ['the check-in sheets', sheets, !!sheets.error && !sheets.data.length],
  ]
  return {
    WEEKS,
    DATA: salesIn({ list: WEEKS }, sales),
    SHEETS: sheets.data,
    UNREAD: answers.flatMap(([what, , isNone]) => (isNone ? what : [])),
    REP,
    OEM_ERR,
    CARDS: oldCalls && !oldCalls.error ? cardsOf(oldCalls.data, WEEKS) : [],
    CARD_ERR: oldCalls?.error?.message ?? null,
    unread: answers.flatMap(([what, answer]) => (isLive(answer) ? [] : what)),
  }
}

async function read(): Promise<Found> {
  rnLoading(true)
  $('period').ariaBusy = 'true'
  try {
    return await readPeriod()
  } finally {
    rnLoading(false)
  }
}

/**
 * Reads the chosen weeks and draws them. Of two readings that overlap, only the later one is drawn. What could not be read is read again as soon as
 * the backend answers.
 */
export const load = newest(read, async ({ unread, ...found }) => {
  assign(page, found)
  $('period').ariaBusy = 'false'
  tell('unread', unread.length ? `Could not read ${withAnd(unread)}, so these figures are short.` : '')
  await changed('period')
  return !unread.length && page.OEM_ERR === null && page.CARD_ERR === null && !page.REP?.err
})
