// A store is deleted as a whole: alone when nothing has happened there, else only as the proven copy of another.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { figuresOf } from '../../public/data/line.ts'
import { aCount, sign, somePaper, submit, type Store } from '../pages/held.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import {
  aCall,
  aCounter,
  aRow,
  aStore,
  aTerritory,
  whileUncommitted,
  wrongStock,
  type Counter,
  type Row,
} from './make.ts'

let backend: TestBackend
let counter: Counter
let admin: Login
/** The store that stays. It has the same calls as `counter.store`, which can therefore be deleted as its copy. */
let kept: Row

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  counter = await aCounter(backend)
  const { distributor_id, territory, call } = counter
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  kept = await aStore(backend, territory)
  await backend.sql('update rn_visit_lines set counted = 4, ordered = null where visit_id = $1', [call.id])
  await saysTheSame(kept)
})

/** Gives a store a call of the same day and with the same lines as the first store's. */
async function saysTheSame(store: Row): Promise<void> {
  const { id, visit_date, week_ending } = counter.call
  const copy = await aCall(backend, store, { visit_date, week_ending })
  await backend.sql(
    `insert into rn_visit_lines (distributor_id, visit_id, part_no, counted)
    select distributor_id, $1, part_no, counted from rn_visit_lines where visit_id = $2`,
    [copy.id, id],
  )
}

const remove = async (who: Login, { id }: Row, copy?: Row, seen?: string) => {
  const asked = { p_id: id, ...(copy && { p_copy_of: copy.id }), ...(seen && { p_seen: seen }) }
  const { data, error } = await who.client.rpc('rn_account_delete', asked)
  return error?.message ?? data
}
/** What somebody is shown before they agree. */
const attached = async ({ id }: Row) =>
  (await admin.client.rpc('rn_account_attached', { p_id: id })).data as {
    mark: string
    needed: [string, number][]
  }
const stands = async ({ id }: Row) => (await backend.sql('select id from accounts where id = $1', [id])).length === 1
const left = async (table: string, { id }: Row) =>
  (await backend.sql(`select id from ${table} where account_id = $1`, [id])).length
const proven = { calls: 1, kept: 1, alone: [] }

test('a proven copy goes with all that hangs on it, and is gone when asked again', async () => {
  const { store, rep, distributor_id, van, slip, invoice } = counter
  const hung = { distributor_id, account_id: store.id }
  await aRow(backend, 'rn_account_products', { ...hung, part_no: 'A' })
  await aRow(backend, 'rn_payments', { ...hung, method: 'check', amount: 5, received_on: '2026-10-14' })
  const agreement = { jurisdiction: 'CO', agreement_date: '2026-03-04', terms_title: 'Loan', terms_body: 'One.' }
  const paper = await aRow(backend, 'rn_equipment_agreements', { ...hung, ...agreement, signed_on_paper: true })
  await aRow(backend, 'rn_account_equipment', { ...hung, part_no: 'EX-1', agreement_id: paper.id })
  await aRow(backend, 'rn_special_orders', {
    ...hung,
    part_no: 'SO-1',
    qty: 4,
    requested_by: rep.id,
    approved_at: '2026-10-14',
  })
  // The goods of the void invoice went off the van, and came back.
  await backend.sql(`update rn_invoices set status = 'void' where id = $1`, [invoice.id])
  for (const [reason, qty] of Object.entries({ sale: -6, return: 6 }))
    await aRow(backend, 'rn_stock_moves', {
      distributor_id,
      location_id: van.id,
      part_no: '002310',
      invoice_id: invoice.id,
      reason,
      qty,
    })

  expect(await remove(rep, store, kept)).toBe('Only a distributor admin can delete an account.')
  const worked = 'Somebody has worked with this account meanwhile. Press Delete again to see what it has by now.'
  expect(await remove(admin, store)).toBe(worked)
  expect(await remove(admin, store, store)).toEqual({ ...proven, alone: ['2026-10-14'] })
  await backend.sql(`update rn_visits set week_ending = '2026-10-23' where account_id = $1`, [kept.id])
  expect(await remove(admin, store, kept)).toEqual({ ...proven, alone: ['2026-10-14'] })
  await backend.sql(`update rn_visits set week_ending = '2026-10-16' where account_id = $1`, [kept.id])
  const { data } = await admin.client.rpc('rn_account_copy', { p_id: store.id, p_kept: kept.id })
  expect([data, await stands(store)]).toEqual([proven, true])

  // Rows that exist only at this store keep it from being deleted.
  const needed = ['rn_account_equipment', 'rn_equipment_agreements', 'rn_payments', 'rn_special_orders']
  expect((await attached(store)).needed.map(([table]) => table)).toEqual(needed)
  const only =
    "This account can't go: 1 × account equipment, 1 × equipment agreements, 1 × payments, 1 × special orders exist only there."
  expect([await remove(admin, store, kept), await left('rn_invoices', store)]).toEqual([only, 2])
  for (const table of needed) await backend.sql(`delete from ${table} where account_id = $1`, [store.id])

  expect(await remove(admin, store, kept)).toBeNull()
  expect([await stands(store), await left('rn_visits', store), await left('rn_account_products', store)]).toEqual([
    false,
    0,
    0,
  ])
  expect(await backend.sql('select id from rn_invoices where id = any ($1)', [[invoice.id, slip.id]])).toEqual([])
  expect(await backend.sql('select qty::int from rn_stock_moves where location_id = $1', [van.id])).toEqual([
    { qty: 10 },
  ])
  expect(await wrongStock(backend)).toEqual([])
  expect(await remove(admin, store, kept)).toBeNull()
})

test.each(Object.keys(figuresOf({})))('a call with another %s is no copy', async figure => {
  const { store, call } = counter
  await backend.sql(`update rn_visit_lines set ${figure} = '7' where visit_id = $1`, [call.id])
  expect(await remove(admin, store, kept)).toEqual({ ...proven, alone: ['2026-10-14'] })
})

test('paper without machines goes along unless it is signed, and so does what the store has counted', async () => {
  const { distributor_id, territory } = counter
  const store = await aStore(backend, territory)
  const hung = { distributor_id, account_id: store.id }
  const agreement = {
    ...hung,
    jurisdiction: 'CO',
    agreement_date: '2026-03-04',
    terms_title: 'Loan',
    terms_body: 'One.',
  }
  await aRow(backend, 'rn_equipment_agreements', agreement)
  await aRow(backend, 'rn_equipment_returns', { ...hung, return_date: '2026-03-05' })
  await aRow(backend, 'rn_shop_cpro', { ...hung, from_date: '2026-03-01', to_date: '2026-03-31', ro_count: 90 })
  const signed = await aRow(backend, 'rn_equipment_agreements', { ...agreement, signed_on_paper: true })
  expect([(await attached(store)).needed, await remove(admin, store)]).toEqual([
    [['rn_equipment_agreements', 1]],
    "This account can't go: 1 × equipment agreements exist only there.",
  ])
  await backend.sql('update rn_equipment_agreements set signed_on_paper = false where id = $1', [signed.id])
  expect(await remove(admin, store)).toBeNull()
  expect([await left('rn_equipment_agreements', store), await left('rn_equipment_returns', store)]).toEqual([0, 0])
})

test('a store that is called on the same days is no copy, and ink or an open order keeps one that is', async () => {
  const { store, call, invoice } = counter
  const line = (figures: string) =>
    backend.sql(`update rn_visit_lines set ${figures} where visit_id = $1 and part_no like '00231%'`, [call.id])
  const alone = { ...proven, alone: ['2026-10-14'] }
  for (const [other, same] of [
    ['counted = 5', 'counted = 4.0'],
    ['ordered = 2', 'ordered = null'],
    [`part_no = '002311'`, `part_no = '002310'`],
  ]) {
    await line(other!)
    expect([other, await remove(admin, store, kept)]).toEqual([other, alone])
    await line(same!)
  }
  // Two calls without any lines look alike, whatever their stores are. So they don't prove a copy.
  const [bare, other] = [await aStore(backend, counter.territory), await aStore(backend, counter.territory)]
  for (const at of [bare, other]) await aCall(backend, at)
  expect(await remove(admin, bare, other)).toEqual({ ...proven, calls: 0 })

  await backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [invoice.id])
  await backend.sql('update rn_visit_lines set ordered = 2')
  expect((await attached(store)).needed).toEqual([
    ['signed_drafts', 1],
    ['open_orders', 1],
  ])
  expect(await remove(admin, store, kept)).toBe(
    "This account can't go: 1 × signed drafts, 1 × open orders exist only there.",
  )
  expect([await stands(store), await left('rn_visits', store), await left('rn_invoices', store)]).toEqual([true, 1, 2])
})

test('void paper that a turned-in sheet has counted keeps its store until that is reopened', async () => {
  const { store, invoice, distributor_id, territory } = counter
  const status = (values: string) => backend.sql(`update rn_invoices set ${values} where id = $1`, [invoice.id])
  await status(`status = 'issued', signed_on_paper = true`)
  await status(`status = 'signed'`)
  const turnedIn = { distributor_id, territory_id: territory.id, week_ending: '2026-10-16', submitted_at: new Date() }
  const sheet = await aRow(backend, 'rn_week_checkins', turnedIn)
  await status(`status = 'void'`)
  expect(await remove(admin, store, kept)).toBe("This account can't go: 1 × turned in sales exist only there.")
  await backend.sql('update rn_week_checkins set submitted_at = null where id = $1', [sheet.id])
  expect(await remove(admin, store, kept)).toBeNull()
})

test('what happens at the same moment counts: a call, a signature, a payment', async () => {
  const { store, rep, distributor_id, invoice, van } = counter
  const later = [
    randomUUID(),
    distributor_id,
    store.id,
    '2026-10-20',
    '2026-10-23',
    'app',
    'open',
    '2026-10-20T12:00:00Z',
  ]
  const call = `insert into rn_visits (id, distributor_id, account_id, visit_date, week_ending, source, status, updated_at)
    values ($1, $2, $3, $4, $5, $6, $7, $8)`
  expect(await whileUncommitted(backend, rep, call, later, () => remove(admin, store, kept))).toEqual({
    calls: 2,
    kept: 1,
    alone: ['2026-10-20'],
  })
  await backend.sql('delete from rn_visits where id = $1', [later[0]])

  const issue = `update rn_invoices set status = 'issued' where id = $1`
  expect(await whileUncommitted(backend, rep, issue, [invoice.id], () => remove(admin, store, kept))).toBe(
    'Invoices: This document has been submitted. Void it instead of deleting it.',
  )
  expect([await left('rn_invoices', store), await left('rn_visits', store)]).toEqual([2, 1])
  expect(
    await backend.sql('select qty::int from rn_stock_moves where location_id = $1 order by qty', [van.id]),
  ).toEqual([{ qty: -6 }, { qty: 10 }])

  const bare = await aStore(backend, counter.territory)
  const pay = `insert into rn_payments (id, distributor_id, account_id, method, amount, received_on) values ($1, $2, $3, 'cash', 5, '2026-10-14')`
  const paid = [randomUUID(), distributor_id, bare.id]
  expect(await whileUncommitted(backend, rep, pay, paid, () => remove(admin, bare))).toBe(
    "This account can't go: 1 × payments exist only there.",
  )
  expect(await stands(bare)).toBe(true)
})

test('what the old sheets tell of a copy is told of the store that stays, unless they know that one, too', async () => {
  const { store, distributor_id, territory } = counter
  const old = (dealer_name: string, { id: account_id }: Row) => ({
    distributor_id,
    territory_id: territory.id,
    territory_code: 'T',
    dealer_name,
    account_id,
  })
  const second = await aStore(backend, territory)
  for (const [name, place] of Object.entries({ Main: store, Second: second })) {
    await aRow(backend, 'rn_history_months', { ...old(name, place), year: 2025, month: 3, cost: 100 })
    await aRow(backend, 'rn_history_products', { ...old(name, place), year: 2025 })
    await aRow(backend, 'rn_history_visits', { ...old(name, place), visit_date: '2025-03-04' })
  }
  const manager = await backend.login({ role: 'manager', distributor_id, dealer_id: kept.id })
  const told = async () => {
    const tables = ['rn_history_months', 'rn_history_products', 'rn_history_visits']
    const answers = await Promise.all(tables.map(table => manager.client.from(table).select('dealer_name')))
    return answers.map(({ data }) => data!.map(({ dealer_name }) => dealer_name).join())
  }
  expect(await told()).toEqual(['', '', ''])
  expect([await remove(admin, store, kept), await told()]).toEqual([null, ['Main', 'Main', 'Main']])
  expect([await remove(admin, second, kept), await told()]).toEqual([null, ['Main', 'Main', 'Main']])
})

test('what came while the question stood open stops it, for a copy as for a store without a history', async () => {
  const { store, distributor_id, territory, invoice } = counter
  const at = (account: Row) => ({ distributor_id, account_id: account.id })
  const bare = await aStore(backend, territory)
  const since: [string, Row, Row | undefined, () => Promise<unknown>][] = [
    ['a machine', bare, undefined, () => aRow(backend, 'rn_account_equipment', { ...at(bare), part_no: '937' })],
    ['a machine', store, kept, () => aRow(backend, 'rn_account_equipment', { ...at(store), part_no: '937' })],
    ['a payout', store, kept, () => aRow(backend, 'rn_spiff_runs', { ...at(store), run_date: '2026-10-16' })],
    [
      'a payment',
      store,
      kept,
      () => aRow(backend, 'rn_payments', { ...at(store), method: 'cash', amount: 5, received_on: '2026-10-14' }),
    ],
    [
      'a signature',
      store,
      kept,
      () => backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [invoice.id]),
    ],
  ]
  for (const [what, account, copy, come] of since) {
    const { mark } = await attached(account)
    await come()
    expect([what, await remove(admin, account, copy, mark), await stands(account)]).toEqual([
      what,
      'Somebody has worked with this account meanwhile. Press Delete again to see what it has by now.',
      true,
    ])
  }
  await backend.sql('delete from rn_account_equipment where account_id = $1', [bare.id])
  const { mark } = await attached(bare)
  expect([await remove(admin, bare, undefined, mark), await stands(bare)]).toEqual([null, false])
})

test('of two copies deleted for each other one stays, and nothing is written onto the one that goes', async () => {
  const { store, rep, distributor_id, invoice, slip } = counter
  await backend.sql('delete from rn_invoices where id = any ($1)', [[invoice.id, slip.id]])
  const press = 'select rn_account_delete($1, $2)'
  const other = await backend.login({ role: 'distributor_admin', distributor_id })
  expect(
    await whileUncommitted(backend, admin, press, [store.id, kept.id], () => remove(other, kept, store)),
  ).toMatchObject({ calls: 1, kept: 0 })
  expect([await stands(store), await stands(kept)]).toEqual([false, true])

  const bare = await aStore(backend, counter.territory)
  const row = { distributor_id, account_id: bare.id, visit_date: '2026-10-20', source: 'app' }
  const late = await whileUncommitted(backend, admin, press, [bare.id, null], () =>
    Promise.all([
      rep.client.from('rn_visits').insert(row),
      rep.client.rpc('rn_equipment_place', { p_account: bare.id, p_machines: [{ id: randomUUID(), part_no: '937' }] }),
    ]),
  )
  expect(late.map(({ error }) => error?.message)).toEqual([
    'That store is outside your reach.',
    'That store has been deleted meanwhile.',
  ])
  expect(await left('rn_visits', bare)).toBe(0)
})

test('what a device still holds of a copy lands at the store that was kept, sent by whoever works that', async () => {
  const { store, rep, distributor_id, invoice, slip, territory } = counter
  await backend.sql('delete from rn_invoices where id = any ($1)', [[invoice.id, slip.id]])
  // Max oversees no territory.
  await backend.login({ role: 'sales_manager', distributor_id, name: 'Max' })
  const shelf = [{ id: randomUUID(), part_no: '002310' }]
  const held = (at: Row, day: string) => {
    const count = aCount({ ...at, shelf } as unknown as Store, rep, day, [3])
    const { docs } = somePaper(count, rep, []).payload
    for (const doc of docs) Object.assign(doc, sign(doc, 'Pat'), { submit: submit(doc, rep) })
    return { ...count.payload, docs }
  }
  const send = async ({ client }: Login, { head, rows, docs }: ReturnType<typeof held>) => {
    const saved = await client.rpc('rn_visit_save', { p_visit: head, p_lines: rows })
    if (saved.error) return saved.error.message
    const landed = await client.rpc('rn_paper_land', { p_visit: head.id, p_docs: docs })
    return landed.error?.message ?? (landed.data as Row).refused
  }
  const rights = async () => (await rep.client.rpc('rn_rights')).data
  const senders = async (account_id: string, paper = false) => {
    const id = randomUUID()
    const p_held = [{ id, account_id, paper }]
    return ((await rep.client.rpc('rn_who_sends', { p_held })).data as Row)[id]
  }

  // `store` is deleted as a copy of `between`, and that one as a copy of `kept`.
  const between = await aStore(backend, territory)
  await saysTheSame(between)
  expect([await remove(admin, store, between), await remove(admin, between, kept)]).toEqual([null, null])
  // A store that was entered twice. Its only call is still held on a device.
  const fresh = await aStore(backend, territory)
  expect(await remove(admin, fresh, kept)).toBeNull()
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  await backend.sql('update accounts set territory_id = $1, archived_at = now() where id = $2', [south.id, kept.id])
  await backend.sql(`update profiles set name = 'Ann' where id = $1`, [admin.id])
  await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id, name: 'Ned' })
  await backend.login({ role: 'distributor_admin', distributor_id, name: 'Gone', retired_at: '2026-10-01' })
  const [first, second] = [held(store, '2026-10-21'), held(fresh, '2026-10-22')]
  const before = await rights()
  expect([await send(rep, first), await senders(store.id), await senders(randomUUID())]).toEqual([
    'That store is outside your reach.',
    ['Ned', 'Ann'],
    null,
  ])

  const scope = { person_id: rep.id, role: 'fieldhand', scope_kind: 'territory', scope_id: south.id, distributor_id }
  expect(await rights()).toBe(before)
  await aRow(backend, 'role_assignments', scope)
  expect(await rights()).not.toBe(before)
  const right = { distributor_id, role: 'fieldhand', capability: 'invoice' }
  await backend.sql('delete from rn_role_capabilities where (distributor_id, role) = ($1, $2)', [
    distributor_id,
    right.role,
  ])
  expect([await senders(store.id), await senders(store.id, true)]).toEqual([undefined, ['Ann']])
  await aRow(backend, 'rn_role_capabilities', right)
  expect([await senders(store.id, true), await send(rep, first)]).toEqual([undefined, undefined])

  await backend.sql('delete from auth.users where id = $1', [rep.id])
  expect(await send(admin, second)).toBeUndefined()
  expect(
    await backend.sql(
      `select v.visit_date::text as day, v.status, i.status as paper, p.amount::int as paid, p.account_id = i.account_id as there
      from rn_visits v join rn_invoices i on i.visit_id = v.id join rn_payments p on p.invoice_id = i.id
      where v.account_id = $1 and i.account_id = $1 order by day`,
      [kept.id],
    ),
  ).toEqual(
    ['2026-10-21', '2026-10-22'].map(day => ({ day, status: 'complete', paper: 'signed', paid: 25, there: true })),
  )
})
