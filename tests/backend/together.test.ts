// What a store signs for without signal, where its paper has gone to a driver or its week to the office meanwhile.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { inkOf } from '../ink.ts'
import { aShop, ask, now, press, raise, type Press, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aRow, aWarehouse, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend, { allow_negative_stock: true })
})

const day = { doc_date: '2026-10-14', week_ending: '2026-10-16' }
const land = (held: Press, signed = {}) =>
  ask(at.rep, 'rn_paper_land', {
    p_visit: held.p_visit,
    p_docs: held.p_docs.map(doc => ({ ...doc, ink: null, payment: null, submit: null, ...signed })),
  })
const signed = () => ({
  ink: { ink_id: randomUUID(), signature: inkOf(5), signed_at: now(), received_by: 'Quinn' },
  submit: { delivered_at: now(), delivered_by: at.rep.id, ...day },
})
const papers = () =>
  backend.sql(
    `select i.status, week_ending::text as week,
       (select string_agg(trim_scale(qty) || '×' || part_no, ',' order by sort) from rn_invoice_lines where invoice_id = i.id) as says
     from rn_invoices i where account_id = $1 order by created_at`,
    [at.store.id],
  )

test('sent for delivery meanwhile: the goods leave the van, and the driver has nothing left to bring', async () => {
  const { distributor_id, territory, store, products } = at
  const own = { distributor_id, account_id: store.id }
  await aWarehouse(backend, distributor_id)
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
  const arrived = { approved_at: now(), fulfilled_at: now(), requested_by: at.rep.id }
  await aRow(backend, 'rn_special_orders', { ...own, part_no: '77A', qty: 2, van_id: at.van.id, ...arrived })

  const held = press(at, at.rep, { '002310': 2, '77A': 2 })
  await raise(at.rep, { ...held, p_docs: [] })
  await land(held)
  const sent = press(at, at.mate, { '002310': 2, '77A': 2 }, held)
  for (const { head } of sent.p_docs) Object.assign(head, { status: 'ordered', ordered_at: now() })
  await raise(at.mate, sent)
  // 77A lies on the rep's van, so the driver's paper doesn't bill it.
  expect(await papers()).toMatchObject([{ status: 'ordered', says: '2×002310' }])

  const ink = signed()
  for (let turn = 0; turn < 2; turn++) {
    expect(await land(held, ink)).not.toHaveProperty('refused')
    expect(await papers()).toMatchObject([
      { status: 'void', says: null },
      { status: 'signed', says: '2×002310,2×77A' },
    ])
  }
  const given = await backend.sql(
    `select kind, part_no, sum(qty)::float as qty from rn_stock_moves m join rn_stock_locations l on l.id = location_id
     where m.distributor_id = $1 and invoice_id is not null group by 1, 2 order by 2`,
    [distributor_id],
  )
  expect(given).toEqual([
    { kind: 'territory', part_no: '002310', qty: -2 },
    { kind: 'territory', part_no: '77A', qty: -2 },
  ])
})

test('its week turned in meanwhile: the call and its paper stand on the next sheet, however often the call is saved', async () => {
  const { distributor_id, territory, rep } = at
  const sheet = { distributor_id, territory_id: territory.id, week_ending: '2026-10-16', covers_since: '2026-10-10' }
  await aRow(backend, 'rn_week_checkins', { ...sheet, submitted_at: now() })
  const held = press(at, rep, { '002310': 2 })
  const { visit } = await raise(rep, { ...held, p_docs: [] })
  // The call's page still shows the week that was closed meanwhile.
  const again = press(at, rep, { '002310': 3 }, held)
  Object.assign(again.p_save!, { seen: visit.updated_at })
  await raise(rep, { ...again, p_docs: [] })
  await land(again, signed())
  const read = async (p_from: string, p_to: string, p_since: string, p_end: string): Promise<number[]> => {
    const asked = { p_territory: territory.id, p_from, p_to, p_since, p_end }
    const { visits, allInv } = (await rep.client.rpc('rn_checkin_sheet', asked, { get: true })).data as Row
    return [visits.length, allInv.length]
  }
  expect(await read('2026-10-10', '2026-10-19', '2026-10-10', '2026-10-16')).toEqual([0, 0])
  expect(await read('2026-10-20', '2026-10-26', '2026-10-17', '2026-10-23')).toEqual([1, 1])
})
