// What sales and deliveries have in common: a call, its order, and the document that bills it.
import { randomUUID } from 'node:crypto'
import type { Login } from '../../backend/kit.ts'
import type { Row } from '../../backend/make.ts'
import type { Luck } from '../dice.ts'
import { now, send, spellingsOf, today, type Goods, type Play, type Store } from './play.ts'

/**
 * Those of some goods that one document can bill: Q on an OEM slip, or the others on an invoice. S is left out, because stores have to ask for it.
 */
export const forOneDocument = ({ chance }: Luck, goods: Goods): Goods => {
  const isSlip = 'Q' in goods && chance(0.5)
  return Object.fromEntries(Object.entries(goods).filter(([part]) => part !== 'S' && (part === 'Q') === isSlip))
}

export type Call = ReturnType<typeof aCall>

/** A store orders goods: on a new call, or on top of what it has ordered `before`. The document bills only these goods. */
export function aCall(
  { distributor_id, products, oneOf }: Play,
  store: Store,
  goods: Goods,
  before?: { visit: Row; rows: Row[] },
) {
  const { id: account_id, van } = store
  const day = today()
  const invoice_id = randomUUID()
  const visit_id = String(before?.visit.id ?? randomUUID())
  const at = { distributor_id, account_id, territory_id: van.territory_id }
  const visit = {
    id: visit_id,
    ...at,
    visit_date: day,
    week_ending: day,
    source: 'app',
    status: 'open',
    visited_by: van.by.id,
    updated_at: now(),
  }
  const rows: Row[] = structuredClone(before?.rows ?? [])
  const lines = Object.entries(goods).map(([part, qty], sort) => {
    const product_id = products[part]
    let row = rows.find(one => one.product_id === product_id)
    if (!row) {
      const part_no = oneOf(spellingsOf(part))
      row = { id: randomUUID(), visit_id, distributor_id, product_id, ordered: 0, sort: rows.length, part_no }
      rows.push(row)
    }
    row.ordered += qty
    return {
      id: randomUUID(),
      distributor_id,
      invoice_id,
      visit_line_id: row.id,
      part_no: row.part_no,
      product_id,
      sort,
      qty,
    }
  })
  const head = {
    id: invoice_id,
    kind: 'Q' in goods ? 'oem' : 'product',
    ...at,
    visit_id,
    week_ending: day,
    doc_date: day,
    raised_by: van.by.id,
  }
  return { visit, rows, document: { head, lines, ink: null, payment: null, submit: null } }
}

/** Changes a document as a page does. */
export const changeDocument = ({ client }: Login, id: string, values: Row) =>
  client.from('rn_invoices').update(values).eq('id', id).throwOnError()

/** The store signs a document for the goods that `by` hands over. */
export async function signFor(luck: Luck, by: Login, id: string): Promise<void> {
  const { mark } = (await by.client.rpc('rn_paper', { p_id: id }).throwOnError()).data as Row
  const p_ink = { ink_id: randomUUID(), signed_on_paper: true, signed_at: now(), received_by: 'Joe' }
  const p_submit = handover(by)
  await send(luck, () => by.client.rpc('rn_sign', { p_docs: [{ id, mark }], p_ink, p_payment: null, p_submit }))
}

export const handover = (by: Login) => ({
  delivered_at: now(),
  delivered_by: by.id,
  doc_date: today(),
  week_ending: today(),
})
