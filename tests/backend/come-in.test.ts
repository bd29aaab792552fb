// Where no books of a warehouse are kept, what a store has asked for comes to its rep: it lies on his van's books until somebody bills it.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { migrate } from '../../backend/migrate.ts'
import { aShop, ask, now, press, type Shop } from './acts.ts'
import { booksOf } from './books.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aGrant, aRow, aStore } from './make.ts'

let backend: TestBackend
let at: Shop
let admin: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
/** No van carries 77A. */
beforeEach(async () => {
  at = await aShop(backend, { short_van_allowance: 0 })
  const { distributor_id, products } = at
  await backend.sql('update rn_products set special_order = true where id = $1', [products[1]!.id])
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
})

const onVan = async (): Promise<Record<string, number>> => {
  const rows = await backend.sql('select part_no, qty::float from private.stock where location_id = $1', [at.van.id])
  return Object.fromEntries(rows.map(({ part_no, qty }) => [part_no, qty]))
}
/** The rep counts the van, and finds these goods there. */
async function count(found: Record<string, number>): Promise<void> {
  const held = await onVan()
  const p_lines = Object.entries(found).map(([part_no, counted]) => ({
    part_no,
    counted,
    seen: part_no in held ? { [part_no]: held[part_no] } : {},
  }))
  const { moved } = await ask(at.rep, 'rn_count_post', { p_id: randomUUID(), p_location: at.van.id, p_lines })
  expect(moved).toBeNull()
}
async function comeIn(part_no: string, qty: number): Promise<void> {
  const { distributor_id, store, rep } = at
  const asked = { distributor_id, account_id: store.id, part_no, qty, requested_by: rep.id, approved_at: now() }
  const { id } = await aRow(backend, 'rn_special_orders', asked)
  await admin.client.from('rn_special_orders').update({ fulfilled_at: now() }).eq('id', id).throwOnError()
}
/** Makes an invoice and has it signed at the store. `draft`: the rep's own. `ordered`: a driver delivers it. */
async function bill(order: Record<string, number>, status: 'draft' | 'ordered' = 'draft'): Promise<void> {
  const asked = press(at, at.rep, order)
  if (status === 'ordered') Object.assign(asked.p_docs[0]!.head, { status, ordered_at: now() })
  const { docs } = await ask(at.rep, 'rn_paper_raise', asked)
  const { mark } = await ask(at.rep, 'rn_paper', { p_id: docs[0].id })
  const signed = await ask(at.rep, 'rn_sign', {
    p_docs: [{ id: docs[0].id, mark }],
    p_ink: { ink_id: randomUUID(), signed_on_paper: true, signed_at: now(), received_by: 'Pat' },
    p_payment: null,
    p_submit: { delivered_at: now(), delivered_by: at.rep.id, doc_date: '2026-10-14', week_ending: '2026-10-16' },
  })
  expect(signed).toMatchObject({ paper: { doc: { status: 'signed' } } })
}

test('week after week it is signed for with all else on its invoice, whatever was counted in between', async () => {
  await count({ '002310': 20, '77A': 0 })
  for (const [week, isCounted] of [true, false, true].entries()) {
    await comeIn('77A', 4)
    await comeIn('002310', 5)
    expect(await onVan()).toEqual({ '002310': 25 - week, '77A': 4 })
    if (isCounted) await count({ '002310': 25 - week, '77A': 4 })
    await bill({ '002310': 6, '77A': 4 })
    expect(await onVan()).toEqual({ '002310': 19 - week, '77A': 0 })
  }
})

test.each([
  ['nobody has counted since', null],
  ['a count has found it on the van', 25],
  ['a count has missed it there', 20],
])('a driver who brings it takes nothing else off the van: %s', async (_, found) => {
  const { distributor_id, store, territory } = at
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'deliver')
  await count({ '002310': 20 })
  await comeIn('002310', 5)
  if (found) await count({ '002310': found })
  await bill({ '002310': 6 }, 'ordered')
  expect(await onVan()).toEqual({ '002310': 20 })
})

test('it does not tell what else there is of a part that nobody has ever counted or loaded', async () => {
  const sold = { distributor_id: at.distributor_id, location_id: at.van.id, part_no: '77A', qty: -30, reason: 'sale' }
  await aRow(backend, 'rn_stock_moves', sold)
  await comeIn('77A', 4)
  await bill({ '77A': 4 })
  expect(await onVan()).toMatchObject({ '77A': -30 })
})

test('a load brings other stores all that they have ordered', async () => {
  const { distributor_id, territory, products, store, rep } = at
  const order = async (account: typeof store, ordered: number) => {
    const { id: visit_id } = await aCall(backend, account, { status: 'open' })
    const line = { distributor_id, visit_id, part_no: '002310', product_id: products[0]!.id, ordered }
    await aRow(backend, 'rn_visit_lines', line)
  }
  const suggested = () =>
    ask(rep, 'rn_suggest_load', { p_territory: territory.id, p_from: '2026-10-14', p_days: 5, p_pct: 1 })
  await order(await aStore(backend, territory), 12)
  expect(await suggested()).toMatchObject([{ committed: 12, on_hand: 10, load_qty: 2 }])
  await comeIn('002310', 5)
  expect(await suggested()).toMatchObject([{ committed: 12, on_hand: 10, load_qty: 2 }])
  await order(store, 5)
  expect(await suggested()).toMatchObject([{ committed: 17, on_hand: 15, load_qty: 2 }])
})

test('what had come in before the upgrade is there as well, unless it was counted, billed or handed on since', async () => {
  const standing = await booksOf('1.1.0')
  const sql = async (text: string) => (await standing.pool.query(text)).rows
  const moved = (part_no: string, day: number, figures: string) => `
    insert into rn_stock_moves (distributor_id, location_id, part_no, reason, qty, counted, expected, occurred_at)
    select distributor_id, id, '${part_no}', ${figures}, '2026-10-${day}' from rn_stock_locations`
  for (const text of [
    `insert into distributors (name) values ('North')`,
    `insert into territories (distributor_id, name) select id, '01' from distributors`,
    `insert into accounts (distributor_id, territory_id, name) select distributor_id, id, 'Alder Ford' from territories`,
    `insert into rn_stock_locations (distributor_id, territory_id, kind, name) select distributor_id, id, 'territory', name from territories`,
    ...['A', 'B', 'C', 'D'].map(part => moved(part, 10, `'count', 20, 20, 0`)),
    `insert into rn_special_orders (distributor_id, account_id, part_no, qty, requested_by, approved_at)
     select distributor_id, id, unnest('{A,B,C,D}'::text[]), 5, gen_random_uuid(), '2026-10-11' from accounts`,
    `update rn_special_orders set fulfilled_at = '2026-10-12'`,
    moved('B', 13, `'count', 5, 25, 20`),
    moved('D', 13, `'transfer', 5, null, null`),
    `insert into rn_invoices (distributor_id, account_id, kind, status) select distributor_id, id, 'product', 'signed' from accounts`,
    moved('C', 13, `'sale', -5, null, null`),
    `update rn_stock_moves set invoice_id = i.id from rn_invoices i where reason = 'sale'`,
    `update rn_special_orders set invoice_id = i.id from rn_invoices i where part_no = 'C'`,
  ])
    await sql(text)
  await migrate(standing.pool)
  const held = await sql('select part_no, qty::int from private.stock order by 1')
  expect(held.map(row => Object.values(row).join(' '))).toEqual(['A 25', 'B 25', 'C 15', 'D 25'])
  await standing.close()
})
