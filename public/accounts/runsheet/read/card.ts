// The store itself, off the two settings tabs.
import type { WorkBook } from './cells.ts'

/** A text is empty where nothing was read. */
export interface Card {
  name: string
  account_no: string
  address: string
  city: string
  state: string
  postal_code: string
  phone: string
  manufacturer: string
  group_name: string
  terms: string
  /** The words that the card uses for the store's price list. */
  price_list: string
  service_manager: string
  service_manager_email: string
  parts_manager: string
  parts_manager_email: string
  accounting_contact: string
  accounting_email: string
  advisor_count: number | null
  technician_count: number | null
  labor_rate: number | null
  /** A fraction of the cost; 0 means sold at cost. */
  markup: number | null
  /** Where the markup came from, when the settings tabs did not state it. */
  markupFrom?: 'pricing'
}

export type CardReading =
  | {
      ok: true
      /** Whether there is a "Set Up Sheet", and an "Info Sheet". */
      su: boolean
      info: boolean
      card: Card
    }
  | { ok: false; sheets: string[] }

export function parseCard(_book: WorkBook): CardReading {
  throw new Error('not built yet')
}
