// How this page writes money, days and quantities.
import { money as formatMoney } from '../session/index.ts'

export { sum, totOf, usDate } from '../session/index.ts'

type Figure = number | string | null | undefined

/** An amount as -$1,234.50. Anything that is no number becomes $0.00. */
export const money = (amount: Figure): string => formatMoney(Number(amount) || 0)

/** A quantity as 3, 0.5 or 0.167. */
export const qtyTxt = (qty: Figure): string => String(Number((Number(qty) || 0).toFixed(3)))
