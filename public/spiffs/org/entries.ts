// A week of the whole distributor, by the territory that each store belongs to now.
import type { Territory } from '../../session/index.ts'
import { forRings, paidIn, payRowsFrom, type PayRow } from '../bank/rows.ts'
import type { Account, Payout } from '../state.ts'

export interface Entry {
  /** Without an id: payouts of stores that are on no territory, or that could not be read. */
  terr: { id: string | null; name: string }
  rows: PayRow[]
  /** Owed back to the rep. */
  cash: number
  accounts: number
}

export function entriesOf(
  lines: Payout[],
  territories: Territory[],
  accounts: Account[],
  nameOf: (account: string) => string,
  isTurnedIn: (territory: string) => boolean = () => false,
): Entry[] {
  const shown = new Set(territories.map(({ id }) => id))
  const home = new Map(accounts.map(({ id, territory_id }) => [id, territory_id]))
  const entry = (terr: Entry['terr'], own: Payout[]): Entry => ({
    terr,
    rows: payRowsFrom(own, nameOf, !!terr.id && isTurnedIn(terr.id)),
    cash: paidIn(own.filter(forRings)),
    accounts: accounts.filter(({ territory_id }) => territory_id === terr.id).length,
  })
  const stray = lines.filter(({ account_id }) => !shown.has(home.get(account_id) ?? ''))
  return [
    ...territories.map(terr =>
      entry(
        terr,
        lines.filter(({ account_id }) => home.get(account_id) === terr.id),
      ),
    ),
    ...(stray.length ? [entry({ id: null, name: 'No territory' }, stray)] : []),
  ]
}
