// The promo budget month by month: a share of the territory's sales, less what was given away.
import { toCents } from '../../session/index.ts'

/** What was sold in a month, and what was given away in it, in dollars. */
interface MonthRow {
  /** The month as "2026-08". */
  key: string
  sales: number
  writeoffs: number
  /** What was handed out for promotions, in dollars. */
  promo: number
  /** The value of the parts that were used for equipment, in dollars. */
  equipment: number
}
/** The value of one document in dollars, and its month as "2026-08". */
interface Sale {
  month: string
  amount: number
}
/** The value of what one document gave away, and what for. */
export interface Spending extends Sale {
  kind: 'writeoffs' | 'promo' | 'equipment'
}

/**
 * The first day of the fiscal year that `today` lies in. `setting` is the day on which such a year begins, as MM-DD, where 31 stands for the last day
 * of the month.
 */
export function fiscalStart(setting: string | null | undefined, today: string): string {
  const [month, day] = (/^\d\d-\d\d$/.test(setting ?? '') ? setting! : '11-01').split('-') as [string, string]
  const startIn = (year: number) =>
    `${year}-${month}-${String(Math.min(Number(day), new Date(year, Number(month), 0).getDate())).padStart(2, '0')}`
  const year = Number(today.slice(0, 4))
  return startIn(year) <= today ? startIn(year) : startIn(year - 1)
}

/** Every month from one day to another, both included, as "2026-08". */
export function monthsFrom(start: string, today: string): string[] {
  const months: string[] = []
  const last = today.slice(0, 7)
  for (let [year, month] = start.split('-').map(Number) as [number, number]; ; month++) {
    if (month > 12) [year, month] = [year + 1, 1]
    const key = `${year}-${String(month).padStart(2, '0')}`
    if (key > last) return months
    months.push(key)
  }
}

export interface Budget {
  /** The months from the first one that has a figure. `left`: what remains of the budget after the month and all those before it. */
  months: (MonthRow & { left: number })[]
  /** Whether months before the first figure were left out. */
  isCut: boolean
  /** The sales of all months together, in dollars. */
  sales: number
  /** What was written off, given away or used as equipment in all months together, in dollars. */
  spent: number
  /** What may be spent in all months together: a share of the sales, in dollars. */
  budget: number
  /** What remains of the budget after all months; negative if it is overdrawn. */
  left: number
}

/**
 * Works out the budget by month. `keys`: the months of the fiscal year so far. `share`: the part of the sales that may be given away, as a fraction.
 */
export function budgetOf(keys: string[], sales: Sale[], spent: Spending[], share: number): Budget {
  const rows = new Map(keys.map(key => [key, { key, sales: 0, writeoffs: 0, promo: 0, equipment: 0 }]))
  for (const { month, amount } of sales) {
    const row = rows.get(month)
    if (row) row.sales += amount
  }
  for (const { month, amount, kind } of spent) {
    const row = rows.get(month)
    if (row) row[kind] += amount
  }
  const allMonths = [...rows.values()]
  const firstWithFigure = Math.max(
    0,
    allMonths.findIndex(row => row.sales || row.writeoffs || row.promo || row.equipment),
  )
  // What is left of the budget after all months so far.
  let left = 0
  // Rounded to whole cents. Otherwise a budget that is used up exactly could show as overdrawn.
  const months = allMonths
    .slice(firstWithFigure)
    .map(row => ({ ...row, left: toCents((left += row.sales * share - row.writeoffs - row.promo - row.equipment)) }))
  const total = (pick: (row: MonthRow) => number) => allMonths.reduce((sum, row) => sum + pick(row), 0)
  const totalSales = total(row => row.sales)
  const totalSpent = total(row => row.writeoffs + row.promo + row.equipment)
  return {
    months,
    isCut: firstWithFigure > 0,
    sales: totalSales,
    spent: totalSpent,
    budget: totalSales * share,
    left: toCents(totalSales * share - totalSpent),
  }
}
