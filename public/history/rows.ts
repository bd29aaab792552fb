// The history as it arrives, in lists of values by position, and as the page holds it.
import type { Correction, Dealer, MonthRow, SalesRow, Segment } from './state.ts'

type Value = string | number | null
export interface Bundle {
  vm?: Value[][] | null
  rv?: (Value | (number | null)[])[][] | null
}

export const figure = (value: unknown): number => Number(value) || 0
export const figureOrNone = (value: unknown): number | null =>
  value === null || value === undefined ? null : Number(value)

export const dealerKey = (code: string | null, name: string): string => `${code ?? ''}|${name}`

/** A part number without case, punctuation and leading zeros. */
export const cleaned = (part: string | null | undefined): string =>
  (part ?? '')
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, '')
    .replace(/^0+(?=.)/, '')

/** A line of products that are reported under one name. */
export const isLine = (product: string): boolean => product.startsWith('as:')

export function productKey(
  { product_code, product_name }: Pick<SalesRow, 'product_code' | 'product_name'>,
  reportAs: Map<string, string>,
): string {
  const line = product_code && reportAs.get(cleaned(product_code))
  return line ? `as:${line}` : product_code || product_name || '?'
}

/** How a product is called on screen. */
export function productName(product: string, sales: SalesRow[]): string {
  if (isLine(product)) return product.slice(3)
  const first = sales.find(row => row.product === product)
  return first?.product_name || first?.product_code || product
}

export const correctionKey = ({
  territory_code,
  dealer_name,
  product_code,
  year,
}: Pick<Correction, 'territory_code' | 'dealer_name' | 'product_code' | 'year'>): string =>
  `${dealerKey(territory_code, dealer_name)}|${product_code ?? ''}|${year}`

export function monthRows({ vm }: Bundle): MonthRow[] {
  return (vm ?? []).map(values => {
    const [territory_code, territory_id, dealer_name, account_id, year, month] = values
    const [visits, units, cost, cost_incentive, segment, manufacturer, dealer_group] = values.slice(6)
    return {
      dealer: dealerKey(territory_code as string | null, dealer_name as string),
      territory_code,
      territory_id,
      dealer_name,
      account_id,
      year: Number(year),
      month: Number(month),
      visits: figure(visits),
      units: figure(units),
      cost: figure(cost),
      cost_incentive: figure(cost_incentive),
      segment,
      manufacturer,
      dealer_group,
    } as MonthRow
  })
}

export function salesRows({ rv }: Bundle, reportAs: Map<string, string>): SalesRow[] {
  return (rv ?? []).map(values => {
    const [territory_code, territory_id, dealer_name, account_id, year, product_code, product_name] = values as Value[]
    const [monthly, total, price, units, unit_cost] = values.slice(7)
    const months = ((monthly ?? []) as number[]).map(figure)
    return {
      dealer: dealerKey(territory_code as string | null, dealer_name as string),
      territory_code,
      territory_id,
      dealer_name,
      account_id,
      year: Number(year),
      product: productKey({ product_code, product_name } as SalesRow, reportAs),
      product_code,
      product_name,
      monthly: months,
      months,
      total: figure(total),
      price: figureOrNone(price),
      units: figureOrNone(units),
      unit_cost: figureOrNone(unit_cost),
    } as SalesRow
  })
}

/** Every dealer in the order of the history; of its facts the last month's hold. */
export function dealersOf(months: MonthRow[], sales: SalesRow[]): Map<string, Dealer> {
  const dealers = new Map<string, Dealer>()
  const note = (row: MonthRow | SalesRow, facts: Pick<Dealer, 'segment' | 'manufacturer' | 'dealer_group'>) =>
    dealers.set(row.dealer, {
      key: row.dealer,
      name: row.dealer_name,
      terr: row.territory_code,
      territory_id: row.territory_id,
      account_id: row.account_id,
      ...facts,
    })
  for (const row of months) {
    const { segment, manufacturer, dealer_group } = row
    note(row, { segment, manufacturer, dealer_group })
  }
  for (const row of sales) {
    if (!dealers.has(row.dealer)) note(row, { segment: null, manufacturer: null, dealer_group: null })
  }
  return dealers
}

/** Sales at the prices that were corrected since. Where the sheet has no price there is nothing to reckon from. */
export function restate(sales: SalesRow[], corrections: Map<string, Correction> | null): void {
  for (const row of sales) {
    const correction = corrections?.size ? corrections.get(correctionKey(row)) : undefined
    const ratio = correction && row.price && row.price > 0 ? Number(correction.service_price) / row.price : 1
    row.months = ratio === 1 ? row.monthly : row.monthly.map(month => month * ratio)
  }
}

export const segmentOf = (dealer: Pick<Dealer, 'segment'> | undefined): Segment => dealer?.segment ?? 'dealership'
