// How this page writes money and days.

/** -$64.30; nothing where there is no figure. */
export const money = (amount: number | string | null | undefined): string => {
  if (amount === null || amount === undefined) return ''
  const n = Number(amount)
  return `${n < 0 ? '-' : ''}$${Math.abs(n).toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`
}

/** 10/14/2026, rearranged as text: no time zone can move the day. */
export const usDate = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}/${date.slice(0, 4)}` : ''
