// The order of a sheet's rows: by day, time and store. Many have the same time, and without the store's name they would change places whenever the
// sheet is read.
import { rnToday } from '../../session/index.ts'

/** Compares days or times, as text. */
export const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** What a row is sorted by: its day, the time, and the store's name. */
export interface Placed {
  date: string | null
  at: string | null
  acct: string
}

/** Compares two rows. Of one day, those without a time come last. */
export const bySeq = (a: Placed, b: Placed): number =>
  compare(a.date ?? '', b.date ?? '') ||
  Number(!a.at) - Number(!b.at) ||
  compare(a.at ?? '', b.at ?? '') ||
  a.acct.localeCompare(b.acct)

/** The day on which a document was handed over, by the local clock. */
export const closedOn = (instant: string | null | undefined): string | null => (instant ? rnToday(instant) : null)
