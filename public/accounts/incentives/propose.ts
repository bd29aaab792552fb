// Proposes the columns of an account's incentive grid: in each group a column for each service that pays an incentive, or one for each amount; and
// columns for tokens. Whether services or amounts were chosen is not stored: a column for a service names its product, and one for an amount doesn't.
import { money } from '../../session/index.ts'
import type { Product, ShelfLine } from '../state.ts'
import { oemBrand } from './makers.ts'
import { COUNTED, rateRow, type Column, type CountedGroup, type Rate } from './state.ts'

/** `service`: a column for each service; `band`: one for each amount. */
export type Shape = 'service' | 'band'
/** A column that is not saved yet. It gets its other fields when the grid is built. */
type NewColumn = Omit<Column, 'id' | 'created_at' | 'distributor_id' | 'account_id' | 'ord'>

/** A column that the grid could get, and its name in the question how to build the grid. */
interface Offer {
  column: NewColumn
  name: string
}

/** The columns that the grid of an account could get. */
export interface Proposal {
  /** For each group, a column for each service, and one for each amount that services pay; and the technicians' columns for tokens. */
  offers: Record<CountedGroup, Record<Shape, Offer[]>>
  tokens: Offer[]
  /** The car makers whose parts are on the shelf. The grid also gets the tokens that they pay for. */
  brands: string[]
}

/** A line of the store's shelf, and its product; null if the catalogue lacks the part. */
export interface ShelfPart {
  line: Pick<ShelfLine, 'part_no' | 'active' | 'advisor_incentive' | 'tech_incentive'>
  product: Pick<Product, 'id' | 'part_no' | 'description' | 'oem'> | null
}

/** A new column with all of its fields. When rows are sent together, a field that one of them lacks would be saved as null, not as its default. */
const newColumn = (staff_group: CountedGroup, values: Partial<NewColumn>): NewColumn => ({
  staff_group,
  rate: 0,
  kind: 'incentive',
  colour: null,
  payout_type: 'Spiff',
  label: null,
  locked: false,
  product_id: null,
  ...values,
})

/** The name of a column for one amount, such as “$2.00” or “$2.00 Ford”. `type`: the car maker that pays, or “Spiff”. */
export const bandName = (rate: number, type: string): string => `${money(rate)}${type === 'Spiff' ? '' : ` ${type}`}`

/** The columns that one group could get for what is on the shelf: one for each service, or one for each amount that services pay. */
function offersFor(group: CountedGroup, shelf: ShelfPart[]): Record<Shape, Offer[]> {
  const serviceOffers = new Map<string, Offer>()
  const bandOffers = new Map<string, Offer>()
  for (const { line, product } of shelf) {
    const rate = Number(group === 'advisor' ? line.advisor_incentive : line.tech_incentive)
    if (!line.active || !(rate > 0)) continue
    const payout_type = oemBrand(product?.oem)
    const band = bandName(rate, payout_type)
    // A part that is not in the catalogue has no product id. The database knows its column by the rate alone, so parts with the same rate share one.
    const key = product?.id ?? band
    if (!serviceOffers.has(key)) {
      const column = newColumn(group, { rate, payout_type, product_id: product?.id ?? null })
      serviceOffers.set(key, { column, name: product?.description || product?.part_no || line.part_no })
    }
    if (!bandOffers.has(band))
      bandOffers.set(band, { column: newColumn(group, { rate, payout_type, label: band }), name: band })
  }
  return { service: [...serviceOffers.values()], band: [...bandOffers.values()] }
}

/** The columns for tokens. `brand`: a store gets the column only if it carries parts of this car maker; null: every store gets it. */
const TOKEN_COLUMNS = [
  { colour: 'black', label: 'BLK/PLT', brand: null },
  { colour: 'orange', label: 'ORG/GRN', brand: null },
  { colour: 'red', label: 'Ford tok', brand: 'Ford' },
  { colour: 'blue', label: 'GM tok', brand: 'GM' },
]

/** Works out which columns a store's grid could have. `rates`: what tokens are worth. */
export function proposeColumns(shelf: ShelfPart[], rates: Rate[]): Proposal {
  const brands = [...new Set(shelf.map(({ product }) => oemBrand(product?.oem)))].filter(brand => brand !== 'Spiff')
  const tokenOffers = TOKEN_COLUMNS.flatMap(({ colour, label, brand }) => {
    const tokenRate = rateRow('token', colour, rates)
    // A token without a value would get a column that pays nothing.
    if (!tokenRate || (brand && !brands.includes(brand))) return []
    const column = newColumn('technician', {
      rate: Number(tokenRate.unit_value),
      kind: 'token',
      colour,
      label,
      locked: !brand,
      payout_type: brand ?? tokenRate.payout_type ?? 'Spiff',
    })
    return [{ column, name: label }]
  })
  return {
    offers: { advisor: offersFor('advisor', shelf), technician: offersFor('technician', shelf) },
    tokens: tokenOffers,
    brands,
  }
}

/** The columns to build, in their order: for each group by service or by amount, as was chosen. */
export const chosenColumns = ({ offers, tokens: tokenOffers }: Proposal, shapes: Record<CountedGroup, Shape>) =>
  COUNTED.flatMap(group =>
    [...(group === 'technician' ? tokenOffers : []), ...offers[group][shapes[group]]].map(({ column }, ord) => ({
      ...column,
      ord,
    })),
  )
