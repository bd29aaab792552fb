// A year's quotas as somebody types them, and as they are stored.
import type { Insert } from '../../../data/index.ts'
import { fractionOf, numberIn, percentOf, rnAddDays, rnSnapWeekEnd, sum } from '../../../session/index.ts'
import type { Terms } from '../terms.ts'
import { fiscalStart, planWeeks, type Plan } from '../years.ts'

/** The names of the form's boxes. Rates and goals are named after the columns in which they are stored. */
const QUARTERS = ['quarter_1', 'quarter_2', 'quarter_3', 'quarter_4']
const RATES = ['q_bonus_rate', 'annual_bonus_rate', 'additional_bonus_rate', 'oem_q_bonus_rate'] as const
const GOALS = ['quota', 'bonus_quota', 'oem_quota'] as const

/** The names of all boxes of the form. */
export const fields = ['fiscal_year', 'first_week_ending', 'weeks', ...GOALS, ...QUARTERS, ...RATES, 'oem_year_reward']

/** The texts in the form's boxes, by their names. */
type Typed = Record<string, string>
/** A year's goals and bonuses, as they are stored. */
export type PlanRow = Omit<Insert<'rn_sales_plans'>, 'id' | 'distributor_id' | 'territory_id'>

const planOfYear = (year: number, plans: Plan[]) => plans.find(({ fiscal_year }) => fiscal_year === year)

/** The day on which the first week after a plan's last one ends: the next year begins with that week. */
const nextYearStart = (plan: Pick<Plan, 'first_week_ending' | 'weeks'>): string => rnAddDays(planWeeks(plan).at(-1)!, 7)

/**
 * What the form shows for a new year. The year begins where the one before it ended, and has 53 weeks instead of 52 if the year after it begins that
 * late. Otherwise each year would begin earlier than the last. Its goals are left blank.
 */
export function newYearDefaults(year: number, plans: Plan[], terms: Terms, start: string): Partial<Plan> {
  const [before, after] = [planOfYear(year - 1, plans), planOfYear(year + 1, plans)]
  const first_week_ending = before ? nextYearStart(before) : fiscalStart(year, start)
  /** The end of the first week of the year after. */
  const nextStart = after ? planWeeks(after)[0]! : fiscalStart(year + 1, start)
  // If the years on file begin more than three weeks before `start`, that day was never set right, and can't tell when the year after begins.
  const isKnown = !!after || rnAddDays(first_week_ending, 21) >= fiscalStart(year, start)
  return {
    fiscal_year: year,
    first_week_ending,
    weeks: isKnown && nextStart >= nextYearStart({ first_week_ending, weeks: 53 }) ? 53 : 52,
    ...terms,
  }
}

/** The later years that begin in another week once `row` is saved, each with the end of its new first week. */
export function movedYears(row: PlanRow, plans: Plan[]): { plan: Plan; first_week_ending: string }[] {
  const moved = []
  let first_week_ending = nextYearStart(row as Plan)
  for (let year = row.fiscal_year + 1, plan; (plan = planOfYear(year, plans)); year++) {
    if (planWeeks(plan)[0] !== first_week_ending) moved.push({ plan, first_week_ending })
    first_week_ending = nextYearStart({ first_week_ending, weeks: plan.weeks })
  }
  return moved
}

/** What the form's boxes show for a year. `usualShares`: how the distributor splits a year into quarters if the plan doesn't say so. */
export function boxTexts(plan: Partial<Plan>, usualShares: number[]): Typed {
  const shares = plan.q_weights ?? usualShares
  return {
    ...Object.fromEntries(
      (['fiscal_year', 'first_week_ending', 'weeks', ...GOALS, 'oem_year_reward'] as const).map(name => [
        name,
        String(plan[name] ?? ''),
      ]),
    ),
    ...Object.fromEntries(QUARTERS.map((name, i) => [name, percentOf(Number(shares[i]))])),
    ...Object.fromEntries(RATES.map(name => [name, percentOf(Number(plan[name]))])),
  }
}

/** What the form holds, as it is stored. */
export function rowOf(typed: Typed): PlanRow {
  return {
    fiscal_year: Math.trunc(numberIn(typed.fiscal_year!) ?? NaN),
    first_week_ending: typed.first_week_ending!,
    weeks: Math.trunc(numberIn(typed.weeks!) ?? NaN),
    ...Object.fromEntries(GOALS.map(name => [name, numberIn(typed[name]!)])),
    q_weights: QUARTERS.map(name => fractionOf(typed[name]) ?? NaN),
    ...Object.fromEntries(RATES.map(name => [name, fractionOf(typed[name]) ?? 0])),
    oem_year_reward: typed.oem_year_reward!.trim() || null,
  }
}

/** What is wrong with a year, as a sentence; null if nothing is. */
function problemOf(row: PlanRow): string | null {
  /** `quarters`: each one's share of the year. `year`: all four together, in percent. */
  const quarters = row.q_weights!
  const year = sum(quarters.map(share => share * 100))
  if (!row.fiscal_year) return 'Which fiscal year is this?'
  if (!row.first_week_ending) return 'The year needs its first week ending.'
  if (!(row.weeks! >= 4 && row.weeks! <= 53)) return 'A year is 52 weeks, sometimes 53.'
  if (!quarters.every(share => share >= 0)) return 'Each quarter needs its share of the year.'
  if (Math.abs(sum([year, -100])) > 0.01) return `The four quarters come to ${percentOf(year / 100, 2)}%, not 100%.`
  return RATES.every(name => row[name]! >= 0 && row[name]! <= 0.5)
    ? null
    : 'A bonus rate is a percentage of sales — 2 means 2%. One of these is over 50%.'
}

/** The year to store, or what is wrong with it. `moved`: the new end of its first week, if the typed day was not one on which weeks end. */
export function readPlan(typed: Typed): { row: PlanRow; moved: string | null } | { why: string } {
  const row = rowOf(typed)
  const why = problemOf(row)
  if (why !== null) return { why }
  const first_week_ending = rnSnapWeekEnd(row.first_week_ending)
  const isMoved = first_week_ending !== row.first_week_ending
  return { row: { ...row, first_week_ending }, moved: isMoved ? first_week_ending : null }
}
