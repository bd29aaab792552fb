// Device and tab storage that never throws: full, forbidden or broken, it behaves as if it were empty.

/** Keys whose last value could not be stored. The storage has an older value for them, or none. */
const unstoredKeys = new Set<string>()

/** Wraps one of the browser's storages, so that it never throws. */
const safeStorage = (area: () => Storage) => ({
  read(key: string): string | null {
    try {
      return area().getItem(key)
    } catch {
      return null
    }
  },
  /** Answers whether the value was stored. */
  write(key: string, value: string): boolean {
    unstoredKeys.add(key)
    try {
      area().setItem(key, value)
      if (area().getItem(key) === value) unstoredKeys.delete(key)
    } catch {
      // The key stays in `unstoredKeys`.
    }
    return !unstoredKeys.has(key)
  },
  /** Whether the last value that was written under this key is stored. */
  isStored: (key: string): boolean => !unstoredKeys.has(key),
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

/** Storage that outlasts a restart of the browser. */
export const device = safeStorage(() => localStorage)
/** Storage that lasts as long as the tab. */
export const tab = safeStorage(() => sessionStorage)

/** What a stored JSON text says; null without a text, or if it is damaged. */
export function parsed<T>(text: string | null): T | null {
  try {
    return text === null ? null : (JSON.parse(text) as T)
  } catch {
    return null
  }
}
