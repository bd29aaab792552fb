// Reads a document with all that its screen shows, and sends its signature. Purchase order numbers, payment and handover go along with the signature,
// in one transaction.
import { rnDropCall, rnKeepWaitingMoney } from './calls.ts'
import { rnOutbox } from './outbox.ts'
import type { Signer } from './signers.ts'
import { asJson, type Client, type Row } from './types.ts'

/** One of a call's documents. */
export type CallPaper = Pick<
  Row<'rn_invoices'>,
  | 'id'
  | 'kind'
  | 'product_kind'
  | 'status'
  | 'document_no'
  | 'doc_date'
  | 'week_ending'
  | 'customer_po'
  | 'notes'
  | 'signed_at'
  | 'signed_on_paper'
  | 'received_by'
  | 'delivered_at'
  | 'voided_at'
  | 'created_at'
> & {
  /** A fingerprint of all that is signed for. It goes back with the signature, so that nobody signs for what they haven't seen. */
  mark: string
  lines: Pick<Row<'rn_invoice_lines'>, 'part_no' | 'qty' | 'unit_price' | 'amount'>[]
  /** The document's payment, which the next signature can still change. */
  payment: Row<'rn_payments'> | null
  /** The document's payments that the next signature can't change. */
  booked: Row<'rn_payments'>[]
}

/** A line of a document for which the van has too little. */
export interface ShortLine {
  /** The id of the document's line. */
  id: string
  /** The part number. */
  part: string
  /** How many units of the part the van lacks for this line and the lines of the same part before it. */
  by: number
}

/** Whether the van has the goods of a document. */
export interface VanCheck {
  /** The lines for which the van has too little. */
  short: ShortLine[]
  /** How many units the van may lack for one line, as the distributor has set it. */
  allowed: number
  /** Whether the goods can't be handed over: the van lacks more than `allowed`, and the distributor allows no stock below 0. */
  stops: boolean
}

/** A document (`doc`) with all that its screen shows. */
export interface PaperView extends VanCheck {
  doc: Row<'rn_invoices'> & { delivered_by_name?: string | null }
  lines: Row<'rn_invoice_lines'>[]
  payments: Row<'rn_payments'>[]
  /** A fingerprint of all that is signed for. It is sent back with the signature, so that nobody signs for anything they haven't seen. */
  mark: string
  /** All paper of the document's call, the document itself included, oldest first. */
  call: CallPaper[]
  /** The call's status. */
  visit: string | null
  /** How the store pays, and whether it is an account for write-offs; null if it has no settings. */
  store:
    | (Pick<Row<'rn_account_settings'>, 'pay_method' | 'terms' | 'internal_kind'> & {
        /** Whether the store is independent, and decides itself how it pays. */
        independent: boolean
      })
    | null
  /** How the store last said that it pays. */
  last: string | null
  /** All of the store's people, also those who have left. */
  signers: Signer[]
  /** Money that the store paid on documents that are void now. It pays the store's next invoice first. */
  waiting: Row<'rn_waiting_money'>[]
  /** The kind of each product on the document, such as `equipment`, by the product's id. */
  kinds: Record<string, string | null>
}

/** Updates the device's copies and its held work by a document as it is on file. */
const updateDevice = (client: Client, { doc, call, waiting }: PaperView) =>
  Promise.all([rnKeepWaitingMoney(client, doc.account_id, waiting), rnOutbox.dropSigned(call)])

/** Reads a document with all that its screen shows. `get` makes this a read, which gives up sooner than a write when there is no signal. */
export async function rnReadPaper(client: Client, id: string) {
  const { data, error } = await client.rpc('rn_paper', { p_id: id }, { get: true })
  const paper = data as unknown as PaperView | null
  if (paper) void updateDevice(client, paper)
  return { paper, error }
}

/** All that one press on the screen of a document sends: the signature (`ink`), payments, and the handover (`submit`). */
export interface Signature {
  /** The document that is open on the screen comes first. Paper that was signed without signal has no mark. */
  docs: {
    id: string
    /** The fingerprint of the document as the person has seen it. If the document has changed since, it isn't signed. */
    mark?: string
    /** The number of the store's purchase order. */
    customer_po?: string | null
    /** Purchase order numbers that were sent for the document before and got no answer: any of them may be on file. */
    unheard?: (string | null)[]
    notes?: string | null
  }[]
  ink?: {
    /** The id of the signature. By it the database knows a signature that is sent again because its answer was lost. */
    ink_id?: string
    /** The drawn signature, as an image in a data URL. */
    signature?: string | null
    signed_on_paper?: boolean
    signed_at: string
    /** The name of the person who signed. */
    received_by: string | null
    /** The way to pay that the store chose as it signed; null if it chose none. */
    paid_by?: string | null
  } | null
  /** A payment for each invoice that is signed for. Its amount is null if the store has handed over nothing. */
  payments?: {
    id: string
    invoice_id: string
    method?: string
    amount: number | null
    /** The number of the check, for instance. */
    reference?: string | null
    received_on?: string
    week_ending?: string | null
  }[]
  /** The handover of the goods. */
  submit?: {
    delivered_at: string
    /** The id of the person who handed the goods over. */
    delivered_by: string | null
    /** The day of the handover, and the week that it is booked under; null if that isn't known on the device. */
    doc_date: string
    week_ending?: string | null
    /** What the van lacks, if somebody has agreed to hand the goods over all the same. */
    short?: ShortLine[]
  } | null
}

/** The answer to a signature. Nothing was written if the van lacks more than allowed or agreed to, or if the first document has changed. */
export interface Signed extends Partial<VanCheck> {
  /** The ids of documents that have changed since they were shown, and were left as they are. */
  moved: string[]
  /** The amount of a payment that this document had already. The payment that came with the signature was then not recorded. */
  recorded?: number | null
  /** Empty when the signer was added to the store's people, otherwise why not; null when nobody was to be added. */
  signer?: string | null
  /** The first document as it is on file now, with all that its screen shows. */
  paper?: PaperView | null
}

/** Sends a signature with all that goes along with it, and updates the device by the answer. */
export async function rnSign(client: Client, { docs, ink, payments, submit }: Signature) {
  const answer = await client.rpc('rn_sign', {
    p_docs: asJson(docs),
    p_ink: asJson(ink ?? null),
    p_payment: asJson(payments?.length ? payments : null),
    p_submit: asJson(submit ?? null),
  })
  const data = answer.data as unknown as Signed | null
  if (data?.paper) await updateDevice(client, data.paper)
  if (data?.paper?.visit === 'complete' && data.paper.doc.visit_id)
    await rnDropCall(client, data.paper.doc.account_id, data.paper.doc.visit_id)
  return { ...answer, data }
}
