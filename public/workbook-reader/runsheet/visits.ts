// A store's past calls, off the grid of the "Runsheet" tab.
import type { VisitDateVerdict } from '../../session/dates/visit-date.ts'
import { usDate } from '../../session/figures.ts'
import { counted as many } from '../../theme/words.ts'
import { isBroken, writtenIn } from '../../session/workbook/figure.ts'
import { rowsOf } from '../../session/workbook/workbook.ts'
import { cell, figuresOn, tabName, type KeyOf, type Unread, type WorkBook } from './cells.ts'
import { callsOn, layoutOf, passedOver, usualHeads, type GridCall } from './grid.ts'
import { runsheetsIn } from './says.ts'
import type { CardLine } from './shelf.ts'

interface CardVisitLine {
  part_no: string
  par_at_visit: number | null
  counted: number | null
  ordered: number | null
  suggested: number | null
  sort: number
}

export interface CardVisit {
  visit_date: string
  week_ending: string | null
  lines: CardVisitLine[]
  /** How many pieces were filled. */
  items: number
}

export interface Visits {
  ok: true
  visits: CardVisit[]
  /** How many parts the grid has columns for. */
  columns: number
  /** Rows left out because nobody can tell their date, and rows whose mistyped year was put right. */
  odd: string[]
  fixed: string[]
  /** What looks like a call and was taken for none. */
  aside: string[]
  /** Counts and fills that can't be read, by row. */
  unread: string[]
}

/** Null when a call's date and week ending are believable: `rnVisitDateCheck`. */
type DateCheck = (date: string | null, weekEnding: string | null) => VisitDateVerdict | null

type FigureAt = ReturnType<typeof figuresOn>

/** What was counted in one more place. */
export function addCounts(line: CardVisitLine, { counted, ordered }: Pick<CardVisitLine, 'counted' | 'ordered'>): void {
  if (counted !== null) line.counted = (line.counted ?? 0) + counted
  if (ordered !== null) line.ordered = (line.ordered ?? 0) + ordered
  if (line.par_at_visit !== null && line.counted !== null) line.suggested = line.par_at_visit - line.counted
}

/** A call takes two rows: what was counted, and under it what was filled. */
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
    // A part may have two columns.
    addCounts(line, { counted, ordered })
    lines.set(part_no, line)
  }
  return [...lines.values()]
}

type Reading = Visits | (Unread & Partial<Pick<Visits, 'odd' | 'aside'>>)

/** `shelf`: the lines of the same workbook, or none when they could not be read. */
export function parseVisits(book: WorkBook, shelf: CardLine[], keyOf: KeyOf, check: DateCheck): Reading {
  const tabs = runsheetsIn(book)
  const readTab = (tab: string) => visitsOn(book, tab, shelf, keyOf, check)
  const [first, ...others] = tabs.map(readTab)
  if (!first) return { ok: false, why: 'no Runsheet sheet' }
  const read = others.reduce(joined, first)
  const known = read.ok ? read.visits : []
  // A plan or a summary may be called so as well, and hold no others.
  const left = book.SheetNames.filter(name => /runsheet/i.test(name) && !tabs.includes(name)).flatMap(name => {
    const other = readTab(name)
    const more = other.ok ? withCalls(known, other.visits).length - known.length : 0
    return more ? `tab “${name}” with ${many(more, 'call')} (call it “Runsheet 2”)` : []
  })
  return { ...read, unread: [...(read.unread ?? []), ...left] }
}

/** A call that stands on two tabs, or in two workbooks, is one. */
export function withCalls(there: CardVisit[], more: CardVisit[]): CardVisit[] {
  const isThere = ({ visit_date, week_ending: week }: CardVisit) =>
    there.some(call => call.visit_date === visit_date && (!week || [week, null].includes(call.week_ending)))
  return [...there, ...more.filter(call => !isThere(call))].sort((a, b) => a.visit_date.localeCompare(b.visit_date))
}

function joined(one: Reading, other: Reading): Reading {
  const odd = [...(one.odd ?? []), ...(other.odd ?? [])]
  const aside = [...(one.aside ?? []), ...(other.aside ?? [])]
  const unread = [...(one.unread ?? []), ...(other.unread ?? [])]
  if (!one.ok || !other.ok) return { ...(one.ok ? one : other), odd, aside, unread }
  return {
    ...one,
    visits: withCalls(one.visits, other.visits),
    fixed: [...one.fixed, ...other.fixed],
    odd,
    aside,
    unread,
  }
}

function visitsOn(book: WorkBook, tab: string, shelf: CardLine[], keyOf: KeyOf, check: DateCheck): Reading {
  const rows = rowsOf(book.Sheets[tab]!, () => true)
  const parts = new Map(shelf.map(({ part_no }) => [keyOf(part_no), part_no]))
  const layout = layoutOf(rows, (row, column) => {
    const text = cell(rows, row, column)
    return text ? parts.get(keyOf(text)) : undefined
  })
  const heads = layout?.heads ?? usualHeads
  // What is counted under a heading that can't be read belongs to no part.
  const lost = (rows[heads - 1] ?? []).slice(5, 200).filter(isBroken)
  const unread = lost.map(heading => `${tab} row ${heads}: ${writtenIn(heading)}`)
  if (!layout) return { ok: false, why: 'none of this account’s products appear across the grid', unread }

  const figure = figuresOn(rows, tab, unread)
  // Older grids have their headings higher up, and no stock levels over them.
  const columns = layout.columns.map(each => ({
    ...each,
    par: heads < usualHeads ? null : figure(heads - 1, each.column, 'pieces', 0),
  }))
  const calls = callsOn(rows, layout)
  const place = tabName(tab) === 'runsheet' ? 'row' : `${tab} row`
  const aside = passedOver(rows, layout, calls).map(({ row, words }) => `${place} ${row} (${words})`)
  const read: Visits = { ok: true, visits: [], columns: columns.length, odd: [], fixed: [], aside, unread }
  for (const call of calls) {
    const { row, week, unread: words } = call
    const lines = linesOf(call, columns, figure)
    // Weeks may stand there long before their calls.
    if (!lines.length) continue
    const date = call.date ?? week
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
  return { ok: false, why, odd, aside, unread }
}
