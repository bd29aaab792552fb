// The arithmetic of the Incentives card: what each person and each column comes to, and what is left of the money for the parts people.
import { rnPot, sum, toCents } from '../../session/index.ts'
import {
  countKey,
  isCounted,
  paymentsOf,
  rateRow,
  shareKey,
  spiff,
  valueAt,
  type Column,
  type CountedGroup,
  type Pot,
} from './state.ts'

/** Money from ordinary incentives (`spiff`), and from car makers (`oem`), in dollars. */
export type Pots = Omit<Pot, 'brand'>

/** What a person or a whole group is paid, in dollars. `total` includes the cash. */
interface CashAndTotal {
  cash: number
  total: number
}
interface PersonTotal extends CashAndTotal {
  /** The person's count in each column. */
  counts: number[]
  /** What the person's count in each column pays, in dollars. */
  amounts: number[]
}
/** All sums of one group's grid. */
export interface Totals extends CashAndTotal {
  /** A row for each person, and the sums of each column, both in the order of the grid. */
  rows: PersonTotal[]
  columns: { count: number; money: number }[]
}

/** Adds up a person's row. `payOf`: how each count is paid. */
function personTotal(id: string, columns: Column[], payOf: ReturnType<typeof paymentsOf>): PersonTotal {
  const row: PersonTotal = { counts: [], amounts: [], cash: 0, total: 0 }
  for (const column of columns) {
    const count = valueAt(countKey(id, column.id))
    const { kept, more } = payOf(id, column)
    const pays = [...kept, ...(more ? [{ paid: toCents(more.qty * more.rate), method: more.method }] : [])]
    const amount = sum(pays.map(({ paid }) => paid))
    row.counts.push(count)
    row.amounts.push(amount)
    row.total += amount
    row.cash += sum(pays.filter(pay => pay.method === 'cash').map(({ paid }) => paid))
  }
  return row
}

/** For each grid's totals: how its counts are paid, as `paymentsOf` has worked it out. Kept for the next keystroke. */
const paymentsByTotals = new WeakMap<Totals, ReturnType<typeof paymentsOf>>()

/**
 * Adds up a grid. `before`: its totals until now, if only the counts of `person` have changed since. All other rows are taken from there, because a
 * grid may have 1,200 counts.
 */
export function totalsOf(group: CountedGroup, person?: string, before?: Totals): Totals {
  const columns = spiff.COLS[group]
  const paymentOf = (before && paymentsByTotals.get(before)) ?? paymentsOf(group)
  const rows = spiff.PEOPLE[group].map(
    ({ id }, i) => (id !== person && before?.rows[i]) || personTotal(id, columns, paymentOf),
  )
  const columnSums = columns.map(() => ({ count: 0, money: 0 }))
  const groupSums = { cash: 0, total: 0 }
  for (const row of rows) {
    groupSums.total += row.total
    groupSums.cash += row.cash
    for (const [i, column] of columnSums.entries()) {
      column.count += row.counts[i]!
      column.money += row.amounts[i]!
    }
  }
  const totals = { ...groupSums, rows, columns: columnSums }
  paymentsByTotals.set(totals, paymentOf)
  return totals
}

/** Whether a column's tokens are paid from a car maker's money. If nobody has set what the token is worth, the column's own maker decides. */
const isFromMaker = ({ kind, colour, payout_type }: Column): boolean => {
  const worth = rateRow(kind, colour)
  return worth ? worth.funded_by === 'oem' : rnPot(payout_type) === 'oem'
}

/**
 * The two sums beside a grid's title: ordinary incentives (`spiff`) and car makers' money (`oem`). What services and amounts pay is added. What
 * tokens pay from car makers' money is subtracted from `oem`, and other tokens are left out.
 */
export function groupPots(group: CountedGroup, { columns }: Totals): Pots {
  const pots = { spiff: 0, oem: 0 }
  for (const [i, column] of spiff.COLS[group].entries()) {
    const { money } = columns[i]!
    if (isCounted(column)) pots.oem -= isFromMaker(column) ? money : 0
    else if (column.payout_type === 'Spiff') pots.spiff += money
    else pots.oem += money
  }
  return pots
}

/** What the parts people have been given of the money that they share. */
export function allocated(): Pots {
  const given = (pot: keyof Pots) =>
    toCents(spiff.PEOPLE.parts.reduce((total, { id }) => total + valueAt(shareKey(id, pot)), 0))
  return { spiff: given('spiff'), oem: given('oem') }
}

/** What is left to give out of the money that the parts people share; negative if too much was given. */
export function unallocated(): Pots {
  const given = allocated()
  return { spiff: toCents(spiff.DMS_POT.spiff - given.spiff), oem: toCents(spiff.DMS_POT.oem - given.oem) }
}
