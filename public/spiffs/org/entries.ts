// Divides a week's payouts of the whole distributor by territory: each store counts for the territory that it belongs to now.
import type { Territory } from '../../session/index.ts'
import type { amountsCopied } from '../bank/copies.ts'
import { payRowsFrom, sumPaid, type PayRow } from '../bank/rows.ts'
import type { Account, CashClaim, Payout } from '../state.ts'

/** What the stores of one territory pay out in a week. */
export interface TerritoryPayouts {
  /** The territory. Its `id` is null for the payouts of stores that are on none of the listed territories. */
  terr: { id: string | null; name: string }
  /** What the bank pays, by card or check. */
  rows: PayRow[]
  /** The cash that the rep is owed, also for stores that have left the territory since. */
  cash: number
  /** How many stores the territory has. */
  accounts: number
}

/** The payouts of each territory. Those of stores that are on none of them come last. */
export function entriesOf(
  lines: Payout[],
  cashLines: CashClaim[],
  territories: Territory[],
  accounts: Account[],
  nameOf: (account: string) => string,
  isTurnedIn: (territory: string) => boolean = () => false,
  copied?: typeof amountsCopied,
): TerritoryPayouts[] {
  // The ids of the territories that are listed.
  const shown = new Set(territories.map(({ id }) => id))
  const territoryOf = new Map(accounts.map(({ id, territory_id }) => [id, territory_id]))
  // Adds up the payouts of one territory. `isOwn`: whether a store's territory is this one.
  const entry = (terr: TerritoryPayouts['terr'], isOwn: (territory: string) => boolean): TerritoryPayouts => ({
    terr,
    rows: payRowsFrom(
      lines.filter(({ account_id }) => isOwn(territoryOf.get(account_id) ?? '')),
      nameOf,
      !!terr.id && isTurnedIn(terr.id),
      copied?.(terr.id),
    ),
    cash: sumPaid(cashLines.filter(({ territory_id }) => isOwn(territory_id ?? ''))),
    accounts: accounts.filter(({ territory_id }) => territory_id === terr.id).length,
  })
  const withoutTerritory = entry({ id: null, name: 'No territory' }, territory => !shown.has(territory))
  return [
    ...territories.map(terr => entry(terr, territory => territory === terr.id)),
    ...(withoutTerritory.rows.length || withoutTerritory.cash ? [withoutTerritory] : []),
  ]
}
