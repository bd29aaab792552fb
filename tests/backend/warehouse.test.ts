import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import {
  aCall,
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  whileUncommitted,
} from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

let distributor_id: string, territory: Row, van: Row, warehouse: Row, rep: Login, keeper: Login
beforeEach(async () => {
  distributor_id = (await aDistributor(backend)).id
  territory = await aTerritory(backend, distributor_id)
  van = await aVan(backend, territory)
  warehouse = await aWarehouse(backend, distributor_id)
  await aGrant(
    backend,
    distributor_id,
    'warehouse_manager',
    'pull_bulk',
    'verify',
    'pull_orders',
    'deliver',
    'build_stock_order',
  )
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Kim Keeper' })
})

const aProduct = (part_no: string, values: Row = {}) =>
  aRow(backend, 'rn_products', { distributor_id, part_no, ...values })
const ordered = (call: Row, part_no: string, qty: number | null, values: Row = {}) =>
  aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered: qty, ...values })
const stocked = (location: Row, part_no: string, qty: number) =>
  aRow(backend, 'rn_stock_moves', { distributor_id, location_id: location.id, part_no, qty, reason: 'count' })
const planned = (store: Row, planned_on: string, values: Row = {}) =>
  aRow(backend, 'rn_planned_calls', {
    distributor_id,
    territory_id: territory.id,
    account_id: store.id,
    planned_on,
    ...values,
  })

describe('a suggested load', () => {
  const ask = (by: Login, name = 'rn_suggest_load', p_pct = 1) =>
    by.client.rpc(name, { p_territory: territory.id, p_from: '2026-03-09', p_days: 5, p_pct })

  test('takes whole cases, and up to half a case loose', async () => {
    const call = await aCall(backend, await aStore(backend, territory), { status: 'open' })
    const needs = { A3: 3, B6: 6, 'C6.5': 6.5, D13: 13, E18: 18, F19: 19, 'G51.6': 51.6 }
    for (const [part, qty] of Object.entries(needs)) {
      await aProduct(part, { case_qty: 12 })
      await ordered(call, part, qty)
    }
    await aProduct('H2.2')
    await ordered(call, 'H2.2', 2.2)
    // Goods that are missing on a van below zero have been sold already, so the load doesn't replace them.
    await stocked(van, 'H2.2', -5)
    const { data } = await ask(rep)
    expect(data.map((row: Row) => row.load_qty)).toEqual([3, 6, 12, 13, 18, 24, 52, 3])
  })

  test('holds open orders in full and what the calls ahead usually take, less what the van has', async () => {
    await aProduct('K7-5', { part_short: 'K7', case_qty: 12 })
    await aProduct('B5')
    await aProduct('SO1', { special_order: true })
    const shelved = async (values: Row = {}) => {
      const store = await aStore(backend, territory, values)
      await aRow(backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: 'K7' })
      return store
    }
    // This store has phoned for 4. On its two finished calls it took 6, which makes 3 a call. What it gave back doesn't count. The first call ahead
    // brings the 4.
    const waiting = await shelved()
    const open = await aCall(backend, waiting, { status: 'open' })
    await ordered(open, 'k7 ', 4)
    await aDocument(backend, waiting, { visit_id: open.id, status: 'void' })
    await ordered(open, 'SO1', 9)
    await ordered(await aCall(backend, waiting, { status: 'complete' }), 'K7-5', 10, { delivered: 6 })
    await ordered(await aCall(backend, waiting, { status: 'complete', visit_date: '2026-02-02' }), 'K7-5', -3)
    await planned(waiting, '2026-03-09')
    await planned(waiting, '2026-03-13')
    // This store took 5 on its last call, and a part that is off its shelf. Of its planned calls only the first counts, because the others are
    // skipped or too late.
    const regular = await shelved()
    const last = await aCall(backend, regular, { status: 'complete' })
    await ordered(last, 'K7-5', 5)
    await ordered(last, 'B5', 7)
    await planned(regular, '2026-03-10')
    await planned(regular, '2026-03-11', { status: 'skipped' })
    await planned(regular, '2026-03-14')
    // The van doesn't carry these orders: one store is retired, and a driver serves the other.
    await ordered(await aCall(backend, await shelved({ archived_at: '2026-01-01' }), { status: 'open' }), 'K7-5', 100)
    const driven = await shelved()
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: driven.id, is_delivery: true })
    await ordered(await aCall(backend, driven, { status: 'open' }), 'K7-5', 100)
    // A driver serves this store, but the rep carries this order himself.
    const carried = await shelved()
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: carried.id, is_delivery: true })
    await ordered(await aCall(backend, carried, { status: 'open', carried_by_rep: true }), 'K7-5', 2)
    // A draft has taken nothing off the van, so its order still counts.
    const drafted = await aCall(backend, await shelved(), { status: 'open' })
    const { id: visit_line_id } = await ordered(drafted, 'K7-5', 1)
    const { id: invoice_id } = await aDocument(backend, carried, { visit_id: drafted.id, status: 'draft' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id, visit_line_id, part_no: 'K7-5', qty: 1 })
    const billed = await shelved()
    const paid = await aCall(backend, billed, { status: 'open' })
    await ordered(paid, 'K7-5', 100)
    const bill = await aDocument(backend, billed, { visit_id: paid.id, status: 'issued' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: bill.id, part_no: 'K7-5', qty: 99 })
    await stocked(van, 'K7-5', 3)
    await stocked(van, 'K7', -0.5)

    expect((await ask(rep, 'rn_suggest_load', 1.5)).data).toEqual([
      {
        part_no: 'K7-5',
        committed: 8,
        forecast: 12.5,
        on_hand: 2.5,
        case_qty: 12,
        need: 18,
        load_qty: 18,
        why: '8 ordered on 4 calls · 12.5 expected on 3 calls ahead · 2.5 on the van',
      },
    ])

    // What another load ticket asks for is on its way, and isn't suggested again.
    const ticket = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      kind: 'load',
      status: 'draft',
    })
    await aRow(backend, 'rn_stock_doc_lines', {
      distributor_id,
      stock_doc_id: ticket.id,
      part_no: 'K7',
      qty_requested: 16,
    })
    expect((await ask(rep, 'rn_suggest_load', 1.5)).data).toMatchObject([{ on_hand: 2.5, load_qty: 2 }])
    const own = { p_territory: territory.id, p_from: '2026-03-09', p_days: 5, p_pct: 1.5, p_ticket: ticket.id }
    expect((await rep.client.rpc('rn_suggest_load', own)).data).toMatchObject([{ load_qty: 18 }])

    await stocked(van, 'K7-5', 100)
    expect((await ask(rep)).data).toEqual([])
    // The warehouse also buys what drivers bring, and the van's stock doesn't cover that.
    const covered = [{ part_no: 'K7-5', description: null, committed: 108, forecast: 8, on_hand: 16, case_qty: 12 }]
    expect((await ask(keeper, 'rn_stock_order_suggest')).data).toEqual(covered)
    expect((await ask(rep, 'rn_stock_order_suggest')).error?.message).toBe('Your role does not build the stock order.')
    const stranger = await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id })
    expect((await ask(stranger, 'rn_stock_order_suggest')).data).toEqual([])
  })

  test('what was ordered before prefers stores that no driver serves', async () => {
    await aProduct('K7-5', { part_short: 'K7' })
    const [own, driven] = [await aStore(backend, territory), await aStore(backend, territory)]
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: driven.id, is_delivery: true })
    await ordered(await aCall(backend, own, { visit_date: '2026-01-05' }), 'K7-5', 4)
    await ordered(await aCall(backend, own, { visit_date: '2026-02-02', created_at: '2026-02-02T10:00:00Z' }), 'K7', 6)
    await ordered(
      await aCall(backend, own, { visit_date: '2026-02-02', created_at: '2026-02-02T09:00:00Z' }),
      'K7-5',
      5,
    )
    const late = await aCall(backend, driven, { visit_date: '2026-03-02' })
    await ordered(late, 'K7-5', 50)
    await ordered(late, 'Z9', 2)
    const { data } = await rep.client.rpc('rn_load_previous', { p_accounts: [own.id, driven.id] })
    expect(data).toEqual([
      { raw: 'K7', qty: 6, when: '2026-02-02', account_id: own.id, mine: true, n: 3, total: 15 },
      { raw: 'Z9', qty: 2, when: '2026-03-02', account_id: driven.id, mine: false, n: 0, total: 0 },
    ])
  })
})

describe('the queues', () => {
  const everybody = async () => ({
    admin: await backend.login({ role: 'distributor_admin', distributor_id }),
    rep,
    keeper,
    driver: await backend.login({ role: 'driver', distributor_id }),
    carrier: await backend.login({ role: 'sales_manager', distributor_id, territory_id: territory.id }),
    store: await backend.login({ role: 'parts', distributor_id, dealer_id: (await aStore(backend, territory)).id }),
    stranger: await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id }),
  })

  /** How many rows of each view each login is given. */
  async function seen(people: Record<string, Login>, ...views: string[]): Promise<Record<string, number[]>> {
    const counts: Record<string, number[]> = {}
    for (const [name, { client }] of Object.entries(people)) {
      counts[name] = await Promise.all(views.map(async view => (await client.from(view).select('id')).data!.length))
    }
    return counts
  }

  test('loads are seen by who pulls or verifies, with the catalogue’s numbers', async () => {
    const product = await aProduct('K7-5', { description: 'Cleaner', case_qty: 12 })
    const load = (values: Row = {}) =>
      aRow(backend, 'rn_stock_docs', {
        distributor_id,
        location_id: van.id,
        kind: 'load',
        status: 'draft',
        doc_date: '2026-03-02',
        notes: '2 lines requested',
        ...values,
      })
    const doc = await load()
    await load({ status: 'posted', posted_at: '2020-01-01' })
    const line = (values: Row) =>
      aRow(backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: doc.id, ...values })
    await line({ part_no: 'k7-5', product_id: product.id, qty_requested: 12, sort: 0 })
    await line({ part_no: 'Z9', qty_requested: 1.5, sort: 1 })

    expect(await seen(await everybody(), 'rn_pull_queue', 'rn_pull_queue_lines')).toEqual({
      admin: [1, 2],
      rep: [0, 0],
      keeper: [1, 2],
      driver: [0, 0],
      carrier: [0, 0],
      store: [0, 0],
      stranger: [0, 0],
    })
    expect((await keeper.client.from('rn_pull_queue').select()).data).toEqual([
      {
        id: doc.id,
        distributor_id,
        doc_date: '2026-03-02',
        location_name: territory.name,
        territory_id: territory.id,
        line_count: 2,
        units_requested: 13.5,
        status: 'draft',
        notes: '2 lines requested',
        pulled_at: null,
        pulled_by: null,
        verified_at: null,
      },
    ])
    const { data: lines } = await keeper.client
      .from('rn_pull_queue_lines')
      .select('part_no, bill_no, description, case_qty')
      .eq('stock_doc_id', doc.id)
      .order('sort')
    expect(lines).toEqual([
      { part_no: 'K7-5', bill_no: 'K7-5', description: 'Cleaner', case_qty: 12 },
      { part_no: 'Z9', bill_no: 'Z9', description: null, case_qty: null },
    ])
  })

  test('deliveries are seen by who has a part in them, without money where it is kept from drivers', async () => {
    await aGrant(backend, distributor_id, 'sales_manager', 'deliver')
    const elsewhere = await aStore(backend, await aTerritory(backend, distributor_id))
    const deliver = async (store: Row, values: Row = {}) => {
      const doc = await aDocument(backend, store, {
        status: 'ordered',
        ordered_at: '2026-03-02T15:00:00Z',
        tax_amount: 2,
        pulled_by: keeper.id,
        ...values,
      })
      await aRow(backend, 'rn_invoice_lines', {
        distributor_id,
        invoice_id: doc.id,
        part_no: 'K7-5',
        qty: 2,
        unit_price: 10,
        unit_incentive: 1,
      })
      return doc
    }
    const order = await deliver(await aStore(backend, territory))
    const slip = await deliver(elsewhere, { kind: 'oem', signature: 'data:image/png;base64,AA==' })
    await deliver(elsewhere, { status: 'issued', ordered_at: null })
    await deliver(elsewhere, { status: 'signed', doc_date: '2020-01-01' })

    const people = await everybody()
    expect(await seen(people, 'rn_delivery_queue', 'rn_delivery_queue_lines')).toEqual({
      admin: [2, 2],
      rep: [0, 0],
      keeper: [2, 2],
      driver: [2, 2],
      carrier: [1, 1],
      store: [0, 0],
      stranger: [0, 0],
    })

    const head = 'order_total, tax_amount, may_see_prices, signed, pulled_by_name' as const
    const money = async ({ client }: Login, id: string) => ({
      ...(await client.from('rn_delivery_queue').select(head).eq('id', id).single()).data,
      ...(
        await client
          .from('rn_delivery_queue_lines')
          .select('qty, unit_price, unit_incentive, amount')
          .eq('invoice_id', id)
          .single()
      ).data,
    })
    expect(await money(people.driver, order.id)).toEqual({
      order_total: 22,
      tax_amount: 2,
      may_see_prices: true,
      signed: false,
      pulled_by_name: 'Kim Keeper',
      qty: 2,
      unit_price: 10,
      unit_incentive: 1,
      amount: 22,
    })
    expect(await money(keeper, slip.id)).toMatchObject({ order_total: null, signed: true })
    await aRow(backend, 'rn_distributor_settings', { distributor_id, drivers_see_prices: false })
    expect(await money(people.driver, order.id)).toMatchObject({
      order_total: null,
      tax_amount: null,
      may_see_prices: false,
      qty: 2,
      unit_price: null,
      unit_incentive: null,
      amount: null,
    })
    expect(await money(keeper, order.id)).toMatchObject({ order_total: 22, may_see_prices: true, amount: 22 })
  })

  test('a delivery names its driver also after the login was deleted', async () => {
    const driver = await backend.login({ role: 'driver', distributor_id, name: 'Dee Driver' })
    const { id } = await aDocument(backend, await aStore(backend, territory), {
      status: 'signed',
      ordered_at: '2026-03-02T15:00:00Z',
      delivered_by: driver.id,
    })
    await backend.sql('delete from auth.users where id = $1', [driver.id])
    const { data } = await keeper.client.from('rn_delivery_queue').select('delivered_by_name').eq('id', id).single()
    expect(data).toEqual({ delivered_by_name: 'Dee Driver' })
  })

  test('drivers read every column that paper is drawn from', async () => {
    const source = readFileSync(join(import.meta.dirname, '../../public/paper/document.ts'), 'utf8')
    const columns = async (table: string) =>
      (await backend.sql('select attname from pg_attribute where attrelid = $1::regclass', [table])).map(
        ({ attname }) => attname,
      )
    const missing = async (record: string, table: string, view: string) => {
      const [, fields] = source.match(new RegExp(`interface ${record} {(.*?)\n}`, 's'))!
      const drawn = [...fields!.matchAll(/^ +(\w+)\?:/gm)].map(([, name]) => name)
      const [stored, read] = [await columns(table), await columns(view)]
      return stored.filter(name => drawn.includes(name) && !read.includes(name))
    }
    // Drivers don't get the rep's notes, and have no void paper.
    expect(await missing('PaperDocument', 'rn_invoices', 'rn_delivery_queue')).toEqual(['notes', 'voided_at'])
    expect(await missing('PaperLine', 'rn_invoice_lines', 'rn_delivery_queue_lines')).toEqual([])
  })
})

describe('a stock order', () => {
  const special = (store: Row, part_no: string, qty: number, values: Row = {}) =>
    aRow(backend, 'rn_special_orders', {
      distributor_id,
      account_id: store.id,
      part_no,
      qty,
      requested_by: rep.id,
      approved_at: '2026-03-01',
      ...values,
    })
  const place = (by: Login, lines: unknown, specials: string[] = []) =>
    by.client.rpc('rn_stock_order_place', {
      p_notes: 'Placed 3/2/2026 at Normal padding',
      p_lines: lines,
      p_specials: specials,
    })
  const receive = (by: Login, doc: string, received: unknown) =>
    by.client.rpc('rn_stock_order_receive', { p_doc: doc, p_received: received })
  const linesOf = async (doc: string): Promise<Row[]> =>
    (await keeper.client.from('rn_stock_doc_lines').select().eq('stock_doc_id', doc).order('sort')).data!

  test('is placed once, however often its request arrives', async () => {
    const order = { p_id: crypto.randomUUID(), p_notes: 'Placed', p_lines: [{ part_no: 'B5', qty: 6 }], p_specials: [] }
    const answers = await Promise.all([1, 2].map(() => keeper.client.rpc('rn_stock_order_place', order)))
    expect(answers.map(({ data }) => data as unknown)).toEqual([order.p_id, order.p_id])
    expect(await linesOf(order.p_id)).toHaveLength(1)
    // Whoever counts the warehouse before the order is received is told that its goods may be there already.
    const { data: away } = await keeper.client.rpc('rn_on_the_way', { p_location: warehouse.id })
    expect(away).toEqual({ gone: [], coming: [{ part_no: 'B5', qty: 6 }] })
    const changed = await keeper.client.rpc('rn_stock_order_place', { ...order, p_lines: [{ part_no: 'B5', qty: 7 }] })
    expect(changed.error?.message).toBe('An earlier press has placed this order, as it stood then.')
  })

  test('is not placed by two people who know nothing of each other', async () => {
    const order = (p_waiting: string[]) => ({
      p_id: crypto.randomUUID(),
      p_notes: 'Placed',
      p_lines: [{ part_no: 'B5', qty: 6 }],
      p_specials: [],
      p_waiting,
    })
    const press = (p_waiting: string[]) => keeper.client.rpc('rn_stock_order_place', order(p_waiting))
    const answers = await Promise.all([press([]), press([])])
    expect(answers.map(({ error }) => error?.message).filter(Boolean)).toEqual([
      'Another stock order was placed meanwhile. Look at what is waiting to arrive, then press again.',
    ])
    expect((await press(answers.flatMap(({ data }) => data ?? []))).error).toBe(null)
  })

  test('arrives once; its special orders go onto their vans, and the loaded van opens their calls', async () => {
    const product = await aProduct('K7-5', { part_short: 'K7' })
    const store = await aStore(backend, territory)
    const homeless = await aStore(backend, { id: null, distributor_id })
    await aRow(backend, 'rn_account_products', {
      distributor_id,
      account_id: store.id,
      part_no: 'K7',
      product_id: product.id,
      par: 2,
      sort: 4,
    })
    const [first, second, third, unplaced] = [
      await special(store, 'K7', 4, { requested_at: '2026-03-01', product_id: product.id }),
      await special(store, 'K7-5', 8, { requested_at: '2026-03-02' }),
      await special(homeless, 'k7-5', 3, { requested_at: '2026-03-03' }),
      await special(store, 'N1', 1, { approved_at: null }),
    ]
    const waiting = (await keeper.client.rpc('rn_stock_order_specials')).data
    expect(waiting.map((row: Row) => [row.id, row.status])).toEqual(
      [
        [first, 'approved'],
        [second, 'approved'],
        [third, 'approved'],
        [unplaced, 'requested'],
      ].map(([row, status]) => [(row as Row).id, status]),
    )

    const wanted = [
      { part_no: 'K7-5', product_id: product.id, qty: 12 },
      { part_no: 'B5', qty: 6 },
    ]
    const { data: order } = await place(keeper, wanted, [first.id, second.id, third.id])
    expect((await keeper.client.rpc('rn_stock_order_specials')).data).toHaveLength(1)
    const lines = await linesOf(order)
    expect(lines.map(line => [line.part_no, line.qty_requested, line.product_id])).toEqual([
      ['K7-5', 12, product.id],
      ['B5', 6, null],
    ])

    expect((await receive(rep, order, [])).error?.message).toBe("Receiving a stock order is the warehouse's.")
    expect((await receive(keeper, order, [{ id: lines[0]!.id, qty: -1 }])).error?.message).toBe(
      'These figures do not fit the order.',
    )
    expect((await receive(keeper, order, [{ id: order, qty: 1 }])).error?.message).toBe(
      'These figures do not fit the order.',
    )
    const { data: said } = await receive(keeper, order, [{ id: lines[0]!.id, qty: 10 }])
    expect(said).toEqual({
      lines: 1,
      units: 10,
      loaded: [{ qty: 4, part: 'K7', account: store.name }],
      skipped: [
        { qty: 8, part: 'K7-5', account: store.name, why: 'only 6 of it are there' },
        { qty: 3, part: 'k7-5', account: homeless.name, why: 'there is no van to load it on' },
      ],
    })
    expect(
      (await keeper.client.from('rn_stock_on_hand').select('part_no, on_hand').eq('location_id', warehouse.id)).data,
    ).toEqual([{ part_no: 'K7-5', on_hand: 10 }])
    const after = await backend.sql('select * from rn_special_orders where id = any ($1) order by requested_at', [
      [first.id, second.id, third.id],
    ])
    expect(after.map(row => [row.status, row.stock_order_id, row.loaded_at !== null])).toEqual([
      ['fulfilled', order, true],
      ['approved', null, false],
      ['fulfilled', order, false],
    ])

    const {
      data: [ticket],
    } = (await rep.client.from('rn_stock_docs').select().eq('kind', 'load')) as { data: Row[] }
    expect(ticket).toMatchObject({
      location_id: van.id,
      counterparty_location_id: warehouse.id,
      status: 'draft',
      notes: '1 lines requested',
    })
    const [line] = await linesOf(ticket!.id)
    expect(line).toMatchObject({
      part_no: 'K7-5',
      qty_requested: 4,
      note: `Special order for ${store.name}`,
      special_order_id: first.id,
      added_at: null,
    })

    await keeper.client.from('rn_stock_doc_lines').update({ qty_received: 3 }).eq('id', line!.id)
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', ticket!.id)
    const checker = await backend.login({ role: 'warehouse_manager', distributor_id })
    expect(
      (
        await checker.client
          .from('rn_stock_docs')
          .update({ verified_by: checker.id })
          .eq('id', ticket!.id)
          .select('status')
      ).data,
    ).toEqual([{ status: 'posted' }])
    const {
      data: [call],
    } = (await rep.client.from('rn_visits').select().eq('account_id', store.id)) as { data: Row[] }
    expect(call).toMatchObject({
      source: 'app',
      status: 'open',
      visited_by: null,
      account_name: store.name,
      territory_id: territory.id,
    })
    expect(
      (
        await rep.client
          .from('rn_visit_lines')
          .select('part_no, ordered, par_at_visit, sort, counted')
          .eq('visit_id', call!.id)
      ).data,
    ).toEqual([{ part_no: 'K7', ordered: 3, par_at_visit: 2, sort: 4, counted: null }])
  })

  test('an arrived part joins the ticket that is still open, and comes off it with its line', async () => {
    const store = await aStore(backend, territory)
    const ticket = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      kind: 'load',
      status: 'draft',
    })
    // This load was verified, so it is on its way already.
    await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      kind: 'load',
      status: 'draft',
      verified_by: keeper.id,
    })
    await aRow(backend, 'rn_stock_doc_lines', {
      distributor_id,
      stock_doc_id: ticket.id,
      part_no: 'A',
      qty_requested: 1,
      sort: 7,
    })
    const wanted = await special(store, 'X 1', 2)
    // Somebody has taken a piece off the shelf, and never booked that.
    await stocked(warehouse, 'X1', -1)
    const { data: order } = await place(keeper, [{ part_no: 'X1', qty: 2 }], [wanted.id])
    await receive(keeper, order, [{ id: (await linesOf(order))[0]!.id, qty: 2 }])
    const added = (await linesOf(ticket.id))[1]!
    expect(added).toMatchObject({ part_no: 'X 1', sort: 8, added_at: expect.any(String) })
    expect((await rep.client.from('rn_stock_doc_lines').delete().eq('id', added.id).select('id')).data).toHaveLength(1)
    expect(await backend.sql('select status, loaded_at from rn_special_orders where id = $1', [wanted.id])).toEqual([
      { status: 'fulfilled', loaded_at: null },
    ])
  })

  const specialOf = async ({ id }: Row) =>
    (
      await backend.sql('select status, loaded_at is not null as rides, van_id from rn_special_orders where id = $1', [
        id,
      ])
    )[0]
  const aTicket = async () => {
    const at = { id: crypto.randomUUID(), distributor_id, location_id: van.id, kind: 'load', status: 'draft' }
    await rep.client.from('rn_stock_docs').insert(at).throwOnError()
    return at.id
  }
  const toBuy = async () =>
    (await keeper.client.rpc('rn_stock_order_specials')).data.map((row: Row) => [row.part_no, row.status])

  test('a part that falls off its ticket rides on the next one, and is nobody else’s until then', async () => {
    const store = await aStore(backend, territory)
    const wanted = await special(store, 'X1', 2)
    const { data: order } = await place(keeper, [{ part_no: 'X1', qty: 2 }], [wanted.id])
    await receive(keeper, order, [{ id: (await linesOf(order))[0]!.id, qty: 2 }])
    const {
      data: [first],
    } = (await rep.client.from('rn_stock_docs').select('id').eq('kind', 'load')) as { data: Row[] }
    await rep.client.from('rn_stock_docs').delete().eq('id', first!.id).throwOnError()
    expect([await specialOf(wanted), await toBuy()]).toEqual([
      { status: 'fulfilled', rides: false, van_id: null },
      [['X1', 'fulfilled']],
    ])

    // The part also stays where it is while somebody asks to turn it down.
    const refusal = { account_id: store.id, special_order_id: wanted.id, requested_by: rep.id }
    const { id: asked } = await aRow(backend, 'rn_special_order_turndowns', { distributor_id, ...refusal })
    expect(await linesOf(await aTicket())).toEqual([])
    await backend.sql('delete from rn_special_order_turndowns where id = $1', [asked])

    const second = await aTicket()
    const [line] = await linesOf(second)
    expect(line).toMatchObject({ part_no: 'X1', qty_requested: 2, special_order_id: wanted.id })
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', second).throwOnError()
    const receiveLoad = async (load: string, received: number) => {
      const [{ id, part_no, qty_requested, qty_received }] = (await linesOf(load)) as [Row]
      const p_lines = [{ id, part_no, asked: qty_requested, received }]
      const p_seen = [{ id, qty_requested, qty_received }]
      await rep.client.rpc('rn_load_receive', { p_load: load, p_lines, p_seen }).throwOnError()
    }
    await receiveLoad(second, 0)
    expect(await specialOf(wanted)).toEqual({ status: 'fulfilled', rides: false, van_id: null })

    const third = await aTicket()
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', third).throwOnError()
    expect(await specialOf(wanted)).toEqual({ status: 'fulfilled', rides: true, van_id: null })
    await receiveLoad(third, 2)
    expect([await specialOf(wanted), await toBuy()]).toEqual([{ status: 'fulfilled', rides: true, van_id: van.id }, []])
    expect(await linesOf(await aTicket())).toEqual([])
    await special(store, 'X3', 1, { requested_at: '2026-02-02', fulfilled_at: '2026-03-02' })
    await special(store, 'X4', 1, { requested_at: '2026-02-01', fulfilled_at: '2026-03-02' })
    expect((await linesOf(await aTicket())).map(({ part_no }) => part_no)).toEqual(['X4', 'X3'])
  })

  test('a part on a discarded ticket joins another one of its van, unless that is pulled', async () => {
    const wanted = await special(await aStore(backend, territory), 'X1', 2, { fulfilled_at: '2026-03-02' })
    const [first, second, pulled] = [await aTicket(), await aTicket(), await aTicket()]
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', pulled).throwOnError()
    const discard = (id: string) => rep.client.from('rn_stock_docs').delete().eq('id', id).throwOnError()
    await discard(first)
    expect(await linesOf(second)).toMatchObject([{ part_no: 'X1', qty_requested: 2, special_order_id: wanted.id }])
    await discard(second)
    expect([await linesOf(pulled), (await specialOf(wanted))!.rides]).toEqual([[], false])
  })

  test('a part that the warehouse has needs no supplier: it is set aside for the oldest request', async () => {
    await stocked(warehouse, 'X1', 3)
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
    const store = await aStore(backend, territory)
    // This special order is on its van already, so it takes nothing of what the warehouse has.
    await special(store, 'X1', 2, { fulfilled_at: '2026-02-02', van_id: van.id })
    const asked = [
      await special(store, 'X1', 2, { approved_at: null }),
      await special(store, 'x 1', 2, { approved_at: null }),
    ]
    for (const { id } of asked)
      await admin.client.from('rn_special_orders').update({ approved_at: '2026-03-01' }).eq('id', id).throwOnError()
    expect(await Promise.all(asked.map(specialOf))).toEqual([
      { status: 'fulfilled', rides: true, van_id: null },
      { status: 'approved', rides: false, van_id: null },
    ])
    expect(await toBuy()).toEqual([
      ['X1', 'fulfilled'],
      ['x 1', 'approved'],
    ])

    const [late, early] = [
      await special(store, 'X2', 2, { requested_at: '2026-02-02' }),
      await special(store, 'X2', 2, { requested_at: '2026-02-01' }),
    ]
    await stocked(warehouse, 'X2', 3)
    await place(keeper, [{ part_no: 'Y1', qty: 1 }]).throwOnError()
    expect([(await specialOf(early))!.status, (await specialOf(late))!.status]).toEqual(['fulfilled', 'approved'])
  })

  test.each([
    ['a driver serves get one call, which its rep can submit for delivery', true, [1, 0]],
    ['a van serves go onto one load ticket of that van', false, [0, 1]],
  ])('parts that are marked filled at the same moment for a store that %s', async (_, is_delivery, expected) => {
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery })
    const [one, other] = [await special(store, 'X1', 2), await special(store, 'X1', 2)]
    await whileUncommitted(
      backend,
      admin,
      'update rn_special_orders set fulfilled_at = now() where id = $1',
      [one.id],
      () =>
        admin.client.from('rn_special_orders').update({ fulfilled_at: '2026-03-02' }).eq('id', other.id).throwOnError(),
    )
    const { data: calls } = await rep.client.from('rn_visit_lines').select('part_no').eq('part_no', 'X1')
    const { data: loads } = await rep.client
      .from('rn_stock_doc_lines')
      .select('stock_doc_id')
      .in('special_order_id', [one.id, other.id])
    expect([calls!.length, new Set(loads!.map(line => line.stock_doc_id)).size]).toEqual(expected)
  })

  test('is set aside once, and rides on one ticket, whoever asks for it at the same moment', async () => {
    await stocked(warehouse, 'X1', 3)
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
    const store = await aStore(backend, territory)
    const [one, other] = [
      await special(store, 'X1', 2, { approved_at: null }),
      await special(store, 'X1', 2, { approved_at: null }),
    ]
    await whileUncommitted(
      backend,
      admin,
      'update rn_special_orders set approved_at = now() where id = $1',
      [one.id],
      () =>
        admin.client.from('rn_special_orders').update({ approved_at: '2026-03-01' }).eq('id', other.id).throwOnError(),
    )
    expect([(await specialOf(one))!.status, (await specialOf(other))!.status]).toEqual(['fulfilled', 'approved'])

    await backend.sql(`delete from rn_stock_docs where distributor_id = $1`, [distributor_id])
    const first = crypto.randomUUID()
    const second = await whileUncommitted(
      backend,
      rep,
      `insert into rn_stock_docs (id, distributor_id, location_id, kind, status) values ($1, $2, $3, 'load', 'draft')`,
      [first, distributor_id, van.id],
      aTicket,
    )
    expect([(await linesOf(first)).length, (await linesOf(second)).length]).toEqual([1, 0])
  })

  test('a part for a store that a driver serves goes out with the delivery, and then lies nowhere any more', async () => {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
    const wanted = [await special(store, 'X1', 2), await special(store, 'X1', 2)]
    const { data: order } = await place(
      keeper,
      [{ part_no: 'X1', qty: 4 }],
      wanted.map(({ id }) => id),
    )
    const { data: said } = await receive(keeper, order, [{ id: (await linesOf(order))[0]!.id, qty: 4 }])
    const why = 'it goes out with a delivery'
    expect(said.skipped).toMatchObject([{ part: 'X1', why }, { why }])
    expect(await linesOf(await aTicket())).toEqual([])
    const {
      data: [call],
    } = (await rep.client.from('rn_visits').select('id, status').eq('account_id', store.id)) as { data: Row[] }
    expect(call).toMatchObject({ status: 'open' })

    const delivery = await aDocument(backend, store, {
      visit_id: call!.id,
      status: 'ordered',
      ordered_at: '2026-03-02',
    })
    // The driver's paper bills 3 of the 4 pieces: the last one stays on the shelf.
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 3 })
    const ink = { signature: 'data:image/png;base64,', signed_at: new Date().toISOString() }
    const driver = await backend.login({ role: 'driver', distributor_id })
    for (const change of [ink, { status: 'signed' }])
      await driver.client.from('rn_invoices').update(change).eq('id', delivery.id).throwOnError()
    expect(
      await backend.sql(
        'select location_id, sum(qty)::float as qty from rn_stock_moves where distributor_id = $1 group by 1',
        [distributor_id],
      ),
    ).toEqual([{ location_id: warehouse.id, qty: 1 }])
    // The store still waits for the last piece.
    expect(await toBuy()).toEqual([['X1', 'fulfilled']])
  })

  const free = async (part: string): Promise<number> =>
    (
      await backend.sql(`select private.free_stock($1, private.part_of(null, $2, $3), $3)::float as qty`, [
        warehouse.id,
        part,
        distributor_id,
      ])
    )[0]!.qty
  const goneFromWarehouse = async (): Promise<Row[]> =>
    ((await keeper.client.rpc('rn_on_the_way', { p_location: warehouse.id })).data as Row).gone

  const count = (line: Row) =>
    keeper.client
      .rpc('rn_count_post', { p_id: crypto.randomUUID(), p_location: warehouse.id, p_lines: [line] })
      .throwOnError()

  test('a delivery takes from the warehouse what was pulled for it, whatever lies on a van, also when it is not made', async () => {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
    await special(store, 'X1', 2, { fulfilled_at: '2026-03-02', van_id: van.id })
    await stocked(warehouse, 'X1', 9)
    const delivery = await aDocument(backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 5 })
    const pull = (by: string | null) =>
      backend.sql('update rn_invoices set pulled_by = $2 where id = $1', [delivery.id, by])
    await pull(keeper.id)
    expect(await free('X1')).toBe(4)
    expect(await goneFromWarehouse()).toEqual([{ part_no: 'X1', qty: 5 }])
    await count({ part_no: 'X1', counted: 4, seen: { X1: 9 } })
    expect(await free('X1')).toBe(4)
    await pull(null)
    const [held] = await backend.sql('select sum(qty)::float as qty from rn_stock_moves where location_id = $1', [
      warehouse.id,
    ])
    expect(held).toEqual({ qty: 9 })
  })

  test.each([
    ['comes back from the store', { qty: 14, qty_back: 6 }, 'signed', 26],
    ['was never in the box', { qty: 14 }, 'signed', 20],
    ['comes back, refused altogether', { qty: 0, qty_back: 20 }, 'void', 40],
    ['was never there, and nothing was delivered', { qty: 0 }, 'void', 20],
    ['comes back, all that is left of the box', { qty: 14 }, 'void', 34],
  ] as const)(
    'after a count without the box, what %s is on the books for what lies there',
    async (_, short, end, lies) => {
      const store = await aStore(backend, territory)
      await stocked(warehouse, 'X1', 40)
      const delivery = await aDocument(backend, store, {
        status: 'ordered',
        ordered_at: '2026-03-02',
        pulled_by: keeper.id,
      })
      await backend.sql('update rn_invoices set pulled_at = now() where id = $1', [delivery.id])
      const line = { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 20 }
      const { id } = await aRow(backend, 'rn_invoice_lines', line)
      await count({ part_no: 'X1', counted: 20, seen: { X1: 40 } })
      const admin = await backend.login({ role: 'distributor_admin', distributor_id })
      await admin.client
        .from('rn_invoice_lines')
        .update({ ...short, qty_asked: 20 })
        .eq('id', id)
        .throwOnError()
      const ink = { signed_on_paper: true, received_by: 'Pat' }
      for (const change of end === 'signed' ? [ink, { status: end }] : [{ status: end }])
        await admin.client.from('rn_invoices').update(change).eq('id', delivery.id).throwOnError()
      const [held] = await backend.sql('select sum(qty)::float as qty from rn_stock_moves where location_id = $1', [
        warehouse.id,
      ])
      expect(held).toEqual({ qty: lies })
    },
  )

  test('what was pulled and counted without is not bought anew', async () => {
    const shelf = async () => (await keeper.client.rpc('rn_stock_order_shelf')).data
    const store = await aStore(backend, territory)
    await stocked(warehouse, 'X1', 40)
    const delivery = await aDocument(backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 5 })
    const load = await aTicket()
    await aRow(backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: load, part_no: 'X1', qty_requested: 12 })
    await backend.sql('update rn_invoices set pulled_by = $2 where id = $1', [delivery.id, keeper.id])
    await keeper.client.from('rn_stock_doc_lines').update({ qty_received: 12 }).eq('stock_doc_id', load).throwOnError()
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', load).throwOnError()
    expect(await shelf()).toEqual([{ part_no: 'X1', on_hand: 40 }])
    await count({ part_no: 'X1', counted: 23, seen: { X1: 40 } })
    expect(await shelf()).toEqual([{ part_no: 'X1', on_hand: 40 }])
    // Once the load is verified, its goods count as the van's, and no longer as the warehouse's.
    const { id: verified_by, client } = await backend.login({ role: 'warehouse_manager', distributor_id })
    await client.from('rn_stock_docs').update({ verified_by }).eq('id', load).throwOnError()
    expect(await shelf()).toEqual([{ part_no: 'X1', on_hand: 28 }])
    expect((await rep.client.rpc('rn_stock_order_shelf')).error?.message).toBe(
      'Your role does not build the stock order.',
    )
  })

  test('what a delivery leaves of a special order is set aside all along, and without its ink it takes nothing anew', async () => {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
    await special(store, 'X1', 5, { fulfilled_at: '2026-03-02' })
    await stocked(warehouse, 'X1', 5)
    await stocked(warehouse, 'X2', 9)
    const delivery = await aDocument(backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
    for (const [part_no, qty] of [
      ['X1', 2],
      ['X2', 4],
    ])
      await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no, qty })
    const change = (to: string) => backend.sql(`update rn_invoices set ${to} where id = $1`, [delivery.id])
    await change(`pulled_by = '${keeper.id}'`)
    expect([await free('X1'), await free('X2')]).toEqual([0, 5])
    await change('signed_on_paper = true')
    await change(`status = 'signed'`)
    await change('signed_on_paper = false')
    expect([await free('X1'), await free('X2')]).toEqual([0, 5])
    expect(await goneFromWarehouse()).toEqual([])
    expect((await toBuy()).length).toBe(1)
    const p_from = '2026-03-02'
    const asked = { p_territory: territory.id, p_from, p_days: 7, p_pct: 1 }
    expect((await keeper.client.rpc('rn_stock_order_suggest', asked)).data).toEqual([])
  })

  test('what a delivery brings is for what its store still waits for, not for what that turned down', async () => {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
    const { id } = await special(store, 'X1', 2, { fulfilled_at: '2026-03-01' })
    await special(store, 'X1', 4, { fulfilled_at: '2026-03-02' })
    await stocked(warehouse, 'X1', 9)
    const delivery = await aDocument(backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 3 })
    await backend.sql('update rn_special_orders set refused_at = now() where id = $1', [id])
    await backend.sql(`update rn_invoices set pulled_by = $2 where id = $1`, [delivery.id, keeper.id])
    // Three are with the driver, and the fourth stays set aside.
    expect(await free('X1')).toBe(5)
  })

  test('a load that was pulled leaves the rest free, also when a store turns its part down, and when the rest is counted', async () => {
    const store = await aStore(backend, territory)
    const { id } = await special(store, 'X1', 4, { fulfilled_at: '2026-03-02' })
    await special(store, 'X1', 1, { fulfilled_at: '2026-03-02' })
    await stocked(warehouse, 'X1', 9)
    await backend.sql('update rn_stock_docs set pulled_by = $2, pulled_at = now() where id = $1', [
      await aTicket(),
      keeper.id,
    ])
    expect(await free('X1')).toBe(4)
    await backend.sql('update rn_special_orders set refused_at = now() where id = $1', [id])
    expect(await free('X1')).toBe(4)
    await count({ part_no: 'X1', counted: 4, seen: { X1: 9 } })
    expect(await free('X1')).toBe(4)
  })

  test('what a store turns down comes off its load ticket, unless the warehouse has fetched it', async () => {
    const store = await aStore(backend, territory)
    const turnDown = ({ id }: Row) =>
      aRow(backend, 'rn_special_order_turndowns', {
        distributor_id,
        account_id: store.id,
        special_order_id: id,
        requested_by: rep.id,
        approved_at: '2026-03-03',
      })
    const tickets = async () =>
      (
        await backend.sql(
          `select notes, array(select part_no from rn_stock_doc_lines where stock_doc_id = d.id order by part_no) as parts
           from rn_stock_docs d where distributor_id = $1`,
          [distributor_id],
        )
      ).map(({ notes, parts }) => [notes, ...parts])
    const arrive = (...parts: string[]) =>
      Promise.all(parts.map(part => special(store, part, 1, { fulfilled_at: '2026-03-02' })))

    // A ticket that was made only for this part is deleted with it.
    const [alone] = await arrive('X1')
    await aTicket()
    await turnDown(alone!)
    expect(await tickets()).toEqual([])

    const [unwanted, picked, pulled] = await arrive('X2', 'X3', 'X4')
    const ticket = await aTicket()
    await backend.sql(`update rn_stock_docs set notes = '3 lines requested' where id = $1`, [ticket])
    await turnDown(unwanted!)
    expect(await tickets()).toEqual([['2 lines requested', 'X3', 'X4']])
    await backend.sql(`update rn_stock_doc_lines set qty_received = 1 where part_no = 'X3' and stock_doc_id = $1`, [
      ticket,
    ])
    await turnDown(picked!)
    await keeper.client.from('rn_stock_docs').update({ pulled_by: keeper.id }).eq('id', ticket).throwOnError()
    await turnDown(pulled!)
    expect(await tickets()).toEqual([['2 lines requested', 'X3', 'X4']])
  })

  test('a part that is on a load ticket is on no delivery, also where drivers serve its store since', async () => {
    const store = await aStore(backend, territory)
    const { id } = await special(store, 'X1', 4, { fulfilled_at: '2026-03-02' })
    expect(await linesOf(await aTicket())).toMatchObject([{ part_no: 'X1', qty_requested: 4 }])
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true })
    const delivery = await aDocument(backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: delivery.id, part_no: 'X1', qty: 4 })
    expect(await backend.sql('select invoice_id from rn_special_orders where id = $1', [id])).toEqual([
      { invoice_id: null },
    ])
  })

  test('goes to its store in parts where less was pulled, sold or handed on, and none of it is lost', async () => {
    const store = await aStore(backend, territory)
    await special(store, 'X1', 6, { fulfilled_at: '2026-03-02' })
    const stands = () =>
      backend.sql(
        `select qty::float, van_id = $2 as here, loaded_at is not null as rides, invoice_id is not null as billed
         from rn_special_orders where account_id = $1 order by qty, van_id`,
        [store.id, van.id],
      )
    const first = await aTicket()
    await backend.sql('update rn_stock_doc_lines set qty_received = 3 where stock_doc_id = $1', [first])
    await backend.sql(`update rn_stock_docs set status = 'posted' where id = $1`, [first])
    const [left, onVan] = [
      { here: null, rides: false, billed: false },
      { here: true, rides: true, billed: false },
    ]
    expect(await stands()).toEqual([
      { qty: 3, ...onVan },
      { qty: 3, ...left },
    ])
    expect((await linesOf(await aTicket())).map(line => [line.part_no, line.qty_requested])).toEqual([['X1', 3]])

    const bill = await aDocument(backend, store)
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: bill.id, part_no: 'X1', qty: 1 })
    await backend.sql(`update rn_invoices set status = 'issued' where id = $1`, [bill.id])
    expect(await stands()).toEqual([
      { qty: 1, ...onVan, billed: true },
      { qty: 2, ...onVan, rides: false },
      { qty: 3, ...left, rides: true },
    ])

    // The store goes to another territory, whose van gets one of the two pieces.
    const other = await aTerritory(backend, distributor_id)
    const next = await aVan(backend, other)
    await backend.sql('update accounts set territory_id = $2 where id = $1', [store.id, other.id])
    const transfer = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      counterparty_location_id: next.id,
      kind: 'transfer',
      status: 'draft',
    })
    const goes = { distributor_id, stock_doc_id: transfer.id, part_no: 'X1', qty_requested: 1 }
    await aRow(backend, 'rn_stock_doc_lines', goes)
    await backend.sql(`update rn_stock_docs set status = 'posted' where id = $1`, [transfer.id])
    const atHand =
      'select qty::float from rn_special_orders o where account_id = $1 and invoice_id is null and private.is_at_hand(o)'
    expect(await backend.sql(atHand, [store.id])).toEqual([{ qty: 1 }])
  })

  test('opens calls only for what came, is still wanted and has no call or paper yet', async () => {
    const load = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      kind: 'load',
      status: 'draft',
    })
    const arrived = async (part_no: string, store: Row, qty_received = 2, values: Row = {}) => {
      const order = await special(store, part_no, 2, { fulfilled_at: '2026-03-02', ...values })
      await aRow(backend, 'rn_stock_doc_lines', {
        distributor_id,
        stock_doc_id: load.id,
        part_no,
        qty_received,
        special_order_id: order.id,
      })
      return order
    }
    const aStop = () => aStore(backend, territory)
    const [due, open, turned, billed, missing] = [
      await aStop(),
      await aStop(),
      await aStop(),
      await aStop(),
      await aStop(),
    ]
    await aRow(backend, 'rn_account_products', { distributor_id, account_id: due.id, part_no: 'X1', sort: 3 })
    for (const part of ['X1', 'X1', 'X2']) await arrived(part, due)
    await arrived('X1', open)
    await aCall(backend, open, { status: 'open' })
    const refused = await arrived('X1', turned)
    await aRow(backend, 'rn_special_order_turndowns', {
      distributor_id,
      account_id: turned.id,
      special_order_id: refused.id,
      requested_by: rep.id,
    })
    await arrived('X1', billed, 2, { invoiced_at: '2026-03-02' })
    await arrived('X1', missing, 0)

    expect(
      (await rep.client.from('rn_stock_docs').update({ status: 'posted' }).eq('id', load.id).select('id')).data,
    ).toHaveLength(1)
    const { data: calls } = await rep.client.from('rn_visits').select('id, account_id').neq('account_id', open.id)
    expect(calls!.map(call => call.account_id)).toEqual([due.id])
    expect(
      (
        await rep.client
          .from('rn_visit_lines')
          .select('part_no, ordered, sort')
          .eq('visit_id', calls![0]!.id)
          .order('sort')
      ).data,
    ).toEqual([
      { part_no: 'X1', ordered: 4, sort: 3 },
      { part_no: 'X2', ordered: 2, sort: 4 },
    ])
    expect((await rep.client.from('rn_visits').select('id').eq('account_id', open.id)).data).toHaveLength(1)
  })

  test('a call that was opened for goods ends when they go with another one, unless somebody has worked on it', async () => {
    const store = await aStore(backend, territory)
    const load = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      kind: 'load',
      status: 'draft',
    })
    for (const part_no of ['X1', 'X2', 'X2']) {
      const order = await special(store, part_no, 2, { fulfilled_at: '2026-03-02' })
      const line = { distributor_id, stock_doc_id: load.id, part_no, qty_received: 2, special_order_id: order.id }
      await aRow(backend, 'rn_stock_doc_lines', line)
    }
    await rep.client.from('rn_stock_docs').update({ status: 'posted' }).eq('id', load.id).throwOnError()
    const calls = () =>
      backend.sql(
        `select part_no, ordered::float from rn_visits v join rn_visit_lines on visit_id = v.id
        where v.account_id = $1 and visited_by is null and ordered is not null order by part_no`,
        [store.id],
      )
    expect(await calls()).toEqual([
      { part_no: 'X1', ordered: 2 },
      { part_no: 'X2', ordered: 4 },
    ])

    // This call was begun without signal, on a device that knew nothing of the call for the goods.
    const call = await aCall(backend, store, { status: 'open', visited_by: rep.id })
    const paper = await aDocument(backend, store, { visit_id: call.id })
    const bill = (part_no: string, qty: number) =>
      aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: paper.id, part_no, qty })
    const worked = await aCall(backend, store, { status: 'open', visited_by: rep.id })
    await ordered(worked, 'X1', 2)
    await bill('X1', 2)
    await bill('X2', 2)
    expect(await calls()).toEqual([{ part_no: 'X2', ordered: 2 }])
    await backend.sql('update rn_invoice_lines set qty = 4 where invoice_id = $1 and part_no = $2', [paper.id, 'X2'])
    const left = await backend.sql('select id from rn_visits where account_id = $1', [store.id])
    expect(new Set(left.map(({ id }) => id))).toEqual(new Set([call.id, worked.id]))
  })

  test('is received once by two people at once, and whoever sends it again hears the same', async () => {
    const colleague = await backend.login({ role: 'warehouse_manager', distributor_id })
    const store = await aStore(backend, territory)
    const { data: order } = await place(keeper, [{ part_no: 'B5', qty: 6 }], [(await special(store, 'B5', 8)).id])
    const [{ id }] = (await linesOf(order)) as [Row]
    const arrived = [{ id, qty: 6 }]
    expect(await receive(keeper, order, undefined)).toMatchObject({ error: null, data: null })
    const late = await whileUncommitted(
      backend,
      keeper,
      'select rn_stock_order_receive($1, $2)',
      [order, JSON.stringify(arrived)],
      () => receive(colleague, order, arrived),
    )
    expect(late.error?.message).toBe('That order has already been received.')
    const said = {
      lines: 1,
      units: 6,
      loaded: [],
      skipped: [{ qty: 8, part: 'B5', account: store.name, why: 'only 6 of it are there' }],
    }
    for (const [given, otherwise] of [
      [arrived, false],
      [undefined, false],
      [[{ id, qty: 5 }], true],
    ] as const)
      expect((await receive(keeper, order, given)).data).toEqual({ ...said, otherwise })
    expect(
      (await keeper.client.from('rn_stock_on_hand').select('on_hand').eq('location_id', warehouse.id)).data,
    ).toEqual([{ on_hand: 6 }])
  })

  test('is refused whole', async () => {
    const wanted = await special(await aStore(backend, territory), 'X1', 2)
    const moved = 'A special order on this list has moved on. Press Suggest again.'
    const line = [{ part_no: 'X1', qty: 2 }]
    const said = async (answer: ReturnType<typeof place>) => (await answer).error?.message
    expect(await said(place(rep, line))).toBe('Your role does not build the stock order.')
    for (const nothing of [[], [{ part_no: 'X1', qty: 0 }], [...line, { part_no: 'X2', qty: null }]]) {
      expect(await said(place(keeper, nothing))).toBe('Nothing is on this order.')
    }
    const stranger = await aStore(backend, await aTerritory(backend, (await aDistributor(backend)).id))
    const foreign = await special(stranger, 'X1', 2, { distributor_id: stranger.distributor_id })
    expect(await said(place(keeper, line, [wanted.id, foreign.id]))).toBe(moved)
    expect(await said(place(keeper, line, [wanted.id]))).toBe(undefined)
    expect(await said(place(keeper, line, [wanted.id]))).toBe(moved)
    expect(
      await backend.sql(`select from rn_stock_docs where distributor_id = $1 and kind = 'order'`, [distributor_id]),
    ).toHaveLength(1)
    await backend.sql('update rn_stock_locations set active = false where id = $1', [warehouse.id])
    expect(await said(place(keeper, line))).toBe(
      'No warehouse stock location is set up, so there is nowhere to receive an order.',
    )
  })
})
