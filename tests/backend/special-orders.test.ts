// Whose goods serve an arrived special order: a part that no van carries is billed by whoever has it, any other comes off the shelf of whoever brings it.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { aShop, ask, now, press, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aCall, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
let warehouse: Row

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
  const { distributor_id, territory, store, products } = at
  warehouse = await aWarehouse(backend, distributor_id)
  const there = { distributor_id, location_id: warehouse.id, part_no: '002310', qty: 20, reason: 'count' }
  await aRow(backend, 'rn_stock_moves', there)
  await backend.sql('update rn_products set special_order = true where id = $1', [products[1]!.id])
  await backend.sql(
    `insert into rn_account_settings (distributor_id, account_id, is_delivery) values ($1, $2, true)
     on conflict (account_id) do update set is_delivery = true`,
    [distributor_id, store.id],
  )
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
})

const arrived = (part_no: string, qty: number, lies: Row = {}) =>
  aRow(backend, 'rn_special_orders', {
    distributor_id: at.distributor_id,
    account_id: at.store.id,
    part_no,
    qty,
    requested_by: at.rep.id,
    approved_at: now(),
    fulfilled_at: now(),
    ...lies,
  })
/** Presses for paper: the rep's own invoice (`own`), or one that a driver delivers (`delivered`). */
async function bill(
  order: Record<string, number>,
  how: 'own' | 'delivered',
  before?: ReturnType<typeof press>,
  p_beside?: string[],
) {
  const call = press(at, at.rep, order, before)
  if (how === 'delivered')
    for (const { head } of call.p_docs) Object.assign(head, { status: 'ordered', ordered_at: now() })
  const answer = await ask(at.rep, 'rn_paper_raise', { ...call, p_beside })
  expect(answer).not.toHaveProperty('refused')
  if (answer.visit) call.p_save!.visit.updated_at = answer.visit.updated_at
  return { ...call, docs: answer.docs.map(({ id }: Row) => id) as string[] }
}
const billed = (call: string) =>
  backend.sql(
    `select i.status, part_no, qty::float from rn_invoice_lines l join rn_invoices i on i.id = invoice_id
     where visit_id = $1 and status <> 'void' order by i.created_at, sort`,
    [call],
  )
async function sign(call: string): Promise<void> {
  for (const change of [
    `signed_on_paper = true, signed_at = now(), received_by = 'Pat'`,
    `status = case status when 'draft' then 'issued' else 'signed' end`,
    `status = 'signed'`,
  ])
    await backend.sql(`update rn_invoices set ${change} where visit_id = $1 and status not in ('signed', 'void')`, [
      call,
    ])
}
/** `moved`: the goods that each van and the warehouse have given for documents. `waiting`: the special orders that are still to be billed. */
const moved = async () =>
  (
    await backend.sql(
      `select l.kind || ' ' || coalesce(t.name, '') || ' ' || part_no || ' ' || trim_scale(sum(qty)) as words
       from rn_stock_moves m join rn_stock_locations l on l.id = location_id left join territories t on t.id = l.territory_id
       where m.distributor_id = $1 and invoice_id is not null group by l.kind, t.name, part_no having sum(qty) <> 0 order by 1`,
      [at.distributor_id],
    )
  ).map(({ words }) => words)
const waiting = () =>
  backend.sql(
    `select part_no, qty::float from rn_special_orders o left join rn_invoices i on i.id = invoice_id
     where o.account_id = $1 and refused_at is null and (i.id is null or i.status not in ('issued', 'signed')) order by 1, 2`,
    [at.store.id],
  )
/** What the warehouse would order of the supplier now. */
async function toBuy() {
  await aGrant(backend, at.distributor_id, 'warehouse_manager', 'build_stock_order')
  const buyer = await backend.login({ role: 'warehouse_manager', distributor_id: at.distributor_id })
  const ahead = { p_territory: at.territory.id, p_from: '2026-10-14', p_days: 5, p_pct: 1 }
  const [demand, specials] = await Promise.all([
    ask(buyer, 'rn_stock_order_suggest', ahead),
    ask(buyer, 'rn_stock_order_specials', {}),
  ])
  const [held] = await backend.sql(
    `select sum(qty)::float as qty from rn_stock_moves where location_id = $1 and part_no = '002310'`,
    [warehouse.id],
  )
  const aside = specials
    .filter((one: Row) => one.part_no === '002310')
    .reduce((sum: number, { qty }: Row) => sum + qty, 0)
  return demand.filter(({ committed, on_hand }: Row) => committed - on_hand > held!.qty - aside)
}
const statusOf = async (call: string) =>
  (await backend.sql('select status from rn_visits where id = $1', [call]))[0]!.status

test('what no van carries and lies in the building is left to the driver, and owed until he brings it', async () => {
  await arrived('77A', 5)
  const call = await bill({ '002310': 1, '77A': 5 }, 'own')
  expect(await billed(call.p_visit)).toEqual([{ status: 'draft', part_no: '002310', qty: 1 }])
  await sign(call.p_visit)
  expect([await moved(), await waiting(), await statusOf(call.p_visit)]).toEqual([
    ['territory North 002310 -1'],
    [{ part_no: '77A', qty: 5 }],
    'open',
  ])
  await bill({ '002310': 1, '77A': 5 }, 'delivered', call)
  await sign(call.p_visit)
  expect([await moved(), await waiting(), await statusOf(call.p_visit)]).toEqual([
    ['territory North 002310 -1', 'warehouse  77A -5'],
    [],
    'complete',
  ])
})

test('what no van carries and lies on the van is left to its rep', async () => {
  await arrived('77A', 2, { van_id: at.van.id })
  const call = await bill({ '002310': 1, '77A': 2 }, 'delivered')
  expect(await billed(call.p_visit)).toEqual([{ status: 'ordered', part_no: '002310', qty: 1 }])
  await sign(call.p_visit)
  expect(await waiting()).toEqual([{ part_no: '77A', qty: 2 }])
  await bill({ '002310': 1, '77A': 2 }, 'own', call)
  await sign(call.p_visit)
  expect([await moved(), await waiting(), await statusOf(call.p_visit)]).toEqual([
    ['territory North 77A -2', 'warehouse  002310 -1'],
    [],
    'complete',
  ])
})

test('what the maker bills may be on its way with a driver while the rep invoices the rest', async () => {
  await arrived('77A', 2, { van_id: at.van.id })
  const call = await bill({ '500': 12 }, 'delivered')
  await bill({ '500': 12, '77A': 2 }, 'own', call)
  expect(await billed(call.p_visit)).toEqual([
    { status: 'ordered', part_no: '500', qty: 12 },
    { status: 'draft', part_no: '77A', qty: 2 },
  ])
})

test.each([5, 2])(
  'a draft that is sent to the warehouse takes up the %i that lie there, and leaves the van its own',
  async there => {
    await arrived('77A', 2, { van_id: at.van.id })
    await arrived('77A', there)
    const call = await bill({ '77A': 2 + there }, 'own')
    expect(await billed(call.p_visit)).toEqual([{ status: 'draft', part_no: '77A', qty: 2 }])
    const sent = await bill({ '77A': 2 + there }, 'delivered', call)
    expect(await billed(call.p_visit)).toEqual([{ status: 'ordered', part_no: '77A', qty: there }])
    await sign(call.p_visit)
    expect([await moved(), await waiting(), await statusOf(call.p_visit)]).toEqual([
      [`warehouse  77A -${there}`],
      [{ part_no: '77A', qty: 2 }],
      'open',
    ])
    await bill({ '77A': 2 + there }, 'own', sent)
    await sign(call.p_visit)
    expect([await moved(), await waiting(), await statusOf(call.p_visit)]).toEqual([
      ['territory North 77A -2', `warehouse  77A -${there}`],
      [],
      'complete',
    ])
  },
)

test.each([
  ['a rep sells it off his van', 'own', {}, 'territory North 002310 -3'],
  ['a driver brings it from the building', 'delivered', { van: true }, 'warehouse  002310 -3'],
] as const)(
  'an ordinary part is served when %s, and not billed once more',
  async (_, how, { van }: { van?: boolean }, gave) => {
    await arrived('002310', 5, van ? { van_id: at.van.id } : {})
    const free = async () =>
      (
        await backend.sql(`select private.free_stock($1, private.part_of(null, '002310', $2), $2)::float as qty`, [
          warehouse.id,
          at.distributor_id,
        ])
      )[0]!.qty
    const call = await bill({ '002310': 3 }, how)
    await sign(call.p_visit)
    // The store had asked for five, so two still wait.
    expect([await moved(), await waiting(), await free()]).toEqual([
      [gave],
      [{ part_no: '002310', qty: 2 }],
      van ? 17 : 18,
    ])
    // Once the document is void, its goods lie where they came from.
    await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [call.p_visit])
    expect([await moved(), await waiting()]).toEqual([
      [],
      [
        { part_no: '002310', qty: 2 },
        { part_no: '002310', qty: 3 },
      ],
    ])
  },
)

test('a store that has moved is served off its new van, and what lay on the former one is free there', async () => {
  const { distributor_id, store } = at
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  await aVan(backend, south)
  await arrived('002310', 2, { van_id: at.van.id })
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  at.rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  const call = await bill({ '002310': 2 }, 'own')
  await sign(call.p_visit)
  expect([await moved(), await waiting()]).toEqual([['territory South 002310 -2'], []])
})

test('whoever takes a delivery himself finds its special orders on a load ticket, and Suggest adds none to them', async () => {
  const order = { '77A': 5, '002310': 15 }
  for (const [part_no, qty] of Object.entries(order)) await arrived(part_no, qty)
  const call = await bill(order, 'delivered')
  await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [call.p_visit])
  await at.rep.client.rpc('rn_call_carry', { p_visit: call.p_visit }).throwOnError()
  const lines = await backend.sql(
    `select location_id, status, part_no, qty_requested::float as qty from rn_stock_doc_lines l join rn_stock_docs d on d.id = stock_doc_id
     where d.distributor_id = $1 order by part_no desc`,
    [at.distributor_id],
  )
  const ticket = { location_id: at.van.id, status: 'draft' }
  expect(lines).toEqual(Object.entries(order).map(([part_no, qty]) => ({ ...ticket, part_no, qty })))
  const ahead = { p_territory: at.territory.id, p_from: '2026-10-14', p_days: 5, p_pct: 1 }
  const [load] = await backend.sql('select id from rn_stock_docs where location_id = $1', [at.van.id])
  for (const p_ticket of [null, load!.id])
    expect(await ask(at.rep, 'rn_suggest_load', { ...ahead, p_ticket })).toEqual([])
  // If the warehouse is asked to discard the ticket, another one will bring them.
  const discard = 'update rn_stock_docs set discard_requested_by = $2 where id = $1'
  await backend.sql(discard, [load!.id, at.rep.id])
  expect(await ask(at.rep, 'rn_suggest_load', ahead)).toEqual([])
  // The warehouse doesn't buy anything for these special orders either.
  expect(await toBuy()).toEqual([])
  // A rep who doesn't wait for the load serves the store with his own goods. If the load then comes short, the store isn't owed the rest.
  await bill(order, 'own', call)
  await sign(call.p_visit)
  const still = [['territory North 002310 -15'], [{ part_no: '77A', qty: 5 }]]
  expect([await moved(), await waiting()]).toEqual(still)
  await backend.sql(
    `update rn_stock_doc_lines set qty_received = least(qty_requested, 10) where stock_doc_id in (select id from rn_stock_docs where location_id = $1)`,
    [at.van.id],
  )
  await backend.sql(`update rn_stock_docs set status = 'posted' where location_id = $1 and kind = 'load'`, [at.van.id])
  expect([await moved(), await waiting()]).toEqual(still)
})

test.each(['its van brings it', 'its rep has taken it over from a driver'])(
  'what is set aside for a store, and %s, takes nothing off what is bought for others',
  async how => {
    const { distributor_id, territory, products } = at
    const other = await aStore(backend, territory)
    await arrived('002310', 15, { account_id: other.id })
    if (how.includes('driver')) {
      await aRow(backend, 'rn_account_settings', { distributor_id, account_id: other.id, is_delivery: true })
      const { id: visit_id } = await aCall(backend, other, { status: 'open' })
      const line = { distributor_id, visit_id, part_no: '002310', product_id: products[0]!.id, ordered: 15 }
      await aRow(backend, 'rn_visit_lines', line)
      await at.rep.client.rpc('rn_call_carry', { p_visit: visit_id }).throwOnError()
    }
    await bill({ '002310': 16 }, 'delivered')
    expect(await toBuy()).toMatchObject([{ part_no: '002310' }])
  },
)

test('a second set of paper by consent is made, whatever waits for a driver', async () => {
  await arrived('77A', 5)
  const order = { '002310': 1, '77A': 5 }
  const call = await bill(order, 'own')
  await sign(call.p_visit)
  const again = press(at, at.rep, order, call)
  for (const doc of again.p_docs) doc.lines = doc.lines.filter(({ part_no }) => part_no !== '77A')
  const { docs } = await ask(at.rep, 'rn_paper_raise', { ...again, p_beside: call.docs })
  expect(docs).toMatchObject([{ made: true }])
  expect(await billed(call.p_visit)).toMatchObject([
    { status: 'signed' },
    { status: 'draft', part_no: '002310', qty: 1 },
  ])
})

test('what a van sells in passing serves no special order that is still to be loaded', async () => {
  await backend.sql('update rn_account_settings set is_delivery = false where account_id = $1', [at.store.id])
  await arrived('002310', 5)
  const call = await bill({ '002310': 3 }, 'own')
  await sign(call.p_visit)
  expect([await moved(), await waiting()]).toEqual([['territory North 002310 -3'], [{ part_no: '002310', qty: 5 }]])
})

test('a call that was opened for goods goes when these are turned down', async () => {
  const { distributor_id, store, rep, van } = at
  const { id } = await arrived('77A', 5, { van_id: van.id })
  await backend.sql(`select private.open_calls(jsonb_build_array(jsonb_build_object('id', $1::uuid, 'qty', 5)))`, [id])
  const calls = () => backend.sql('select status from rn_visits where account_id = $1', [store.id])
  expect(await calls()).toEqual([{ status: 'open' }])
  const turnDown = { distributor_id, account_id: store.id, special_order_id: id, requested_by: rep.id }
  await aRow(backend, 'rn_special_order_turndowns', { ...turnDown, approved_at: now() })
  expect(await calls()).toEqual([])
})

test.each([
  ['none was ever on the books', 'own'],
  ['none was ever on the books', 'delivered'],
  ['it was switched off behind that', 'own'],
  ['it was switched off behind that', 'delivered'],
] as const)('without a warehouse what has come in is billed by either: %s, %s', async (why, how) => {
  if (why === 'none was ever on the books') {
    await backend.sql('delete from rn_stock_moves where location_id = $1', [warehouse.id])
    await backend.sql('delete from rn_stock_locations where id = $1', [warehouse.id])
  }
  await arrived('77A', 12)
  await backend.sql('update rn_stock_locations set active = false where id = $1', [warehouse.id])
  const call = await bill({ '002310': 3, '77A': 12 }, how)
  const both = (n: number) => [
    { status: how === 'own' ? 'draft' : 'ordered', part_no: '002310', qty: n },
    { status: how === 'own' ? 'draft' : 'ordered', part_no: '77A', qty: 12 },
  ]
  expect(await billed(call.p_visit)).toEqual(both(3))
  // The arrived part stays on its document when another line changes, and no second document bills it.
  await bill({ '002310': 4, '77A': 12 }, 'own', call)
  expect(await billed(call.p_visit)).toEqual(both(4))
  await sign(call.p_visit)
  expect([await waiting(), await statusOf(call.p_visit)]).toEqual([[], 'complete'])
})

test('beside a delivery that is still to be pulled the rep bills what lies on his van, and both follow the call', async () => {
  await arrived('77A', 2, { van_id: at.van.id })
  await arrived('77A', 5)
  const sent = await bill({ '002310': 1, '77A': 7 }, 'delivered')
  const own = await bill({ '002310': 3, '77A': 7 }, 'own', sent)
  const papers = (ordinary: number, there: number, here: number) =>
    [
      { status: 'ordered', part_no: '002310', qty: ordinary },
      { status: 'ordered', part_no: '77A', qty: there },
      { status: 'draft', part_no: '77A', qty: here },
    ].filter(({ qty }) => qty)
  expect(await billed(own.p_visit)).toEqual(papers(3, 5, 2))
  // A press for a delivery leaves the rep's own invoice as it is.
  const again = await bill({ '002310': 4, '77A': 7 }, 'delivered', own)
  expect(await billed(own.p_visit)).toEqual(papers(4, 5, 2))
  await bill({ '002310': 4, '77A': 6 }, 'own', again)
  expect(await billed(own.p_visit)).toEqual(papers(4, 4, 2))
  await sign(own.p_visit)
  expect([await moved(), await waiting(), await statusOf(own.p_visit)]).toEqual([
    ['territory North 77A -2', 'warehouse  002310 -4', 'warehouse  77A -4'],
    [{ part_no: '77A', qty: 1 }],
    'complete',
  ])
})

test('where a delivery brings all that is ordered of a part, nothing is made beside it', async () => {
  const sent = await bill({ '002310': 1 }, 'delivered')
  // Since the sheet was read, goods have come onto the van and into the warehouse.
  await arrived('77A', 2, { van_id: at.van.id })
  await arrived('77A', 3)
  const answer = await ask(at.rep, 'rn_paper_raise', press(at, at.rep, { '002310': 1, '77A': 3 }, sent))
  expect(answer).toMatchObject({ paper: null, followed: { docs: [{ id: sent.docs[0], lines: 2 }] } })
  expect(await backend.sql('select status from rn_invoices where visit_id = $1', [sent.p_visit])).toEqual([
    { status: 'ordered' },
  ])
})

test('whoever orders more on a call that was finished meanwhile has all of its paper made at the first press', async () => {
  const call = await bill({ '002310': 2 }, 'own')
  await sign(call.p_visit)
  await arrived('77A', 3, { van_id: at.van.id })
  expect(await statusOf(call.p_visit)).toBe('complete')
  await bill({ '002310': 2, '77A': 3, '500': 1 }, 'own', call)
  expect(await billed(call.p_visit)).toEqual([
    { status: 'signed', part_no: '002310', qty: 2 },
    { status: 'draft', part_no: '77A', qty: 3 },
    { status: 'draft', part_no: '500', qty: 1 },
  ])
})

test('whoever orders more of what lies on his van on a finished call has it billed there', async () => {
  await arrived('77A', 5, { van_id: at.van.id })
  const call = await bill({ '77A': 2 }, 'own')
  await sign(call.p_visit)
  expect(await statusOf(call.p_visit)).toBe('complete')
  await bill({ '77A': 3 }, 'own', call)
  expect(await billed(call.p_visit)).toEqual([
    { status: 'signed', part_no: '77A', qty: 2 },
    { status: 'draft', part_no: '77A', qty: 1 },
  ])
})

test('a finished call bills again what one of its documents had that is void', async () => {
  await arrived('77A', 2, { van_id: at.van.id })
  const call = await bill({ '77A': 2, '500': 1 }, 'own')
  await sign(call.p_visit)
  await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1 and kind = 'product'`, [call.p_visit])
  expect([await statusOf(call.p_visit), await waiting()]).toEqual(['open', [{ part_no: '77A', qty: 2 }]])
  await bill({ '77A': 2, '500': 1 }, 'own', call)
  expect(await billed(call.p_visit)).toContainEqual({ status: 'draft', part_no: '77A', qty: 2 })
})

test('what lies on the van has been asked for, also when the invoice that had it goes to the warehouse', async () => {
  await arrived('77A', 2, { van_id: at.van.id })
  const call = await bill({ '002310': 1, '77A': 2 }, 'own')
  const { followed } = await ask(at.rep, 'rn_paper_raise', {
    ...press(at, at.rep, { '002310': 1, '77A': 2 }, call),
    p_docs: [{ head: { id: call.docs[0], status: 'ordered', ordered_at: now() }, lines: [], ink: null }],
  })
  expect(followed).toMatchObject({ unasked: [], docs: [{ status: 'ordered', lines: 1 }] })
})

test('a load brings a store what it has asked for, and the van whatever came with that', async () => {
  await backend.sql('update rn_account_settings set is_delivery = false where account_id = $1', [at.store.id])
  const { id } = await arrived('002310', 4)
  await backend.sql('select private.send_special_order($1)', [id])
  await backend.sql('update rn_stock_doc_lines set qty_requested = 12, qty_received = 12 where special_order_id = $1', [
    id,
  ])
  await backend.sql(`update rn_stock_docs set status = 'posted' where location_id = $1 and kind = 'load'`, [at.van.id])
  expect(
    await backend.sql(
      'select ordered::float from rn_visit_lines l join rn_visits v on v.id = visit_id where v.account_id = $1',
      [at.store.id],
    ),
  ).toEqual([{ ordered: 4 }])
})

/** What a call has still to bill, and to ask for. */
const owes = async (call: string) =>
  (
    await backend.sql(
      `select case when awaited then 'ask ' else '' end || trim_scale(qty) || ' × ' || part_no as words
       from private.owed($1) o join rn_visit_lines l on l.id = o.line where qty <> 0 order by sort, awaited`,
      [call],
    )
  ).map(({ words }) => words)
/** Turns special orders down on another page than the call's sheet, so the sheet doesn't know of it. */
const turnDown = async (...orders: Row[]): Promise<string[]> => {
  const { distributor_id, store, rep } = at
  const own = { distributor_id, account_id: store.id, requested_by: rep.id }
  const { data } = await rep.client
    .from('rn_special_order_turndowns')
    .insert(orders.map(({ id }) => ({ ...own, special_order_id: id })))
    .select('id')
    .throwOnError()
  return data.map(({ id }) => id)
}
const decide = (id: string, how: string) =>
  backend.sql(`update rn_special_order_turndowns set ${how}_at = now() where id = $1`, [id])
const orders = (call: string) =>
  backend
    .sql('select ordered::float from rn_visit_lines where visit_id = $1 order by sort', [call])
    .then(lines => lines.map(({ ordered }) => ordered))

test.each(['nobody', 'its rep'])(
  'what a store turns down its call neither bills nor asks for anew, unless that is declined or withdrawn: %s has worked on it',
  async who => {
    const { store, rep, van } = at
    const special = await arrived('77A', 3, { van_id: van.id })
    await backend.sql('select private.open_calls($1)', [JSON.stringify([{ id: special.id }])])
    if (who === 'its rep')
      await backend.sql('update rn_visits set visited_by = $2 where account_id = $1', [store.id, rep.id])
    const calls = () => backend.sql('select id from rn_visits where account_id = $1', [store.id])
    const call = (await calls())[0]!.id
    const withdraw = (id: string) => backend.sql('delete from rn_special_order_turndowns where id = $1', [id])
    for (const end of [withdraw, (id: string) => decide(id, 'declined')]) {
      const [asked] = await turnDown(special)
      expect(await owes(call)).toEqual([])
      await end(asked!)
      expect(await owes(call)).toEqual(['3 × 77A'])
    }
    await decide((await turnDown(special))[0]!, 'approved')
    expect([await owes(call), await calls()]).toEqual([[], who === 'nobody' ? [] : [{ id: call }]])
  },
)

test('one of two arrivals is turned down, and its store gets the other', async () => {
  const lies = { van_id: at.van.id }
  const [unwanted] = [await arrived('77A', 3, lies), await arrived('77A', 2, lies)]
  const call = await bill({ '002310': 1, '77A': 5 }, 'own')
  const [asked] = await turnDown(unwanted)
  await bill({ '002310': 2, '77A': 2 }, 'own', call)
  expect(await billed(call.p_visit)).toEqual([
    { status: 'draft', part_no: '002310', qty: 2 },
    { status: 'draft', part_no: '77A', qty: 2 },
  ])
  await sign(call.p_visit)
  expect([await statusOf(call.p_visit), await waiting()]).toEqual(['complete', [{ part_no: '77A', qty: 3 }]])
  await decide(asked!, 'approved')
  expect([await statusOf(call.p_visit), await waiting()]).toEqual(['complete', []])
})

test('what is turned down of a call that has asked for its own leaves that to it', async () => {
  const { distributor_id, store, rep, van, products } = at
  const { id: visit_id } = await aCall(backend, store, { status: 'open', visited_by: rep.id })
  const line = { distributor_id, visit_id, part_no: '77A', product_id: products[1]!.id, ordered: 3 }
  await aRow(backend, 'rn_visit_lines', line)
  const own = { distributor_id, account_id: store.id, part_no: '77A', qty: 3, requested_by: rep.id, visit_id }
  const { id } = await aRow(backend, 'rn_special_orders', own)
  await decide((await turnDown(await arrived('77A', 3, { van_id: van.id })))[0]!, 'approved')
  expect([await orders(visit_id), await owes(visit_id)]).toEqual([[3], []])
  await backend.sql(
    'update rn_special_orders set approved_at = now(), fulfilled_at = now(), van_id = $2 where id = $1',
    [id, van.id],
  )
  expect(await owes(visit_id)).toEqual(['3 × 77A'])
})

test('what is turned down counts once, on however many lines it is ordered, and what the shelf wants stays', async () => {
  const { distributor_id, store, rep, van, products } = at
  const { id: visit_id } = await aCall(backend, store, { status: 'open', visited_by: rep.id })
  const [ordinary, special] = products
  for (const [sort, [part_no, product, ordered]] of [
    ['002310', ordinary!, 2] as const,
    ['77A', special!, 3] as const,
    ['2310', ordinary!, 1] as const,
    ['077A', special!, 3] as const,
  ].entries())
    await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id, part_no, product_id: product.id, ordered, sort })
  const lies = { van_id: van.id }
  await turnDown(await arrived('002310', 2, lies), await arrived('002310', 1, lies), await arrived('77A', 4, lies))
  expect(await owes(visit_id)).toEqual(['2 × 002310', '1 × 2310', 'ask 2 × 077A'])
})

test.each([
  ['off the van while that waits', 'nobody', '3 × 77A'],
  ['by asking for it anew once that is closed', 'approved', 'ask 3 × 77A'],
])('whoever orders after all what was turned down gets it, %s', async (_, decided, owed) => {
  const call = await bill({ '002310': 1, '77A': 3 }, 'own')
  const special = await arrived('77A', 3, { van_id: at.van.id, visit_id: call.p_visit })
  const [asked] = await turnDown(special)
  if (decided === 'approved') await decide(asked!, decided)
  expect(await owes(call.p_visit)).toEqual([])
  await backend.sql('update rn_visits set updated_at = now() where id = $1', [call.p_visit])
  expect(await owes(call.p_visit)).toEqual([owed])
})

test('a page that was opened before the upgrade, and says nothing of turn-downs, orders none of it by saving', async () => {
  const { p_visit, p_save } = press(at, at.rep, { '002310': 1, '77A': 2 })
  let p_seen = p_save!.seen
  const save = async () => {
    const visit = { ...p_save!.visit, updated_at: now() }
    const answer = await ask(at.rep, 'rn_visit_save', { p_visit: visit, p_lines: p_save!.lines, p_seen })
    expect(answer.newer).toBeNull()
    p_seen = answer.visit.updated_at
  }
  const special = await arrived('77A', 2, { van_id: at.van.id })
  await save()
  expect(await owes(p_visit)).toEqual(['1 × 002310', '2 × 77A'])
  await turnDown(special)
  for (const _ of ['once', 'twice']) {
    await save()
    expect(await owes(p_visit)).toEqual(['1 × 002310'])
  }
})

test.each([
  ['what was turned down of the other stays off', ['77A', '002310'], ['1 × 002310']],
  ['what the other has ordered after that stays ordered', ['002310', '77A'], ['1 × 002310', '2 × 77A']],
])('two calls become one: %s', async (_, parts, owed) => {
  const special = await arrived('77A', 2, { van_id: at.van.id })
  const save = async (part: string) => {
    const { p_visit, p_save } = press(at, at.rep, { [part]: part === '77A' ? 2 : 1 })
    await ask(at.rep, 'rn_visit_save', { p_visit: { ...p_save!.visit, heard_until: now() }, p_lines: p_save!.lines })
    return p_visit
  }
  const first = await save(parts[0]!)
  await turnDown(special)
  const second = await save(parts[1]!)
  const [p_kept, other] = parts[0] === '77A' ? [second, first] : [first, second]
  await ask(at.rep, 'rn_visit_merge', { p_kept, p_others: [other] })
  expect(new Set(await owes(p_kept))).toEqual(new Set(owed))
})

test('turning down what is new takes nothing off what is billed already', async () => {
  const { distributor_id, store, rep, van } = at
  await arrived('77A', 5, { van_id: van.id })
  const call = await bill({ '002310': 1, '77A': 5 }, 'own')
  const { id } = await arrived('77A', 3, { van_id: van.id })
  const turnDown = { distributor_id, account_id: store.id, special_order_id: id, requested_by: rep.id }
  await aRow(backend, 'rn_special_order_turndowns', { ...turnDown, approved_at: now() })
  expect(
    await backend.sql(`select ordered::float from rn_visit_lines where visit_id = $1 and part_no = '77A'`, [
      call.p_visit,
    ]),
  ).toEqual([{ ordered: 5 }])
})

test.each(['approval', 'rep'])('a call is over once all that it still owed is turned down, by %s', async how => {
  const settings = 'update rn_distributor_settings set special_order_turn_down = $2 where distributor_id = $1'
  await backend.sql(settings, [at.distributor_id, how])
  const { p_visit: call } = await bill({ '002310': 1, '77A': 2 }, 'own')
  const special = await arrived('77A', 2, { van_id: at.van.id })
  await sign(call)
  expect([await statusOf(call), await owes(call)]).toEqual(['open', ['2 × 77A']])
  const [asked] = await turnDown(special)
  expect(await statusOf(call)).toBe('complete')
  if (how === 'approval') await decide(asked!, 'approved')
  expect([await statusOf(call), await owes(call)]).toEqual(['complete', []])
})

test('a finished call asks for nothing anew that was turned down, though its date is put right later', async () => {
  const special = await arrived('77A', 2)
  const { p_visit: call } = await bill({ '002310': 1, '77A': 2 }, 'own')
  await sign(call)
  await decide((await turnDown(special))[0]!, 'approved')
  await backend.sql('update rn_visits set visit_date = visit_date - 1, updated_at = now() where id = $1', [call])
  await backend.sql('update rn_visits set unread = null where id = $1', [call])
  expect([await statusOf(call), await owes(call)]).toEqual(['complete', []])
})

test('a finished call that counted on what came in asks for nothing anew once another one bills that', async () => {
  const first = await bill({ '002310': 1 }, 'own')
  await sign(first.p_visit)
  const again = await bill({ '002310': 1 }, 'own', first, first.docs)
  await sign(first.p_visit)
  // The call has a second set of documents. What arrives after that goes with the next call.
  await arrived('77A', 2, { van_id: at.van.id })
  await bill({ '002310': 1, '77A': 2 }, 'own', again)
  const second = await bill({ '77A': 2 }, 'own')
  expect(await billed(second.p_visit)).toEqual([{ status: 'draft', part_no: '77A', qty: 2 }])
  expect(await statusOf(first.p_visit)).toBe('complete')
})
