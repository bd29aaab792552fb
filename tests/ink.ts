import { inkImage } from '../public/session/documents/ink.ts'

const drawn = new Map<number, string>()

/** A signature as the pad makes it: a bar, at another place for each number. */
export function inkOf(place: number): string {
  const opacity = new Uint8Array(1040 * 300)
  for (let y = 100; y < 200; y++) opacity.fill(255, y * 1040 + place * 8, y * 1040 + place * 8 + 5)
  const ink = drawn.get(place) ?? inkImage(opacity, 1040, 300)
  drawn.set(place, ink)
  return ink
}
