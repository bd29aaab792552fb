import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { rnAddDays, rnToday } from '../../public/session/dates/dates.ts'
import { rnVisitDateCheck } from '../../public/session/dates/visit-date.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, whileUncommitted } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let distributor_id: string
let north: Row, store: Row, elsewhere: Row
/** `rep` and `mate` run the north, `stranger` the south. */
let who: Record<'admin' | 'rep' | 'mate' | 'stranger' | 'warehouse' | 'driver' | 'store', Login>

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id)
  const south = await aTerritory(backend, distributor_id)
  elsewhere = await aStore(backend, south)
  const home = await aStore(backend, north)
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  who = {
    admin: await login('distributor_admin'),
    rep: await login('fieldhand', { territory_id: north.id, name: 'Rae' }),
    mate: await login('fieldhand', { territory_id: north.id, name: 'Mo' }),
    stranger: await login('fieldhand', { territory_id: south.id }),
    warehouse: await login('warehouse_manager'),
    driver: await login('driver'),
    store: await login('manager', { dealer_id: home.id }),
  }
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  store = await aStore(backend, north)
})

const visits = ({ client }: Login) => client.from('rn_visits')
const lines = ({ client }: Login) => client.from('rn_visit_lines')

/** A count as a device holds it: every row with an id of its own. */
function count(parts: Record<string, Row>, head: Row = {}) {
  const id = randomUUID()
  return {
    head: {
      id,
      account_id: store.id,
      distributor_id,
      territory_id: north.id,
      visit_date: '2026-03-02',
      week_ending: '2026-03-06',
      notes: null as string | null,
      source: 'app',
      status: 'open',
      visited_by: who.rep.id,
      updated_at: '2026-03-02T17:00:00+00:00',
      outcome: null,
      outcome_reason: null,
      ...head,
    },
    rows: Object.entries(parts).map(([part_no, line], sort) => ({
      id: randomUUID(),
      visit_id: id,
      distributor_id,
      part_no,
      product_id: null,
      par_at_visit: 12,
      counted: null,
      suggested: null,
      ordered: null,
      lost_qty: null,
      lost_unit_value: null,
      note: null,
      sort,
      ...line,
    })),
  }
}

const send = ({ client }: Login, { head, rows }: { head: Row; rows: Row[] }) =>
  client.rpc('rn_visit_save', { p_visit: head, p_lines: rows })

const stored = async (call: string) => ({
  head: (await backend.sql('select * from rn_visits where id = $1', [call]))[0]!,
  rows: await backend.sql('select * from rn_visit_lines where visit_id = $1 order by sort', [call]),
})

test('a held count lands the same rows however often it is sent, days later and under another login', async () => {
  const job = count({
    'K7-5': { counted: 2.5, ordered: 10 },
    '0B5': { counted: null, lost_qty: 3, lost_unit_value: 12.5 },
  })
  const saved = { visit: { ...job.head, account_name: store.name, carried_by_rep: false }, newer: null }
  expect(await send(who.rep, job)).toMatchObject({ error: null, data: saved })
  expect((await stored(job.head.id)).rows).toMatchObject([
    { part_no: 'K7-5', counted: '2.5' },
    { part_no: '0B5', lost_unit_value: '12.50' },
  ])

  // Sending the count again doesn't take back what was written since, on another device or line by line.
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: job.head.id, part_no: 'from another device' })
  await lines(who.rep).update({ ordered: 12 }).eq('id', job.rows[0]!.id)
  const landed = await stored(job.head.id)
  expect(await send(who.mate, job)).toMatchObject({ error: null, data: saved })
  expect(await stored(job.head.id)).toEqual(landed)
})

test('an older save that arrives late changes neither call nor lines, and its sender gets the newer state', async () => {
  const older = count({ 'K7-5': { ordered: 5 }, '0B5': { ordered: 1 } })
  const newer = {
    head: { ...older.head, notes: 'second', updated_at: '2026-03-02T17:05:00+00:00' },
    rows: [
      { ...older.rows[0]!, ordered: 9 },
      { ...older.rows[1]!, id: randomUUID(), part_no: 'M-1' },
    ],
  }
  await send(who.rep, older)
  expect((await send(who.rep, newer)).data).toMatchObject({ visit: newer.head, newer: null })
  const landed = await stored(older.head.id)
  expect(landed.rows).toMatchObject([{ part_no: 'K7-5', ordered: '9' }, { part_no: 'M-1' }])
  expect(await send(who.mate, older)).toMatchObject({ error: null, data: { visit: newer.head, newer: newer.rows } })
  expect(await visits(who.mate).upsert(older.head).select().single()).toMatchObject({ error: null, data: newer.head })
  expect(await stored(older.head.id)).toEqual(landed)
})

test('a save that knows an older state is not taken over a newer one, and takes off only what it names', async () => {
  const first = count({ 'K7-5': { ordered: 5 }, '0B5': { ordered: 1 } })
  await send(who.rep, first)
  const at = (updated_at: string) => ({ ...first.head, updated_at })
  const save = (updated_at: string, rows: Row[], seen: string) =>
    who.rep.client.rpc('rn_visit_save', {
      p_visit: at(updated_at),
      p_lines: rows,
      p_seen: seen,
      p_gone: [first.rows[1]!.id],
    })
  const parts = async () => (await stored(first.head.id)).rows.map(({ part_no }) => part_no)
  expect((await save('2026-03-02T17:09:00+00:00', [], '-infinity')).data).toMatchObject({
    visit: first.head,
    newer: first.rows,
  })
  expect(await parts()).toEqual(['K7-5', '0B5'])
  await aRow(backend, 'rn_visit_lines', {
    distributor_id,
    visit_id: first.head.id,
    part_no: 'arrived meanwhile',
    sort: 9,
  })
  expect((await save('2026-03-02T17:09:00+00:00', first.rows.slice(0, 1), first.head.updated_at)).data).toMatchObject({
    newer: null,
  })
  expect(await parts()).toEqual(['K7-5', 'arrived meanwhile'])
})

test('who had saved a call before is told what a later save has met there, until they have read it themselves', async () => {
  const first = count({ 'K7-5': { counted: 6 } })
  await send(who.rep, first)
  let minute = 10
  const save = (by: Login, part_no: string) =>
    send(by, {
      head: {
        ...first.head,
        visited_by: by.id,
        updated_at: `2026-03-02T17:${minute++}:00+00:00`,
        unread: [{ part_no, to: who.stranger.id }],
      },
      rows: first.rows,
    })
  const told = async () =>
    ((await stored(first.head.id)).head.unread as Row[] | null)?.map(({ part_no, to, by }) => [part_no, to, by]) ?? null
  const forRep = ['A', who.rep.id, 'Mo']
  await save(who.mate, 'A')
  expect(await told()).toEqual([forRep])
  // Nobody is told about their own earlier save, and what others have still to read stays.
  await save(who.mate, 'B')
  await save(who.rep, 'C')
  const read = (by: Login) => visits(by).update({ unread: null }).eq('id', first.head.id).select('id')
  expect(await told()).toEqual([forRep, ['C', who.mate.id, 'Rae']])
  await read(who.mate)
  expect(await told()).toEqual([forRep])
  await read(who.rep)
  expect(await told()).toBeNull()
})

test('a save from a clock that runs ahead keeps nobody out', async () => {
  const first = count({ 'K7-5': { ordered: 5 } }, { updated_at: '2199-03-02T17:00:00+00:00' })
  await send(who.rep, first)
  const saved = (notes: string, updated_at: string) => ({ ...first.head, notes, updated_at })
  const later = { head: saved('later', '2026-03-02T17:05:00+00:00'), rows: [{ ...first.rows[0]!, ordered: 9 }] }
  expect((await send(who.mate, later)).data).toMatchObject({ visit: later.head, newer: null })
  expect((await stored(first.head.id)).rows).toMatchObject([{ ordered: '9' }])

  await send(who.rep, first)
  const direct = saved('line by line', '2026-03-02T17:10:00+00:00')
  expect((await visits(who.mate).upsert(direct).select().single()).data).toMatchObject(direct)
})

test('of saves that arrive all at once the newest stands, whole', async () => {
  const first = count({ 'K7-5': {} })
  const states = Array.from({ length: 12 }, (_, n) => ({
    head: { ...first.head, notes: `${n}`, updated_at: `2026-03-02T17:00:${10 + n}+00:00` },
    rows: [{ ...first.rows[0]!, ordered: n }],
  }))
  const answers = await Promise.all(
    [7, 3, 11, 0, 5, 9, 1, 10, 2, 8, 4, 6].map(n => send(n % 2 ? who.rep : who.mate, states[n]!)),
  )
  expect(answers.map(({ error }) => error).filter(Boolean)).toEqual([])
  expect(await stored(first.head.id)).toMatchObject({ head: { notes: '11' }, rows: [{ ordered: '11' }] })

  // A new call. Its newer save is still being written when the older one comes.
  const unborn = count({ 'K7-5': {} })
  const [older, newer] = [20, 40].map(second => ({
    head: { ...unborn.head, notes: `${second}`, updated_at: `2026-03-02T17:00:${second}+00:00` },
    rows: [{ ...unborn.rows[0]!, ordered: second }],
  }))
  const save = [newer!.head, JSON.stringify(newer!.rows)]
  const late = await whileUncommitted(backend, who.rep, 'select rn_visit_save($1, $2)', save, () =>
    send(who.mate, older!),
  )
  expect(late).toMatchObject({ error: null, data: { visit: { notes: '40' } } })
  expect(await stored(unborn.head.id)).toMatchObject({ head: { notes: '40' }, rows: [{ ordered: '40' }] })
})

test('a call keeps the source and the moment it began with', async () => {
  const call = await aCall(backend, store, { source: 'import', created_at: '2026-01-05T10:00:00Z' })
  const { data } = await visits(who.rep)
    .update({ source: 'app', created_at: '2026-03-05T10:00:00Z', notes: 'seen' })
    .eq('id', call.id)
    .select()
  expect(data).toMatchObject([{ source: 'import', created_at: '2026-01-05T10:00:00+00:00', notes: 'seen' }])
})

test('a call that a page saves without its week counts in that of its day', async () => {
  const call = { distributor_id, account_id: store.id, visit_date: '2026-03-02', source: 'app' }
  const { data } = await visits(who.rep).insert(call).select('week_ending')
  expect(data).toEqual([{ week_ending: '2026-03-06' }])
})

test('whoever does not work the store reads nothing, changes nothing, and is told why an insert is refused', async () => {
  const job = count({ 'K7-5': { ordered: 1 } })
  await send(who.rep, job)
  for (const name of ['stranger', 'warehouse', 'driver', 'store'] as const) {
    const login = who[name]
    for (const table of [visits, lines]) {
      expect([name, (await table(login).select()).data]).toEqual([name, []])
      expect([name, (await table(login).delete().eq('distributor_id', distributor_id).select()).data]).toEqual([
        name,
        [],
      ])
    }
    const outside = { message: 'That store is outside your reach.' }
    expect(
      (await send(login, { ...job, head: { ...job.head, updated_at: '2026-03-03T17:00:00+00:00' } })).error,
    ).toMatchObject(outside)
    expect((await visits(login).insert(count({}).head)).error).toMatchObject(outside)
    expect(
      (await lines(login).insert(count({ 'K7-6': {} }).rows.map(row => ({ ...row, visit_id: job.head.id })))).error,
    ).toMatchObject(outside)
  }
  expect((await visits(who.rep).update({ account_id: elsewhere.id }).eq('id', job.head.id)).error?.message).toBe(
    'That store is outside your reach.',
  )
  expect((await stored(job.head.id)).rows).toHaveLength(1)
})

test('a call names somebody of the distributor, also when the login is gone since', async () => {
  const outsider = await backend.login({ role: 'fieldhand', distributor_id: (await aDistributor(backend)).id })
  const refused = await visits(who.rep).insert(count({}, { visited_by: outsider.id }).head)
  expect(refused.error?.message).toBe('That person does not belong to this distributor.')
  expect((await visits(who.rep).insert(count({}, { visited_by: randomUUID() }).head)).error).toBeNull()
})

test('an order stated anew has not gone out short', async () => {
  const job = count({ 'K7-5': { ordered: 10 } })
  await send(who.rep, job)
  const line = (values: Row) =>
    lines(who.rep).update(values).eq('id', job.rows[0]!.id).select('ordered, delivered').single()
  expect((await line({ delivered: 7 })).data).toEqual({ ordered: 10, delivered: 7 })
  expect((await line({ ordered: 10, note: 'short' })).data).toEqual({ ordered: 10, delivered: 7 })
  expect((await line({ ordered: 12 })).data).toEqual({ ordered: 12, delivered: null })
  expect((await line({ ordered: 9, delivered: 9 })).data).toEqual({ ordered: 9, delivered: 9 })
})

test('a count that lands after the last signature leaves the call complete; a delivery taken back reopens it', async () => {
  const job = count({ 'K7-5': { counted: 10 } })
  await send(who.rep, job)
  await aDocument(backend, store, { visit_id: job.head.id, status: 'signed', signed_on_paper: true })
  const status = async (values: Row) =>
    (await visits(who.rep).update(values).eq('id', job.head.id).select('status').single()).data!.status
  const late = { ...job, head: { ...job.head, updated_at: '2026-03-02T18:00:00+00:00' } }
  expect((await send(who.mate, late)).data.visit).toMatchObject({
    status: 'complete',
    updated_at: late.head.updated_at,
  })
  expect(await status({ status: 'open', carried_by_rep: true })).toBe('open')
  expect(await status({ status: 'complete' })).toBe('complete')
  expect(await status({ status: 'open' })).toBe('complete')

  const draft = await aDocument(backend, store, { visit_id: job.head.id })
  expect((await stored(job.head.id)).head.status).toBe('open')
  await backend.sql('delete from rn_invoices where id = $1', [draft.id])
  expect((await stored(job.head.id)).head.status).toBe('complete')
})

test.each([
  ['ordered', false],
  ['issued', false],
  ['signed', false],
  ['draft', true],
  ['void', true],
])('a call with a document that is %s: may it be deleted? %s', async (status, may) => {
  const call = await aCall(backend, store)
  const document = await aDocument(backend, store, { visit_id: call.id, status })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'K7-5' })
  const { data, error } = await visits(who.rep).delete().eq('id', call.id).select('id')
  if (may) {
    expect(data).toEqual([{ id: call.id }])
    expect(await backend.sql('select visit_id, status from rn_invoices where id = $1', [document.id])).toEqual([
      { visit_id: null, status },
    ])
  } else {
    expect(error?.message).toBe(
      'This visit has a submitted or signed document, so it cannot be deleted. Void the document first.',
    )
  }
  expect((await stored(call.id)).rows).toHaveLength(may ? 0 : 1)
})

test('lines follow the call they are merged into, and a call that is put right to another store', async () => {
  const [from, into] = [count({ 'K7-5': { ordered: 1 } }), count({ '0B5': { ordered: 2 } })]
  await send(who.rep, from)
  await send(who.rep, into)
  expect(
    (await lines(who.rep).update({ visit_id: into.head.id }).eq('id', from.rows[0]!.id).select()).data,
  ).toHaveLength(1)
  expect((await visits(who.rep).delete().eq('id', from.head.id).select()).data).toHaveLength(1)
  expect((await lines(who.rep).select('part_no').eq('visit_id', into.head.id)).data).toHaveLength(2)

  const moved = () => visits(who.admin).update({ account_id: elsewhere.id }).eq('id', into.head.id)
  const document = await aDocument(backend, store, { visit_id: into.head.id })
  expect((await moved()).error?.message).toBe(
    'This visit has a document, so it stays with its store. Void the document first.',
  )
  await backend.sql('delete from rn_invoices where id = $1', [document.id])
  await moved()
  expect((await lines(who.rep).select('part_no').eq('visit_id', into.head.id)).data).toEqual([])
  expect((await lines(who.stranger).select('part_no').eq('visit_id', into.head.id)).data).toHaveLength(2)
})

test('a column that is new to calls is saved, merged and compared like the others, and a page that does not know it leaves it alone', async () => {
  await backend.sql('alter table rn_visits add met_with text')
  const job = count({ 'K7-5': { counted: 1 } })
  const save = async (updated_at: string, more: Row = {}) =>
    (await send(who.rep, { ...job, head: { ...job.head, updated_at, ...more } })).data.visit.met_with
  expect(await save('2026-03-02T17:00Z', { met_with: 'Pat' })).toBe('Pat')
  expect(await save('2026-03-02T17:01Z', { met_with: 'Sue' })).toBe('Sue')
  expect(await save('2026-03-02T17:02Z')).toBe('Sue')

  const twin = await aStore(backend, north)
  const same = count({ 'K7-5': { counted: 1 } }, { account_id: twin.id, met_with: 'Sue' })
  await send(who.rep, same)
  const copy = () => who.admin.client.rpc('rn_account_copy', { p_id: store.id, p_kept: twin.id }, { get: true })
  expect((await copy()).data).toMatchObject({ calls: 1, alone: [] })
  await visits(who.rep).update({ met_with: 'Pat' }).eq('id', same.head.id)
  expect((await copy()).data).toMatchObject({ calls: 1, alone: ['2026-03-02'] })

  const merged = async (kept: Row) => {
    const [into, last] = [count({}, kept), count({}, { met_with: 'Moe' })]
    await send(who.rep, into)
    await send(who.rep, last)
    const p_others = [job.head.id, last.head.id]
    return (await who.rep.client.rpc('rn_visit_merge', { p_kept: into.head.id, p_others })).data.visit.met_with
  }
  expect(await merged({})).toBe('Sue')
  expect(await merged({ met_with: 'Ann' })).toBe('Ann')
})

test('the last visit is the latest date of any call, of whatever kind, that somebody has begun', async () => {
  const never = await aStore(backend, north)
  await aCall(backend, store, { visit_date: '2026-02-02', source: 'import', status: 'complete' })
  await aCall(backend, store, { visit_date: '2026-05-04', visited_by: who.rep.id })
  await aCall(backend, store, { visit_date: '2026-05-11' })
  await aCall(backend, store, { visit_date: '2026-03-03' })
  const { data } = await who.rep.client
    .from('rn_last_visit')
    .select('account_id, last_visit')
    .in('account_id', [store.id, never.id])
  expect(data).toEqual([{ account_id: store.id, last_visit: '2026-05-04' }])
})

test('the calls that a page is told of are those that it finds dated wrong, whichever day it is there', async () => {
  const today = rnToday()
  const days = ['2014-12-31', '2015-01-01', '2024-02-01', ...[-90, -20, 0, 7, 8, 400].map(n => rnAddDays(today, n))]
  const calls = days.flatMap(visit_date =>
    [null, ...days, rnAddDays(visit_date, -15), rnAddDays(visit_date, 61)].map(week_ending => ({
      visit_date,
      week_ending,
    })),
  )
  await backend.sql(
    `insert into rn_visits (distributor_id, account_id, visit_date, week_ending)
     select $1, $2, visit_date, week_ending from jsonb_to_recordset($3) c (visit_date date, week_ending date)`,
    [distributor_id, store.id, JSON.stringify(calls)],
  )
  const { data: told } = await who.rep.client
    .from('rn_doubtful_visits')
    .select('visit_date, week_ending')
    .eq('account_id', store.id)
  const isWrong =
    (day = today) =>
    ({ visit_date, week_ending }: Row) =>
      !!rnVisitDateCheck(visit_date, week_ending, day)
  expect(told!.filter(isWrong())).toHaveLength(calls.filter(isWrong()).length)
  expect(told!.filter(call => !isWrong(rnAddDays(today, -2))(call))).toEqual([])
})
