// Works out where a year stands against its three goals, and the bonuses of its quarters.
import { rnAddDays, sum } from '../../session/index.ts'
import { figure, type Kind, type KnownWeeks } from './figure.ts'
import { planWeeks, quartersOf, type Plan } from './years.ts'

/** Some weeks of a year against their goal. `weeks` are the days on which they end. A week is over the day after its end. */
export interface Progress {
  weeks: string[]
  /** What was sold in the weeks, and what should be sold in them; `goal` is null if nobody has entered one. */
  sales: number
  goal: number | null
  /** What is still to be sold: below 0 once the goal is exceeded, null without a goal. */
  remaining: number | null
  /** How many of the weeks are over, and how many are left. */
  gone: number
  left: number
  /** What a week has brought on average, of the weeks that are over. */
  average: number | null
}

export interface Quarter extends Progress {
  /** 1 for the year's first quarter. */
  n: number
  state: 'over' | 'now' | 'ahead'
}

/** A whole year against one of its goals. */
export interface GoalProgress extends Progress {
  quarters: Quarter[]
  /** What the whole year will bring if its weeks go on as they have. */
  pace: number | null
}

export interface Reckoning {
  /** `sales` and `bonus` compare the same sales with two goals: the sales quota and the bonus quota. */
  sales: GoalProgress
  bonus: GoalProgress
  oem: GoalProgress
  /** The share of the year's weeks that are over, from 0 to 1. */
  elapsed: number
}

/** What was sold in a week, by its last day; null if nothing is known. */
type AmountOf = (week: string) => number | null

function progressIn(weeks: string[], goal: number | null, amountOf: AmountOf, today: string): Progress {
  const weeksOver = weeks.filter(week => week < today)
  const sales = sum(weeks.map(amountOf))
  return {
    weeks,
    sales,
    goal,
    remaining: goal === null ? null : sum([goal, -sales]),
    gone: weeksOver.length,
    left: weeks.length - weeksOver.length,
    average: weeksOver.length ? sum(weeksOver.map(amountOf)) / weeksOver.length : null,
  }
}

/** Whether a quarter, given by its week endings, is over, runs now, or is still ahead. */
function stateOf(weeks: string[], today: string): Quarter['state'] {
  if (weeks.at(-1)! < today) return 'over'
  return today >= rnAddDays(weeks[0]!, -6) ? 'now' : 'ahead'
}

/** Works out where a year stands. `usual`: how the distributor splits a year into quarters if its plan doesn't say so. */
export function reckon(plan: Plan, known: KnownWeeks, today: string, usual: number[]): Reckoning {
  const weeks = planWeeks(plan)
  const shares = plan.q_weights ?? usual
  const progressOf = (kind: Kind, quota: number | null): GoalProgress => {
    const goal = quota === null ? null : Number(quota)
    const amountOf = (week: string) => figure(week, kind, known).value
    const year = progressIn(weeks, goal, amountOf, today)
    const quarters = quartersOf(weeks).map((some, i): Quarter => {
      const share = goal === null ? null : goal * Number(shares[i])
      return { ...progressIn(some, share, amountOf, today), n: i + 1, state: stateOf(some, today) }
    })
    return { ...year, quarters, pace: year.average === null ? null : year.average * weeks.length }
  }
  const sales = progressOf('sales', plan.quota)
  return {
    sales,
    bonus: progressOf('sales', plan.bonus_quota),
    oem: progressOf('oem_sales', plan.oem_quota),
    elapsed: sales.gone / weeks.length,
  }
}

export const isMet = ({ remaining }: Pick<Progress, 'remaining'>): boolean => remaining !== null && remaining <= 0

export const isOnPace = ({ pace, goal }: GoalProgress): boolean => pace !== null && goal !== null && pace >= goal

/** The share of a goal that is reached. A goal of 0 is reached from the start. */
export const shareReached = (sales: number, goal: number): number => (goal === 0 ? 1 : sales / goal)

/**
 * How much each of the weeks left has to bring to reach the goal; 0 once it is reached. Null without a goal, and when the year or quarter has ended
 * below it.
 */
export function neededWeekly({ remaining, left }: Pick<Progress, 'remaining' | 'left'>): number | null {
  if (remaining === null) return null
  if (remaining <= 0) return 0
  return left ? remaining / left : null
}

/** A quarter's bonus, in dollars. */
interface Bonus {
  amount: number
  /** `open`: the quarter isn't over, and `amount` is the bonus that its sales so far would bring. */
  state: 'earned' | 'missed' | 'open'
}

/** The bonus of a quarter: a share of its sales, earned once they reach the quarter's goal. Null without a goal. */
export function bonusOf(quarter: Quarter, rate: number): Bonus | null {
  if (quarter.goal === null) return null
  const state = isMet(quarter) ? 'earned' : quarter.state === 'over' ? 'missed' : 'open'
  return { amount: quarter.sales * rate, state }
}

/** The sum of the bonuses of all quarters that have reached their goals. */
export const earnedBonus = ({ quarters }: GoalProgress, rate: number): number =>
  sum(quarters.filter(isMet).map(({ sales }) => sales * rate))
