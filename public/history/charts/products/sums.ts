// Adds up what dealers reported as sold: for each product or, for a single product, for each dealer or territory that sold it.
import { comparedMonthCount, inScope, soFar, sumTo, type Ranked } from '../../figures.ts'
import type { Report } from '../../report.ts'
import { isLine } from '../../rows.ts'
import { chosen, page, type SalesRow } from '../../state.ts'

/** What sold of one product, or of several parts that are reported under one name (a product line). */
export interface ProductSum extends Pick<Ranked, 'name' | 'ytd' | 'pytd' | 'data'> {
  /** The product's part number or, for a product line, the numbers of all its parts. */
  code: string
  /** The product's sales in the report's year, without those of the year before. */
  rows: SalesRow[]
}

/** The report's year, and how many of its months are compared with the year before. */
type ReportMonths = Pick<Report, 'year' | 'upto'>

/**
 * Adds up the sales of the chosen territory, dealers and product, for each key that `keyOf` answers: in the report's year (`ytd`), and in the same
 * months of the year before (`pytd`).
 */
function sumBy<Sum extends Pick<Ranked, 'ytd' | 'pytd'>>(
  { year, upto }: ReportMonths,
  keyOf: (row: SalesRow) => string | null,
  emptySum: (row: SalesRow) => Sum,
  add?: (sum: Sum, row: SalesRow) => void,
): Sum[] {
  const sums = new Map<string, Sum>()
  for (const row of page.SALES) {
    if ((row.year !== year && row.year !== year - 1) || !inScope(row)) continue
    const key = keyOf(row)
    if (!key) continue
    let sum = sums.get(key)
    if (!sum) sums.set(key, (sum = emptySum(row)))
    if (row.year === year) sum.ytd += soFar(row.months, upto)
    else sum.pytd += sumTo(row.months, comparedMonthCount(row.dealer, year, upto, 'revenue'))
    add?.(sum, row)
  }
  return [...sums.values()].filter(({ ytd, pytd }) => ytd || pytd).sort((a, b) => b.ytd - a.ytd)
}

/** What sold of each product, the largest amount first. */
export function productSums(span: ReportMonths): ProductSum[] {
  const sums = sumBy(
    span,
    row => row.product,
    row => ({
      name: isLine(row.product) ? row.product.slice(3) : '',
      codes: new Set<string>(),
      ytd: 0,
      pytd: 0,
      data: { product: row.product },
      rows: [] as SalesRow[],
    }),
    (sum, row) => {
      sum.name ||= row.product_name ?? ''
      if (row.product_code) sum.codes.add(isLine(row.product) ? row.product_code.toUpperCase() : row.product_code)
      if (row.year === span.year) sum.rows.push(row)
    },
  )
  return sums.map(({ codes, ...sum }) => ({ ...sum, code: [...codes].sort().join(', ') }))
}

/** Whether a product's sales are listed by dealer, instead of by territory: within a territory, and for people who oversee a few stores. */
export const isByDealer = (): boolean => !!chosen.terr || page.VIEW === 'stores'

/** The sales of the chosen product, added up for each dealer or territory that sold it. */
export const sellerSums = (span: ReportMonths): Ranked[] =>
  sumBy(
    span,
    row => (isByDealer() ? row.dealer : row.territory_code),
    ({ dealer, dealer_name, territory_code: terr }) => ({
      ...(isByDealer()
        ? { name: dealer_name, data: { dealer, terr } }
        : { name: terr!, label: `Territory ${terr}`, data: { terr } }),
      ytd: 0,
      pytd: 0,
      prior: 0,
      visits: 0,
    }),
  )

/** What sold of one of the parts that are reported under one name. */
interface PartSum extends Pick<Ranked, 'name' | 'ytd' | 'pytd'> {
  code: string
}

/** The sales of each part that is reported under the chosen product's name. */
export const partSums = (span: ReportMonths): PartSum[] =>
  sumBy(
    span,
    row => row.product_code?.toUpperCase() || '?',
    row => ({ code: row.product_code?.toUpperCase() || '?', name: row.product_name ?? '', ytd: 0, pytd: 0 }),
  ).sort((a, b) => b.ytd - a.ytd || b.pytd - a.pytd)
