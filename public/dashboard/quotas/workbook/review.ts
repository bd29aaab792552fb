// Works out what a workbook would bring in, and tells the person before anything is written.
import { money, percentOf, rnIsWeekEnd, rnSnapWeekEnd, totOf, unreadWords, usDate } from '../../../session/index.ts'
import { counted, html, type Markup } from '../../../theme/index.ts'
import { mmdd } from '../../figures.ts'
import { storedByWeek, type StoredWeek } from '../figure.ts'
import { usd } from '../figures.ts'
import { planWeeks, type Plan } from '../years.ts'
import type { Book, BookWeek } from './book.ts'

/** What a workbook would bring in. */
export interface Review {
  book: Book
  /** The workbook's year as it is stored; null if that year has no quotas yet. */
  plan: Plan | null
  /** The workbook's fiscal year: the calendar year in which its last week ends. */
  year: number
  /** The date of the workbook's first week. */
  first: string
  /** The weeks that will be written. */
  write: BookWeek[]
  /** How many of the weeks to write are stored with the same figures already. */
  unchanged: number
  /** Weeks of the workbook that are not written, because somebody has typed their figures. */
  kept: BookWeek[]
  /** Dates in the workbook on which no week ends. */
  offDays: string[]
}

/** Compares a workbook with the stored years (`plans`) and weeks (`stored`). Writes nothing. */
export function review(book: Book, plans: Plan[], stored: StoredWeek[]): Review {
  /** The date of the first week in the workbook. */
  const first = book.weeks[0]!.date
  const year = Number(book.weeks.at(-1)!.date.slice(0, 4))
  /** The stored weeks by their week endings. */
  const storedOn = storedByWeek(stored)
  const isTyped = ({ date }: BookWeek) => storedOn.get(rnSnapWeekEnd(date))?.source === 'typed'
  const isSame = ({ date, sales, oem_sales }: BookWeek) => {
    const storedWeek = storedOn.get(rnSnapWeekEnd(date))
    if (!storedWeek || sales === null) return false
    const isEqual = (said: number | null | undefined, stored: number | null) =>
      said === undefined || Number(said) === Number(stored)
    return isEqual(sales, storedWeek.sales) && isEqual(oem_sales, storedWeek.oem_sales)
  }
  /** The workbook's weeks that have a figure. */
  const filled = book.weeks.filter(({ sales, oem_sales }) => (sales ?? oem_sales ?? null) !== null)
  // A stored week keeps its date, even if the workbook has another one for it: a second row for the same week would not count.
  const withStoredDate = (week: BookWeek) => ({
    ...week,
    date: storedOn.get(rnSnapWeekEnd(week.date))?.week_ending ?? week.date,
  })
  const weeksToWrite = filled.filter(week => !isTyped(week)).map(withStoredDate)
  return {
    book,
    plan:
      plans.find(plan => planWeeks(plan)[0] === rnSnapWeekEnd(first)) ??
      plans.find(plan => plan.fiscal_year === year) ??
      null,
    year,
    first,
    write: weeksToWrite,
    unchanged: weeksToWrite.filter(isSame).length,
    kept: filled.filter(isTyped),
    offDays: book.weeks.flatMap(week =>
      rnIsWeekEnd(week.date) || withStoredDate(week).date !== week.date ? [] : week.date,
    ),
  }
}

const oneOrMany = (n: number, one: string, many: string) => (n === 1 ? one : many)

function happensHtml({ plan, year, first, write, unchanged, kept }: Review): Markup {
  return html`<p><b>What will happen:</b> ${
    plan
      ? `fiscal ${plan.fiscal_year}’s quotas are already entered and are left as they are`
      : `the quotas are entered as fiscal ${year}, starting the week ending ${usDate(first)}, with the usual bonus rates — check them under Quotas… afterwards`
  }; ${counted(write.length, 'week')} written${!!unchanged && ` (${unchanged} already ${oneOrMany(unchanged, 'holds', 'hold')} the same figure)`}${
    kept.length > 0 &&
    html`; <span class="gold">${counted(kept.length, 'week')} you typed here ${oneOrMany(kept.length, 'is', 'are')} kept as typed: ${kept.map(({ date }) => mmdd(date)).join(', ')}</span>`
  }.</p>`
}

export function reviewHtml(file: string, found: Review): Markup {
  /** `book`: what the workbook holds. `offDays`: the dates in it on which no week ends. */
  const { book, offDays } = found
  const { weeks } = book
  /** The weeks with a figure for sales, and those with one for OEM sales. */
  const [sales, oem] = (['sales', 'oem_sales'] as const).map(kind =>
    weeks.filter(week => (week[kind] ?? null) !== null),
  ) as [BookWeek[], BookWeek[]]
  /** How many weeks of the workbook have a figure. */
  const filled = found.write.length + found.kept.length
  const goalWords = (amount: number | null) => (amount === null ? '—' : usd(amount))
  const splitWords = book.split && `, split ${book.split.map(share => percentOf(share, 1)).join(' / ')}%`
  return html`
    <p><b>${file}</b>, sheet “${book.sheet}”: ${counted(weeks.length, 'week')}, ${usDate(found.first)} through ${usDate(weeks.at(-1)!.date)}.</p>
    <p>${filled} of them ${oneOrMany(filled, 'carries', 'carry')} a figure: sales ${money(totOf(sales, 'sales'))} over ${counted(sales.length, 'week')}, OEM ${money(totOf(oem, 'oem_sales'))} over ${oem.length}. A zero on the sheet is read as not filled in.</p>
    <p>Goals on the sheet: quota ${goalWords(book.quota)}, bonus quota ${goalWords(book.bonus_quota)}, OEM ${goalWords(book.oem_quota)}${splitWords ?? ''}.</p>
    ${book.unread.length > 0 && html`<p class="gold"><b>${unreadWords(book.unread)}</b> — what is on file for them stays as it is.</p>`}
    ${happensHtml(found)}
    ${
      offDays.length > 0 &&
      html`<p class="gold">${counted(offDays.length, 'date')} on the sheet ${oneOrMany(offDays.length, 'does', 'do')} not fall on the day the week ends on here (${offDays.slice(0, 4).map(usDate).join(', ')}${offDays.length > 4 && '…'}). ${oneOrMany(offDays.length, 'It is', 'They are')} brought in as written.</p>`
    }`
}
