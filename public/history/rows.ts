// Turns what dealers bought and sold from lists of values by position, as the database answers them, into the rows that the page holds.
import type { Correction, Dealer, PurchaseRow, SalesRow, Segment } from './state.ts'

type TextOrNull = string | null
/** A number as the database writes it, which may be text. `figure` turns it into one that can be added up. */
type Amount = number | string | null

/** Three lists of the same length: months, such as 202608; how many calls there were in each; and what the dealer bought in each. */
type Months = [months: number[], visits: Amount[], cost: Amount[]]

/**
 * What a dealer bought, as a list: its territory's code and id, its name and account, whether it is a dealership or independent, its manufacturer and
 * group, then the lists by month (`Months`), and at the end the present name of its store.
 */
export type Buyer = [
  TextOrNull,
  TextOrNull,
  string,
  TextOrNull,
  Segment | null,
  TextOrNull,
  TextOrNull,
  ...Months,
  called?: TextOrNull,
]

/**
 * What a dealer sold of one product in a year, as a list: the year, the product's code and name, the amounts by month and their sum, the price of a
 * service, how many services there were, and what the goods for one cost the dealer.
 */
type Product = [number, TextOrNull, TextOrNull, Amount[] | null, Amount, Amount, Amount, Amount]

/** What a dealer sold, as a list: its territory's code and id, its name and account, its products, and the present name of its store. */
export type DealerSales = [TextOrNull, TextOrNull, string, TextOrNull, Product[], called?: TextOrNull]

export const figure = (value: unknown): number => Number(value) || 0
export const figureOrNone = (value: unknown): number | null =>
  value === null || value === undefined ? null : Number(value)

/** The key of a dealer: its territory's code and its name, both as the old runsheets have them. */
export const dealerKey = (code: string | null, name: string): string => `${code ?? ''}|${name}`

/** The territory's code and the name that a dealer has on the old runsheets. */
export function onSheets(key: string): { territory_code: string | null; dealer_name: string } {
  const [code = ''] = key.split('|', 1)
  return { territory_code: code || null, dealer_name: key.slice(code.length + 1) }
}

/** A part number without case, punctuation and leading zeros. */
export const cleanPart = (part: string | null | undefined): string =>
  (part ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .replace(/^0+(?=.)/, '')

/** Whether this is a product line: several parts that are reported under one name. */
export const isLine = (product: string): boolean => product.startsWith('as:')

/** The key of a product in the report. `reportAs`: by part number, the name that it is reported under together with other parts. */
function productKey(
  { product_code, product_name }: Pick<SalesRow, 'product_code' | 'product_name'>,
  reportAs: Map<string, string>,
): string {
  const line = product_code && reportAs.get(cleanPart(product_code))
  return line ? `as:${line}` : product_code || product_name || '?'
}

/** How a product is called on screen. */
export function productName(product: string, sales: SalesRow[]): string {
  if (isLine(product)) return product.slice(3)
  const first = sales.find(row => row.product === product)
  return first?.product_name || first?.product_code || product
}

/** What a corrected price is for: a dealer's product in one year. `dealer`: the dealer's key, if it is known. */
type Corrected = Pick<Correction, 'territory_code' | 'dealer_name' | 'product_code' | 'year'> & { dealer?: string }

export const correctionKey = ({ dealer, territory_code, dealer_name, product_code, year }: Corrected): string =>
  `${dealer ?? dealerKey(territory_code, dealer_name)}|${product_code ?? ''}|${year}`

export const noMonths = (): number[] => Array.from({ length: 12 }, () => 0)

/** What one dealer bought, as a row of twelve months for each year. */
export function purchaseRows(
  { key, terr }: Pick<Dealer, 'key' | 'terr'>,
  [months, visits, cost]: Months,
): PurchaseRow[] {
  const years = new Map<number, PurchaseRow>()
  for (const [i, month] of months.entries()) {
    const year = Math.floor(month / 100)
    let row = years.get(year)
    if (!row) {
      row = { dealer: key, territory_code: terr, year, months: noMonths(), visits: noMonths(), isLive: false }
      years.set(year, row)
    }
    row.months[(month % 100) - 1]! += figure(cost[i])
    row.visits[(month % 100) - 1]! += figure(visits[i])
  }
  return [...years.values()]
}

/** What dealers sold, as a row for each product and year. `dealers`: their present names and territories. */
export const salesRows = (
  sellers: DealerSales[],
  reportAs: Map<string, string>,
  dealers: ReadonlyMap<string, Pick<Dealer, 'terr' | 'name'>> = new Map(),
): SalesRow[] =>
  sellers.flatMap(([code, , nameOnSheets, , products]) => {
    const key = dealerKey(code, nameOnSheets)
    const { terr: territory_code, name: dealer_name } = dealers.get(key) ?? { terr: code, name: nameOnSheets }
    return products.map(([year, product_code, product_name, monthly, total, price, units, unit_cost]): SalesRow => {
      const months = (monthly ?? []).map(figure)
      return {
        dealer: key,
        territory_code,
        dealer_name,
        year,
        product: productKey({ product_code, product_name }, reportAs),
        product_code,
        product_name,
        monthly: months,
        months,
        total: figure(total),
        price: figureOrNone(price),
        units: figureOrNone(units),
        unit_cost: figureOrNone(unit_cost),
      }
    })
  })

/** Recalculates the months of sales whose price was corrected. If the old runsheet has no price for them, the months stay as they are. */
export function applyCorrections(sales: SalesRow[], corrections: Map<string, Correction> | null): void {
  for (const row of sales) {
    const correction = corrections?.size ? corrections.get(correctionKey(row)) : undefined
    const ratio = correction && row.price && row.price > 0 ? Number(correction.service_price) / row.price : 1
    row.months = ratio === 1 ? row.monthly : row.monthly.map(month => month * ratio)
  }
}

/** Whether a dealer is a dealership or independent. If that is not known, it counts as a dealership. */
export const segmentOf = (dealer: Pick<Dealer, 'segment'> | undefined): Segment => dealer?.segment ?? 'dealership'
