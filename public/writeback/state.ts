// What the page "Excel cards" knows: one record.
import type { Profile, Territory } from '../session/index.ts'

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The territories offered, by name. */
  TERRS: [] as Territory[],
  /** The updated workbooks that wait to be downloaded, in the order in which the page lists them. */
  OUTS: [] as { name: string; bytes: Uint8Array<ArrayBuffer> }[],
}
