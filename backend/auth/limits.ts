// Counts attempts in memory and forgets them after a while.

interface Counter {
  count(key: string): number
  add(key: string, by?: number): void
}

export function counter(lifetime: number, maxKeys = 50_000): Counter {
  const entries = new Map<string, { n: number; until: number }>()
  /** Deletes entries that have run out, and the oldest when there are too many. The map has them in the order in which they run out. */
  const deleteOld = () => {
    for (const [key, { until }] of entries) {
      if (until > Date.now() && entries.size <= maxKeys) return
      entries.delete(key)
    }
  }
  return {
    count(key) {
      deleteOld()
      return entries.get(key)?.n ?? 0
    },
    add(key, by = 1) {
      const entry = entries.get(key) ?? { n: 0, until: Date.now() + lifetime }
      entry.n += by
      // An entry that is back at 0 is deleted. Otherwise somebody could fill the list until it forgets their wrong guesses.
      if (entry.n > 0) entries.set(key, entry)
      else entries.delete(key)
    },
  }
}
