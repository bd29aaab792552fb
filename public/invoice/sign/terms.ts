// How a store pays for what one signature covers, as far as it can be known before it signs.
import type { CallPaper, PaperView, Row } from '../../data/index.ts'
import { rnPayMethodOf, type PayMethod } from '../../paper/index.ts'
import type { Taken } from '../../page/index.ts'
import { toCents, totOf } from '../../session/index.ts'

/** An invoice that is to be paid. */
export interface Due {
  id: string
  /** What of the money is for this one. */
  share: number
  /** Money that is on record for it, and is stated anew. */
  taken: Row<'rn_payments'> | null
}

interface Terms {
  method: PayMethod
  cod: boolean
  /** What a store that is billed is on; nothing where nobody has said so. */
  billed: string
  /** An independent shop says itself how it pays; `last` is what it said last time. */
  shop: { last: string | null } | null
  dues: Due[]
  /** What was handed over before, and stays as it was taken. */
  before: Taken[]
}

export const totalOf = (papers: Pick<CallPaper, 'lines'>[]): number =>
  toCents(papers.flatMap(({ lines }) => lines).reduce((sum, { amount }) => sum + Number(amount ?? 0), 0))

export function termsOf({ store, last, waiting }: PaperView, covered: CallPaper[]): Terms {
  // Nothing is collected for a slip or a credit memo.
  const invoices = covered.filter(({ kind }) => kind === 'product')
  const method = rnPayMethodOf(store)
  const shop = store?.independent ? { last } : null
  // Beside what a store has paid now after all, the rest is billed.
  const isBilled = method === 'net30' && !shop && invoices.some(({ payment }) => payment)
  const before = invoices.length ? [...invoices.flatMap(({ booked }) => booked), ...waiting] : []
  let left = totOf(before, 'amount')
  function shareOf(one: CallPaper): number {
    const open = toCents(totalOf([one]) - Number(one.payment?.amount ?? 0))
    const due = Math.max(0, toCents(open - left))
    left = Math.max(0, toCents(left - open))
    return Number(one.payment?.amount ?? (isBilled ? 0 : due))
  }
  return {
    method,
    cod: (store?.terms ?? '').trim().toUpperCase() === 'COD',
    billed: store?.terms?.trim() || (store?.pay_method === 'net30' ? 'Net 30' : ''),
    shop,
    dues: invoices.map(one => ({ id: one.id, share: shareOf(one), taken: one.payment })),
    before,
  }
}
