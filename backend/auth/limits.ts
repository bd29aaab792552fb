// Counts attempts in memory and forgets them after a while.

interface Counter {
  count(key: string): number
  add(key: string, by?: number): void
}

export function counter(span: number, largest = 50_000): Counter {
  const seen = new Map<string, { n: number; until: number }>()
  /** Entries stand in the order in which they run out. */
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
      // What was taken off again takes no room: else whoever floods the list has it forget what they have guessed.
      if (entry.n > 0) seen.set(key, entry)
      else seen.delete(key)
    },
  }
}
