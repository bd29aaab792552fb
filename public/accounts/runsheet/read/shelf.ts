// The shelf off the "Set Up Sheet": which parts a store carries, and how deep.
import type { KeyOf, Unread, WorkBook } from './cells.ts'

export interface CardLine {
  part_no: string
  in_revenue: boolean
  /** 0: carried, and not stocked. */
  par: number | null
  size_gallons: number | null
  retail_price: number | null
  qts_per_service: number | null
  service_label: string | null
  sort: number
  /** These come off the "Pricing" tab, where it has a row for the part. */
  advisor_incentive?: number | null
  tech_incentive?: number | null
  alt_incentive?: number | null
  additional_parts?: number | null
  labor_time?: number | null
  /** Only where it differs from the store's. */
  markup?: number
}

export interface Shelf {
  ok: true
  items: CardLine[]
  /** Parts that stood there again. */
  repeats: string[]
  /** Service names that went on over several lines. */
  trimmed: string[]
}

export function parseShelf(_book: WorkBook, _keyOf: KeyOf): Shelf | Unread {
  throw new Error('not built yet')
}
