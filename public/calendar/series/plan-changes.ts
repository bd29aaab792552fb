// Compares the planned calls with those that should repeat at each store (its series): which are missing, and which are too many. It writes nothing:
// `reconcile.ts` does.
import type { Row } from '../../data/index.ts'
import { rnAddDays } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { expectedDates, isAnchored, type Series } from './dates.ts'

/** For how many weeks ahead a store's repeating calls are put on the plan. */
const HORIZON_WEEKS = 12

/**
 * `rule_date`: the day of the store's series that the call stands for; null for a one-off. `pinned`: somebody has placed the call by hand, so it
 * stays on the plan even if the series wants no call there.
 */
export type Call = Row<'rn_planned_calls'>
export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'distributor_id'>

export interface Plan<Settings extends Series = Series> {
  accounts: Account[]
  /** The settings of each store, by its id. */
  settings: Map<string, Settings>
  calls: Call[]
}

/** A skipped call doesn't count: its row only keeps the day, so that the series puts no other call there. */
export const countsAsCall = ({ status }: Pick<Call, 'status'>): boolean => status !== 'skipped'

const earliest = (calls: Call[]) =>
  calls.reduce<Call | undefined>(
    (earliest, call) => (earliest && earliest.planned_on <= call.planned_on ? earliest : call),
    undefined,
  )

/** The first planned call of each store that has a call frequency, but no day yet from which its series runs. The series will run from this call. */
export function seedsOf({ accounts, settings, calls }: Plan): Call[] {
  /** The planned calls of each store, by the store's id. */
  const callsOf = grouped(calls.filter(countsAsCall), ({ account_id }) => account_id)
  return accounts.flatMap(({ id }) => {
    const series = settings.get(id)
    return series?.call_frequency_weeks && !isAnchored(series) ? (earliest(callsOf.get(id) ?? []) ?? []) : []
  })
}

/** What has to be written so that each store has the planned calls that its call frequency asks for. */
export interface PlanChanges {
  /** The calls to write, and those to delete. */
  add: { account: Account; day: string }[]
  drop: Call[]
  /** Calls that were moved by hand and are back on the day that the series wants. They no longer count as placed by hand (`pinned`). */
  unpin: Call[]
}

/** What has to change so that each store has the planned calls that its call frequency asks for. */
export function planChanges({ accounts, settings, calls }: Plan, today: string): PlanChanges {
  /** The planned calls of each store, by the store's id. */
  const callsOf = grouped(calls, ({ account_id }) => account_id)
  /** The last day up to which calls are added. */
  const horizon = rnAddDays(today, HORIZON_WEEKS * 7)
  const changes: PlanChanges = { add: [], drop: [], unpin: [] }
  for (const account of accounts) {
    const storeCalls = callsOf.get(account.id) ?? []
    const series = settings.get(account.id)
    /** The days of the series for which there is a call already, on whatever day that is now. */
    const coveredDays = new Set(storeCalls.map(({ rule_date }) => rule_date))
    // The days on which the store has a call already, if only a skipped one: the database would ignore a second row.
    const taken = new Set(storeCalls.map(({ planned_on }) => planned_on))
    // The last day up to which the days of the series are worked out: `horizon`, or the day of a call of the series that is later still. Otherwise
    // that call would seem unwanted, and be deleted.
    const last = [...coveredDays].reduce<string>((latest, day) => (day && day > latest ? day : latest), horizon)
    /** The days on which the series wants a call. */
    const wanted = expectedDates(series, today, last)
    for (const day of wanted)
      if (day <= horizon && !coveredDays.has(day) && !taken.has(day)) changes.add.push({ account, day })
    for (const call of storeCalls) {
      if (!call.rule_date || call.status !== 'planned') continue
      // Calls before the day that the series runs from are left over from an earlier frequency, and stay.
      const isBefore = !!series?.call_frequency_weeks && call.rule_date < (series.call_anchor ?? '')
      // Whether the call stays on the plan even without a pin. Calls without one that are still to come, and that the series doesn't want, are
      // deleted.
      const isSafe = call.planned_on < today || isBefore || wanted.includes(call.rule_date)
      if (call.pinned && isSafe && call.planned_on === call.rule_date) changes.unpin.push(call)
      if (!call.pinned && !isSafe && !call.visit_id) changes.drop.push(call)
    }
  }
  return changes
}
