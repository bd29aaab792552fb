// Folds the list of documents by the week in which they are booked, and older weeks by month and year.
import { foldHead } from '../../page/index.ts'
import { RN_DAYS, RN_UNSIGNED, rnMidday, rnPayWeek, toCents, money, usDate } from '../../session/index.ts'
import { counted, grouped, html, type Markup } from '../../theme/index.ts'
import { isListFull, page, wkOf, type ListRow } from '../state.ts'

/** A payout week: the day on which it ends, and its documents. */
type Week = [ending: string, docs: ListRow[]]
type DrawRow = (doc: ListRow) => Markup

const caption = (cls: string, words: string): Markup =>
  html`<tr class="${cls}"><th colspan="6" scope="rowgroup">${words}</th></tr>`

/**
 * Says how many documents there are, and what they come to. Void documents and OEM slips are counted, but their amounts are left out. If older
 * documents may be missing on the list, there is no sum.
 */
function tally(docs: ListRow[]): string {
  if (isListFull() && docs.includes(page.ROWS.at(-1)!)) return `newest ${counted(docs.length, 'document')}`
  const billed = docs.filter(({ kind, status }) => kind !== 'oem' && status !== 'void')
  const net = toCents(billed.reduce((sum, { invoice_total }) => sum + Number(invoice_total ?? 0), 0))
  return `${counted(docs.length, 'document')}${net ? ` · ${money(net)}` : ''}`
}

/** A group of documents, with a row that opens and folds it. The documents are drawn only while it is open. */
function foldedGroup(key: string, label: string, depth: number, weeks: Week[], inside: () => Markup[]): Markup {
  const isOpen = page.OPEN.has(key)
  const docs = weeks.flatMap(([, own]) => own)
  const unsigned = docs.filter(({ status }) => RN_UNSIGNED.includes(status ?? '')).length
  /** How many documents are not signed, in words; false if all are. */
  const waits = unsigned > 0 && `${unsigned} unsigned`
  return html`${foldHead({ key, label, note: tally(docs), waits, columns: 6, depth }, isOpen)}${isOpen && inside()}`
}

/** The documents of a week. If they are of several days, each day has a caption. */
function dayRows(docs: ListRow[], row: DrawRow): Markup[] {
  const byDay = [...grouped(docs, ({ doc_date }) => doc_date)]
  if (byDay.length < 2) return docs.map(row)
  return byDay.map(
    ([date, own]) => html`${caption('day', `${RN_DAYS[rnMidday(date).getDay()]} ${usDate(date)}`)}${own.map(row)}`,
  )
}

const monthName = (month: string) =>
  rnMidday(`${month}-01`).toLocaleDateString('en-US', { month: 'long', year: 'numeric' })

/** All rows of the list of documents: the documents, and the headings of weeks, months and years. `row` draws a document. */
export function foldedRows(docs: ListRow[], row: DrawRow): Markup[] {
  /** Draws a week as a group that opens and folds. `months` and `years` do that for longer times. */
  const week = (one: Week, depth = 0, more = '') =>
    foldedGroup(`w${one[0]}`, `Week ending ${usDate(one[0])}${more}`, depth, [one], () => dayRows(one[1], row))
  const months = (weeks: Week[], depth = 0) =>
    [...grouped(weeks, ([ending]) => ending.slice(0, 7))].map(([month, own]) =>
      foldedGroup(`m${month}`, monthName(month), depth, own, () => own.map(one => week(one, depth + 1))),
    )
  const years = (weeks: Week[]) =>
    [...grouped(weeks, ([ending]) => ending.slice(0, 4))].map(([year, own]) =>
      foldedGroup(`y${year}`, year, 0, own, () => months(own, 1)),
    )

  const thisWeek = rnPayWeek()
  /** The documents by payout week, the latest week first. */
  const weeks = [...grouped(docs, wkOf)].sort(([one], [other]) => other.localeCompare(one))
  const pastWeeks = weeks.filter(([ending]) => ending < thisWeek)
  /** Whether a week ends in the same year as the present one (`length` 4), or in the same month (7). Dates are text, such as 2026-09-05. */
  const hasSameStart =
    (length: number) =>
    ([ending]: Week) =>
      ending.slice(0, length) === thisWeek.slice(0, length)
  const [endsThisMonth, endsThisYear] = [hasSameStart(7), hasSameStart(4)]
  return [
    ...weeks.filter(([ending]) => ending > thisWeek).map(one => week(one, 0, ' — upcoming')),
    ...weeks
      .filter(([ending]) => ending === thisWeek)
      .flatMap(([, own]) => [caption('now', `This week — ending ${usDate(thisWeek)}`), ...dayRows(own, row)]),
    ...pastWeeks.filter(endsThisMonth).map(one => week(one)),
    ...months(pastWeeks.filter(one => endsThisYear(one) && !endsThisMonth(one))),
    ...years(pastWeeks.filter(one => !endsThisYear(one))),
  ]
}
