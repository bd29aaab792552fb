// How the Warehouse page writes money and moments.

/** An amount as $1234.50, without separators; empty if there is none. */
export const usd = (amount: number | string | null | undefined): string =>
  amount === null || amount === undefined || amount === '' ? '' : `$${Number(amount).toFixed(2)}`

/** A moment as people read it, such as 10/2/2026, 3:05:10 PM. */
export const momentOf = (instant: string): string => new Date(instant).toLocaleString('en-US')
