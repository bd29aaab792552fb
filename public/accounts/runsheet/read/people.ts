// Who earns incentives at a store, off the tab that has "spiff" in its name.
import type { Unread, WorkBook } from './cells.ts'

export interface SpiffPerson {
  name: string
  employee_id: string
  kind: 'advisor' | 'technician'
  sort: number
  account_number: string
  address: string
  city: string
  state: string
  postal_code: string
}

export interface Spiff {
  ok: true
  sheetName: string
  people: SpiffPerson[]
  /** Notes that somebody typed among the names. */
  ignored: string[]
  /** Blocks whose payout accounts were found by what stands in the column, and what the column is headed. */
  rescued: { kind: SpiffPerson['kind']; header: string; col: number }[]
  advisors: number
  technicians: number
}

export function parseSpiff(_book: WorkBook): Spiff | (Unread & { sheetName?: string }) {
  throw new Error('not built yet')
}
