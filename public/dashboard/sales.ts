// What was sold, by week: regular sales and the manufacturers' parts are kept apart, each as invoiced and as the distributor's share.
import { rnCompleted, sum, totOf, type SlipValue } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
import { afterCards, type CardWeek } from './runsheets.ts'
import type { Account, Doc, Visit } from './state.ts'

export interface Sale {
  account_id: string
  week_ending: string | null
  isOem: boolean
  reg: number
  regNet: number
  oem: number
  oemNet: number
}

export interface Week {
  week: string
  reg: number
  regNet: number
  oem: number
  oemNet: number
  calls: number
}

/** A territory with its accounts, or the accounts that are on none. */
export interface Book {
  terr: { id: string | null; name: string }
  ids: ReadonlySet<string>
}

/** Of the completed documents. A credit memo takes its amount off its week; a slip that is not priced yet is worth nothing. */
export const salesOf = (docs: Doc[], slips: ReadonlyMap<string, SlipValue>): Sale[] =>
  docs.filter(rnCompleted).map(({ id, account_id, week_ending, kind, billed_total, cost_total }) => {
    const isOem = kind === 'oem'
    return {
      account_id,
      week_ending,
      isOem,
      reg: isOem ? 0 : Number(billed_total),
      regNet: isOem ? 0 : Number(cost_total),
      oem: (isOem && slips.get(id)?.gross) || 0,
      oemNet: (isOem && slips.get(id)?.net) || 0,
    }
  })

interface Period {
  ACCTS: Account[]
  DATA: { inv: Doc[]; vis: Visit[] }
  CARDS: CardWeek[]
}

/** The documents whose sales count here: those of the accounts reported on, after their last old call. */
export function countedDocs({ ACCTS, DATA, CARDS }: Period): Doc[] {
  const shown = new Set(ACCTS.map(({ id }) => id))
  const isAfter = afterCards(CARDS)
  return DATA.inv.filter(doc => rnCompleted(doc) && shown.has(doc.account_id) && isAfter(doc))
}

/** One for each territory that has accounts, and a last one for accounts without a territory. */
export function booksOf(territories: { id: string; name: string }[], accounts: Account[]): Book[] {
  const home = grouped(accounts, ({ territory_id }) => territory_id)
  return [...territories, { id: null, name: 'No territory' }].flatMap(terr => {
    const own = home.get(terr.id)
    return own ? { terr, ids: new Set(own.map(({ id }) => id)) } : []
  })
}

interface Own {
  sales: Sale[]
  vis: Pick<Visit, 'week_ending'>[]
  cards: CardWeek[]
}

export function weeksOf(weeks: string[], { sales, vis, cards }: Own): Week[] {
  const sold = grouped(sales, ({ week_ending }) => week_ending)
  const called = grouped(vis, ({ week_ending }) => week_ending)
  const old = grouped(cards, ({ week }) => week)
  return weeks.map(week => {
    const [own, before] = [sold.get(week) ?? [], old.get(week) ?? []]
    return {
      week,
      reg: sum([totOf(own, 'reg'), totOf(before, 'inv')]),
      regNet: sum([totOf(own, 'regNet'), totOf(before, 'net')]),
      oem: totOf(own, 'oem'),
      oemNet: totOf(own, 'oemNet'),
      calls: called.get(week)?.length ?? 0,
    }
  })
}

/** An old call belongs to the territory that is stamped on it: most of them are matched to no account. */
export function ownOf({ terr, ids }: Book, sales: Sale[], { DATA, CARDS }: Omit<Period, 'ACCTS'>): Own {
  const isOwn = ({ account_id }: { account_id: string }) => ids.has(account_id)
  return {
    sales: sales.filter(isOwn),
    vis: DATA.vis.filter(isOwn),
    cards: terr.id ? CARDS.filter(({ territory_id }) => territory_id === terr.id) : [],
  }
}
