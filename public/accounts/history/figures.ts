// How the history writes its figures.

/** The digits as stored. */
export const vhDate = (date: string | null | undefined): string =>
  date ? `${date.slice(5, 7)}/${date.slice(8, 10)}/${date.slice(0, 4)}` : '—'
