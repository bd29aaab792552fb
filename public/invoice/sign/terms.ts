// How a store pays for a document, as far as it can be known before it signs.
import type { PaperView } from '../../data/index.ts'
import { rnPayMethodOf, type PayMethod } from '../../paper/index.ts'

interface Terms {
  method: PayMethod
  cod: boolean
  /** An independent shop says itself how it pays; `last` is what it said last time. */
  shop: { last: string | null } | null
  /** Money that is on record for the document, or was taken on a void one of the same call. */
  taken: PaperView['taken']
}

export function termsOf({ doc, store, last, payments, taken }: PaperView): Terms {
  // Nothing is collected for a slip or a credit memo.
  if (doc.kind !== 'product') return { method: 'net30', cod: false, shop: null, taken: null }
  return {
    method: rnPayMethodOf(store),
    cod: (store?.terms ?? '').trim().toUpperCase() === 'COD',
    shop: store?.independent ? { last } : null,
    taken: payments[0] ?? taken,
  }
}
