// How this page reads and writes quantities.

/** What a box says; null when that is no figure. Blank is not zero. */
export function num(text: string): number | null {
  const figure = text.trim() === '' ? NaN : Number(text)
  return Number.isFinite(figure) ? figure : null
}

export const tidy = (qty: number | string | null | undefined): string =>
  (qty === null || qty === undefined || qty === '' ? '' : String(Number(Number(qty).toFixed(3))))

/** To the thousandth, as the ledger keeps it: .3 counted where .1 and .2 are expected is no difference. */
export const exactly = (qty: number): number => Number(qty.toFixed(3))
