// Device and tab storage that never throws: full, forbidden or broken, it behaves as if it were empty.

/** Keys whose last value found no room: what stands there is older, if anything does. */
const lost = new Set<string>()

const store = (area: () => Storage) => ({
  read(key: string): string | null {
    try {
      return area().getItem(key)
    } catch {
      return null
    }
  },
  /** Answers whether the value stands there now. */
  write(key: string, value: string): boolean {
    lost.add(key)
    try {
      area().setItem(key, value)
      if (area().getItem(key) === value) lost.delete(key)
    } catch {
      // It stays with those that are lost.
    }
    return !lost.has(key)
  },
  /** Whether what was last written there is there. */
  holds: (key: string): boolean => !lost.has(key),
  remove(key: string): void {
    try {
      area().removeItem(key)
    } catch {
      // Nothing can be removed from a store that cannot be opened.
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
