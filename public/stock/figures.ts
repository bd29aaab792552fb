// How this page writes quantities.

export const tidy = (qty: number | string | null | undefined): string =>
  (qty === null || qty === undefined || qty === '' ? '' : String(Number(Number(qty).toFixed(3))))

/** To the thousandth, as the ledger keeps it: .3 counted where .1 and .2 are expected is no difference. */
export const exactly = (qty: number): number => Number(qty.toFixed(3))
