// A document as its screen shows it, and its signature as one act: purchase orders, ink, money and handover, all of it or nothing.
import { rnDropCall, rnKeepWaiting } from './calls.ts'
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
  mark: string
  lines: Pick<Row<'rn_invoice_lines'>, 'part_no' | 'qty' | 'unit_price' | 'amount'>[]
  /** What was taken for it, as the next signature states it anew. */
  payment: Row<'rn_payments'> | null
  /** What else was taken for it, and stays as it is. */
  booked: Row<'rn_payments'>[]
}

/** What a van lacks of a line. */
export interface Short {
  id: string
  part: string
  by: number
}

export interface VanCheck {
  short: Short[]
  /** So much may be short of each. */
  allowed: number
  /** More is short than may be. */
  stops: boolean
}

export interface PaperView extends VanCheck {
  doc: Row<'rn_invoices'> & { delivered_by_name?: string | null }
  lines: Row<'rn_invoice_lines'>[]
  payments: Row<'rn_payments'>[]
  /** Stands for all that is signed for. Whoever signs hands it back, so that nobody signs for what they haven't seen. */
  mark: string
  /** All of its call's paper, itself included, oldest first. */
  call: CallPaper[]
  /** The call's status. */
  visit: string | null
  store:
    | (Pick<Row<'rn_account_settings'>, 'pay_method' | 'terms' | 'internal_kind'> & {
        /** It says itself how it pays. */
        independent: boolean
      })
    | null
  /** How the store said last that it pays. */
  last: string | null
  signers: Signer[]
  /** What the next invoice of the store is paid with first. */
  waiting: Row<'rn_waiting_money'>[]
  /** What each product is. */
  kinds: Record<string, string | null>
}

/** Reads wait less long for the line than writes do. */
export async function rnReadPaper(client: Client, id: string) {
  const { data, error } = await client.rpc('rn_paper', { p_id: id }, { get: true })
  const paper = data as unknown as PaperView | null
  if (paper) void rnKeepWaiting(client, paper.doc.account_id, paper.waiting)
  return { paper, error }
}

export interface Signature {
  /** The window's own document first. Paper that was signed without signal has no mark. */
  docs: {
    id: string
    mark?: string
    customer_po?: string | null
    /** The purchase orders that it had in earlier presses without an answer. */
    unheard?: (string | null)[]
    notes?: string | null
  }[]
  ink?: {
    /** Made once for each signature, so that one whose answer was lost is known. */
    ink_id?: string
    signature?: string | null
    signed_on_paper?: boolean
    signed_at: string
    received_by: string | null
    paid_by?: string | null
  } | null
  /** Of each document that is paid for now. Without an amount nothing was handed over. */
  payments?: {
    id: string
    invoice_id: string
    method?: string
    amount: number | null
    reference?: string | null
    received_on?: string
    week_ending?: string | null
  }[]
  submit?: {
    delivered_at: string
    delivered_by: string | null
    doc_date: string
    week_ending?: string | null
    /** What the van lacks, as somebody has agreed to it. */
    short?: Short[]
  } | null
}

/** Where the van stopped it, or lacks more than was agreed to, nothing was written; nor where the first document has moved on. */
export interface Signed extends Partial<VanCheck> {
  /** What has changed since it was shown, and was left as it is. */
  moved: string[]
  /** An amount that was on record already, so that nothing was taken again. */
  recorded?: number | null
  /** Empty when whoever signed has joined the store's people, else why not; null where nobody was to be added. */
  signer?: string | null
  paper?: PaperView | null
}

export async function rnSign(client: Client, { docs, ink, payments, submit }: Signature) {
  const answer = await client.rpc('rn_sign', {
    p_docs: asJson(docs),
    p_ink: asJson(ink ?? null),
    p_payment: asJson(payments?.length ? payments : null),
    p_submit: asJson(submit ?? null),
  })
  const data = answer.data as unknown as Signed | null
  if (data?.paper) await rnKeepWaiting(client, data.paper.doc.account_id, data.paper.waiting)
  if (data?.paper?.visit === 'complete' && data.paper.doc.visit_id)
    await rnDropCall(client, data.paper.doc.account_id, data.paper.doc.visit_id)
  return { ...answer, data }
}
