// Writes a store's past calls, never one twice.
import type { CardVisit } from './read/visits.ts'

export interface Imported {
  added: number
  /** Calls on file that had no lines, and have them now. */
  repaired: number
  /** Calls that are on file already. */
  skipped: number
  /** How many lines were written. */
  lines: number
  error?: string
}

/** Never throws. */
export async function importVisits(_account: string, _visits: CardVisit[]): Promise<Imported> {
  throw new Error('not built yet')
}
