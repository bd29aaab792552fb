// How a store pays for what one signature covers, as far as it can be known before it signs.
import type { CallPaper, PaperView, Row } from '../../data/index.ts'
import { rnPayMethodOf, type PayMethod } from '../../paper/index.ts'
import { toCents } from '../../session/index.ts'

/** An invoice that is to be paid. */
export interface Due {
  id: string
  /** What of the money is for this one. */
  share: number
  /** Money that is on record for it, or was taken on a void one of the same call. */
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
}

export const totalOf = (papers: Pick<CallPaper, 'lines'>[]): number =>
  toCents(papers.flatMap(({ lines }) => lines).reduce((sum, { amount }) => sum + Number(amount ?? 0), 0))

export function termsOf({ store, last, taken }: PaperView, covered: CallPaper[]): Terms {
  // Nothing is collected for a slip or a credit memo.
  const invoices = covered.filter(({ kind }) => kind === 'product')
  const method = rnPayMethodOf(store)
  const shop = store?.independent ? { last } : null
  const unpaid = invoices.find(({ payment }) => !payment)
  const takenFor = (one: CallPaper) => (one === unpaid ? taken : one.payment)
  // Beside what a store has paid now after all, the rest is billed.
  const isBilled = method === 'net30' && !shop && invoices.some(takenFor)
  return {
    method,
    cod: (store?.terms ?? '').trim().toUpperCase() === 'COD',
    billed: store?.terms?.trim() || (store?.pay_method === 'net30' ? 'Net 30' : ''),
    shop,
    dues: invoices.map(one => ({
      id: one.id,
      share: Number(takenFor(one)?.amount ?? (isBilled ? 0 : totalOf([one]))),
      taken: takenFor(one),
    })),
  }
}
