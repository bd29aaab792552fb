// Counts attempts in memory and forgets them after a while.

interface Counter {
  count(key: string): number
  add(key: string, by?: number): void
}

export function counter(span: number, largest = 50_000): Counter {
  const seen = new Map<string, { n: number; until: number }>()
  /** Deletes entries that have run out, and the oldest when there are too many. The map has them in the order in which they run out. */
  const forget = () => {
    for (const [key, { until }] of seen) {
      if (until > Date.now() && seen.size <= largest) return
      seen.delete(key)
    }
  }
  return {
    count(key) {
      forget()
      return seen.get(key)?.n ?? 0
    },
    add(key, by = 1) {
      const entry = seen.get(key) ?? { n: 0, until: Date.now() + span }
      entry.n += by
      // An entry that is back at 0 is deleted. Otherwise somebody could fill the list until it forgets their wrong guesses.
      if (entry.n > 0) seen.set(key, entry)
      else seen.delete(key)
    },
  }
}
