// What a store pays and charges for each part, off the "Pricing" tab.
import type { Card } from './card.ts'
import type { KeyOf, Unread, WorkBook } from './cells.ts'
import type { Shelf } from './shelf.ts'

export interface PricingRow {
  part_no: string
  /** Its number on the sheet. */
  row: number
  advisor_incentive: number | null
  tech_incentive: number | null
  alt_incentive: number | null
  additional_parts: number | null
  labor_time: number | null
  markup: number | null
}

export interface Pricing {
  ok: true
  /** By the part's key, in the order of the sheet. */
  byPart: Map<string, PricingRow>
  repeats: string[]
  /** What stands in the column of parts and is none. */
  skipped: string[]
  /** From this row on the sheet lists supplies and standard times. */
  legendRow: number | null
  hasIncentives: boolean
  hasTime: boolean
}

export interface Priced {
  /** How many lines of the shelf found their row. */
  matched: number
  noPricingRow: string[]
  noShelfLine: string[]
}

export function parsePricing(_book: WorkBook, _keyOf: KeyOf): Pricing | Unread {
  throw new Error('not built yet')
}

/** Gives the card the markup that most parts have, when it states none itself. Comes before `applyPricing`. */
export function markupFromPricing(_card: Card, _pricing: Pricing | Unread): void {
  throw new Error('not built yet')
}

/** Prices the lines of the shelf in place. `markup` is the card's. */
export function applyPricing(
  _shelf: Shelf | Unread,
  _pricing: Pricing | Unread,
  _markup: number | null,
  _keyOf: KeyOf,
): Priced {
  throw new Error('not built yet')
}
