// How this page writes money, days and quantities, and how it adds them up.
import { toCents } from '../session/index.ts'

type Figure = number | string | null | undefined

/** .1 and .2 less .3 is nothing: a trace that is left over would pass for a sale. */
const exact = (n: number): number => Number(n.toFixed(6))

/** What is no number counts as nothing. */
export const sum = (figures: Figure[]): number =>
  exact(figures.reduce<number>((total, figure) => total + (Number(figure) || 0), 0))

export const totOf = <Field extends string>(rows: { [name in Field]?: Figure }[], field: Field): number =>
  sum(rows.map(row => row[field]))

/** -$1,234.50; what is no number is $0.00. */
export function money(amount: Figure): string {
  const cents = toCents(exact(Number(amount) || 0))
  return `${cents < 0 ? '-' : ''}$${Math.abs(cents).toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`
}

/** 09/05/2026, rearranged as text: no time zone can move the day. */
export const usDate = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}/${date.slice(0, 4)}` : ''

/** 3, 0.5, 0.167 */
export const qtyTxt = (qty: Figure): string => String(Number((Number(qty) || 0).toFixed(3)))
