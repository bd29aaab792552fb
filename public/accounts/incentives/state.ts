// The Incentives card: what a store pays its people for one week. One record, and the rules that say who is on the grid and how a column is
// paid. Counts are held by person and column id, apart from the boxes: a grid drawn anew loses nothing, and moves no figure to somebody else.
import type { Row } from '../../data/index.ts'
import { changes } from '../../page/index.ts'
import { rnPayWeek, sum } from '../../session/index.ts'
import type { Markup } from '../../theme/index.ts'
import { assign, grouped } from '../../theme/index.ts'
import { page, settingsOf, type Employee } from '../state.ts'
import type { Proposal } from './propose.ts'
import type { Review } from './report/review.ts'

export type Counted = 'advisor' | 'technician'
/** The parts people share a pot in dollars; everybody else is counted. */
export type Group = Counted | 'parts'
export const COUNTED: Counted[] = ['advisor', 'technician']

export type Column = Row<'rn_account_spiff_columns'>
export type Run = Row<'rn_spiff_runs'>
export type Line = Row<'rn_spiff_lines'>
/** All that an account pays in one week; the newest of its runs first. */
export interface Week {
  runs: Run[]
  lines: Line[]
  /** Once its sheet is turned in, the week that claims what is still paid in cash. */
  claim_week: string | null
}
export type Rate = Row<'rn_spiff_rates'>
export type TokenAsk = Pick<
  Row<'rn_token_changes'>,
  'id' | 'colour' | 'old_value' | 'new_value' | 'note' | 'requested_by' | 'requested_at'
>

/** A document that the pot counts, with the incentives it billed. */
export interface PotDocument {
  id: string
  no: string | null
  date: string | null
  kind: string
  status: string
  inc: number
  /** Paid out by hand before this system kept track. */
  outside: boolean
}

/** Money of the two pots, and the maker whose programme the second one comes from. */
export interface Pot {
  spiff: number
  oem: number
  brand: string | null
}
export const emptyPot = (): Pot => ({ spiff: 0, oem: 0, brand: null })

/** One line of a dealer's commission report. */
export interface ReportLine {
  part_no: string
  name: string
  qty: number
  rate: number
  amount: number
  brand: string | null
}
export type Payee = Pick<Employee, 'id' | 'name'>
/** Money of a report without a count behind it. */
export interface ReportPay extends Pot {
  person: Payee
  group: Counted
}
/** What is chosen in a list, until its button is pressed. */
interface Asked {
  choice?: string
}
/** A payee of a report who is nobody on this account. */
export interface LoosePayee extends Pot, Asked {
  name: string
  code: string
  group: Counted
  lines: ReportLine[]
  /** The next report is to ask again. */
  isOnce?: boolean
}
/** A line of somebody's report for which the grid has no column. */
export interface UnplacedLine extends ReportLine, Asked {
  group: Counted
  person: Payee
  product_id: string | null
}

/** What a commission report has put on the card, and nothing has saved yet. */
const noReport = () => ({
  /** The one that values on screen come from. */
  REPORT: null as Pick<Run, 'source_file' | 'period_start' | 'period_end'> | null,
  /** Its money without a count. */
  DMS_ENTRY: new Map<string, ReportPay>(),
  /** The pot of the parts people, which also holds what is typed into its two boxes. */
  DMS_POT: emptyPot(),
  DMS_LOOSE: [] as LoosePayee[],
  DMS_UNPLACED: [] as UnplacedLine[],
  /** What the report says that each person earned. */
  DMS_SAID: new Map<string, number>(),
  SPLIT: null as { payee: LoosePayee; shares: Map<string, Omit<Pot, 'brand'>> } | null,
  /** The report that was dropped last and is to be looked at, or what has become of it. */
  REVIEW: null as Review | Markup | null,
})

/** What belongs to one account's reading; the next one begins with all of it empty. */
const unread = () => ({
  /** Values on screen that the payout list does not have. */
  DIRTY: false,
  /** Why the account could not be read; why its week could not. Then nothing can be typed or saved. */
  FAILED: '',
  WEEK_FAILED: '',

  /** The account's columns as they are stored; and those that show, as they stand. */
  COLUMNS: [] as Column[],
  COLS: { advisor: [], technician: [] } as Record<Counted, Column[]>,
  /** Headings of the columns whose part is no longer on the price list. */
  HIDDEN: [] as string[],
  /** What the grid could be built from, while there is none. */
  SEED: null as Proposal | null,
  PEOPLE: { advisor: [], technician: [], parts: [] } as Record<Group, Employee[]>,
  /** The distributor's token values, and the account's own. */
  RATES: [] as Rate[],
  /** Open asks for another value, by colour. */
  TOKEN_REQ: new Map<string, TokenAsk>(),
  /** The account's own names for services, by product. */
  SERVICE_LABEL: new Map<string, string>(),
  /** The last week in which somebody was paid, by person. */
  LAST_PAID: new Map<string, string>(),
  POT_DOCS: [] as PotDocument[],
  POT_PAID: { spiff: 0, oem: 0, owed: 0, last: null as string | null },
})

/** One week of it. */
const noWeek = () => ({
  /** The week on screen; the box may already hold another one that is being asked about. */
  SHOWN_WEEK: null as string | null,
  /** Its runs, newest first: that one is edited. And the lines of them all. */
  RUNS: [] as Run[],
  LINES: [] as Line[],
  CLAIM_WEEK: null as string | null,
  /** The text of every box by its key, and the same as the backend has it. A key that is missing is a nought. */
  COUNTS: new Map<string, string>(),
  BASE: new Map<string, string>(),
  /** Counts that nobody has changed are to be paid as set today, too. */
  ANEW: false,
  /** The same for boxes that somebody has typed in, and that read as before. */
  RETYPED: new Set<string>(),
  /** The ids of the lines that each save has sent since, while none was answered: they may have landed, or land yet. */
  SENT: [] as string[][],
  /** Values that were typed on this device and never saved, and are on screen again. */
  RESTORED: null as { n: number; at: string } | null,
})

export const spiff = {
  /** The account that the card shows, from the moment its reading goes out. */
  FOR: null as string | null,
  /** What is unfolded, for as long as the same account shows. */
  SECT_OPEN: new Set<Group>(),
  ...unread(),
  ...noReport(),
  ...noWeek(),
}

/** A report that is still looked at, and on no grid yet, stays. */
export function forgetReport(): void {
  const { REVIEW } = spiff
  assign(spiff, noReport(), REVIEW && 'report' in REVIEW && { REVIEW })
}
export function forgetReading(): void {
  forgetReport()
  assign(spiff, unread(), noWeek())
}
export const forgetAccount = (): void => void assign(spiff, unread(), noReport(), noWeek())

/**
 * `card`: all of it, when its sections change; `grids`: columns, people or the week; `totals`: values alone. Whoever has changed the record
 * says so here, and need not know who draws.
 */
export const { changed: redraw, whenChanged: whenRedrawn } = changes<'card' | 'grids' | 'totals'>()

// The keys of boxes

export const REBATE = 'rebate'
export const countKey = (person: string, column: string): string => `${person}|${column}`
export const shareKey = (person: string, pot: 'spiff' | 'oem'): string => countKey(person, `part:${pot}`)
const isAmount = (key: string) => key === REBATE || key.includes('|part:')

/** The text of a box as it stands in `values`. */
export const textAt = (key: string, values: ReadonlyMap<string, string> = spiff.COUNTS): string =>
  values.get(key) ?? (isAmount(key) ? '0.00' : '0')

/** The number that a text begins with; nothing readable is 0. Whoever types $1,250 is not to pay 1, nor 12 for 12,50, nor 21 for 2 1/2. */
export function figure(text: string): number {
  const plain = text
    .replace('$', '')
    .replace(/[,\s](?=\d{3})/g, '')
    .trim()
  const [, whole = 0, part, parts] = /^(?:(\d+)\s+)?(\d+)\/(\d+)$/.exec(plain) ?? []
  const number = part ? Number(whole) + Number(part) / Number(parts) : Number.parseFloat(plain.replace(',', '.'))
  return Number.isFinite(number) ? number : 0
}
export const valueAt = (key: string): number => figure(textAt(key))

/** The box that a saved line belongs to; null for one that no grid has a box for. */
export function keyOfLine({ employee_id, payee_is_store, staff_group, funded_by, column_id }: Line): string | null {
  if (!employee_id) return payee_is_store ? REBATE : null
  if (staff_group === 'parts') return shareKey(employee_id, funded_by === 'oem' ? 'oem' : 'spiff')
  return column_id && countKey(employee_id, column_id)
}

/** What the card shows under its head. */
export function faceOf(): 'failed' | 'rebate' | 'build' | 'grids' {
  if (spiff.FAILED || spiff.WEEK_FAILED) return 'failed'
  if (settingsOf(spiff.FOR ?? '')?.spiff_mode === 'rebate') return 'rebate'
  return spiff.SEED ? 'build' : 'grids'
}

/** Every box that the face on screen has. */
export function boxKeys(): string[] {
  const { COLS, PEOPLE } = spiff
  if (faceOf() !== 'grids') return faceOf() === 'rebate' ? [REBATE] : []
  return [
    ...COUNTED.flatMap(group => PEOPLE[group].flatMap(({ id }) => COLS[group].map(column => countKey(id, column.id)))),
    ...PEOPLE.parts.flatMap(({ id }) => [shareKey(id, 'spiff'), shareKey(id, 'oem')]),
  ]
}

/** The same asked of one. */
export function hasBox(key: string): boolean {
  const [person, column = ''] = key.split('|')
  if (faceOf() !== 'grids') return faceOf() === 'rebate' && key === REBATE
  const isIn = (list: { id: string }[], id = '') => list.some(one => one.id === id)
  if (column.startsWith('part:')) return isIn(spiff.PEOPLE.parts, person)
  return COUNTED.some(group => isIn(spiff.COLS[group], column) && isIn(spiff.PEOPLE[group], person))
}

/** The values of all boxes: taken when a save begins, it tells afterwards what was typed meanwhile. */
export const snap = (): Map<string, string> => new Map(boxKeys().map(key => [key, textAt(key)]))

/** Those of the newest run, which is the one that is edited. */
const editedLines = () => spiff.LINES.filter(({ run_id }) => run_id === spiff.RUNS[0]?.id)

/** It stands on a turned-in sheet, or in the bank's list of a week that is turned in. */
export const isClaimed = ({ claimed_on }: Line): boolean => !!claimed_on

/** The edited run's lines that stand in a box, which a save replaces, and those that don't, which it keeps. */
export function savedLines(): { shown: Line[]; kept: Line[] } {
  const keys = new Set(boxKeys())
  const lines = editedLines()
  const isShown = (line: Line) => keys.has(keyOfLine(line) ?? '')
  return { shown: lines.filter(isShown), kept: lines.filter(line => !isShown(line)) }
}

// Who is on the grid

const groupOf = ({ kind }: Pick<Employee, 'kind'>): Group | null =>
  kind === 'advisor' || kind === 'technician' || kind === 'parts' ? kind : null

/** Whether the week on screen holds a value for this person. */
export const heldCounts = (person: string, values: ReadonlyMap<string, string> = spiff.COUNTS): boolean =>
  [...values].some(([key, text]) => key.startsWith(`${person}|`) && figure(text) !== 0)

/** From the account's saved people. Whoever is retired stays while the week holds something for them, also until a nought in its place is saved. */
export function rosterPeople(): void {
  const isShown = ({ id, retired_at }: Employee) => !retired_at || heldCounts(id) || heldCounts(id, spiff.BASE)
  const all = (page.EMPLOYEES.get(spiff.FOR ?? '') ?? []).filter(isShown)
  const some = (group: Group) => all.filter(person => groupOf(person) === group)
  spiff.PEOPLE = { advisor: some('advisor'), technician: some('technician'), parts: some('parts') }
}

// How a column is paid

export const isCounted = ({ kind }: Pick<Column, 'kind'>): boolean => kind === 'token' || kind === 'cap'
export const oemOf = ({ payout_type }: Pick<Column, 'payout_type'>): 'Ford' | 'GM' | null =>
  payout_type === 'Ford' || payout_type === 'GM' ? payout_type : null

/** What a token of this colour is worth: the account's own row, else the distributor's. */
export const rateRow = (kind: string, colour: string | null, rates = spiff.RATES): Rate | undefined =>
  rates
    .filter(rate => rate.kind === kind && rate.colour === colour)
    .sort((a, b) => Number(!a.account_id) - Number(!b.account_id))[0]

/** How the account pays this group whatever the rates say; null where they decide. */
export function payOf(group: Group): 'card' | 'cash' | null {
  const settings = settingsOf(spiff.FOR ?? '')
  const method = { advisor: settings?.spiff_pay_advisor, technician: settings?.spiff_pay_technician, parts: null }[
    group
  ]
  return method === 'card' || method === 'cash' ? method : null
}

/** What it paid is in people's hands already, tokens above all. */
export const isPast = (): boolean => !!spiff.SHOWN_WEEK && spiff.SHOWN_WEEK < rnPayWeek()

/** What a count pays: the lines that it keeps, and as one more what is paid as set today. */
export interface Pay {
  kept: Line[]
  more: { qty: number; rate: number; method: string } | null
}

/**
 * How the group's counts are paid, by box. A count keeps its lines until somebody changes it, and for good those that were turned in: a
 * correction is paid on top of them, the same way. So is what was handed over in a past week.
 */
export function paysOf(group: Counted): (person: string, column: Column) => Pay {
  const now = new Map(spiff.COLS[group].map(column => [column.id, colMethod(column, group)]))
  const lines = grouped(editedLines(), line => keyOfLine(line) ?? '')
  return (person, { id, rate }) => {
    const key = countKey(person, id)
    const there = lines.get(key) ?? []
    const isPaid = !spiff.ANEW && !spiff.RETYPED.has(key) && valueAt(key) === figure(textAt(key, spiff.BASE))
    if (there.length && isPaid) return { kept: there, more: null }
    const kept = there.filter(isClaimed)
    const [count, paid] = [sum(kept.map(line => line.qty)), sum(kept.map(line => line.paid))]
    const qty = sum([valueAt(key), -count])
    const method = kept[0]?.method ?? ((isPast() && there[0]?.method) || now.get(id)!)
    // What is taken back is worth what was paid for it.
    return { kept, more: qty ? { qty, rate: qty < 0 && count > 0 ? paid / count : rate, method } : null }
  }
}

export const colMethod = (column: Column, group: Counted): 'card' | 'cash' =>
  payOf(group) ?? (isCounted(column) && rateRow(column.kind, column.colour)?.method === 'cash' ? 'cash' : 'card')
