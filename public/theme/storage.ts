// Device and tab storage that never throws: full, forbidden or broken, it behaves as if it were empty.

/** Keys whose last value could not be stored. What is there is an older value, if any. */
const lost = new Set<string>()

const store = (area: () => Storage) => ({
  read(key: string): string | null {
    try {
      return area().getItem(key)
    } catch {
      return null
    }
  },
  /** Answers whether the value was stored. */
  write(key: string, value: string): boolean {
    lost.add(key)
    try {
      area().setItem(key, value)
      if (area().getItem(key) === value) lost.delete(key)
    } catch {
      // The key stays in `lost`.
    }
    return !lost.has(key)
  },
  /** Whether the last value that was written under this key is stored. */
  holds: (key: string): boolean => !lost.has(key),
  remove(key: string): void {
    try {
      area().removeItem(key)
    } catch {
      // Nothing can be removed from a storage that can't be opened.
    }
  },
  keys(): string[] {
    try {
      return Object.keys(area())
    } catch {
      return []
    }
  },
})

/** Survives restarts. */
export const device = store(() => localStorage)
/** Lasts for the tab. */
export const tab = store(() => sessionStorage)

export function parsed<T>(text: string | null): T | null {
  try {
    return text === null ? null : (JSON.parse(text) as T)
  } catch {
    return null
  }
}
