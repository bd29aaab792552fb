// How this page writes money and quantities. Money is rounded to the dollar, because people read it for an overview.
import { sum } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'

/** A number, which the database may answer as text. */
type Figure = number | string | null | undefined

const oneDecimal = new Intl.NumberFormat('en-US', { maximumFractionDigits: 1 })

/** A quantity with one decimal at most: 12,345 or 12,345.6. */
export const number = (n: Figure): string => oneDecimal.format(Math.round((Number(n) || 0) * 10) / 10 + 0)

/** In whole dollars, such as -$1,235. What is no number becomes $0. */
export function usd(amount: Figure): string {
  const whole = Math.round(sum([amount]))
  return `${whole < 0 ? '-' : ''}$${number(Math.abs(whole))}`
}

/** 09/25 */
export const mmdd = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}` : ''

/** A tile with one figure. */
export interface Stat {
  label: string
  value: Markup | string
  /** What the figure is made of. */
  about: Markup | string
}

export const statsHtml = (stats: Stat[]): Markup =>
  html`${stats.map(
    ({ label, value, about }) =>
      html`<div class="stat"><span>${label}</span><b>${value}</b><small>${about}</small></div>`,
  )}`

export const muted = (words: string): Markup => html`<span class="muted">${words}</span>`

export const warning = (words: string): Markup => html`<span class="gold">${words}</span>`
