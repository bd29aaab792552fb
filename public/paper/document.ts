// What paper is drawn from: rows of the database, or records with the same columns.

import type { PayMethod } from '../session/index.ts'

type Text = string | null | undefined
/** A number, which the database may answer as text. */
type Figure = number | string | null | undefined

/** A document as it prints, without its lines. */
export interface PaperDocument {
  /** `product`, `oem`, `credit`; `agreement` and `return` for equipment. */
  kind?: Text
  /** `ordered` if the warehouse delivers the goods. */
  status?: Text
  document_no?: Text
  doc_date?: Text
  delivered_at?: Text
  delivered_by_name?: Text
  voided_at?: Text
  /** The store's account number. On an OEM slip, it may be the one that the manufacturer has for the store. */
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
  /** Whether the store has signed a printed sheet, and not on the screen. */
  signed_on_paper?: boolean | null
  /** The name of the person who took the goods. */
  received_by?: Text
  /** Who signed for machines, and in which position. */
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

/** A payment for the document. */
export interface PaperPayment {
  method: string
  amount: Figure
  /** The number of a check, for instance. */
  reference?: Text
}

/** A line of a document: goods or, on papers about machines, one machine. */
export interface PaperLine {
  part_no?: Text
  description?: Text
  unit?: Text
  /** Below zero for goods that came back. */
  qty?: Figure
  /** The quantity that was ordered, if fewer were delivered. */
  qty_asked?: Figure
  unit_price?: Figure
  /** What is billed for incentives on each unit, on top of `unit_price`. */
  unit_incentive?: Figure
  /** What the line comes to. On an agreement, it is what the machine has cost. */
  amount?: Figure
  /** The serial numbers of the machines that the line sells. */
  serials?: Text[] | null
  note?: Text
  /** This field and those below it are only set for machines, on an agreement or a return receipt. */
  serial_no?: Text
  placed_on?: Text
  condition?: Text
  fittings_complete?: boolean | null
  /** Which fittings a machine came back without, in words. */
  fittings_missing?: Text
}

export interface PaperOptions {
  /** Leaves out the prices, for a reader who may not see them. */
  priceless?: boolean
  /** Draws an order that is no document yet. `rep`: the name of the rep who takes the order. */
  order?: { heading: string; note?: Text; rep?: Text }
}
