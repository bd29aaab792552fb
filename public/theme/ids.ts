// Whatever is new gets its id on the device. Browsers make ids only for encrypted pages, and some depots serve theirs by plain HTTP.

/** Sixteen bytes as an id of a version, which says how they were made: 4 by chance, 8 by rules of one's own. */
function idFrom(bytes: Uint8Array, version: 4 | 8): string {
  const marked = Uint8Array.from(bytes.slice(0, 16))
  marked[6] = (marked[6]! & 15) | (version << 4)
  marked[8] = (marked[8]! & 63) | 128
  const digits = Array.from(marked, byte => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** The same sixteen bytes on every device for the same text. Browsers have a digest for encrypted pages only. */
function digest(text: string): Uint8Array {
  const words = Uint32Array.of(1, 2, 3, 4)
  // The empty bytes at the end spread what came last over all of them, too.
  for (const byte of [...new TextEncoder().encode(text), ...new Uint8Array(8)]) {
    for (const i of words.keys()) {
      words[i] = Math.imul(words[i]! ^ byte ^ (words[(i + 3) % 4]! >>> 15), 0x9e3779b1)
    }
  }
  return new Uint8Array(words.buffer)
}

/** An id that every device makes alike: two that write the same thing at once, or a press whose answer was lost, write it once. */
export const idFor = (text: string): string => idFrom(digest(text), 8)

export function setUpIds(): void {
  const made = crypto as Partial<Crypto>
  made.randomUUID ??= () => idFrom(crypto.getRandomValues(new Uint8Array(16)), 4) as ReturnType<Crypto['randomUUID']>
}
