// How this page writes figures and days. Charts and the cards of a single store round differently on purpose (`charts/scale.ts`, `store/words.ts`).
import { rnToday, usDay, withCommas } from '../session/index.ts'

import { html, type Markup } from '../theme/index.ts'

export const MON = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

const wholeNumber = (n: unknown): string => withCommas(Math.round(Math.abs(Number(n) || 0)))

/** Whole dollars: -$1,234. */
export const usd = (n: unknown): string => `${Number(n) < 0 ? '-' : ''}$${wholeNumber(n)}`

/** An amount of the year before, in whole dollars; a dash if none of its months can be compared. */
export const usdBefore = (n: number, isCompared: unknown): string => (isCompared ? usd(n) : '—')

/** A change in whole percent, but below 1% with a decimal: a store that is down a little must not show "+0%". Null if nothing can be compared. */
export function pct(now: number, before: number): number | null {
  if (!before) return null
  const change = ((now - before) / Math.abs(before)) * 100
  return Math.abs(change) < 1 ? Math.round(change * 10) / 10 : Math.round(change)
}

/** A change in percent, green or red; a dash for null. */
export function pctCell(change: number | null): Markup {
  if (change === null) return html`<span class="muted">—</span>`
  // Adding 0 turns -0 into 0.
  return change >= 0 ? html`<span class="up">+${change + 0}%</span>` : html`<span class="down">${change}%</span>`
}

/** A date in US order, as in 9/1/2026; nothing for no date. */
export const usD = (date: string | null | undefined): string => (date ? usDay(date) : '')

/** A day of this year as 9/1, and of another year as 9/1/25. */
export function usMD(date: string): string {
  const [month, day, year] = usDay(date).split('/')
  return `${month}/${day}${year === rnToday().slice(0, 4) ? '' : `/${year!.slice(2)}`}`
}

/** A number with one decimal at most: 1,234.5 or 12. */
export const num1 = (n: number): string => withCommas(Math.round(n * 10) / 10)
