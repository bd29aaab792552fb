// The sales of the weeks before this system was used. They are on the old runsheets, which don't keep the manufacturers' parts apart from other
// goods.
import type { Row } from '../data/index.ts'
import { rnAddDays, rnLastWeekEnd } from '../session/index.ts'

/** A call on the old runsheets. `cost`: what the store bought. `cost_incentive`: the same with the incentives that were billed on top. */
type OldCall = Pick<
  Row<'rn_history_visits'>,
  'id' | 'territory_id' | 'account_id' | 'visit_date' | 'cost' | 'cost_incentive'
>

/** A call on the old runsheets, with the week in which it counts. */
export interface CardWeek extends Pick<OldCall, 'territory_id' | 'account_id' | 'visit_date'> {
  week: string
  /** What the call brought: as invoiced, and without the incentives, which go to the store's people. */
  inv: number
  net: number
}

/**
 * The week in which a call on the old runsheets counts: the first one that ends on the call's day or later. New documents are different: those of the
 * first two days after a week's end still count in that week.
 */
export const cardWeek = (date: string): string => rnLastWeekEnd(rnAddDays(date, 6))

/** The calls that count in one of these weeks. */
export const cardsOf = (calls: OldCall[], weeks: string[]): CardWeek[] =>
  calls
    .map(({ territory_id, account_id, visit_date, cost, cost_incentive }) => ({
      territory_id,
      account_id,
      visit_date,
      week: cardWeek(visit_date),
      inv: Math.max(Number(cost_incentive), Number(cost)),
      net: Number(cost),
    }))
    .filter(({ week }) => weeks.includes(week))

/**
 * Makes a function that tells whether a document counts. Documents up to their account's last call on the old runsheets don't, because the runsheets
 * have those sales.
 */
export function afterCards(cards: CardWeek[]): (doc: { account_id: string; week_ending: string | null }) => boolean {
  /** The day of each account's last call on the old runsheets, by the account's id. */
  const last = new Map<string | null, string>()
  for (const { account_id, visit_date } of cards)
    if (account_id && visit_date > (last.get(account_id) ?? '')) last.set(account_id, visit_date)
  return ({ account_id, week_ending }) => !((last.get(account_id) ?? '') >= (week_ending ?? ''))
}
