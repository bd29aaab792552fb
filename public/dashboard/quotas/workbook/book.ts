// The workbook on which a territory kept its weekly sales before: which cells say what.
import type { WorkBook } from '@e965/xlsx'
import { rowsOf, sum, toCents, type Cell } from '../../../session/index.ts'
import type { Figures } from '../figure.ts'

export interface BookWeek extends Figures {
  date: string
}

export interface Book {
  sheet: string
  /** By date. */
  weeks: BookWeek[]
  quota: number | null
  bonus_quota: number | null
  oem_quota: number | null
  /** Each quarter's share of the year, where the sheet splits its quota. */
  split: number[] | null
}

type CellAt = (column: string, row: number) => Cell

const textOf = (value: Cell): string => String(value ?? '').toLowerCase()

/** Spreadsheets count days; a time of day goes to the nearest one. */
function dayOf(value: Cell): string | null {
  if (typeof value !== 'number' || value < 30_000 || value > 80_000) return null
  return new Date((Math.round(value) - 25_569) * 86_400_000).toISOString().slice(0, 10)
}

/** A zero stands in every week that nobody has filled in. */
const figureOf = (value: Cell): number | null => (typeof value === 'number' && value ? toCents(value) || null : null)

const goalOf = (value: Cell): number | null => (typeof value === 'number' && value > 0 ? value : null)

function splitOf(at: CellAt, quota: number | null): number[] | null {
  const amounts = [2, 3, 4, 5].map(row => at('I', row))
  if (!quota || !amounts.every(amount => typeof amount === 'number')) return null
  const shares = amounts.map(amount => Math.round((amount / quota) * 10_000) / 10_000)
  return Math.abs(sum([...shares, -1])) < 0.001 ? shares : null
}

/** The first sheet that has its headings and a dated row; null when none has. */
export function readBook(book: WorkBook): Book | null {
  for (const sheet of book.SheetNames) {
    const rows = rowsOf(book.Sheets[sheet]!)
    const at: CellAt = (column, row) => rows[row - 1]?.[column.charCodeAt(0) - 65] ?? null
    const isHeading = (row: number) =>
      textOf(at('A', row)).trim() === 'date' && textOf(at('H', row)).includes('weekly sales')
    const heading = rows.slice(0, 40).findIndex((_, i) => isHeading(i + 1)) + 1
    const weeks = rows.flatMap((_, i): BookWeek[] => {
      const date = heading && i >= heading ? dayOf(at('A', i + 1)) : null
      return date === null ? [] : [{ date, sales: figureOf(at('H', i + 1)), oem_sales: figureOf(at('P', i + 1)) }]
    })
    if (!weeks.length) continue
    const quota = goalOf(at('I', 1))
    return {
      sheet,
      weeks: weeks.toSorted((a, b) => a.date.localeCompare(b.date)),
      quota,
      bonus_quota: goalOf(at('M', 1)),
      oem_quota: goalOf(at('Q', 1)),
      split: splitOf(at, quota),
    }
  }
  return null
}
