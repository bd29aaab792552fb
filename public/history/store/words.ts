// How the cards on the page of one store write their figures.
import { money, withCommas } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { num1, usD, usd } from '../formats.ts'
import { isSame, overlapOf, rate, type Days, type Penetration } from './spans.ts'
import { store } from './state.ts'

export const dash = html`<span class="muted">—</span>`

/** A figure of the price list, in dollars and cents. */
export const price = (figure: number | null | undefined): Markup | string => money(figure) || dash

/** Whole dollars. */
export const dollars = (figure: number | null): Markup | string => (figure === null ? dash : usd(figure))

export const daysWords = ({ from, to }: Days): string => `${usD(from)} – ${usD(to)}`

/** The cell for the repair orders of some days. */
export function ordersCell({ orders, isPartial, countedDays, days }: Penetration): Markup {
  if (orders === null) return dash
  const part =
    isPartial && html`<small title="the count covers ${countedDays} of ${days} days">${countedDays}/${days} d</small>`
  return html`${num1(orders)}${part}`
}

/** The cell for the services sold per hundred repair orders. `from`: where the number of repair orders comes from, shown beside the pointer. */
export function rateCell(reading: Penetration, from = ''): Markup {
  const share = rate(reading)
  if (!share) return dash
  const star = reading.isPartial && html` <span title="over the days counted">*</span>`
  return html`<b${from && html` title="${from}"`}>${share}</b>${star}`
}

/** The store's own counts of repair orders that cover some of these days, in words. */
const countsWords = (days: Days): string =>
  store.COUNTS.filter(count => overlapOf(count, days))
    .map(count => `${withCommas(count.orders)} for ${daysWords(count)}`)
    .join('; ')

/** Says how the repair orders of these days were worked out from the store's counts for other days. */
export const spreadWords = (days: Days, { orders }: Penetration): string =>
  `${num1(orders ?? 0)} CPROs for these days, spread from your count of ${countsWords(days)}`

/** Says where the number of repair orders comes from: the store has entered it for exactly these days, or it is a part of counts for other days. */
export function ordersFrom(days: Days, reading: Penetration): string {
  if (reading.orders === null) return ''
  const isOwn = store.COUNTS.some(count => isSame(count, days))
  const from = isOwn ? `${num1(reading.orders)} CPROs entered for this period` : spreadWords(days, reading)
  return reading.isPartial ? `${from} — covers ${reading.countedDays} of ${reading.days} days` : from
}
