// Reads how documents were paid, or how their stores pay. This has to be done before the documents are drawn, because drawing reads nothing.
import { batches, type Client } from '../data/index.ts'
import { rnPayMethodOf, type PayMethod } from '../session/index.ts'
import type { PaperPayment } from './document.ts'

/**
 * A document to be paid. `paid_by`: the way to pay that the store chose when it signed; null if it chose none. `signed_pay_method`: the store's usual
 * way at that time; null if nobody has signed, or only up to version 1.4.0.
 */
interface Payable {
  id: string
  account_id?: string | null
  paid_by?: string | null
  signed_pay_method?: string | null
}

/** How a document is paid. `payments` is missing if they were not read. */
export interface PaidWith {
  pay_method: PayMethod
  payments?: PaperPayment[]
}

/** How a document is paid: as the store said when it signed, or else in its usual way. `way`: the usual way of today. */
export const paidWith = (
  { paid_by, signed_pay_method }: Pick<Payable, 'paid_by' | 'signed_pay_method'>,
  way: PayMethod = 'net30',
  payments?: PaperPayment[],
): PaidWith => ({
  pay_method: paid_by
    ? rnPayMethodOf({ pay_method: paid_by === 'charge' ? null : paid_by })
    : ((signed_pay_method as PayMethod | null) ?? way),
  ...(payments && { payments }),
})

/** Adds to each document its payments and its way to pay. If the payments could not be read, the documents have no `payments`. */
export async function rnPaperPayments<Doc extends Payable>(
  client: Client,
  docs: (Doc | null | undefined)[],
): Promise<(Doc & PaidWith)[]> {
  const papers = docs.filter(doc => !!doc)
  const accounts = [...new Set(papers.flatMap(({ account_id }) => account_id || []))]
  const [payments, settings] = await Promise.all([
    Promise.all(
      batches(papers.map(({ id }) => id)).map(ids =>
        client.from('rn_payments').select('invoice_id, method, amount, reference, received_on').in('invoice_id', ids),
      ),
    ),
    Promise.all(
      batches(accounts).map(ids =>
        client.from('rn_account_settings').select('account_id, pay_method, terms').in('account_id', ids),
      ),
    ),
  ])
  /** How each store usually pays, by the store's id. */
  const usualWays = new Map(settings.flatMap(({ data }) => data ?? []).map(row => [row.account_id, rnPayMethodOf(row)]))
  /** All payments for the documents; null if some could not be read. */
  const paymentRows = payments.some(({ error }) => error) ? null : payments.flatMap(({ data }) => data ?? [])
  return papers.map(doc =>
    Object.assign(
      doc,
      paidWith(
        doc,
        usualWays.get(doc.account_id ?? ''),
        paymentRows?.filter(({ invoice_id }) => invoice_id === doc.id),
      ),
    ),
  )
}
