// Device and tab storage that never throws: full, forbidden or broken, it behaves as if it were empty.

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
    try {
      area().setItem(key, value)
      return area().getItem(key) === value
    } catch {
      return false
    }
  },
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
