// Plays a week's work on an earlier version, and upgrades its books after each single step. All work then has to come to its end as if nothing had
// happened. Pages that were open meanwhile send what they would have sent anyway.
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { migrate } from '../../backend/migrate.ts'
import { inkOf } from '../ink.ts'
import { ask, aShop, now, press, type Press, type Shop } from './acts.ts'
import { booksOf } from './books.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, wrongStock, type Row } from './make.ts'

const [day, week] = ['2026-10-14', '2026-10-16']

interface Place extends Shop {
  backend: TestBackend
  admin: Login
  keeper: Login
  checker: Login
  driver: Login
  warehouse: Row
  south: Row
  colleague: Login
}

async function aPlace(backend: TestBackend): Promise<Place> {
  const shop = await aShop(backend, { periods_began_on: '2026-10-10', load_posts_on_verify: false })
  const { distributor_id } = shop
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order', 'pull_orders')
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  const territory = await aTerritory(backend, distributor_id, { name: 'South' })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: shop.territory.id,
    delivery_mode: 'rep_orders',
  })
  const warehouse = await aWarehouse(backend, distributor_id)
  const stocked = { distributor_id, location_id: warehouse.id, part_no: '002310', qty: 50, reason: 'count' }
  await aRow(backend, 'rn_stock_moves', stocked)
  await aRow(backend, 'rn_equipment_terms', { distributor_id, jurisdiction: 'CO', title: 'Loan', body: 'One.' })
  await aRow(backend, 'rn_products', { distributor_id, part_no: '937', kind: 'equipment' })
  shop.products.push(await aRow(backend, 'rn_products', { distributor_id, part_no: 'SO-1', special_order: true }))
  return {
    ...shop,
    backend,
    warehouse,
    admin: await login('distributor_admin'),
    keeper: await login('warehouse_manager'),
    checker: await login('warehouse_manager'),
    driver: await login('driver'),
    south: await aVan(backend, territory),
    colleague: await login('fieldhand', { territory_id: territory.id }),
  }
}

/** Gives a piece of work a store of its own. */
async function atStore(at: Place, settings: Row = {}): Promise<Place> {
  const { backend, distributor_id, territory } = at
  const store = await aStore(backend, territory)
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, state: 'CO', ...settings })
  return { ...at, store }
}

async function done(by: Login, name: string, args: object): Promise<Row> {
  const answer = await ask(by, name, args)
  const why = answer?.refused ?? (answer?.code && answer.message)
  // `moved`: somebody else has changed the rows meanwhile, and nothing was written.
  if (why || String(answer?.moved ?? false) === 'true') throw new Error(`${name}: ${JSON.stringify(why)}`)
  return answer
}
async function write(by: Login, table: string, { id }: Row, values: Row): Promise<void> {
  const { data } = await by.client.from(table).update(values).eq('id', id).select('id').throwOnError()
  if (data.length !== 1) throw new Error(`${table}: no row for ${JSON.stringify(values)}`)
}

const saving = ({ p_save }: Press) => ({
  p_visit: p_save!.visit,
  p_lines: p_save!.lines,
  p_seen: p_save!.seen,
  p_gone: p_save!.gone,
})
const anInk = (nth: number) => ({ ink_id: randomUUID(), signature: inkOf(nth), signed_at: now(), received_by: 'Pat' })
const handover = ({ id }: Login) => ({ delivered_at: now(), delivered_by: id, doc_date: day, week_ending: week })
const money = (amount: number) => ({ id: randomUUID(), method: 'check', amount, received_on: day, week_ending: week })

async function sign(by: Login, id: string, given: Row): Promise<void> {
  const { mark } = await done(by, 'rn_paper', { p_id: id })
  await done(by, 'rn_sign', { p_docs: [{ id, mark }], p_ink: null, p_payment: null, p_submit: null, ...given })
}

/** Receives a load as the pages do it: all that was pulled is there. */
async function receive(by: Login, p_load: string): Promise<void> {
  const { data: p_seen } = await by.client.from('rn_stock_doc_lines').select().eq('stock_doc_id', p_load).throwOnError()
  const p_lines = (p_seen as Row[]).map(line => ({
    ...line,
    asked: line.qty_requested,
    received: line.qty_received ?? line.qty_requested,
  }))
  await done(by, 'rn_load_receive', { p_load, p_lines, p_seen })
}

/** How much a document has moved, by place. */
const movedOn = async ({ backend }: Place, by: 'invoice_id' | 'stock_doc_id', id: string) =>
  Object.fromEntries(
    (
      await backend.sql(
        `select coalesce(t.name, l.name) as place, sum(qty)::float as qty from rn_stock_moves m
         join rn_stock_locations l on l.id = m.location_id left join territories t on t.id = l.territory_id
         where ${by} = $1 group by 1 order by 1`,
        [id],
      )
    ).map(({ place, qty }) => [place, qty]),
  )

const paperOf = async ({ backend, store }: Place): Promise<string[]> =>
  (
    await backend.sql(
      `select concat_ws(', ', status || ' ' || kind, 'billed ' || (select sum(qty)::float from rn_invoice_lines where invoice_id = i.id),
         'moved ' || (select sum(qty)::float from rn_stock_moves where invoice_id = i.id),
         'paid ' || (select sum(amount)::float from rn_payments where invoice_id = i.id)) as said
       from rn_invoices i where account_id = $1 order by kind desc, created_at`,
      [store.id],
    )
  ).map(({ said }) => said)

/** The pieces of work. Each one stops (`yield`) wherever the upgrade may come, and answers a function that reads what became of it. */
const works: Record<string, (at: Place) => AsyncGenerator<void, () => Promise<unknown>>> = {
  async *'a call and its paper'(given) {
    const at = await atStore(given)
    const { rep } = at
    const asked = press(at, rep, { '002310': 3, '500': 12 })
    await done(rep, 'rn_visit_save', saving(asked))
    yield
    await done(rep, 'rn_paper_raise', asked)
    yield
    const [invoice, slip] = asked.p_docs.map(({ head }) => String(head.id))
    await sign(rep, invoice!, { p_ink: anInk(1), p_payment: money(60) })
    yield
    await sign(rep, invoice!, { p_submit: handover(rep) })
    await sign(rep, slip!, { p_ink: anInk(1), p_submit: handover(rep) })
    return () => paperOf(at)
  },

  async *'a delivery that comes short'(given) {
    const at = await atStore(given, { is_delivery: true })
    const { rep, keeper, driver } = at
    const asked = press(at, rep, { '002310': 5 })
    const { head, lines } = asked.p_docs[0]!
    Object.assign(head, { status: 'ordered', ordered_at: now() })
    await done(rep, 'rn_paper_raise', asked)
    yield
    await write(keeper, 'rn_invoice_lines', lines[0]!, { qty: 4, qty_asked: 5 })
    yield
    await write(keeper, 'rn_invoices', head, { pulled_by: keeper.id })
    yield
    await sign(driver, head.id, { p_ink: anInk(2), p_submit: handover(driver) })
    return () => paperOf(at)
  },

  async *'paper that a tablet holds, of a store that moves'(given) {
    const at = await atStore(given)
    const { admin, rep, colleague, south, territory, store } = at
    const asked = press(at, rep, { '002310': 2 })
    const { data: van } = await rep.client.from('rn_van_seals').select().eq('territory_id', territory.id).single()
    const { p_visit, p_docs } = asked
    Object.assign(p_docs[0]!, { ink: anInk(3), payment: money(40), submit: handover(rep) })
    yield
    await write(admin, 'accounts', store, { territory_id: south.territory_id })
    yield
    yield
    yield
    await done(colleague, 'rn_visit_save', saving(asked))
    await done(colleague, 'rn_paper_land', { p_visit, p_docs, p_seal: van!.seal })
    return async () => [...(await paperOf(at)), await movedOn(at, 'invoice_id', p_docs[0]!.head.id)]
  },

  async *'a load'(at) {
    const { distributor_id, colleague, keeper, checker, south } = at
    const id = randomUUID()
    const ticket = { id, distributor_id, location_id: south.id, kind: 'load', status: 'draft' }
    await colleague.client.from('rn_stock_docs').insert(ticket).throwOnError()
    const line = { id: randomUUID(), distributor_id, stock_doc_id: id, part_no: '002310', qty_requested: 6 }
    await colleague.client.from('rn_stock_doc_lines').insert(line).throwOnError()
    yield
    await write(keeper, 'rn_stock_doc_lines', line, { qty_received: 5 })
    yield
    await write(keeper, 'rn_stock_docs', ticket, { pulled_by: keeper.id })
    yield
    await write(checker, 'rn_stock_docs', ticket, { verified_by: checker.id })
    yield
    await receive(colleague, id)
    return () => movedOn(at, 'stock_doc_id', id)
  },

  async *'a transfer between vans'(at) {
    const { rep, colleague, van, south } = at
    const p_id = randomUUID()
    const p_lines = [{ part_no: '002310', counted: 2 }]
    await done(rep, 'rn_transfer_send', { p_id, p_from: van.id, p_to: south.id, p_day: day, p_lines })
    yield
    yield
    yield
    await done(colleague, 'rn_transfer_sign', { p_id })
    return () => movedOn(at, 'stock_doc_id', p_id)
  },

  async *'a special order'(given) {
    const at = await atStore(given)
    const { backend, distributor_id, rep, admin, keeper, checker, store, products } = at
    const part = products.find(({ part_no }) => part_no === 'SO-1')!
    const special = {
      id: randomUUID(),
      distributor_id,
      account_id: store.id,
      requested_by: rep.id,
      part_no: 'SO-1',
      qty: 2,
    }
    await rep.client.from('rn_special_orders').insert(special).throwOnError()
    yield
    await write(admin, 'rn_special_orders', special, { approved_at: now() })
    yield
    const p_lines = [{ part_no: 'SO-1', product_id: part.id, qty: 2 }]
    const order = { p_id: randomUUID(), p_notes: '', p_lines, p_specials: [special.id] }
    const { data: p_doc } = await keeper.client.rpc('rn_stock_order_place', order).throwOnError()
    yield
    const { data: bought } = await keeper.client
      .from('rn_stock_doc_lines')
      .select('id')
      .eq('stock_doc_id', p_doc)
      .throwOnError()
    await done(keeper, 'rn_stock_order_receive', { p_doc, p_received: [{ ...bought[0], qty: 2 }] })
    yield
    const [ticket] = await backend.sql(
      'select stock_doc_id as id from rn_stock_doc_lines where special_order_id = $1',
      [special.id],
    )
    await write(keeper, 'rn_stock_docs', ticket!, { pulled_by: keeper.id })
    yield
    await write(checker, 'rn_stock_docs', ticket!, { verified_by: checker.id })
    await receive(rep, ticket!.id)
    const asked = press(at, rep, { 'SO-1': 2 })
    await done(rep, 'rn_paper_raise', asked)
    yield
    await sign(rep, asked.p_docs[0]!.head.id, { p_ink: anInk(4), p_submit: handover(rep) })
    return async () => {
      const [order] = await backend.sql('select * from rn_special_orders where id = $1', [special.id])
      return [...(await paperOf(at)), `${order!.status}, ${order!.invoice_id ? '' : 'not '}on paper`]
    }
  },

  async *'machines on loan'(given) {
    const at = await atStore(given)
    const { rep, store, warehouse } = at
    const [machine, agreement, receipt] = [randomUUID(), randomUUID(), randomUUID()]
    const p_account = store.id
    await done(rep, 'rn_equipment_place', {
      p_account,
      p_machines: [{ id: machine, part_no: '937', cost: 100, placed_on: day }],
      p_from: warehouse.id,
      p_agreement: { id: agreement, agreement_date: day },
    })
    const p_ink = { signature: inkOf(5), signed_name: 'Sam' }
    yield
    await done(rep, 'rn_equipment_sign', { p_paper: agreement, p_seen: [{ id: machine, cost: 100 }], p_ink })
    yield
    const p_machines = [{ id: machine, returned_condition: 'good' }]
    await done(rep, 'rn_equipment_collect', { p_account, p_machines, p_on: day, p_receipt: receipt })
    yield
    await done(rep, 'rn_equipment_sign', {
      p_paper: receipt,
      p_seen: [{ id: machine, returned_condition: 'good' }],
      p_ink,
    })
    return async () => {
      const { machines, agreements, receipts } = await done(rep, 'rn_equipment', { p_account })
      return [machines[0].removed_on, agreements[0].status, receipts[0].status]
    }
  },

  async *'payouts and their check-in sheet'(given) {
    const { backend, distributor_id, colleague, south } = given
    const territory_id = south.territory_id as string
    const store = await aStore(backend, { id: territory_id, distributor_id })
    const own = { account_id: store.id, week_ending: week }
    const pay = async (paid: number, seen: Row[]): Promise<Row[]> => {
      const line = { id: randomUUID(), payee_name: 'Pat', payout_type: 'Spiff', method: 'cash', earned: paid, paid }
      const p_run = { ...own, run_date: day }
      return (
        await done(colleague, 'rn_spiff_save', {
          p_run,
          p_lines: [line],
          p_seen: [seen.map(({ id }) => id)],
          p_kept: [],
        })
      ).lines
    }
    const lines = await pay(8, [])
    yield
    const sheet = { id: randomUUID(), distributor_id, territory_id, week_ending: week, exp_gas: 30 }
    await colleague.client.from('rn_week_checkins').insert(sheet).throwOnError()
    yield
    const turnIn = (cash: number) =>
      done(colleague, 'rn_sheet_turn_in', { p_sheet: sheet.id, p_total: 30 + cash, p_cash: cash })
    await turnIn(8)
    yield
    const [{ submitted_at }] = (
      await colleague.client.from('rn_week_checkins').select().eq('id', sheet.id).throwOnError()
    ).data as [Row]
    await done(colleague, 'rn_sheet_reopen', { p_sheet: sheet.id, p_seen: submitted_at })
    yield
    await pay(9, lines)
    yield
    await turnIn(9)
    return async () => {
      const dates = { p_from: '2026-10-10', p_to: '2026-10-19', p_since: '2026-10-10', p_end: week }
      const { isKept, spiff } = await done(colleague, 'rn_checkin_sheet', { p_territory: territory_id, ...dates })
      const [claimed] = await backend.sql(
        'select exp_rings::float, exp_gas::float from rn_week_checkins where id = $1',
        [sheet.id],
      )
      return [isKept, spiff.map(({ paid }: Row) => paid), claimed]
    }
  },
}

/** Work that 1.2.0 could do already, but whose result this version computes in another way. */
const laterWorks: typeof works = {
  async *'goods that a store turns down'(given) {
    const at = await atStore(given)
    const { backend, distributor_id, rep, admin, store, van } = at
    const special_order_id = randomUUID()
    const order = { distributor_id, account_id: store.id, requested_by: rep.id, part_no: 'SO-1', qty: 2 }
    await rep.client
      .from('rn_special_orders')
      .insert({ id: special_order_id, ...order })
      .throwOnError()
    await write(admin, 'rn_special_orders', { id: special_order_id }, { approved_at: now() })
    const asked = press(at, rep, { 'SO-1': 2, '002310': 1 })
    await done(rep, 'rn_visit_save', saving(asked))
    yield
    const arrival = 'update rn_special_orders set fulfilled_at = now(), van_id = $2, loaded_at = now() where id = $1'
    await backend.sql(arrival, [special_order_id, van.id])
    yield
    await rep.client
      .from('rn_special_order_turndowns')
      .insert({ distributor_id, special_order_id, requested_by: rep.id })
      .throwOnError()
    yield
    const { head, lines } = asked.p_docs[0]!
    const rest = [{ head, lines: lines.filter(({ part_no }) => part_no === '002310'), ink: null }]
    await done(rep, 'rn_paper_raise', { ...asked, p_save: null, p_docs: rest })
    yield
    await sign(rep, head.id, { p_ink: anInk(6), p_submit: handover(rep) })
    return async () => {
      const [call] = await backend.sql(
        'select status, (select sum(qty)::float from private.owed(id)) as owes from rn_visits where id = $1',
        [asked.p_visit],
      )
      return [...(await paperOf(at)), call]
    }
  },

  async *'goods that come in without a warehouse'({ backend }) {
    const shop = await aShop(backend)
    const { distributor_id, rep, store, van, products } = shop
    await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    products.push(await aRow(backend, 'rn_products', { distributor_id, part_no: 'SO-1', special_order: true }))
    const order = { id: randomUUID(), distributor_id, account_id: store.id, requested_by: rep.id, part_no: 'SO-1' }
    await rep.client
      .from('rn_special_orders')
      .insert({ ...order, qty: 2 })
      .throwOnError()
    await write(admin, 'rn_special_orders', order, { approved_at: now() })
    yield
    await write(admin, 'rn_special_orders', order, { fulfilled_at: now() })
    yield
    yield
    yield
    yield
    const asked = press(shop, rep, { 'SO-1': 2 })
    await done(rep, 'rn_paper_raise', asked)
    await sign(rep, asked.p_docs[0]!.head.id, { p_ink: anInk(7), p_submit: handover(rep) })
    return () =>
      backend.sql('select part_no, qty::float from private.stock where location_id = $1 order by part_no', [van.id])
  },

  async *'payouts that the bank has had'(given) {
    const at = await atStore(given)
    const { backend, distributor_id, rep, store, territory } = at
    const account_number = '4444 5555'
    const pat = { distributor_id, account_id: store.id, name: 'Pat', kind: 'parts', account_number }
    const { id: employee_id } = await aRow(backend, 'rn_account_employees', pat)
    const run = { account_id: store.id, run_date: day, week_ending: week }
    let seen: string[] = []
    const pay = async (paid: number) => {
      const line = { id: randomUUID(), employee_id, payee_name: 'Pat', payout_type: 'Spiff', method: 'card', paid }
      await done(rep, 'rn_spiff_save', { p_run: run, p_lines: [line], p_seen: [seen], p_kept: [] })
      seen = [line.id]
    }
    await pay(10)
    yield
    await done(rep, 'rn_payouts_copied', { p_week: week, p_lists: [{ territory_id: territory.id, total: 10 }] })
    yield
    await pay(12)
    yield
    yield
    yield
    const told = async (p_week: string) =>
      ((await done(rep, 'rn_payouts_told', { p_week })) as Row[])
        .filter(({ name }) => name !== null)
        .map(({ by, at, list_week, was, now }) => [by, !!at, list_week, was, now])
    return async () => {
      const here = await told(week)
      const { runs } = await done(rep, 'rn_spiff_week', { p_account: store.id, p_week: week })
      const [{ id: p_run, updated_at: p_seen }] = runs
      await done(rep, 'rn_spiff_move', { p_run, p_seen, p_lines: seen, p_stay: [], p_week: '2026-10-23' })
      return [here, await told('2026-10-23')]
    }
  },

  async *'cash at a store that moves'({ backend, distributor_id, south, colleague }) {
    const territory = await aTerritory(backend, distributor_id, { name: 'West' })
    const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
    const store = await aStore(backend, territory)
    const p_run = { account_id: store.id, run_date: day, week_ending: week }
    const line = { id: randomUUID(), payee_name: 'Pat', payout_type: 'Spiff', method: 'cash', paid: 8 }
    await done(rep, 'rn_spiff_save', { p_run, p_lines: [line], p_seen: [[]], p_kept: [] })
    const sheet = { id: randomUUID(), distributor_id, territory_id: territory.id, week_ending: week }
    await rep.client.from('rn_week_checkins').insert(sheet).throwOnError()
    yield
    const turnIn = () => done(rep, 'rn_sheet_turn_in', { p_sheet: sheet.id, p_total: 8, p_cash: 8 })
    await turnIn()
    yield
    await backend.sql('update accounts set territory_id = $1 where id = $2', [south.territory_id, store.id])
    yield
    await write(rep, 'rn_week_checkins', sheet, { submitted_at: null })
    yield
    yield
    // The reopened sheet keeps its claim on this payout, so the store's new rep can't take it off.
    const { lines } = await done(colleague, 'rn_spiff_week', { p_account: store.id, p_week: week })
    await turnIn()
    return async () => {
      const [kept] = await backend.sql('select claimed_on from rn_spiff_lines where id = $1', [line.id])
      return [lines[0].claimed_on, kept!.claimed_on].map(id => id === sheet.id)
    }
  },

  async *'a sheet that is reopened, so that one of its weeks is turned in by itself'({ backend, distributor_id }) {
    const territory = await aTerritory(backend, distributor_id, { name: 'East' })
    const { id: territory_id } = territory
    const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id })
    const { id: account_id } = await aStore(backend, territory)
    const sheets: Row[] = []
    for (const week_ending of [week, '2026-10-23']) {
      const paid = { method: 'check', received_on: week_ending, week_ending, amount: sheets.length + 1 }
      await aRow(backend, 'rn_payments', { distributor_id, account_id, ...paid })
      sheets.push(await aRow(backend, 'rn_week_checkins', { distributor_id, territory_id, week_ending }))
    }
    const [first, both] = sheets as [Row, Row]
    const turn = (sheet: Row, submitted_at: string | null) => write(rep, 'rn_week_checkins', sheet, { submitted_at })
    yield
    await turn(both, now())
    yield
    await turn(both, null)
    yield
    await turn(first, now())
    yield
    yield
    await turn(both, now())
    return async () => {
      const kept = 'select reading from private.sheet_readings where sheet_id = $1'
      const read = await Promise.all([first, both].map(({ id }) => backend.sql(kept, [id])))
      return read.map(([sheet]) => sheet!.reading.pays.map(({ amount }: Row) => amount))
    }
  },
}

const stages = ['1.0.0', '1.2.0'].flatMap(version => [1, 2, 3, 4, 5].map(step => [step, version] as const))

test.each(stages)('what has come to step %i on %s goes on in this version', async (step, version) => {
  const engine = await booksOf(version)
  const backend = await testBackend({ engine })
  const at = await aPlace(backend)
  const reads = new Map<string, () => Promise<unknown>>()
  const all = { ...works, ...(version !== '1.0.0' && laterWorks) }
  const underWay = new Map(Object.entries(all).map(([name, work]) => [name, work(at)]))
  for (let nth = 1; underWay.size; nth++) {
    for (const [name, work] of underWay) {
      const { done: isOver, value } = await work.next().catch((error: Error) => {
        throw new Error(`${name}, step ${nth}: ${error.message}`, { cause: error })
      })
      if (!isOver) continue
      reads.set(name, value)
      underWay.delete(name)
    }
    if (nth === step) await migrate(engine.pool)
  }
  const ends: Row = {}
  for (const [name, read] of reads) ends[name] = await read()
  expect(ends).toEqual({
    'a call and its paper': ['signed product, billed 3, moved -3, paid 60', 'signed oem, billed 12'],
    'a delivery that comes short': ['signed product, billed 4, moved -4'],
    'paper that a tablet holds, of a store that moves': ['signed product, billed 2, moved -2, paid 40', { North: -2 }],
    'a load': { Warehouse: -5, South: 5 },
    'a transfer between vans': { North: -2, South: 2 },
    'a special order': ['signed product, billed 2, moved -2', 'fulfilled, on paper'],
    'machines on loan': ['2026-10-14', 'signed', 'signed'],
    'payouts and their check-in sheet': [true, [9], { exp_rings: 9, exp_gas: 30 }],
    ...(version !== '1.0.0' && {
      'goods that a store turns down': ['signed product, billed 1, moved -1', { status: 'complete', owes: 0 }],
      'goods that come in without a warehouse': [
        { part_no: '002310', qty: 10 },
        { part_no: 'SO-1', qty: 0 },
      ],
      'payouts that the bank has had': [[['Rae', true, null, 10, 12]], [['Rae', true, week, 10, 0]]],
      'cash at a store that moves': [true, true],
      'a sheet that is reopened, so that one of its weeks is turned in by itself': [[1], [2]],
    }),
  })
  expect(await wrongStock(backend)).toEqual([])
  await backend.stop()
})
