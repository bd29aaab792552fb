// Money, days and ways to pay as the paper writes them.
import { toCents } from '../session/index.ts'

type Figure = number | string | null | undefined

/** What is no number counts as nothing. */
export const figure = (value: Figure): number => Number(value) || 0

/** Adding zero keeps a turned nought from printing with a minus. */
export const rnpMoney = (amount: Figure): string =>
  amount === null || amount === undefined
    ? ''
    : (toCents(Number(amount)) + 0).toLocaleString('en-US', { style: 'currency', currency: 'USD' })

/** Rearranged as text: no time zone can move the day. */
export const rnpDate = (date: string | null | undefined): string =>
  (date ?? '').replace(/^(\d+)-(\d+)-(\d+).*$/s, '$2/$3/$1')

/** "Check #77", "Credit Card — 4471", "Cash". */
export function rnpPayWord(method: string | null | undefined, reference?: string | null): string {
  const word = method === 'cash' ? 'Cash' : method === 'card' ? 'Credit Card' : 'Check'
  return reference ? `${word}${word === 'Check' ? ' #' : ' — '}${reference}` : word
}
