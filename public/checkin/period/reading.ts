// What is read of a check-in period. All cards of the page are drawn from this one record, so their figures always agree.
import type { Row } from '../../data/index.ts'
import type { Prices, SheetPayout } from '../../session/index.ts'
import { withAnd } from '../../theme/index.ts'

/** A document: an invoice, an OEM slip or a credit memo. */
export type Doc = Pick<
  Row<'rn_invoices'>,
  | 'id'
  | 'account_id'
  | 'visit_id'
  | 'kind'
  | 'status'
  | 'doc_date'
  | 'week_ending'
  | 'document_no'
  | 'created_at'
  | 'signed_at'
  | 'signed_on_paper'
  | 'delivered_at'
  | 'voided_at'
>

/**
 * A line of a document, with the week in which it counts. If a document was voided after its week was turned in, the same lines count once more in a
 * later week, with amounts below 0.
 */
export type DocLine = Pick<
  Row<'rn_invoice_lines'>,
  'id' | 'invoice_id' | 'part_no' | 'description' | 'product_id' | 'qty' | 'net_amount' | 'incentive_amount' | 'amount'
> & { week_ending: string | null }

/** `docNo`: the number of the document, if that is of another period. `docGone`: the document was deleted. */
export type Payment = Row<'rn_payments'> & { docNo?: string | null; docGone?: boolean }

/** The agreement on machines that a store was lent. `sheet_date`: the day that decides on which check-in sheet it is. */
export type Agreement = Pick<
  Row<'rn_equipment_agreements'>,
  'id' | 'account_id' | 'account_name' | 'agreement_date' | 'sheet_date' | 'status' | 'signed_at'
>
/** A machine that was lent on an agreement. `cost`: what it was worth on the day it went out. */
export type Machine = Pick<Row<'rn_account_equipment'>, 'id' | 'agreement_id' | 'description' | 'part_no' | 'cost'>

/** A rep's call at a store. `outcome_reason`: why nothing was sold. */
export type Call = Pick<
  Row<'rn_visits'>,
  | 'id'
  | 'account_id'
  | 'account_name'
  | 'visit_date'
  | 'week_ending'
  | 'status'
  | 'created_at'
  | 'outcome'
  | 'outcome_reason'
>

/** A part that a store wanted and the van did not have: how many (`lost_qty`), and what one would have cost the store; null without a price. */
export type LostLine = Pick<Row<'rn_visit_lines'>, 'id' | 'visit_id' | 'part_no' | 'lost_qty' | 'lost_unit_value'>

/** How a store pays. Stores on the usual terms, Net 30, are not listed. */
export type Terms = Pick<Row<'rn_account_settings'>, 'account_id' | 'terms' | 'pay_method'>

/** What was read of a period, for one territory or for all. */
export interface PeriodReading extends Prices {
  /** Whether this is a turned-in sheet, whose figures don't change any more. */
  isKept?: boolean
  /** Every document, also void ones and those that are not completed. */
  allInv: Doc[]
  /** The completed documents: signed, handed over, and not void. */
  done: Doc[]
  /** The lines of the completed documents. */
  lines: DocLine[]
  /** The payouts on the sheet, with cash payouts of earlier weeks that were entered after those weeks had been turned in. */
  spiff: SheetPayout[]
  /** The payments of the period, for documents and on account. */
  pays: Payment[]
  /** Payments of earlier weeks for the completed documents. */
  earlier: Payment[]
  /** The agreements on machines that went out on loan, and these machines. */
  agree: Agreement[]
  machines: Machine[]
  /** The calls, also those that sold nothing. */
  visits: Call[]
  /** How stores pay that are not on the usual terms, Net 30. */
  terms: Terms[]
  /** Lost sales: lines of the calls with something that the van did not have. */
  lost: LostLine[]
  /** What could not be read. */
  unread: Unread[]
}

/** The words for everything that may fail to be read. */
const unreadNames = {
  accounts: 'the accounts',
  internal: 'the throw-away accounts',
  allInv: 'the documents',
  lines: 'the lines of the documents',
  spiff: 'the payouts',
  pays: 'the payments',
  visits: 'the calls',
  lost: 'the lost sales',
  oemPrice: 'the OEM prices',
  agree: 'the equipment agreements',
  machines: 'the machines on loan',
  sheets: 'which sheets are turned in',
  oemEver: 'which territories write OEM',
  sheet: 'this week’s sheet',
  items: 'this week’s receipts',
}
/** Something that could not be read, by its key in `unreadNames`. */
export type Unread = keyof typeof unreadNames

/** If one of these could not be read, the sheet can't be saved: the save would overwrite what the page has not seen. */
const neededToSave: Unread[] = ['sheet', 'items']

const couldNotRead = (unread: Unread[]): string => `Could not read ${withAnd(unread.map(what => unreadNames[what]))}`

/** What a card without rows says: that there are none or, if something in `from` could not be read, what that is. */
export function noneWords(unread: Unread[], from: Unread[], none: string): string {
  const missing = from.filter(what => unread.includes(what))
  return missing.length ? `${couldNotRead(missing)}.` : none
}

/** The message at the top of the page about what could not be read. Blank if all was. */
export function unreadWords(unread: Unread[]): string {
  const sentence = (some: Unread[], so: string) => some.length > 0 && `${couldNotRead(some)}, so ${so}.`
  return [
    sentence(
      unread.filter(what => !neededToSave.includes(what)),
      'these figures are short',
    ),
    sentence(
      unread.filter(what => neededToSave.includes(what)),
      'the sheet can’t be saved yet',
    ),
  ]
    .filter(Boolean)
    .join(' ')
}

/** Whether the saved sheet could be read, with its receipts. */
export const sheetWasRead = (unread: Unread[]): boolean => !unread.some(what => neededToSave.includes(what))
