// What the application's own documents come to, week by week.
import { rnCompleted, rnSnapWeekEnd, sum, type SlipValue } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { Account, SalesFigures } from '../state.ts'
import type { Figures } from './figure.ts'

/** What the application's own documents come to without the incentives for the stores' people, by territory and week ending. */
export type AppFigures = Map<string, Map<string, Figures>>

/** The sum of these amounts; null if there are none. Documents that add up to 0 are a figure, too. */
const totalOf = (amounts: (number | null)[]) => {
  const some = amounts.filter(amount => amount !== null)
  return some.length ? sum(some) : null
}

/**
 * Adds up the sales on documents, by territory and week. All documents of an account count for its present territory, also those from before it moved
 * there.
 */
export function appFigures(
  salesFigures: SalesFigures,
  accounts: Account[],
  values: ReadonlyMap<string, SlipValue>,
): AppFigures {
  const territoryOf = new Map(accounts.map(({ id, territory_id }) => [id, territory_id ?? '']))
  /** What was sold in each territory and week, without throw-away accounts. */
  const weeks = salesFigures.weeks.filter(({ is_internal }) => !is_internal)
  const slips = salesFigures.slips.filter(slip => rnCompleted(slip) && territoryOf.has(slip.account_id))
  const weekOf = ({ week_ending }: { week_ending: string | null }) => rnSnapWeekEnd(week_ending ?? '')
  /** Both maps have a territory's id and a week ending as their key, with a space between the two. */
  const sales = grouped(weeks, week => `${week.territory_id ?? ''} ${weekOf(week)}`)
  const oem = grouped(slips, slip => `${territoryOf.get(slip.account_id)} ${weekOf(slip)}`)
  const figures: AppFigures = new Map()
  for (const key of new Set([...sales.keys(), ...oem.keys()])) {
    const [territory, week] = key.split(' ') as [string, string]
    const slipValues = oem.get(key)?.flatMap(({ id }) => values.get(id) ?? []) ?? []
    if (!figures.has(territory)) figures.set(territory, new Map())
    figures.get(territory)!.set(week, {
      sales: totalOf(sales.get(key)?.map(({ net }) => net) ?? []),
      // A slip with no price for any of its parts is left out: nobody knows what it is worth.
      oem_sales: totalOf(slipValues.filter(({ net, blind }) => net || !blind.length).map(({ net }) => net)),
    })
  }
  return figures
}
