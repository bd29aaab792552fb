// How a store pays for a document, as far as it can be known before it signs.
import type { Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnPayMethodOf, type PayMethod } from '../../paper/index.ts'
import { page, type Doc } from '../state.ts'
import { settingsOf, type StoreSettings } from '../submit/store.ts'

export type Payment = Pick<Row<'rn_payments'>, 'invoice_id' | 'method' | 'amount' | 'reference'>

export interface Terms {
  method: PayMethod
  cod: boolean
  /** An independent shop says itself how it pays; `last` is what it said last time. */
  shop: { last: string | null } | null
  /** Money that was taken on a void document of the same call. */
  taken: Payment | null
}

const isIndependentType = new Map<string, boolean>()

/** Null also where it could not be found out: a lookup holds up nobody's signature. */
async function askShop({ id, account_id }: Doc, settings: StoreSettings | null): Promise<Terms['shop']> {
  const type = settings?.account_type_id
  if (!type) return null
  if (!isIndependentType.has(type)) {
    const { data, error } = await client.from('rn_account_types').select('name').eq('id', type).maybeSingle()
    if (error) return null
    isIndependentType.set(type, /independent/i.test(data?.name ?? ''))
  }
  if (!isIndependentType.get(type)) return null
  const { data, error } = await client
    .from('rn_invoices')
    .select('paid_by')
    .eq('account_id', account_id)
    .neq('id', id)
    .not('paid_by', 'is', null)
    .order('signed_at', { ascending: false, nullsFirst: false })
    .limit(1)
  return error ? null : { last: data[0]?.paid_by ?? null }
}

async function takenBefore({ visit_id }: Doc): Promise<Payment | null> {
  const voided = page.ROWS.filter(row => visit_id && row.visit_id === visit_id && row.status === 'void').map(
    row => row.id,
  )
  if (!voided.length) return null
  const { data } = await client
    .from('rn_payments')
    .select('invoice_id, method, amount, reference')
    .in('invoice_id', voided)
    .order('created_at', { ascending: false })
    .limit(1)
  return data?.[0] ?? null
}

export async function readTerms(doc: Doc): Promise<Terms> {
  // Nothing is collected for a slip or a credit memo.
  if (doc.kind !== 'product') return { method: 'net30', cod: false, shop: null, taken: null }
  const before = takenBefore(doc)
  const settings = await settingsOf(doc.account_id)
  const cod = (settings?.terms ?? '').trim().toUpperCase() === 'COD'
  return { method: rnPayMethodOf(settings), cod, shop: await askShop(doc, settings), taken: await before }
}
