// Days, money, quantities and a lost signal as dialogs and pages write them.
import { rnMidday, rnToday } from './dates/dates.ts'

export const noSignal = 'No signal. Try again when you are back in signal.'

/** A day without leading zeros: 3/6/2026. */
export function usDay(date: string): string {
  const [year, month, day] = date.split('-').map(Number)
  return `${month}/${day}/${year}`
}

/** The local day of a moment: 3/6/2026. */
export const usDayAt = (instant: Date | string | number | null | undefined): string =>
  instant ? usDay(rnToday(instant)) : ''

/** A date as 10/14/2026; empty without a date. Only the text is rearranged, so no time zone can change the day. */
export const usDate = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}/${date.slice(0, 4)}` : ''

/** A day without its year: Fri, 09/25. */
export const weekDay = (date: string, weekday: 'long' | 'short' = 'short'): string =>
  rnMidday(date).toLocaleDateString('en-US', { weekday, month: '2-digit', day: '2-digit' })

/**
 * Rounds to the cent, half a cent up. Moving the point in the text keeps 1.005 from becoming 1.00, and `toFixed` drops the tiny rest that sums leave,
 * such as 0.1 + 0.2 − 0.3. Very large figures have no cents, and print with an exponent.
 */
export const toCents = (amount: number): number =>
  Math.abs(amount) < 1e15 ? Number(`${Math.round(Number(`${amount.toFixed(9)}e2`))}e-2`) : amount

/** A number, or a text that should be one. */
type Figure = number | string | null | undefined

/** Adds up; what is no number counts as 0. Rounded, because 0.1 + 0.2 − 0.3 leaves a tiny rest, which would pass for a sale. */
export const sum = (figures: Figure[]): number =>
  Number(figures.reduce<number>((total, figure) => total + (Number(figure) || 0), 0).toFixed(6))

/** Adds up one field of all rows. */
export const totOf = <Field extends string>(rows: { [name in Field]?: Figure }[], field: Field): number =>
  sum(rows.map(row => row[field]))

const dollarFormat = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' })

/** -$1,234.50; empty without a figure. Adding 0 turns -0 into 0. */
export const money = (amount: Figure): string =>
  amount === null || amount === undefined ? '' : dollarFormat.format(toCents(Number(amount)) + 0)

const commaFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 })

/** 1,234 or 1,234.5, whatever language the device speaks: 1.234, as some languages write it, could be taken for a figure with decimals. */
export const withCommas = (figure: number): string => commaFormat.format(figure)

/** Rounds to the thousandth, as the stock on file is kept: 0.3 counted where 0.1 + 0.2 are expected is no difference. */
export const toThousandth = (qty: number): number => Number(qty.toFixed(3))

/** A quantity to the thousandth: 12, 0.5, 1.333; nothing where there is none. */
export const tidy = (qty: number | string | null | undefined): string =>
  qty === null || qty === undefined || qty === '' ? '' : String(Number(Number(qty).toFixed(3)))

/**
 * The figure that somebody has typed; null if the text is blank or no figure, such as 12+3. Blank is not zero. `12,50` is 12.5 and `$1,250` is 1250:
 * a comma is a decimal point, unless it separates thousands, as in all figures shown here.
 */
export function numberIn(text: string): number | null {
  const plain = text
    .replace(/[\p{Sc}%]/gu, '')
    .replace(/(?<=[1-9][\d,\s]*)[,\s](?=\d{3}(?!\d))/g, '')
    .trim()
  const figure = plain.includes(',') ? plain.replace(/\.(?=\d{3}[.,])/g, '').replace(',', '.') : plain
  return /^-?(\d+\.?|\d*\.\d+)$/.test(figure) ? Number(figure) : null
}

/** 22.5 for 0.225: shares are stored as fractions, and typed and read as percents. */
export const percentOf = (fraction: number, places = 4): string => String(Number((fraction * 100).toFixed(places)))

/** 0.225 for 22.5; null for what is no number. */
export function fractionOf(percent: string | undefined): number | null {
  const number = numberIn(percent ?? '')
  return number === null ? null : Math.round(number * 10_000) / 1_000_000
}
