// The money of a period beside its sales: what was paid out, and what was taken in.
import type { SheetPayout } from '../../session/index.ts'
import { totOf } from '../figures.ts'
import { compare } from './order.ts'
import type { Payment, PeriodReading } from './reading.ts'

/** What stores' people were paid, and how. */
interface Paid {
  spiff: Pick<SheetPayout, 'paid' | 'method'>[]
}

/** The incentives that were paid out by card and by check. */
export const adpOf = ({ spiff }: Paid): number =>
  totOf(
    spiff.filter(({ method }) => method !== 'cash'),
    'paid',
  )

/** The incentives that the rep has paid out in cash. */
export const cashOf = ({ spiff }: Paid): number =>
  totOf(
    spiff.filter(({ method }) => method === 'cash'),
    'paid',
  )

/** Money received on account, against no document. */
export const roasOf = ({ pays }: Pick<PeriodReading, 'pays'>): Payment[] => pays.filter(({ invoice_id }) => !invoice_id)

export interface PaymentLine extends Payment {
  /** The store's name. */
  who: string
  /** The number of the document that was paid, or words such as "document deleted" in its place; null for money on account. */
  doc: string | null
  /** Whether the money was taken on account, for no document. */
  roa: boolean
  /** Whether the document that was paid was deleted later. */
  gone: boolean
}

/** The payments as the sheet's cover lists them, by day. `accts`: the stores' names, by id. */
export function paymentsOf(
  { pays, allInv }: Pick<PeriodReading, 'pays' | 'allInv'>,
  accts: ReadonlyMap<string, string>,
): PaymentLine[] {
  const documentNumbers = new Map(allInv.map(({ id, document_no }) => [id, document_no]))
  const docOf = ({ invoice_id, docGone, docNo }: Payment) =>
    !invoice_id ? null : docGone ? 'document deleted' : (documentNumbers.get(invoice_id) ?? docNo ?? 'invoice')
  return pays
    .map(payment => ({
      ...payment,
      who: accts.get(payment.account_id) ?? '(unknown)',
      doc: docOf(payment),
      roa: !payment.invoice_id,
      gone: !!payment.docGone,
    }))
    .sort((a, b) => compare(a.received_on ?? '', b.received_on ?? '') || a.who.localeCompare(b.who))
}
