// What was sold, by week. Regular sales and the manufacturers' parts are kept apart, each with and without the incentives for the stores' people.
import { rnCompleted, sum, totOf, type SlipValue } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import { afterCards, type CardWeek } from './runsheets.ts'
import type { Account, Doc, SalesFigures, Slip, TerritoryWeek } from './state.ts'

/** An entry for a week's sums: a document, an OEM slip, a call, or a whole week of a territory. */
export interface Sale {
  week_ending: string | null
  /** Regular sales: as invoiced, and without the incentives, which go to the store's people. */
  reg: number
  regNet: number
  /** Sales of the manufacturers' parts: as invoiced, and without the incentives, which go to the store's people. */
  oem: number
  oemNet: number
  /** How many calls the entry stands for. */
  calls: number
}

/** The sums of one week. `week` is its last day. */
export type Week = Omit<Sale, 'week_ending'> & { week: string }

/** A territory with the ids of its accounts. Where the territory's own id is null, these are the accounts that are on no territory. */
export interface TerritoryAccounts {
  terr: { id: string | null; name: string }
  ids: ReadonlySet<string>
}

/** Makes an entry for a week's sums: a document, a slip, a call or a territory's week. Figures that are not given are 0. */
export const saleOf = (figures: Partial<Sale> & Pick<Sale, 'week_ending'>): Sale => ({
  reg: 0,
  regNet: 0,
  oem: 0,
  oemNet: 0,
  calls: 0,
  ...figures,
})

/** The regular sales of the completed documents. A credit memo takes its amount off its week. */
export const docSales = (docs: Doc[]): Sale[] =>
  docs
    .filter(doc => doc.kind !== 'oem' && rnCompleted(doc))
    .map(({ week_ending, billed_total, cost_total }) =>
      saleOf({ week_ending, reg: Number(billed_total), regNet: Number(cost_total) }),
    )

/** The sales of the manufacturers' parts. A slip without a value yet counts as 0. */
export const slipSales = (slips: Slip[], values: ReadonlyMap<string, SlipValue>): Sale[] =>
  slips
    .filter(slip => slip.kind === 'oem' && rnCompleted(slip))
    .map(({ id, week_ending }) => {
      const { gross = 0, net = 0 } = values.get(id) ?? {}
      return saleOf({ week_ending, oem: gross, oemNet: net })
    })

/** Calls, in the same form as sales, so that a week's sums are made from one list. */
export const callSales = (visits: { week_ending: string | null }[]): Sale[] =>
  visits.map(({ week_ending }) => saleOf({ week_ending, calls: 1 }))

/** The calls and regular sales of territories' weeks. Sales that the old runsheets have are left out. */
export const weekSales = (weeks: TerritoryWeek[]): Sale[] =>
  weeks.map(({ week_ending, billed, net, old_billed, old_net, calls }) =>
    saleOf({ week_ending, reg: Number(billed) - Number(old_billed), regNet: Number(net) - Number(old_net), calls }),
  )

/** What the page's record has for the chosen weeks. */
interface Period {
  ACCTS: Account[]
  /** What was sold on this system's own documents. */
  DATA: SalesFigures
  /** The calls on the old runsheets. */
  CARDS: CardWeek[]
}

/**
 * The completed slips of the accounts on the page. Slips up to an account's last call on the old runsheets are left out, because the runsheets have
 * those sales.
 */
export function countedSlips({ ACCTS, DATA, CARDS }: Period): Slip[] {
  const shown = new Set(ACCTS.map(({ id }) => id))
  const isAfter = afterCards(CARDS)
  return DATA.slips.filter(slip => rnCompleted(slip) && shown.has(slip.account_id) && isAfter(slip))
}

/** Groups the accounts by territory. Those without a territory are the last group. */
export function byTerritory(territories: { id: string; name: string }[], accounts: Account[]): TerritoryAccounts[] {
  /** The accounts by their territory's id. */
  const home = grouped(accounts, ({ territory_id }) => territory_id)
  return [...territories, { id: null, name: 'No territory' }].flatMap(terr => {
    const own = home.get(terr.id)
    return own ? { terr, ids: new Set(own.map(({ id }) => id)) } : []
  })
}

/** What a territory sold. A call on the old runsheets counts for the territory written there, because most are matched to no account. */
export function salesOf(
  { terr, ids }: TerritoryAccounts,
  slips: Slip[],
  values: ReadonlyMap<string, SlipValue>,
  { DATA, CARDS }: Pick<Period, 'DATA' | 'CARDS'>,
): { sales: Sale[]; cards: CardWeek[] } {
  /** The territory's weeks, without those of its throw-away accounts. */
  const own = DATA.weeks.filter(({ territory_id, is_internal }) => territory_id === terr.id && !is_internal)
  const theirs = slips.filter(({ account_id }) => ids.has(account_id))
  return {
    sales: [...weekSales(own), ...slipSales(theirs, values)],
    cards: terr.id ? CARDS.filter(({ territory_id }) => territory_id === terr.id) : [],
  }
}

/** The sums of each of these weeks, with what the old runsheets have for it. */
export function weeksOf(weeks: string[], { sales, cards }: { sales: Sale[]; cards: CardWeek[] }): Week[] {
  /** By week: the entries in `sales`, and the calls on the old runsheets (`old`). */
  const sold = grouped(sales, ({ week_ending }) => week_ending)
  const old = grouped(cards, ({ week }) => week)
  return weeks.map(week => {
    const [own, before] = [sold.get(week) ?? [], old.get(week) ?? []]
    return {
      week,
      reg: sum([totOf(own, 'reg'), totOf(before, 'inv')]),
      regNet: sum([totOf(own, 'regNet'), totOf(before, 'net')]),
      oem: totOf(own, 'oem'),
      oemNet: totOf(own, 'oemNet'),
      calls: totOf(own, 'calls'),
    }
  })
}
