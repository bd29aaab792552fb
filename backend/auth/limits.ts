// Counts attempts, such as wrong passwords, in memory, and forgets them after a while.

/** Counts attempts by a key, such as a mail address. */
interface Counter {
  count(key: string): number
  add(key: string, by?: number): void
}

/** Makes a counter. `lifetime`: how many milliseconds after its first attempt a key is forgotten. */
export function counter(lifetime: number, maxKeys = 50_000): Counter {
  /** For each key: the number of attempts, and the time at which they are forgotten. */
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
