// Writes money, days and ways to pay as they stand on paper.
import { money, PAY_WAYS, type PayWay } from '../session/index.ts'

/** A number, which the database may answer as text. */
type Figure = number | string | null | undefined

/** Anything that isn't a number counts as 0. */
export const figure = (value: Figure): number => Number(value) || 0

export const rnpMoney = (amount: Figure): string => money(amount)

/** Writes a date like 09/23/2026. It is rearranged as text, so that no time zone can move the day. */
export const rnpDate = (date: string | null | undefined): string =>
  (date ?? '').replace(/^(\d+)-(\d+)-(\d+).*$/s, '$2/$3/$1')

/** Says how something was paid: "Check #77", "Credit Card — 4471", "Cash". */
export function rnpPayWord(way: string, reference?: string | null): string {
  const { word } = PAY_WAYS[way as PayWay]
  return reference ? `${word}${way === 'check' ? ' #' : ' — '}${reference}` : word
}
