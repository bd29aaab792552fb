// Computes, before a store signs, how it pays and what is due on each invoice that the signature covers.
import type { CallPaper, PaperView, Row } from '../../data/index.ts'
import { payFromWaiting, type TakenPayment } from '../../page/index.ts'
import { rnDocName, rnPayMethodOf, toCents, totOf, type PayMethod } from '../../session/index.ts'

/** An invoice that is to be paid. */
export interface Due {
  id: string
  /**
   * This invoice's part of the payment: what is recorded for it already or, without that, what is due. 0 if the store is billed, and has paid for
   * another invoice only.
   */
  share: number
  /** What is due on the invoice. Earlier payments are taken off, except the one that can be corrected (`taken`). */
  rest: number
  /** A payment that is recorded for the invoice already, and that the signature window can correct. */
  taken: Row<'rn_payments'> | null
}

/** How a store pays, and what it owes on the invoices that it signs for. */
export interface Terms {
  /** `net30` if the store is billed; else the way in which it pays at once. */
  method: PayMethod
  /** Whether the store pays when the goods are handed over (COD). */
  cod: boolean
  /** The terms of a store that is billed, for example Net 30; blank where there are none on file. */
  billed: string
  /** Set for an independent store, which is asked each time how it pays. `last` is its last answer. */
  shop: { last: string | null } | null
  /** The invoices that the store signs for, with what is due on each. */
  dues: Due[]
  /** Earlier payments that can't be corrected any more, and money from void documents that pays for the invoices now. */
  before: TakenPayment[]
  /** Invoices for which money from void documents is more than enough, each with the credit that remains. */
  over: [invoice: string, credit: number][]
}

/** The sum of all lines of these documents. */
export const totalOf = (papers: Pick<CallPaper, 'lines'>[]): number =>
  toCents(papers.flatMap(({ lines }) => lines).reduce((sum, { amount }) => sum + Number(amount ?? 0), 0))

export function termsOf({ store, last, waiting }: PaperView, covered: CallPaper[]): Terms {
  // Nothing is collected for a slip or a credit memo.
  const invoices = covered.filter(({ kind }) => kind === 'product')
  const method = rnPayMethodOf(store)
  /** For an independent store, which is asked each time how it pays: its last answer. */
  const shop = store?.independent ? { last } : null
  // A store that is billed may have paid for one of the invoices all the same. The payment is then for this invoice only: the others are billed.
  const areOthersBilled = method === 'net30' && !shop && invoices.some(({ payment }) => payment)
  /** Earlier payments that can't be corrected any more, and money from void documents that pays for these invoices now. */
  const before = invoices.flatMap(({ booked }): TakenPayment[] => booked)
  /** Invoices for which money from void documents is more than enough, each with the credit that remains. */
  const over: Terms['over'] = []
  /** Money that was taken on void documents, and hasn't paid for another invoice yet. */
  let left: TakenPayment[] = waiting
  const dues = invoices.map((one): Due => {
    /** What was paid with the invoice's own payment, which can still be corrected. */
    const own = Number(one.payment?.amount ?? 0)
    /** What the invoice comes to, less the payments that can't be corrected any more. */
    const total = toCents(totalOf([one]) - totOf(one.booked, 'amount'))
    const { brought, due } = payFromWaiting(toCents(total - own), left)
    before.push(...brought)
    left = left.slice(brought.length)
    if (due < 0 && brought.length) over.push([invoices.length > 1 ? rnDocName(one) : 'this invoice', -due])
    const rest = Math.max(0, toCents(due + own))
    return { id: one.id, share: one.payment ? own : areOthersBilled ? 0 : rest, rest, taken: one.payment }
  })
  return {
    method,
    cod: (store?.terms ?? '').trim().toUpperCase() === 'COD',
    billed: store?.terms?.trim() || (store?.pay_method === 'net30' ? 'Net 30' : ''),
    shop,
    dues,
    before,
    over,
  }
}
