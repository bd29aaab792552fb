/** In whole cents; the first share takes what is left, so that the money comes out whole. */
export function evenShares(total: number, people: number): number[] {
  const cents = Math.round(total * 100)
  const share = Math.floor(cents / people)
  return Array.from({ length: people }, (_, i) => (i ? share : cents - share * (people - 1)) / 100)
}
