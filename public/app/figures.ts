// Puts the figures on the home page's tiles into words.
import { money } from '../session/index.ts'
import { counted, html, type Markup } from '../theme/index.ts'

/** A figure from the database, which may come as text. */
export const numberOf = (value: unknown): number => Number(value) || 0

/** A highlighted figure, for something that somebody has to act on. */
export const waits = (count: number, what: string): Markup => html`<strong><span>${count}</span> ${what}</strong>`

export const onHand = (parts: number): string =>
  parts ? counted(parts, 'part on hand', 'parts on hand') : 'nothing counted'
export const unsigned = (documents: number): Markup | string =>
  documents ? waits(documents, 'unsigned') : 'all signed off'
export const toDeliver = (orders: number): string => (orders ? `${orders} to deliver` : 'nothing to deliver')
export const paidOut = (sum: number): string => (sum ? `${money(sum)} this week` : 'nothing this week')

export const planned = (calls: number, overdue: number): Markup | string =>
  overdue ? html`${calls} planned · ${waits(overdue, 'overdue')}` : calls ? `${calls} planned` : 'nothing planned'

export function callsOpen(open: number, arrived: number): Markup | string {
  const begun = open ? `${open} in progress` : ''
  if (!arrived) return begun || 'ready'
  return html`${begun && `${begun} · `}${waits(arrived, arrived === 1 ? 'special order arrived' : 'special orders arrived')}`
}

/** 2026-09-05 as 09/05. */
export const monthDay = (date: string): string => date.slice(5).replace('-', '/')

/** `sheet`: this week's check-in sheet, or null if none was begun. `last`: the week ending of the last sheet that was turned in. */
export function turnedIn(sheet: { submitted_at: string | null } | null, last: string | null): string {
  if (sheet?.submitted_at) return 'turned in'
  return `this period ${sheet ? 'started' : 'open'}${last ? ` · last turned in ${monthDay(last)}` : ''}`
}
