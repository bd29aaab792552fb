// Reads a store's past calls from the grid of the "Runsheet" tab.
import type { VisitDateVerdict } from '../../session/dates/visit-date.ts'
import { usDate } from '../../session/figures.ts'
import { counted as many, firstFew } from '../../theme/words.ts'
import { isBroken, writtenIn } from '../../session/workbook/figure.ts'
import { rowsOf } from '../../session/workbook/workbook.ts'
import { cell, figuresOn, tabName, type KeyOf, type Rows, type Unread, type WorkBook } from './cells.ts'
import { dayOfSerial } from './dates.ts'
import { callsOn, layoutOf, passedOver, usualHeadRow, type GridCall } from './grid.ts'
import { runsheetsIn, tellingDay } from './identity.ts'
import type { CardLine } from './shelf.ts'

/** A part on a past call. `par_at_visit`: its stock level at that time. */
interface CardVisitLine {
  part_no: string
  par_at_visit: number | null
  /** How many pieces lay on the shelf. */
  counted: number | null
  /** How many pieces were put onto the shelf. */
  ordered: number | null
  /** How many pieces the shelf lacked of the part's stock level; below 0 if it had more. */
  suggested: number | null
  /** The part's place on the call, counted from 0. */
  sort: number
}

/** A past call, as the workbook has it. */
export interface CardVisit {
  visit_date: string
  /** The end of the call's payout week; null if the workbook has none. */
  week_ending: string | null
  lines: CardVisitLine[]
  /** How many pieces were put onto the shelf. */
  items: number
}

/** The past calls that were read, with all that was doubtful about them. */
export interface Visits {
  ok: true
  visits: CardVisit[]
  /** For how many parts the runsheet has a column. */
  columns: number
  /** `odd`: rows that are left out, because nobody can tell their date. `fixed`: rows whose mistyped year was put right. */
  odd: string[]
  fixed: string[]
  /** Rows that look like calls, but were not taken for any. */
  aside: string[]
  /** Sentences about further tabs: which calls they have added, and which calls they have with other figures. */
  tabs: string[]
  /** Quantities, counted or put onto the shelf, that can't be read, by row. */
  unread: string[]
}

/** Answers null if a call's date and week ending are believable, and otherwise what is wrong with them (`rnVisitDateCheck`). */
type DateCheck = (date: string | null, weekEnding: string | null) => VisitDateVerdict | null

type FigureAt = ReturnType<typeof figuresOn>

/** Adds counts to those that a part's line has already: the part may have been counted in two columns, or in two rows of one day. */
export function addCounts(line: CardVisitLine, { counted, ordered }: Pick<CardVisitLine, 'counted' | 'ordered'>): void {
  if (counted !== null) line.counted = (line.counted ?? 0) + counted
  if (ordered !== null) line.ordered = (line.ordered ?? 0) + ordered
  if (line.par_at_visit !== null && line.counted !== null) line.suggested = line.par_at_visit - line.counted
}

/** Reads the parts of a call from its two rows: what was counted, and below it what was put onto the shelf. */
function linesOf(
  { row, fills }: GridCall,
  columns: { column: number; part_no: string; par: number | null }[],
  figure: FigureAt,
): CardVisitLine[] {
  const lines = new Map<string, CardVisitLine>()
  for (const { column, part_no, par } of columns) {
    const [counted, ordered] = [figure(row, column), fills === null ? null : figure(fills, column)]
    if (counted === null && ordered === null) continue
    const line = lines.get(part_no) ?? {
      part_no,
      par_at_visit: par,
      counted: null,
      ordered: null,
      suggested: null,
      sort: lines.size,
    }
    // A part may have two columns. Then their figures are added up.
    addCounts(line, { counted, ordered })
    lines.set(part_no, line)
  }
  return [...lines.values()]
}

type Reading =
  | Visits
  | (Unread &
      Partial<Pick<Visits, 'odd' | 'aside'>> & {
        /** If no call on the runsheet can be read: a day that tells which year the runsheet is for. */
        day?: string
      })

/**
 * Reads a store's past calls from all runsheet tabs of its workbook. `shelf`: the parts that the store carries, from the same workbook; empty if they
 * could not be read.
 */
export function parseVisits(book: WorkBook, shelf: CardLine[], keyOf: KeyOf, check: DateCheck): Reading {
  const tabs = runsheetsIn(book)
  const readTab = (name: string): Tab => ({ name, read: visitsOn(book, name, shelf, keyOf, check) })
  const [first, ...others] = copiesLast(tabs.map(readTab))
  if (!first) return { ok: false, why: 'no Runsheet sheet' }
  const read = others.reduce(joinTabs, first.read)
  const known = read.ok ? read.visits : []
  // Other tabs with "runsheet" in their name may be plans or summaries. They are only mentioned where they hold calls that the rest lacks.
  const otherTabs = book.SheetNames.filter(name => /runsheet/i.test(name) && !tabs.includes(name)).flatMap(name => {
    const { read: other } = readTab(name)
    /** How many calls only this tab has. */
    const more = other.ok ? withCalls(known, other.visits).length - known.length : 0
    return more ? `tab “${name}” with ${many(more, 'call')} (call it “Runsheet 2”)` : []
  })
  return { ...read, unread: [...(read.unread ?? []), ...otherTabs] }
}

type Compare = (one: CardVisit, other: CardVisit) => boolean

/** Whether two calls are the same one: they have the same day, and not two different weeks. */
const isSame: Compare = (one, { visit_date, week_ending: week }) =>
  one.visit_date === visit_date && (!week || [week, null].includes(one.week_ending))

const figuresOf = ({ lines }: CardVisit): string =>
  lines.map(({ part_no, counted, ordered }) => [part_no, counted, ordered].join(' ')).join()

const saysSame: Compare = (one, other) => isSame(one, other) && figuresOf(one) === figuresOf(other)

/** Makes a test for calls: whether `there` has the call, too. */
const isAmong =
  (there: CardVisit[], isIt = isSame) =>
  (call: CardVisit): boolean =>
    there.some(one => isIt(one, call))

const inOrder = (visits: CardVisit[]) => visits.toSorted((a, b) => a.visit_date.localeCompare(b.visit_date))

/** The calls of two workbooks together. One that both have counts once. */
export const withCalls = (there: CardVisit[], more: CardVisit[]): CardVisit[] =>
  inOrder([...there, ...more.filter(call => !isAmong(there)(call))])

/**
 * Whether one of two tabs is a copy of the other: most of the calls that both have say the same. A store may also have two parts desks with a tab for
 * each: then the calls differ.
 */
const areCopies = (there: CardVisit[], more: CardVisit[]): boolean =>
  more.filter(isAmong(there, saysSame)).length * 2 > more.filter(isAmong(there)).length

/** The week of a call, by which tabs are compared: people correct the day of a call, and mostly its week stays the same. */
const weekOf = ({ visit_date, week_ending }: CardVisit): string => week_ending ?? visit_date

/** A tab with calls, and what was read from it. */
interface Tab {
  name: string
  read: Reading
}

const callsOf = (read: Reading): CardVisit[] => (read.ok ? read.visits : [])

/**
 * Puts tabs that are copies of another tab last: if tabs have different figures for a call, those of the first one count. Of two copies, the one
 * whose calls go on longer comes first, or the one with the shorter name if both end with the same week.
 */
function copiesLast(tabs: Tab[]): Tab[] {
  const lastWeek = ({ read }: Tab) => callsOf(read).map(weekOf).toSorted().at(-1) ?? ''
  const isLater = (one: Tab, other: Tab) =>
    lastWeek(one) > lastWeek(other) || (lastWeek(one) === lastWeek(other) && one.name.length < other.name.length)
  const isCopy = (tab: Tab) => tabs.some(one => isLater(one, tab) && areCopies(callsOf(one.read), callsOf(tab.read)))
  return tabs.toSorted((one, other) => Number(isCopy(one)) - Number(isCopy(other)))
}

/** Adds the calls of another tab to those that were read before (`one`). */
function joinTabs(one: Reading, { name, read: other }: Tab): Reading {
  /** The calls that were read before, and those of the other tab. */
  const [there, more] = [callsOf(one), callsOf(other)]
  const isCopy = areCopies(there, more)
  /** If one tab is a copy of the other: the weeks in which both have calls. */
  const weeks = isCopy ? there.map(weekOf).filter(week => more.some(call => weekOf(call) === week)) : []
  /** Whether a call lies between the first and the last week that both tabs have. */
  const isBetween = (call: CardVisit) =>
    weeks.some(week => week <= weekOf(call)) && weeks.some(week => week >= weekOf(call))
  /** Whether both tabs have calls in this call's week. */
  const isKept = (call: CardVisit) => weeks.includes(weekOf(call))
  // The other tab may be an older copy. Then, between the first and the last week that both tabs have, a call that only the copy has isn't added: it
  // was corrected or taken off on the first tab. But if the first tab lacks the weeks of at least half of the copy's calls in that time, people have
  // taken off old weeks to make room, and the calls of these weeks are added.
  const isCleared = more.filter(isKept).length * 2 <= more.filter(isBetween).length
  const isKnown = (call: CardVisit) => isAmong(there)(call) || (isCleared ? isKept(call) : isBetween(call))
  /** The calls of the other tab that are added. */
  const added = more.filter(call => !isKnown(call))
  /** Calls of the other tab that are left out, although they say something else than those that were read before. */
  const otherwise = more.filter(call => isKnown(call) && !isAmong(there, saysSame)(call))
  // If the other tab is a copy, what can't be read there isn't reported, because it was corrected on the first tab since. But a copy that adds calls
  // is reported in full.
  const both = isCopy && !added.length ? [one] : [one, other]
  const odd = both.flatMap(read => read.odd ?? [])
  const aside = both.flatMap(read => read.aside ?? [])
  const unread = both.flatMap(read => read.unread ?? [])
  if (!one.ok || !other.ok) return { ...(one.ok ? one : other), odd, aside, unread }
  const dayWords = otherwise.map(({ visit_date }) => usDate(visit_date))
  return {
    ...one,
    visits: inOrder([...there, ...added]),
    tabs: [
      ...one.tabs,
      ...(added.length ? [`${many(added.length, 'call')} from the tab “${name}”`] : []),
      ...(dayWords.length ? [`left out other figures on the tab “${name}” for ${firstFew(dayWords, 6)}`] : []),
    ],
    fixed: both.flatMap(read => (read.ok ? read.fixed : [])),
    odd,
    aside,
    unread,
  }
}

/**
 * A day that tells the year of a runsheet on which no call can be read: people fill in the weeks ahead of the calls. Only rows below the headings
 * count, because a ZIP code above them would pass for a day.
 */
const dayOn = (rows: Rows, heads: number): string =>
  tellingDay(rows.slice(heads).flatMap(row => row.slice(0, 6).flatMap(value => dayOfSerial(value) ?? [])))

function visitsOn(book: WorkBook, tab: string, shelf: CardLine[], keyOf: KeyOf, check: DateCheck): Reading {
  const rows = rowsOf(book.Sheets[tab]!, () => true)
  /** The part numbers of the shelf, by their keys. */
  const parts = new Map(shelf.map(({ part_no }) => [keyOf(part_no), part_no]))
  const layout = layoutOf(rows, (row, column) => {
    const text = cell(rows, row, column)
    return text ? parts.get(keyOf(text)) : undefined
  })
  /** The number of the row that has the part numbers. */
  const heads = layout?.heads ?? usualHeadRow
  // A heading that can't be read is reported, because what is counted under it belongs to no part.
  const lost = (rows[heads - 1] ?? []).slice(5, 200).filter(isBroken)
  const unread = lost.map(heading => `${tab} row ${heads}: ${writtenIn(heading)}`)
  if (!layout)
    return { ok: false, why: 'none of this account’s products appear across the grid', unread, day: dayOn(rows, heads) }

  const figureAt = figuresOn(rows, tab, unread)
  // Older runsheets have their headings higher up, and no stock levels above them.
  const columns = layout.columns.map(each => ({
    ...each,
    par: heads < usualHeadRow ? null : figureAt(heads - 1, each.column, 'pieces', 0),
  }))
  const calls = callsOn(rows, layout)
  /** How the messages name a row of this tab. */
  const place = tabName(tab) === 'runsheet' ? 'row' : `${tab} row`
  const aside = passedOver(rows, layout, calls).map(({ row, words }) => `${place} ${row} (${words})`)
  const read: Visits = { ok: true, visits: [], columns: columns.length, odd: [], fixed: [], aside, tabs: [], unread }
  for (const call of calls) {
    /** `words`: what is written in place of a date that can't be read. */
    const { row, week, unread: words } = call
    const lines = linesOf(call, columns, figureAt)
    // A row without figures is no call yet, even if its week is filled in already.
    if (!lines.length) continue
    const date = call.date ?? week
    /** What is wrong with the call's date or its week, and how it can be put right; null if nothing is wrong. */
    const verdict = check(date, week)
    if (words || !date || (verdict && !verdict.date)) {
      read.odd.push(`${place} ${row} (${words || usDate(date)}${week ? ` under week ending ${usDate(week)}` : ''})`)
      continue
    }
    const visit_date = verdict?.date ?? date
    const week_ending = verdict ? verdict.week_ending : week
    if (verdict)
      read.fixed.push(
        visit_date === date
          ? `${place} ${row}: week ending ${usDate(week)} read as ${usDate(week_ending)}, from its date`
          : `${place} ${row}: ${usDate(date)} read as ${usDate(visit_date)}, from its week ending`,
      )
    const items = lines.reduce((sum, { ordered }) => sum + Math.max(0, ordered ?? 0), 0)
    read.visits.push({ visit_date, week_ending, lines, items })
  }
  if (read.visits.length) return read
  const { odd } = read
  const why = `the grid has no completed visits${
    odd.length ? ` (${many(odd.length, 'row')} with an impossible date: ${odd.join(', ')})` : ''
  }`
  return { ok: false, why, odd, aside, unread, day: dayOn(rows, heads) }
}
