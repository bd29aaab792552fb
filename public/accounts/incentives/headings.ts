// The headings of the columns on the incentive grids, and the order of these columns.
import { page } from '../state.ts'
import { bandName } from './propose.ts'
import { isCounted, oemOf, spiff, type Column } from './state.ts'

/** The heading of a column that nobody has named. */
function derivedLabel({ product_id, kind, colour, rate, payout_type }: Column): string {
  const product = page.PRODUCTS.find(({ id }) => id === product_id)
  const service = spiff.SERVICE_LABEL.get(product_id ?? '') || product?.description || product?.part_no
  if (product_id && service) return service
  if (kind === 'token' && colour) return colour.slice(0, 3).toUpperCase()
  return bandName(rate, oemOf({ payout_type }) ?? 'Spiff')
}

export const headingOf = (column: Column): string => column.label || derivedLabel(column)

/**
 * Whether somebody has typed the column's heading. A token's heading can't be changed. A column for an amount gets the amount as its heading when the
 * grid is built. Up to version 1.3.1, it kept that heading when its rate was changed, so any amount counts.
 */
export const hasTypedHeading = ({ label, kind, payout_type }: Column): boolean =>
  !!label && kind !== 'token' && label !== bandName(Number(label.replace(/[^\d.]/g, '')), payout_type)

/** Sorts columns: first those that neither Ford nor GM pays for, then those that they pay for. In both parts, tokens come before services. */
export const sortColumns = (columns: Column[]): Column[] =>
  columns.toSorted(
    (a, b) =>
      Number(!!oemOf(a)) - Number(!!oemOf(b)) ||
      Number(isCounted(b)) - Number(isCounted(a)) ||
      a.ord - b.ord ||
      a.created_at.localeCompare(b.created_at),
  )
