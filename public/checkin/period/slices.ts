// Picks what belongs to one territory or to one week from all that was read of a period. The lines of documents don't name their store, so they go
// with their document, and machines go with their agreement.
import { isFiledBy } from '../../session/index.ts'
import type { Sold } from '../sales/rows.ts'
import type { Agreement, Doc, DocLine, PeriodReading } from './reading.ts'

/** The part of what was read of a period (`PeriodReading`) that belongs to some of the stores. Lost sales are not in it. */
export type Slice = Omit<PeriodReading, 'lost'>

/**
 * The lines of `papers` that count in the same week as their document. If a document was voided late, its lines count in a later week, too, with
 * amounts below 0.
 */
const linesOf = (lines: DocLine[], papers: Doc[]): DocLine[] => {
  const some = new Set(papers.map(({ id, week_ending }) => `${id} ${week_ending}`))
  return lines.filter(({ invoice_id, week_ending }) => some.has(`${invoice_id} ${week_ending}`))
}

/** What counts in one week of the period. */
export function sliceWeek(d: Sold, week: string): Sold {
  const isOfWeek = ({ week_ending }: { week_ending: string | null }) => week_ending === week
  const done = d.done.filter(isOfWeek)
  return {
    done,
    lines: linesOf(d.lines, done),
    allInv: d.allInv.filter(isOfWeek),
    visits: d.visits.filter(isOfWeek),
    pays: d.pays.filter(isOfWeek),
    earlier: d.earlier,
    spiff: d.spiff.filter(isOfWeek),
    terms: d.terms,
    unread: d.unread,
  }
}

/** The lists that `joinSlices` puts together. */
const slicedFields = ['allInv', 'done', 'lines', 'spiff', 'pays', 'earlier', 'visits', 'agree', 'machines'] as const

/** Joins what was picked for each territory (`slices`) into one record. A row that was picked for several of them is there once. */
export const joinSlices = <Some extends Slice>(d: Some, slices: Slice[]): Some => ({
  ...d,
  ...Object.fromEntries(
    slicedFields.map(part => [part, [...new Set(slices.flatMap(slice => slice[part] as unknown[]))]]),
  ),
})

/** A store that has left the territory `territory_id`. `until`: the last week that this territory had turned in when the store left. */
export interface LeftStore {
  account_id: string
  territory_id: string
  until: string
}

/**
 * Everything that a territory's stores did, also while they were on another territory. But what is on a sheet that the other territory has turned in
 * stays there. `left`: the stores that have changed their territory, the earliest change first.
 */
export function sliceFor<Some extends Slice>(
  d: Some,
  accounts: ReadonlySet<string>,
  territory: string | null = null,
  left: LeftStore[] = [],
): Some {
  function isTheirs(row: { account_id: string; filed?: string } | Agreement): boolean {
    const isTurnedIn = (until: string) => ('sheet_date' in row ? row.sheet_date <= until : isFiledBy(row.filed!, until))
    const turnedIn = left.find(({ account_id, until }) => account_id === row.account_id && isTurnedIn(until))
    return turnedIn ? turnedIn.territory_id === territory : accounts.has(row.account_id)
  }
  const [done, agree] = [d.done.filter(isTheirs), d.agree.filter(isTheirs)]
  // The ids of the territory's agreements.
  const loans = new Set<string | null>(agree.map(({ id }) => id))
  return {
    ...d,
    done,
    agree,
    lines: linesOf(d.lines, done),
    machines: d.machines.filter(({ agreement_id }) => loans.has(agreement_id)),
    allInv: d.allInv.filter(isTheirs),
    visits: d.visits.filter(isTheirs),
    pays: d.pays.filter(isTheirs),
    spiff: d.spiff.filter(isTheirs),
  }
}
