// How this page writes days, quantities and money.
import { rnTrueNow } from '../data/index.ts'
import { money, rnToday } from '../session/index.ts'

/** A quantity with at most two decimals; blank for null. */
export const tidyCount = (n: number | null | undefined): string =>
  n === null || n === undefined ? '' : String(Math.round(n * 100) / 100)

export const usd = (amount: number): string => money(amount)

/** 09/23, or 09/23/2025 if that isn't the current year. */
export const mdOf = (date: string | null | undefined): string =>
  date
    ? `${date.slice(5, 7)}/${date.slice(8, 10)}${date.slice(0, 4) === rnToday().slice(0, 4) ? '' : `/${date.slice(0, 4)}`}`
    : ''

/** 9/23 */
export const shortDate = (date: string): string => `${Number(date.slice(5, 7))}/${Number(date.slice(8, 10))}`
/** The day of a moment in this device's time zone. In UTC an evening is the next day already. */
export const shortWhen = (instant: string | null): string => (instant ? shortDate(rnToday(instant)) : '')

/** 09/08, 3:20 PM */
export function clockOf(instant: string | number | null | undefined): string {
  const time = new Date(instant ?? NaN)
  return Number.isNaN(time.getTime())
    ? ''
    : time.toLocaleString('en-US', { month: '2-digit', day: '2-digit', hour: 'numeric', minute: '2-digit' })
}
/**
 * The time for a new save: now, or just after the last save if another device's clock was ahead. The database ignores a save that is older than the
 * last one.
 */
export const momentAfterSave = (saved: string | null | undefined): string =>
  new Date(Math.max(rnTrueNow(), saved ? new Date(saved).getTime() + 1 : 0)).toISOString()
/** 3:20 PM */
export const timeOf = (instant: string | number): string =>
  new Date(instant).toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' })
