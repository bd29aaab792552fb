// What the warehouse has ordered from the supplier and not received yet.
import { rnFetchAll } from '../data/index.ts'
import { toThousandth } from '../session/index.ts'
import { client } from './client.ts'

/** A stock order that has not arrived yet. */
export type StockOrder = Awaited<ReturnType<typeof readStockOrders>>['orders'][number]

/**
 * The orders that the warehouse has placed with its supplier and not received yet, the newest first, each with its number of lines, units and special
 * orders. With an error, these numbers may be too low.
 */
export async function readStockOrders() {
  const [docsAnswer, linesAnswer, specialsAnswer] = await Promise.all([
    client
      .from('rn_stock_docs')
      .select('id, created_at, created_by, location_id, notes')
      .eq('kind', 'order')
      .eq('status', 'draft')
      .order('created_at', { ascending: false }),
    rnFetchAll(() =>
      client
        .from('rn_stock_doc_lines')
        .select('stock_doc_id, qty_requested, rn_stock_docs!inner(kind)')
        .eq('rn_stock_docs.kind', 'order')
        .eq('rn_stock_docs.status', 'draft'),
    ),
    rnFetchAll(() =>
      client
        .from('rn_special_orders')
        .select('stock_order_id, rn_stock_docs!inner(kind)')
        // A special order whose approval was taken back isn't counted: it no longer waits for its part, though the part is still coming.
        .eq('status', 'approved')
        .eq('rn_stock_docs.kind', 'order')
        .eq('rn_stock_docs.status', 'draft'),
    ),
  ])
  const orders = (docsAnswer.data ?? []).map(doc => {
    const asked = linesAnswer.data.filter(({ stock_doc_id }) => stock_doc_id === doc.id)
    return {
      ...doc,
      lines: asked.length,
      units: toThousandth(asked.reduce((sum, { qty_requested }) => sum + Number(qty_requested), 0)),
      specials: specialsAnswer.data.filter(({ stock_order_id }) => stock_order_id === doc.id).length,
    }
  })
  return { orders, error: docsAnswer.error ?? linesAnswer.error ?? specialsAnswer.error }
}
