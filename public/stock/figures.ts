// How this page writes quantities.

export { tidy } from '../session/index.ts'

/** To the thousandth, as the ledger keeps it: .3 counted where .1 and .2 are expected is no difference. */
export const exactly = (qty: number): number => Number(qty.toFixed(3))
