// Money, days and ways to pay as the paper writes them.

export const rnpMoney = (amount: number | string | null | undefined): string =>
  (amount === null || amount === undefined ? '' : Number(amount).toLocaleString('en-US', { style: 'currency', currency: 'USD' }))

/** Rearranged as text: no time zone can move the day. */
export const rnpDate = (date: string | null | undefined): string => (date ?? '').replace(/^(\d+)-(\d+)-(\d+).*$/s, '$2/$3/$1')

/** "Check #77", "Credit Card — 4471", "Cash". */
export function rnpPayWord(method: string | null | undefined, reference: string | null | undefined): string {
  const word = method === 'cash' ? 'Cash' : method === 'card' ? 'Credit Card' : 'Check'
  return reference ? `${word}${word === 'Check' ? ' #' : ' — '}${reference}` : word
}
