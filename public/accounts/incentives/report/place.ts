// Puts a commission report's counts into the grid, as if somebody had typed them. The grid pays them at its own rates, not at the report's.
import { toCents } from '../../../session/index.ts'
import { resolveProduct } from '../../shelf/lines.ts'
import { page, type Product } from '../../state.ts'
import { oemBrand } from '../makers.ts'
import {
  countKey,
  isNoFigure,
  spiff,
  textAt,
  valueAt,
  type Column,
  type CountedGroup,
  type Payee,
  type Pot,
  type ReportLine,
} from '../state.ts'
import { catalogueOf } from './catalogue.ts'

/** The catalogue as the page knows it now. */
export const catalogue = () => catalogueOf(page.PRODUCTS, resolveProduct)

/** The incentive that this group gets for a product, as it is set on the store's shelf; null if there is none. */
export function shelfRate(group: CountedGroup, product: Product): number | null {
  const line = page.SHELVES.get(spiff.FOR ?? '')?.find(
    ({ active, product_id, part_no }) =>
      active && (product_id === product.id || resolveProduct(part_no)?.id === product.id),
  )
  const rate = Number(group === 'advisor' ? line?.advisor_incentive : line?.tech_incentive)
  return rate > 0 ? rate : null
}

/** The column for the product itself, else the one for the amount that the store's shelf sets as the product's incentive. */
function columnFor(group: CountedGroup, product: Product): Column | undefined {
  const columns = spiff.COLS[group].filter(({ kind }) => kind === 'incentive')
  const rate = shelfRate(group, product)
  const isBand = (column: Column) =>
    !column.product_id &&
    rate !== null &&
    Math.abs(column.rate - rate) < 0.005 &&
    (column.payout_type || 'Spiff') === oemBrand(product.oem)
  return columns.find(({ product_id }) => product_id === product.id) ?? columns.find(isBand)
}

/**
 * Adds a commission report's count to the one in the grid, and doesn't replace it: the rep may have typed a count for the same person already. If that
 * is no number, such as 1+1, the box says 1+1+2, and the save names it.
 */
export function addCount(person: Payee, column: Column, qty: number): void {
  const key = countKey(person.id, column.id)
  const text = textAt(key)
  spiff.COUNTS.set(key, isNoFigure(text) ? `${text}+${qty}` : String(toCents(valueAt(key) + qty)))
}

/** Notes money that a commission report pays a person as a sum, without a count. */
export function addPay({ id, name }: Payee, group: CountedGroup, { spiff: spiffMoney, oem, brand }: Pot): void {
  const none = { id: crypto.randomUUID(), person: { id, name }, group, spiff: 0, oem: 0, brand: null }
  const before = spiff.DMS_ENTRY.get(id) ?? none
  spiff.DMS_ENTRY.set(id, {
    ...before,
    spiff: toCents(before.spiff + spiffMoney),
    oem: toCents(before.oem + oem),
    brand: before.brand ?? brand,
  })
}

/** Puts a person's lines of a commission report into the columns of the grid, and returns how many had one. The rep is asked about the others. */
export function placeLines(
  group: CountedGroup,
  person: Payee,
  lines: ReportLine[],
  { productOf } = catalogue(),
): number {
  let placedCount = 0
  for (const line of lines) {
    const product = productOf(line)
    const column = product && columnFor(group, product)
    if (column) {
      addCount(person, column, line.qty)
      placedCount += 1
    } else
      spiff.DMS_UNPLACED.push({
        ...line,
        group,
        person: { id: person.id, name: person.name },
        product_id: product?.id ?? null,
      })
  }
  // What the commission report says that this person earned, with the lines that are being placed now.
  const said = lines.reduce((sum, { amount }) => sum + amount, spiff.DMS_SAID.get(person.id) ?? 0)
  spiff.DMS_SAID.set(person.id, toCents(said))
  return placedCount
}
