// The card's arithmetic: what each person, each column and each pot comes to. Counts are paid at the column's rate as it stands.
import { rnPot, toCents } from '../../session/index.ts'
import {
  countKey,
  isCounted,
  methodsOf,
  rateRow,
  shareKey,
  spiff,
  valueAt,
  type Column,
  type Counted,
  type Pot,
} from './state.ts'

export type Pots = Omit<Pot, 'brand'>

/** Cash is part of the total. */
interface Money {
  cash: number
  total: number
}
interface PersonTotal extends Money {
  counts: number[]
}
export interface Totals extends Money {
  /** In the order of people and columns on the grid. */
  rows: PersonTotal[]
  columns: { count: number; money: number }[]
}

function personTotal(id: string, columns: Column[], methodOf: ReturnType<typeof methodsOf>): PersonTotal {
  const row = { counts: columns.map(column => valueAt(countKey(id, column.id))), cash: 0, total: 0 }
  for (const [i, count] of row.counts.entries()) {
    row.total += count * columns[i]!.rate
    if (methodOf(id, columns[i]!) === 'cash') row.cash += count * columns[i]!.rate
  }
  return row
}

/** How the counts of these totals are paid. */
const methods = new WeakMap<Totals, ReturnType<typeof methodsOf>>()

/** With `before`, only this person's counts have changed since: a key is not worth 1,200 look-ups. */
export function totalsOf(group: Counted, person?: string, before?: Totals): Totals {
  const columns = spiff.COLS[group]
  const methodOf = (before && methods.get(before)) ?? methodsOf(group)
  const rows = spiff.PEOPLE[group].map(
    ({ id }, i) => (id !== person && before?.rows[i]) || personTotal(id, columns, methodOf),
  )
  const counts = columns.map(() => 0)
  const all = { cash: 0, total: 0 }
  for (const row of rows) {
    all.total += row.total
    all.cash += row.cash
    for (let i = 0; i < counts.length; i++) counts[i]! += row.counts[i]!
  }
  const totals = { ...all, rows, columns: counts.map((count, i) => ({ count, money: count * columns[i]!.rate })) }
  methods.set(totals, methodOf)
  return totals
}

/** Tokens of a maker's programme draw on what it has paid in; cash tokens are claimed back, and owed out of no pot. */
const isFromMaker = ({ kind, colour, payout_type }: Column): boolean => {
  const worth = rateRow(kind, colour)
  return worth ? worth.funded_by === 'oem' : rnPot(payout_type) === 'oem'
}

/** What these counts add to either pot, or take from it. How they are paid has no part in it. */
export function potOf(group: Counted, { columns }: Totals): Pots {
  const pots = { spiff: 0, oem: 0 }
  for (const [i, column] of spiff.COLS[group].entries()) {
    const { money } = columns[i]!
    if (isCounted(column)) pots.oem -= isFromMaker(column) ? money : 0
    else if (column.payout_type === 'Spiff') pots.spiff += money
    else pots.oem += money
  }
  return pots
}

/** What the parts people have been given of their pot. */
export function allocated(): Pots {
  const given = (pot: keyof Pots) =>
    toCents(spiff.PEOPLE.parts.reduce((total, { id }) => total + valueAt(shareKey(id, pot)), 0))
  return { spiff: given('spiff'), oem: given('oem') }
}

/** What is left to give out of the parts pot; below nothing, what was given beyond it. */
export function unallocated(): Pots {
  const given = allocated()
  return { spiff: toCents(spiff.DMS_POT.spiff - given.spiff), oem: toCents(spiff.DMS_POT.oem - given.oem) }
}
