// A rep's press as a page sends it: the call with its lines, and the documents that are made from them, all under ids of the device.
import { randomUUID } from 'node:crypto'
import type { Login, TestBackend } from './kit.ts'
import { aCounter, aRow, type Counter, type Row } from './make.ts'

export const now = (): string => new Date().toISOString()

export interface Shop extends Counter {
  /** Another rep of the same territory. */
  mate: Login
  products: Row[]
}

/** A store whose call is not on file yet, with two parts of the distributor's own and one that the maker bills. */
export async function aShop(backend: TestBackend, settings: Row = {}): Promise<Shop> {
  const at = await aCounter(backend, settings)
  const { distributor_id, territory } = at
  await backend.sql('delete from rn_invoices where distributor_id = $1', [distributor_id])
  await backend.sql('delete from rn_visits where distributor_id = $1', [distributor_id])
  const products: Row[] = []
  for (const values of [{ part_no: '002310' }, { part_no: '77A' }, { part_no: '500', oem: true }])
    products.push(await aRow(backend, 'rn_products', { distributor_id, ...values }))
  const mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Moe' })
  return { ...at, mate, products }
}

export interface Press {
  p_visit: string
  p_docs: { head: Row; lines: Row[]; ink: Row | null }[]
  p_save: Row | null
  p_beside?: string[]
  p_requests?: Row[]
}

const kindOf = (product: Row | undefined, qty: number) => (qty < 0 ? 'credit' : product?.oem ? 'oem' : 'product')

/** `before`: an earlier press on the same call, whose lines keep their ids. */
export function press(at: Shop, by: Login, order: Record<string, number>, before?: Press): Press {
  const { distributor_id, store, territory, products } = at
  const visit_id = before?.p_visit ?? randomUUID()
  const own = { distributor_id, account_id: store.id }
  const productOf = (part_no: string) => products.find(product => product.part_no === part_no)
  const rows: Row[] = Object.entries(order).map(([part_no, ordered], sort) => ({
    id: before?.p_save?.lines.find((line: Row) => line.part_no === part_no)?.id ?? randomUUID(),
    visit_id,
    distributor_id,
    part_no,
    product_id: productOf(part_no)?.id ?? null,
    counted: 1,
    ordered,
    note: null,
    sort,
  }))
  const docs = (['product', 'oem', 'credit'] as const).flatMap(kind => {
    const id = randomUUID()
    const lines = rows
      .filter(({ part_no, ordered }) => ordered && kindOf(productOf(part_no), ordered) === kind)
      .map((line, sort) => ({
        id: randomUUID(),
        distributor_id,
        invoice_id: id,
        visit_line_id: line.id,
        part_no: line.part_no,
        product_id: line.product_id,
        description: null,
        oem: kind === 'oem',
        qty: line.ordered,
        unit: 'EACH',
        unit_price: kind === 'oem' ? null : 20,
        unit_incentive: kind === 'oem' ? null : 1.25,
        note: line.note,
        sort,
      }))
    const head = {
      ...own,
      id,
      kind,
      territory_id: territory.id,
      visit_id,
      week_ending: '2026-10-16',
      doc_date: '2026-10-14',
      customer_no: '4711',
      salesperson: null,
      bill_to_name: store.name,
      ship_to_name: store.name,
      raised_by: by.id,
    }
    return lines.length ? [{ head, lines, ink: null }] : []
  })
  const visit = {
    ...own,
    id: visit_id,
    territory_id: territory.id,
    visit_date: '2026-10-14',
    week_ending: '2026-10-16',
    notes: null,
    source: 'app',
    status: 'open',
    visited_by: by.id,
    outcome: null,
    outcome_reason: null,
    updated_at: now(),
  }
  const gone =
    before?.p_save?.lines.map(({ id }: Row) => id).filter((id: string) => !rows.some(row => row.id === id)) ?? []
  return {
    p_visit: visit_id,
    p_docs: docs,
    p_save: { visit, lines: rows, seen: before?.p_save?.visit.updated_at ?? '-infinity', gone },
  }
}

/**
 * What a function answered, or was refused with. If the database has undone the act because of another one (a deadlock), it is sent once more, as
 * pages do it.
 */
export async function ask({ client }: Login, name: string, args: object): Promise<Row> {
  const asking = client.rpc(name, args)
  let { data, error } = await asking
  if (error?.code === '40P01') ({ data, error } = await asking)
  return (error ?? data) as Row
}

export const raise = (by: Login, asked: Press) => ask(by, 'rn_paper_raise', asked)
