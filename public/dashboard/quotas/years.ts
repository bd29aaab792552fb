// Fiscal years, the weeks of a year that has quotas, and the choice of the year that the page shows.
import type { Row } from '../../data/index.ts'
import { rnAddDays, rnIsoOf, rnIsWeekEnd, rnSnapWeekEnd } from '../../session/index.ts'

/** A territory's goals and bonuses for one fiscal year. */
export type Plan = Row<'rn_sales_plans'>

/** Month and day on which fiscal years begin where a distributor has not said otherwise. */
export const YEAR_START = '11-01'

/**
 * The first day of a fiscal year, which is in the calendar year before. `start`: its month and day, as in "11-01". If the month is too short for that
 * day, the year begins early in the next month.
 */
export function fiscalDay1(year: number, start: string): string {
  const [month, day] = start.split('-').map(Number)
  return rnIsoOf(new Date(year - 1, month! - 1, day, 12))
}

/** The fiscal year that a date is in. `start`: month and day on which fiscal years begin. */
export function fiscalYearOf(date: string, start: string): number {
  const year = Number(date.slice(0, 4))
  return date >= fiscalDay1(year + 1, start) ? year + 1 : year
}

/** The day on which the first week of a fiscal year ends. */
export function fiscalStart(year: number, start: string): string {
  const first = fiscalDay1(year, start)
  return Array.from({ length: 7 }, (_, day) => rnAddDays(first, day)).find(rnIsWeekEnd)!
}

/** The weeks of a year, by their last days. They follow the day on which weeks end now, which may have been another when the year was set up. */
export function planWeeks({ first_week_ending, weeks }: Pick<Plan, 'first_week_ending' | 'weeks'>): string[] {
  const first = rnSnapWeekEnd(first_week_ending)
  return Array.from({ length: weeks }, (_, week) => rnAddDays(first, 7 * week))
}

/** Divides the weeks of a year into four quarters of the same length. Weeks that are left over go to the last quarter. */
export function quartersOf(weeks: string[]): string[][] {
  const size = Math.floor(weeks.length / 4)
  return [0, 1, 2, 3].map(n => weeks.slice(n * size, n < 3 ? (n + 1) * size : undefined))
}

/**
 * The year asked for, otherwise the one that runs today, otherwise the latest: when a new year has begun and nobody has set it up yet, the last one
 * shows.
 */
export function pickPlan(plans: Plan[], today: string, wanted: string | number | null = null): Plan | null {
  const isInForce = (plan: Plan) => {
    const weeks = planWeeks(plan)
    return rnAddDays(weeks[0]!, -6) <= today && today <= weeks.at(-1)!
  }
  return (
    plans.find(({ fiscal_year }) => String(fiscal_year) === String(wanted)) ??
    plans.find(isInForce) ??
    plans.reduce<Plan | null>((latest, plan) => (plan.fiscal_year > (latest?.fiscal_year ?? 0) ? plan : latest), null)
  )
}
