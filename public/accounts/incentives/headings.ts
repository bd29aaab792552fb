// The headings of the columns on the incentive grids, and the order of these columns.
import { page } from '../state.ts'
import { bandName } from './propose.ts'
import { isCounted, oemOf, spiff, type Column } from './state.ts'

/** The longest heading that isn't typed, in characters. The box to type one in takes no more, either. */
const MAX_HEADING = 14

/** The name of the service that a column counts; blank if it counts none, or one that nobody knows. */
function serviceOf({ product_id }: Column): string {
  const product = page.PRODUCTS.find(({ id }) => id === product_id)
  return (product_id && (spiff.SERVICE_LABEL.get(product_id) || product?.description || product?.part_no)) || ''
}

/** A service's name as the heading of its column: cut short, unless another column of the same people would then look alike. */
function shortened(service: string, { id, staff_group }: Column): string {
  const short = service.slice(0, MAX_HEADING)
  const isAlike = (other: Column) =>
    other.id !== id &&
    other.staff_group === staff_group &&
    (other.label || serviceOf(other)).slice(0, MAX_HEADING).toLowerCase() === short.toLowerCase()
  return Object.values(spiff.COLS).flat().some(isAlike) ? service : short
}

/** The heading of a column that nobody has named. */
function derivedLabel(column: Column): string {
  const { kind, colour, rate, payout_type } = column
  const service = serviceOf(column)
  if (service) return shortened(service, column)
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
