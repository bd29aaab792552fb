// Puts the figures on the home page's tiles into words.
import { money } from '../session/index.ts'
import { counted, html, type Markup } from '../theme/index.ts'

/** A figure from the database, which may come as text. */
export const numberOf = (value: unknown): number => Number(value) || 0

/** A highlighted figure, for something that somebody has to act on. */
export const highlighted = (count: number, what: string): Markup => html`<strong><span>${count}</span> ${what}</strong>`

export const onHandWords = (parts: number): string =>
  parts ? counted(parts, 'part on hand', 'parts on hand') : 'nothing counted'
export const unsignedWords = (documents: number): Markup | string =>
  documents ? highlighted(documents, 'unsigned') : 'all signed off'
export const toDeliverWords = (orders: number): string => (orders ? `${orders} to deliver` : 'nothing to deliver')
export const paidOutWords = (sum: number): string => (sum ? `${money(sum)} this week` : 'nothing this week')

export const plannedWords = (calls: number, overdue: number): Markup | string =>
  overdue ? html`${calls} planned · ${highlighted(overdue, 'overdue')}` : calls ? `${calls} planned` : 'nothing planned'

/** For the tile Visits: how many calls are begun, and how many special orders have arrived and wait for their store. */
export function openCallsWords(open: number, arrivedOrders: number): Markup | string {
  const begun = open ? `${open} in progress` : ''
  if (!arrivedOrders) return begun || 'ready'
  return html`${begun && `${begun} · `}${highlighted(arrivedOrders, arrivedOrders === 1 ? 'special order arrived' : 'special orders arrived')}`
}

/** 2026-09-05 as 09/05. */
export const monthDay = (date: string): string => date.slice(5).replace('-', '/')

/**
 * Says whether this week's check-in sheet is turned in. `sheet`: that sheet, or null if none was begun. `last`: the day on which the latest sheet
 * that was turned in ends.
 */
export function turnedInWords(sheet: { submitted_at: string | null } | null, last: string | null): string {
  if (sheet?.submitted_at) return 'turned in'
  return `this period ${sheet ? 'started' : 'open'}${last ? ` · last turned in ${monthDay(last)}` : ''}`
}
