// The order of a sheet's rows, by day and within the day. Many were written in the same second: only the name makes it the same at every load.
import { rnToday } from '../../session/index.ts'

/** Days and instants, as text. */
export const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

export interface Placed {
  date: string | null
  at: string | null
  acct: string
}

export const bySeq = (a: Placed, b: Placed): number =>
  compare(a.date ?? '', b.date ?? '') ||
  Number(!a.at) - Number(!b.at) ||
  compare(a.at ?? '', b.at ?? '') ||
  a.acct.localeCompare(b.acct)

/** The day on the wall when a document was handed over. */
export const closedOn = (instant: string | null | undefined): string | null => (instant ? rnToday(instant) : null)
