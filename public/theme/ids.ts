// Makes the ids of new rows on the device. Browsers have a function for that only on HTTPS pages, and some distributors use plain HTTP.

/** Writes sixteen bytes as an id (a UUID). Its version says how they were made: 4 at random, 8 by rules of one's own. */
function idFrom(bytes: Uint8Array, version: 4 | 8): string {
  const marked = Uint8Array.from(bytes.slice(0, 16))
  marked[6] = (marked[6]! & 15) | (version << 4)
  marked[8] = (marked[8]! & 63) | 128
  const digits = Array.from(marked, byte => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** Turns a text into sixteen bytes, the same on every device. The browser's own digest would do, but works only on HTTPS pages. */
function digest(text: string): Uint8Array {
  const words = Uint32Array.of(1, 2, 3, 4)
  // The zeros at the end let the last characters change all of the bytes, too.
  for (const byte of [...new TextEncoder().encode(text), ...new Uint8Array(8)]) {
    for (const i of words.keys()) {
      words[i] = Math.imul(words[i]! ^ byte ^ (words[(i + 3) % 4]! >>> 15), 0x9e3779b1)
    }
  }
  return new Uint8Array(words.buffer)
}

/** The id for a text, the same on every device: two devices that save the same thing, or a second press after a lost answer, make one row. */
export const idFor = (text: string): string => idFrom(digest(text), 8)

export function setUpIds(): void {
  const made = crypto as Partial<Crypto>
  made.randomUUID ??= () => idFrom(crypto.getRandomValues(new Uint8Array(16)), 4) as ReturnType<Crypto['randomUUID']>
}
