/** Divides an amount evenly, in whole cents. The first share also gets the cents that are left over. */
export function evenShares(total: number, people: number): number[] {
  const cents = Math.round(total * 100)
  const share = Math.floor(cents / people)
  return Array.from({ length: people }, (_, i) => (i ? share : cents - share * (people - 1)) / 100)
}
