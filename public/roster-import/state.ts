// What the import of people knows: a territory's stores with their people, and the bank's workbook that the rep has chosen.
import { changes } from '../page/index.ts'
import type { Profile, Territory } from '../session/index.ts'
import type { Dealer, DealerChoices } from './dealers/match.ts'
import type { PaidSummary, Side } from './paid.ts'
import type { Account, Person, PlanChoices, PlanEntry } from './plan/plan.ts'
import type { Tab } from './workbook/tabs.ts'

export const page = {
  ME: null as Partial<Profile> | null,
  /** The territories that the signed-in person may work on. */
  TERRS: [] as Territory[],
  /** The territory that is drawn; null until its stores and their people were read. */
  TERR: null as string | null,
  /** The territory's stores, also retired ones. */
  ACCTS: [] as Account[],
  /** The people on file at the territory's stores. */
  ROSTER: [] as Person[],
  /**
   * The tabs of the bank's workbook. They are kept, so that the file need not be read again for another date or territory. `payoutSide`: on which
   * side of zero the payouts are, as the rep has said where the workbook doesn't tell.
   */
  BOOK: null as { file: string; tabs: Tab[]; payoutSide: Side | null } | null,
  /** Who was paid, by the workbook; null until one was read. */
  PAID: null as PaidSummary | null,
  /** The dealerships where the people who were paid work. */
  DEALERS: [] as Dealer[],
  /** Which store each dealership is, as the rep has chosen for this territory. The device keeps it. */
  MAP: {} as DealerChoices,
  /** Whom the rep has ticked, and what new people are added as, such as advisors. Every new plan takes this over. */
  KEEP: new Map() as PlanChoices,
  /** What the import would do: an entry for each store and each person who was paid there. */
  PLAN: [] as PlanEntry[],
}

/**
 * `changed` tells the page what has changed, and `whenChanged` listens for that. `paid`: the list of people who were paid. `plan`: what the import
 * would do with them.
 */
export const { changed, whenChanged } = changes<'paid' | 'plan'>()
