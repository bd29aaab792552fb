// The Incentives card: what a store pays its people for one week. One record, and the rules that say who is on the grid and how a column is paid.
// Counts are held by person and column id, apart from the boxes: redrawing a grid loses nothing, and moves no figure to somebody else.
import type { Row } from '../../data/index.ts'
import { changes, isUnread } from '../../page/index.ts'
import { numberIn, rnPayWeek, sum } from '../../session/index.ts'
import type { Markup } from '../../theme/index.ts'
import { assign, grouped, idFor } from '../../theme/index.ts'
import { page, settingsOf, type Employee } from '../state.ts'
import type { Proposal } from './propose.ts'
import type { Review } from './report/review.ts'

export type CountedGroup = 'advisor' | 'technician'
/** Advisors and technicians are paid for each service or token. The parts people share a sum of money. */
export type Group = CountedGroup | 'parts'
/** The groups that are paid for each service or token. */
export const COUNTED: CountedGroup[] = ['advisor', 'technician']

/** A column of an account's incentive grid. */
export type Column = Row<'rn_account_spiff_columns'>
/** The payouts of a store that were entered together for one week, and the commission report that they came from, if any. */
export type Run = Row<'rn_spiff_runs'>
/** One line of the payout list: what somebody is paid for one thing. */
export type Line = Row<'rn_spiff_lines'>
/** All that an account pays in one week. It is entered in one or more runs, each with its lines; the newest run comes first. */
export interface Week {
  runs: Run[]
  lines: Line[]
  /** Once this week's check-in sheet is turned in: the later week whose sheet gets the cash that is still counted for this one. Null before. */
  claim_week: string | null
}
/** What a token of one color is worth. */
export type Rate = Row<'rn_spiff_rates'>
/** A request that a token be worth something else at one account. */
export type TokenAsk = Pick<
  Row<'rn_token_changes'>,
  'id' | 'colour' | 'old_value' | 'new_value' | 'note' | 'requested_by' | 'requested_at'
>

/** A document that has billed the store for its people's incentives. `no`: the document's number. */
export interface PotDocument {
  id: string
  no: string | null
  date: string | null
  kind: string
  status: string
  /** The incentives that the document billed, in dollars. */
  inc: number
  /** Whether the document's incentives were paid out by hand, before this system kept track of them. */
  outside: boolean
}

/** Money for a store's people: from ordinary incentives (`spiff`), and from a car maker (`oem`), whose name is `brand`. */
export interface Pot {
  spiff: number
  oem: number
  brand: string | null
}
export const emptyPot = (): Pot => ({ spiff: 0, oem: 0, brand: null })

/** One line of a store's commission report: how many of a service somebody sold, and what the report pays for that. */
export interface ReportLine {
  part_no: string
  name: string
  qty: number
  /** The dollars that the commission report pays for one service, and for all `qty` of them. */
  rate: number
  amount: number
  /** The car maker that pays for the service; null for the ordinary spiff. */
  brand: string | null
}
/** Somebody at the store who is paid incentives. */
export type Payee = Pick<Employee, 'id' | 'name'>
/** Money that a commission report pays a person as a sum, not by count. */
export interface ReportPay extends Pot {
  /** Tells this money from any other. Drafts of version 1.3.3 and older lack it. */
  id?: string
  /** The ids of payout lines that have paid a part of the money: `spiff` and `oem` are the rest. */
  paid?: string[]
  person: Payee
  group: CountedGroup
}
/** The answer that is chosen in the list of a question about a commission report. It counts once the button beside the list is pressed. */
interface Answerable {
  /** The value of the chosen option; missing until one is chosen. */
  choice?: string
}
/** A payee of a commission report who was not found among the account's people. `code`: the payee's number in the store's own system. */
export interface LoosePayee extends Pot, Answerable {
  name: string
  code: string
  group: CountedGroup
  lines: ReportLine[]
  /** Whether the rep's answer, who the payee is, holds for this report only: then the next report asks again. */
  isOnce?: boolean
}
/** A line of a commission report for which the grid has no column. */
export interface UnplacedLine extends ReportLine, Answerable {
  group: CountedGroup
  person: Payee
  /** The product that the line names; null if no product of the catalogue fits, or several do. */
  product_id: string | null
}

/**
 * The ids that the payout line for a sum from a commission report can have; a new line gets the last of them. Two tabs may hold the same unsaved sum,
 * from one draft. Both save it under the same id, so the second one finds it paid. After a part was paid, the rest gets its id from the line that paid
 * that part: under the old id, an equal rest would pass for paid.
 */
export const idsOfSum = ({ id, paid = [] }: ReportPay, pot: 'spiff' | 'oem', amount: number): string[] =>
  id ? [id, ...paid].map(before => idFor(`${before} ${pot} ${amount}`)) : []

/** What a commission report has put on the card and nobody has saved yet. */
const emptyReport = () => ({
  /** The commission reports that values on screen come from. */
  REPORTS: [] as Pick<Run, 'source_file' | 'period_start' | 'period_end'>[],
  /** What the commission report pays each person as a sum, not by count; by the person's id. */
  DMS_ENTRY: new Map<string, ReportPay>(),
  /** The parts people's money: what they got already and what a commission report adds, or what is typed into "Spiff pot" and "OEM pot". */
  DMS_POT: emptyPot(),
  /** The commission report's payees whom the rep still has to match to a person; and its lines for which the grid has no column. */
  DMS_LOOSE: [] as LoosePayee[],
  DMS_UNPLACED: [] as UnplacedLine[],
  /** What the commission report says that each person earned, by the person's id. */
  DMS_SAID: new Map<string, number>(),
  /** The open form that shares out a payee's money among others, with each person's share. */
  SPLIT: null as { payee: LoosePayee; shares: Map<string, Omit<Pot, 'brand'>> } | null,
  /** The commission report that was dropped last and still has to be checked, or a message about it. */
  REVIEW: null as Review | Markup | null,
})

/** What belongs to the open account, and stays while that account is read again. */
const emptyAccount = () => ({
  /** The last day of the week that the card is to show. While that week is being read, `SHOWN_WEEK` is still another one. */
  WEEK: null as string | null,
  /** Whether the card has shown a week of the account. */
  IS_OPENED: false,
  /** Whether somebody has chosen the week on the card. If not, it is the present one, `LINKED`, or one in which counts were begun on this device. */
  IS_CHOSEN: false,
  /** The week in which a link was to open the account; null if that is the present one, or if there was no such link. */
  LINKED: null as string | null,
  /** The groups of people whose section of the card is open. */
  SECT_OPEN: new Set<Group>(),
  /** Requests for another token value that wait for approval, by the token's color. */
  TOKEN_REQ: new Map<string, TokenAsk>(),
})

/** What one reading of an account fills. The next reading begins with all of it empty. */
const emptyReading = () => ({
  /** Whether the card holds something that is not saved yet. */
  DIRTY: false,
  /** Why the account could not be read, and why its week could not; blank if they were. After either, nothing can be typed or saved. */
  FAILED: '',
  WEEK_FAILED: '',

  /** The account's columns as they are stored; and those on the grid, in their order. */
  COLUMNS: [] as Column[],
  COLS: { advisor: [], technician: [] } as Record<CountedGroup, Column[]>,
  /** Headings of the columns that the grid leaves out, because their part is no longer on the store's shelf. */
  HIDDEN: [] as string[],
  /** The columns to choose from while the account has no grid; else null. */
  SEED: null as Proposal | null,
  /** The people who have a row on the grids. */
  PEOPLE: { advisor: [], technician: [], parts: [] } as Record<Group, Employee[]>,
  /** The distributor's token values, and the account's own. */
  RATES: [] as Rate[],
  /** The account's own names for services, by the product's id. */
  SERVICE_LABEL: new Map<string, string>(),
  /** The last week in which somebody was paid, by the person's id. */
  LAST_PAID: new Map<string, string>(),
  /**
   * The documents that have billed the store for incentives, newest first. Sums leave out those whose incentives were paid out before Fieldhand was in
   * use (`outside`).
   */
  POT_DOCS: [] as PotDocument[],
  /** What was paid from `spiff` and `oem` money, without cash; what is entered and not yet paid (`owed`); and the last day of the week paid last. */
  POT_PAID: { spiff: 0, oem: 0, owed: 0, last: null as string | null },
})

/** What belongs to the week on screen. */
const emptyWeek = () => ({
  /** The week whose counts are on screen. */
  SHOWN_WEEK: null as string | null,
  /** The week's runs, newest first, and the lines of all of them. The payout list adds the runs up, but only the newest one can be edited. */
  RUNS: [] as Run[],
  LINES: [] as Line[],
  /** Once this week's check-in sheet is turned in: the later week whose sheet gets the cash that is still counted for this one. Null before. */
  CLAIM_WEEK: null as string | null,
  /** The text of every box by its key; and the texts as they are saved. A missing key means 0. */
  COUNTS: new Map<string, string>(),
  BASE: new Map<string, string>(),
  /** Whether somebody has pressed "Pay all as set today": then counts that were saved before are paid by today's settings, too. */
  ANEW: false,
  /** What was typed while the week was being read, by the keys of the boxes; null once it is back in the boxes. */
  TYPED: null as ReadonlyMap<string, string> | null,
  /** Boxes in which somebody has typed the same count again: they are paid by today's settings. */
  RETYPED: new Set<string>(),
  /** For each save that got no answer, the ids of the lines that it sent: they may be on file already, or arrive late. */
  SENT: [] as string[][],
  /** What was typed on this device, never saved, and is on screen again: how many values, and when the device last kept them. */
  RESTORED: null as { n: number; at: string } | null,
})

/** All that the Incentives card knows. */
export const spiff = {
  /** The id of the account that the card shows. It is set as soon as the reading of that account begins. */
  FOR: null as string | null,
  ...emptyAccount(),
  ...emptyReading(),
  ...emptyReport(),
  ...emptyWeek(),
}

/** Empties what a commission report has put on the card. A report that the person still has to check stays in `REVIEW`. */
export function forgetReport(): void {
  const { REVIEW } = spiff
  assign(spiff, emptyReport(), REVIEW && 'report' in REVIEW && { REVIEW })
}
/** Empties what was read of the account and its week, with what was typed there. */
export function forgetReading(): void {
  forgetReport()
  assign(spiff, emptyReading(), emptyWeek())
}
export const forgetAccount = (): void => void assign(spiff, emptyAccount(), emptyReading(), emptyReport(), emptyWeek())

/**
 * Redraws the card after `spiff` has changed. `card`: all of it; `grids`: when columns, people or the week have changed; `totals`: only the figures.
 */
export const { changed: redraw, whenChanged: whenRedrawn } = changes<'card' | 'grids' | 'totals'>()

// The keys of boxes

/** The key of the only box of a store that is paid a rebate, in place of payouts to its people. */
export const REBATE = 'rebate'
/** The key of the box for a person's count. Person and column are ids. */
export const countKey = (person: string, column: string): string => `${person}|${column}`
/** The key of the box for what a parts person gets of ordinary incentives (`spiff`), or of car makers' money (`oem`). */
export const shareKey = (person: string, pot: 'spiff' | 'oem'): string => countKey(person, `part:${pot}`)
/** Whether a box holds dollars; the others hold counts. */
const isDollarBox = (key: string) => key === REBATE || key.includes('|part:')

/** The text of a box in `values`. */
export const textAt = (key: string, values: ReadonlyMap<string, string> = spiff.COUNTS): string =>
  values.get(key) ?? (isDollarBox(key) ? '0.00' : '0')

/** The number in a text; null without one. `2 1/2` is 2.5. */
function countIn(text: string): number | null {
  const [, whole = 0, part, parts] = /^\s*(?:(\d+)\s+)?(\d+)\/([1-9]\d*)\s*$/.exec(text) ?? []
  return part ? Number(whole) + Number(part) / Number(parts) : numberIn(text)
}
/** Whether a text is no number, such as 1+1. A blank one is 0. */
export const isNoFigure = (text: string): boolean => text.trim() !== '' && countIn(text) === null
/** The number in a text; 0 without one. */
export const figure = (text: string): number => countIn(text) ?? 0
/** The number in a box. */
export const valueAt = (key: string): number => figure(textAt(key))
/** The dollars in a box of which `COUNTS` has no text. While these are no number, such as 12+3, the amount stays the one that the box was drawn with. */
export const dollarsIn = (box: HTMLInputElement): number => figure(isUnread(box) ? box.defaultValue : box.value)

/** The key of the box that a saved line belongs to; null if no grid has a box for it. */
export function keyOfLine({ employee_id, payee_is_store, staff_group, funded_by, column_id }: Line): string | null {
  if (!employee_id) return payee_is_store ? REBATE : null
  if (staff_group === 'parts') return shareKey(employee_id, funded_by === 'oem' ? 'oem' : 'spiff')
  return column_id && countKey(employee_id, column_id)
}

/** What the card shows below its head: an error, the one box for a rebate, the question how to build a grid, or the grids. */
export function cardContent(): 'failed' | 'rebate' | 'build' | 'grids' {
  if (spiff.FAILED || spiff.WEEK_FAILED) return 'failed'
  if (settingsOf(spiff.FOR ?? '')?.spiff_mode === 'rebate') return 'rebate'
  return spiff.SEED ? 'build' : 'grids'
}

/** The keys of all boxes that the card shows now. */
export function boxKeys(): string[] {
  const { COLS, PEOPLE } = spiff
  if (cardContent() !== 'grids') return cardContent() === 'rebate' ? [REBATE] : []
  return [
    ...COUNTED.flatMap(group => PEOPLE[group].flatMap(({ id }) => COLS[group].map(column => countKey(id, column.id)))),
    ...PEOPLE.parts.flatMap(({ id }) => [shareKey(id, 'spiff'), shareKey(id, 'oem')]),
  ]
}

/** Whether the card shows a box with this key now. */
export function hasBox(key: string): boolean {
  const [person, column = ''] = key.split('|')
  if (cardContent() !== 'grids') return cardContent() === 'rebate' && key === REBATE
  const isIn = (list: { id: string }[], id = '') => list.some(one => one.id === id)
  if (column.startsWith('part:')) return isIn(spiff.PEOPLE.parts, person)
  return COUNTED.some(group => isIn(spiff.COLS[group], column) && isIn(spiff.PEOPLE[group], person))
}

/** The texts of all boxes. A copy from the beginning of a save tells afterwards what was typed meanwhile. */
export const allTexts = (): Map<string, string> => new Map(boxKeys().map(key => [key, textAt(key)]))

/** The lines of the newest run, which is the one that is edited. */
const newestRunLines = () => spiff.LINES.filter(({ run_id }) => run_id === spiff.RUNS[0]?.id)

/** Whether the line is on a check-in sheet that was turned in, or in the bank's list of such a week. Then it no longer changes. */
export const isTurnedIn = ({ claimed_on }: Line): boolean => !!claimed_on

/** The saved lines of the run that is edited. `shown`: those in boxes, which a save replaces unless they were turned in. `kept`: the others. */
export function savedLines(): { shown: Line[]; kept: Line[] } {
  const keys = new Set(boxKeys())
  const lines = newestRunLines()
  const isShown = (line: Line) => keys.has(keyOfLine(line) ?? '')
  return { shown: lines.filter(isShown), kept: lines.filter(line => !isShown(line)) }
}

// Who is on the grid

/** The group in which somebody is paid; null for people who get no incentives. */
const groupOf = ({ kind }: Pick<Employee, 'kind'>): Group | null =>
  kind === 'advisor' || kind === 'technician' || kind === 'parts' ? kind : null

/** Whether the week on screen holds a value other than 0 for this person. */
export const heldCounts = (person: string, values: ReadonlyMap<string, string> = spiff.COUNTS): boolean =>
  [...values].some(([key, text]) => key.startsWith(`${person}|`) && figure(text) !== 0)

/** Fills the grids with the account's saved people. Somebody retired stays while the week has a count for them, typed or saved. */
export function rosterPeople(): void {
  const isShown = ({ id, retired_at }: Employee) => !retired_at || heldCounts(id) || heldCounts(id, spiff.BASE)
  const all = (page.EMPLOYEES.get(spiff.FOR ?? '') ?? []).filter(isShown)
  const some = (group: Group) => all.filter(person => groupOf(person) === group)
  spiff.PEOPLE = { advisor: some('advisor'), technician: some('technician'), parts: some('parts') }
}

// How a column is paid

/** Whether a column counts pieces with a value of their own (`RATES`), such as tokens. All others count services. */
export const isCounted = ({ kind }: Pick<Column, 'kind'>): boolean => kind === 'token' || kind === 'cap'
/** The car maker that pays for a column, if it is Ford or GM; else null. */
export const oemOf = ({ payout_type }: Pick<Column, 'payout_type'>): 'Ford' | 'GM' | null =>
  payout_type === 'Ford' || payout_type === 'GM' ? payout_type : null

/** What a token of this color is worth: the account's own row, else the distributor's. */
export const rateRow = (kind: string, colour: string | null, rates = spiff.RATES): Rate | undefined =>
  rates
    .filter(rate => rate.kind === kind && rate.colour === colour)
    .sort((a, b) => Number(!a.account_id) - Number(!b.account_id))[0]

/**
 * How the account pays this group: all by card or all in cash. Null if it has no such rule: then some tokens are paid in cash, and everything else by
 * card.
 */
export function payOf(group: Group): 'card' | 'cash' | null {
  const settings = settingsOf(spiff.FOR ?? '')
  const method = { advisor: settings?.spiff_pay_advisor, technician: settings?.spiff_pay_technician, parts: null }[
    group
  ]
  return method === 'card' || method === 'cash' ? method : null
}

/** Whether the week on screen is over. What it paid has been handed out by then, so it can't be paid in another way any more. */
export const isWeekOver = (): boolean => !!spiff.SHOWN_WEEK && spiff.SHOWN_WEEK < rnPayWeek()

/** How a count is paid: by saved lines that stay as they are (`kept`), and by a new line for the rest (`more`). */
export interface CountPayment {
  kept: Line[]
  more: { qty: number; rate: number; method: string } | null
}

/**
 * How each count of a group is paid. A count keeps its saved lines until somebody changes it. Lines that were turned in stay for good: a correction
 * is a line of its own, by the same `method`, cash or card. A changed count of a past week keeps its method, too, because the money was handed out.
 */
export function paymentsOf(group: CountedGroup): (person: string, column: Column) => CountPayment {
  // By the column's id: whether the account, as it is set today, pays the column's counts by card or in cash.
  const methodsNow = new Map(spiff.COLS[group].map(column => [column.id, colMethod(column, group)]))
  const linesByKey = grouped(newestRunLines(), line => keyOfLine(line) ?? '')
  return (person, { id, rate }) => {
    const key = countKey(person, id)
    const savedHere = linesByKey.get(key) ?? []
    // Whether the saved lines pay this count as it is.
    const isPaid = !spiff.ANEW && !spiff.RETYPED.has(key) && valueAt(key) === figure(textAt(key, spiff.BASE))
    if (savedHere.length && isPaid) return { kept: savedHere, more: null }
    const kept = savedHere.filter(isTurnedIn)
    const [count, paid] = [sum(kept.map(line => line.qty)), sum(kept.map(line => line.paid))]
    // How much of the count isn't paid by lines that were turned in; negative if these pay for more than is counted now.
    const qty = sum([valueAt(key), -count])
    const method = kept[0]?.method ?? ((isWeekOver() && savedHere[0]?.method) || methodsNow.get(id)!)
    // If a count is now lower than what was turned in, the difference is taken back at the rate that was paid for it, not at today's rate.
    return { kept, more: qty ? { qty, rate: qty < 0 && count > 0 ? paid / count : rate, method } : null }
  }
}

/** Whether people get the money for what this column counts by card or in cash, as the account is set today. */
export const colMethod = (column: Column, group: CountedGroup): 'card' | 'cash' =>
  payOf(group) ?? (isCounted(column) && rateRow(column.kind, column.colour)?.method === 'cash' ? 'cash' : 'card')
