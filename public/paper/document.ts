// What paper is drawn from: rows of the database, or records with the same columns.

import type { PayMethod } from '../session/index.ts'

type Text = string | null | undefined
type Figure = number | string | null | undefined

/** A document as it prints, without its lines. */
export interface PaperDocument {
  /** `product`, `oem`, `credit`; `agreement` and `return` for equipment. */
  kind?: Text
  /** `ordered` for a delivery. */
  status?: Text
  document_no?: Text
  doc_date?: Text
  delivered_at?: Text
  delivered_by_name?: Text
  voided_at?: Text
  customer_no?: Text
  /** The store's own number for its order. */
  customer_po?: Text
  salesperson?: Text
  bill_to_name?: Text
  bill_to_address?: Text
  bill_to_city?: Text
  bill_to_state?: Text
  bill_to_postal_code?: Text
  ship_to_name?: Text
  ship_to_address?: Text
  /** A code of the store, which prints with its delivery address. */
  ship_to_ref?: Text
  ship_to_city?: Text
  ship_to_state?: Text
  ship_to_postal_code?: Text
  tax_amount?: Figure
  notes?: Text
  /** An image as a data URL. */
  signature?: Text
  signed_on_paper?: boolean | null
  received_by?: Text
  signed_name?: Text
  signed_title?: Text
  signed_at?: Text
  /** The wording of an agreement, as it was when the agreement was made. */
  terms_title?: Text
  terms_body?: Text
  /** Missing where payments weren't read. That doesn't mean that there are none. */
  payments?: PaperPayment[]
  /** How the document is paid; `net30` if the store is billed on terms. */
  pay_method?: PayMethod
}

export interface PaperPayment {
  method: string
  amount: Figure
  reference?: Text
}

export interface PaperLine {
  part_no?: Text
  description?: Text
  unit?: Text
  /** Below zero for goods that came back. */
  qty?: Figure
  /** What was ordered, where less went out. */
  qty_asked?: Figure
  unit_price?: Figure
  /** What is billed for incentives on each unit, on top of `unit_price`. */
  unit_incentive?: Figure
  amount?: Figure
  serials?: Text[] | null
  note?: Text
  /** This field and those below it are only set for machines, on an agreement or a return receipt. */
  serial_no?: Text
  placed_on?: Text
  condition?: Text
  fittings_complete?: boolean | null
  fittings_missing?: Text
}

export interface PaperOptions {
  /** For a reader who may not see prices. */
  priceless?: boolean
  /** Draws an order that is no document yet. `rep`: the name of the rep who takes the order. */
  order?: { heading: string; note?: Text; rep?: Text }
}
