// What the application's own documents come to, week by week.
import { rnCompleted, rnSnapWeekEnd, sum, type SlipValue } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { Account, Doc } from '../state.ts'
import type { Figures } from './figure.ts'

/** By territory and week ending. */
export type AppFigures = Map<string, Map<string, Figures>>

/** Documents that net to nothing are a figure, none are not. */
const totalOf = (amounts: (number | null)[]) => (amounts.length ? sum(amounts) : null)

function figuresOf(docs: Doc[], values: ReadonlyMap<string, SlipValue>): Figures {
  const slips = docs.flatMap(({ kind, id }) => (kind === 'oem' ? (values.get(id) ?? []) : []))
  return {
    sales: totalOf(docs.filter(({ kind }) => kind !== 'oem').map(({ cost_total }) => cost_total)),
    // A slip without a single price says nothing of its worth.
    oem_sales: totalOf(slips.filter(({ net, blind }) => net || !blind.length).map(({ net }) => net)),
  }
}

/** Whole histories move with an account that moves. */
export function appFigures(docs: Doc[], accounts: Account[], values: ReadonlyMap<string, SlipValue>): AppFigures {
  const territoryOf = new Map(accounts.map(({ id, territory_id }) => [id, territory_id ?? '']))
  const byTerritory = grouped(docs.filter(rnCompleted), ({ account_id }) => territoryOf.get(account_id) ?? '')
  const weeksOf = (some: Doc[]) =>
    [...grouped(some, ({ week_ending }) => rnSnapWeekEnd(week_ending ?? ''))].map(([week, own]): [string, Figures] => [
      week,
      figuresOf(own, values),
    ])
  return new Map([...byTerritory].map(([territory, some]) => [territory, new Map(weeksOf(some))]))
}
