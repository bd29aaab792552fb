// How the history writes its figures.

/** The digits as stored. */
export const vhDate = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}/${date.slice(0, 4)}` : '—'

export const vhMoney = (amount: number): string =>
  `${amount < 0 ? '-' : ''}$${Math.abs(amount).toLocaleString(undefined, { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`

export const vhNum = (figure: number): string =>
  (Math.round(figure * 100) / 100).toLocaleString(undefined, { maximumFractionDigits: 2 })
