// What belongs to a call that is still open, such as its requests: it goes along when the call is merged into another one, and is deleted when the
// call is thrown away.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { aShop, ask, press, raise, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aCall, aDocument, aGrant, aRow, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
let at: Shop

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
})

const counted = async (order: Record<string, number>) => {
  const call = press(at, at.rep, order)
  await raise(at.rep, { ...call, p_docs: [] })
  return call.p_visit
}
const asked = (visit_id: string, part_no: string, qty: number, more: Row = {}) =>
  aRow(backend, 'rn_special_orders', {
    distributor_id: at.distributor_id,
    account_id: at.store.id,
    requested_by: at.rep.id,
    visit_id,
    part_no,
    qty,
    ...more,
  })
const merge = (p_kept: string, ...p_others: string[]) => ask(at.rep, 'rn_visit_merge', { p_kept, p_others })
const requests = async () => {
  const rows = await backend.sql(
    'select visit_id, part_no, qty::float, status from rn_special_orders where account_id = $1 order by part_no, qty',
    [at.store.id],
  )
  return rows.map(({ visit_id, part_no, qty, status }) => [visit_id, `${qty} × ${part_no} ${status}`])
}

test('what was asked for on a call that goes is asked for on the one that stays, once; its void paper brings its money', async () => {
  const [kept, other] = [await counted({ '77A': 1 }), await counted({ '002310': 2, S: 2 })]
  await asked(other, 'S', 2)
  await asked(other, '77a', 5)
  await asked(kept, '77A', 1)
  await asked(kept, 'T', 1)
  await asked(other, 'T', 4, { approved_at: '2026-10-14T10:00Z', status: 'approved' })
  const paper = await aDocument(backend, at.store, { visit_id: other })
  await aRow(backend, 'rn_payments', {
    distributor_id: at.distributor_id,
    account_id: at.store.id,
    invoice_id: paper.id,
    method: 'check',
    amount: 137.5,
    received_on: '2026-10-14',
  })
  await backend.sql(`update rn_invoices set status = 'void' where id = $1`, [paper.id])
  expect(await merge(kept, other)).toMatchObject({ moved: 2, visit: { id: kept } })
  expect(await requests()).toEqual([
    [kept, '1 × 77A requested'],
    [kept, '2 × S requested'],
    [kept, '4 × T approved'],
  ])
  const next = await aDocument(backend, at.store, { visit_id: kept })
  const shown = await at.rep.client.rpc('rn_paper', { p_id: next.id }, { get: true })
  expect(shown.data).toMatchObject({ waiting: [{ amount: 137.5, invoice_id: paper.id }] })
})

test('a lost sale stays on the sheet of its week, whatever call its line comes onto', async () => {
  const [early, late] = [await counted({ '77A': 0 }), await counted({ '002310': 0 })]
  await backend.sql(`update rn_visits set visit_date = '2026-10-21', week_ending = '2026-10-23' where id = $1`, [late])
  await backend.sql('update rn_visit_lines set lost_qty = 4 where visit_id in ($1, $2)', [early, late])
  await merge(early, late)
  const lost = () =>
    backend.sql(
      `select part_no, coalesce(lost_week, week_ending)::text as week
       from rn_visit_lines l join rn_visits v on v.id = l.visit_id where lost_qty > 0 and l.account_id = $1 order by 1`,
      [at.store.id],
    )
  const weeks = [
    { part_no: '002310', week: '2026-10-23' },
    { part_no: '77A', week: '2026-10-16' },
  ]
  expect(await lost()).toEqual(weeks)
  const next = await counted({ '500': 0 })
  await backend.sql(`update rn_visits set week_ending = '2026-10-23' where id = $1`, [next])
  await merge(next, early)
  expect(await lost()).toEqual(weeks)
})

test('what is approved while its call is merged stays asked for', async () => {
  const [kept, other] = [await counted({ '77A': 1 }), await counted({ '77A': 2 })]
  await asked(kept, '77A', 1)
  const { id } = await asked(other, '77A', 2)
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })
  await aGrant(backend, at.distributor_id, 'distributor_admin', 'approve_special_order')
  await whileUncommitted(backend, admin, 'update rn_special_orders set approved_at = now() where id = $1', [id], () =>
    merge(kept, other),
  )
  expect(await requests()).toContainEqual([kept, '2 × 77A approved'])
})

test('calls go to the one that somebody has merged the first of them into meanwhile', async () => {
  const [first, second, third] = [
    await counted({ '002310': 2 }),
    await counted({ '77A': 1 }),
    await counted({ '500': 12 }),
  ]
  await merge(third, first)
  expect(await merge(first, second, third)).toMatchObject({ moved: 1, visit: { id: third } })
  expect(await merge(first, second, third)).toMatchObject({ visit: { id: third } })
  await at.rep.client.from('rn_visits').delete().eq('id', third)
  expect(await merge(first, second, third)).toEqual({ visit: null })
})

test.each([
  [
    'that nobody has begun counts as begun by whoever made the first of the others',
    null,
    [null, 'mate', 'rep'],
    'mate',
  ],
  ['that somebody has begun stays theirs', 'rep', [null, 'mate'], 'rep'],
  ['is still to be begun if nobody has begun any of them', null, [null], null],
] as const)('a call %s', async (_, kept, others, expected) => {
  const dayOf = (by: 'rep' | 'mate' | null) => (by === 'rep' ? '2026-03-02' : by ? '2026-03-03' : '2026-03-04')
  const call = async (by: 'rep' | 'mate' | null) =>
    (await aCall(backend, at.store, { status: 'open', visited_by: by && at[by].id, visit_date: dayOf(by) }))
      .id as string
  const id = await call(kept)
  const { visit } = await merge(id, ...(await Promise.all(others.map(call))))
  expect(visit).toMatchObject({ id, visited_by: expected && at[expected].id, visit_date: dayOf(expected) })
})

test('a call that is thrown away takes back what nobody has decided yet, whoever asked', async () => {
  const call = await counted({ '77A': 1 })
  await asked(call, '77A', 1, { requested_by: at.mate.id })
  await asked(call, 'T', 4, { approved_at: '2026-10-14T10:00Z', status: 'approved' })
  expect((await at.rep.client.from('rn_visits').delete().eq('id', call).select('id')).data).toHaveLength(1)
  expect(await requests()).toEqual([[null, '4 × T approved']])
})

test('what is ordered no more is asked for no more, unless that is decided', async () => {
  const call = press(at, at.rep, { '002310': 1, '77A': 1, '500': 12 })
  await raise(at.rep, { ...call, p_docs: [] })
  await asked(call.p_visit, '002310', 1)
  await asked(call.p_visit, '77a', 1)
  await asked(call.p_visit, '500', 12, { approved_at: '2026-10-14T10:00Z', status: 'approved' })
  await raise(at.rep, { ...press(at, at.rep, { '002310': 2, '77A': -1 }, call), p_docs: [] })
  expect(await requests()).toEqual([
    [call.p_visit, '1 × 002310 requested'],
    [call.p_visit, '12 × 500 approved'],
  ])
})

test('a part that the catalogue learns is linked on open calls, as on shelves, whatever an older page sends', async () => {
  const open = press(at, at.rep, { '002310': 1, NEW: 3 })
  await raise(at.rep, open)
  const done = await counted({ NEW: 1 })
  await backend.sql(`update rn_visits set status = 'complete' where id = $1`, [done])
  const { id } = await aRow(backend, 'rn_products', { distributor_id: at.distributor_id, part_no: 'NEW', oem: 'Ford' })
  const linked = async () => {
    const lines = await backend.sql('select visit_id, product_id from rn_visit_lines where part_no = $1', ['NEW'])
    return lines.filter(({ product_id }) => product_id === id).map(({ visit_id }) => visit_id)
  }
  expect(await linked()).toEqual([open.p_visit])
  // The manufacturer bills this part, so it must not be on the invoice, not even for free.
  const billed = await backend.sql('select part_no from rn_invoice_lines where account_id = $1', [at.store.id])
  expect(billed).toEqual([{ part_no: '002310' }])
  await raise(at.rep, { ...press(at, at.rep, { '002310': 1, NEW: 4 }, open), p_docs: [] })
  expect(await linked()).toEqual([open.p_visit])
})
