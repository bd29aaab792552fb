// Compares what the van holds of a part with how many of it a store orders at a time, on average. A part that was never counted is “unknown”, not out
// of stock.
import { tidy } from '../figures.ts'
import { page } from '../state.ts'

/** How many units of a part one order has on average, by normalized part number. Only orders that this van brings count. */
export const USUAL = new Map<string, number>()

/** The van's stock of a part: never counted (`unknown`), none left (`out`), or fewer than a store usually orders (`low`). */
type StockTone = 'unknown' | 'out' | 'low'

/** What is wrong with the van's stock of a part; null if there is enough, or if nobody knows how many a store usually orders. */
export function vanTone(key: string, qty: number): StockTone | null {
  const usual = USUAL.get(key)
  if (!usual) return null
  if (!page.VANQTY.has(key)) return 'unknown'
  return qty <= 0 ? 'out' : qty < usual ? 'low' : null
}

export function toneTitle(key: string, tone: StockTone | null): string {
  const usually = `Usually ${tidy(Number((USUAL.get(key) ?? 0).toFixed(1)))} go out at a time`
  return tone === 'unknown' ? `Never counted on this van, so nobody knows. ${usually}.` : tone ? usually : ''
}
