import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { planChanges, type Call } from '../../public/calendar/series/plan-changes.ts'
import { rnAddDays } from '../../public/session/index.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aRow, aStore, aTerritory, whileUncommitted } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let distributor_id: string, north: Row, south: Row, store: Row
let rep: Login, mate: Login, manager: Login, admin: Login, keeper: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id)
  south = await aTerritory(backend, distributor_id)
  store = await aStore(backend, north)
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Nora North' })
  mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  manager = await backend.login({ role: 'sales_manager', distributor_id, territory_id: north.id })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
})
afterAll(() => backend?.stop())

test('planned calls stand once a day for each store, and come back over a skipped one', async () => {
  const calls = (by: Login) => by.client.from('rn_planned_calls')
  const call = (planned_on: string, more: Row = {}) => ({
    distributor_id,
    territory_id: north.id,
    account_id: store.id,
    planned_on,
    created_by: rep.id,
    ...more,
  })
  const key = { onConflict: 'account_id,planned_on' }

  const series = [call('2026-03-02', { rule_date: '2026-03-02' }), call('2026-03-16', { rule_date: '2026-03-16' })]
  expect((await calls(rep).insert(series).select()).data).toMatchObject([
    { status: 'planned', pinned: false, sort: 0 },
    { planned_on: '2026-03-16' },
  ])
  await calls(rep).update({ status: 'skipped' }).eq('account_id', store.id).eq('planned_on', '2026-03-02')
  expect(
    (
      await calls(rep)
        .upsert(series, { ...key, ignoreDuplicates: true })
        .select()
    ).data,
  ).toEqual([])
  expect((await calls(rep).select('status').order('planned_on')).data).toEqual([
    { status: 'skipped' },
    { status: 'planned' },
  ])
  expect(
    (
      await calls(rep)
        .upsert(call('2026-03-02', { rule_date: null, pinned: true, status: 'planned' }), key)
        .select()
    ).data,
  ).toMatchObject([{ rule_date: null, pinned: true, status: 'planned' }])
  expect(
    (await calls(rep).update({ planned_on: '2026-03-02' }).eq('planned_on', '2026-03-16')).error?.message,
  ).toContain('duplicate key')

  const notTheirs = 'That store is outside your reach.'
  expect((await calls(mate).insert(call('2026-03-03', { created_by: mate.id }))).error?.message).toBe(notTheirs)
  const abroad = await aStore(backend, await aTerritory(backend, (await aDistributor(backend)).id))
  expect((await calls(rep).insert(call('2026-03-03', { account_id: abroad.id }))).error?.message).toBe(notTheirs)
  expect((await calls(keeper).select()).data).toEqual([])
  // A rep who plans somebody else's store would take a day from the rep who works it.
  const outside = 'This calendar is outside your reach.'
  const [theirs, mine] = [await aStore(backend, south), await aStore(backend, north)]
  expect((await calls(rep).insert(call('2026-03-03', { account_id: theirs.id }))).error?.message).toBe(notTheirs)
  const change = async (values: Row) =>
    (await calls(rep).update(values).eq('planned_on', '2026-03-16').select('id')).error?.message
  expect(await change({ account_id: theirs.id })).toBe(outside)
  expect(await change({ territory_id: south.id })).toBe(outside)
  const visit = await aCall(backend, mine)
  expect(await change({ status: 'done', visit_id: visit.id })).toBe('That visit was made to another store.')

  // The store goes to another territory: its new rep reads the calls by the store, the old one those that stay on the old calendar.
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  for (const by of [rep, mate]) expect((await calls(by).select()).data).toHaveLength(2)
})

test('a visit that is discarded has made no call, unless there was another one; one that is merged has made it with the other', async () => {
  const shop = await aStore(backend, north)
  const [first, second, alone, doubled] = await Promise.all(
    ['2026-03-02', '2026-03-09', '2026-03-16', '2026-03-23'].map(async visit_date => {
      const { id: visit_id } = await aCall(backend, shop, { visit_date, status: 'open' })
      await aRow(backend, 'rn_planned_calls', {
        distributor_id,
        territory_id: north.id,
        account_id: shop.id,
        planned_on: visit_date,
        status: 'done',
        visit_id,
      })
      return visit_id
    }),
  )
  const other = await aCall(backend, shop, { visit_date: '2026-03-24', visited_by: rep.id })
  const discarded = rep.client.from('rn_visits').delete().in('id', [alone!, doubled!])
  expect((await discarded.select('id')).data).toHaveLength(2)
  expect((await rep.client.rpc('rn_visit_merge', { p_kept: first!, p_others: [second!] })).error).toBeNull()
  const { data } = await rep.client
    .from('rn_planned_calls')
    .select('status, visit_id')
    .eq('account_id', shop.id)
    .order('planned_on')
  expect(data).toEqual([
    { status: 'done', visit_id: first },
    { status: 'done', visit_id: first },
    { status: 'planned', visit_id: null },
    { status: 'done', visit_id: other.id },
  ])
})

test('a series changes with all of its calls, or not at all where somebody was quicker', async () => {
  const shop = await aStore(backend, north)
  const change = async (weeks: number, seen: number | null, gone: Row[], ...days: string[]) => {
    const call = (planned_on: string) => ({
      id: randomUUID(),
      planned_on,
      rule_date: planned_on,
      pinned: false,
      status: 'planned',
      sort: 0,
    })
    const { data, error } = await rep.client.rpc('rn_series_change', {
      p_account: shop.id,
      p_seen: { call_frequency_weeks: seen, call_anchor: seen && '2026-03-02' },
      p_series: { call_frequency_weeks: weeks, call_anchor: '2026-03-02' },
      p_gone: gone,
      p_calls: days.map(call),
    })
    expect(error).toBeNull()
    return data
  }
  const calls = async () =>
    (await rep.client.from('rn_planned_calls').select().eq('account_id', shop.id).order('planned_on')).data!

  expect(await change(1, null, [], '2026-03-02', '2026-03-09')).toBe(true)
  const seen = await calls()
  expect(await change(2, null, [], '2026-03-16')).toBe(false)
  expect(await change(2, 1, [], '2026-03-09')).toBe(false)
  await rep.client.from('rn_planned_calls').update({ planned_on: '2026-03-10', pinned: true }).eq('id', seen[1]!.id)
  expect(await change(2, 1, seen, '2026-03-16')).toBe(false)
  expect((await calls()).map(({ planned_on }) => planned_on)).toEqual(['2026-03-02', '2026-03-10'])
  expect(await change(2, 1, await calls(), '2026-03-03')).toBe(true)
  expect((await calls()).map(({ planned_on }) => planned_on)).toEqual(['2026-03-03'])

  const due = await calls()
  const visited = whileUncommitted(
    backend,
    rep,
    `update rn_planned_calls set status = 'done' where id = $1`,
    [due[0]!.id],
    () => change(1, 2, due, '2026-03-04'),
  )
  expect([await visited, await calls()]).toMatchObject([false, [{ planned_on: '2026-03-03', status: 'done' }]])
})

test('a note is changed by its writer or an admin, and stays its writer’s', async () => {
  const notes = (by: Login) => by.client.from('rn_calendar_notes')
  const note = { distributor_id, territory_id: north.id, day: '2026-03-02', body: 'Closed for inventory' }
  const { data } = await notes(rep)
    .insert({ ...note, created_by: manager.id, created_by_name: 'Somebody' })
    .select()
    .single()
  expect(data).toMatchObject({ created_by: rep.id, created_by_name: 'Nora North' })

  const refused = 'Only its writer or a distributor admin can change this note.'
  expect((await notes(manager).update({ body: 'Open' }).eq('id', data.id)).error?.message).toBe(refused)
  expect((await notes(manager).delete().eq('id', data.id)).error?.message).toBe(refused)
  expect((await notes(mate).delete().eq('id', data.id).select()).data).toEqual([])
  expect((await notes(admin).update({ day: '2026-03-03' }).eq('id', data.id).select().single()).data).toMatchObject({
    created_by: rep.id,
    day: '2026-03-03',
  })
  expect((await notes(rep).delete().eq('id', data.id).select()).data).toHaveLength(1)
  expect((await notes(mate).insert(note)).error?.message).toBe('This calendar is outside your reach.')

  const old = await aRow(backend, 'rn_calendar_notes', note)
  expect((await notes(manager).update({ body: 'Open' }).eq('id', old.id).select()).data).toMatchObject([
    { body: 'Open', created_by: null },
  ])
})

test('a visit has made its planned call once it is saved, and no other', async () => {
  const shop = await aStore(backend, north)
  for (const planned_on of ['2026-03-02', '2026-03-09', '2026-03-16'])
    await aRow(backend, 'rn_planned_calls', { distributor_id, territory_id: north.id, account_id: shop.id, planned_on })
  const visit = (id: string, visit_date: string, visited_by: string | null) => ({
    p_visit: {
      id,
      distributor_id,
      account_id: shop.id,
      territory_id: north.id,
      visit_date,
      week_ending: '2026-03-13',
      source: 'app',
      status: 'open',
      visited_by,
      updated_at: new Date().toISOString(),
    },
    p_lines: [],
  })
  const made = async () =>
    (await backend.sql(`select status from rn_planned_calls where account_id = $1 order by planned_on`, [shop.id])).map(
      ({ status }) => status as string,
    )
  // This call was only opened for goods that came in. Nobody has been at the store, so no planned call is done.
  await aCall(backend, shop, { visit_date: '2026-03-10', status: 'open' })
  expect(await made()).toEqual(['planned', 'planned', 'planned'])
  const id = crypto.randomUUID()
  // Each save corrects the day of the call. It has then made another planned call, or none, and the one before is due again.
  for (const [day, states] of [
    ['2026-03-11', ['planned', 'done', 'planned']],
    ['2026-03-17', ['planned', 'planned', 'done']],
    ['2026-03-01', ['planned', 'planned', 'planned']],
  ] as const) {
    expect((await rep.client.rpc('rn_visit_save', visit(id, day, rep.id))).error).toBe(null)
    expect(await made()).toEqual(states)
  }
})

test('who reads the plan has it corrected as its calendar would, once and nobody else’s', async () => {
  const territory = await aTerritory(backend, distributor_id)
  const team = await Promise.all(
    ['Ann', 'Bo'].map(name => backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name })),
  )
  const [{ today }] = (await backend.sql('select current_date::text as today')) as [{ today: string }]
  const series = [
    [1, 0],
    [2, -200],
    [5, -3],
    [12, 30],
    [3, 90],
    [null, -7],
  ] as const
  const accounts = await Promise.all(series.map(() => aStore(backend, territory)))
  const settings = new Map<string, Row>()
  for (const [i, [call_frequency_weeks, days]] of series.entries()) {
    const call_anchor = rnAddDays(today, days)
    const row = { call_frequency_weeks, call_anchor, call_dow: new Date(`${call_anchor}T12:00`).getDay() }
    settings.set(accounts[i]!.id, row)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: accounts[i]!.id, ...row })
  }
  // At the first store, one planned call was taken off, one was moved, and on one day there is another call. The others were called on more often.
  for (const [store, rule, on, pinned, status] of [
    [0, 7, 7, true, 'skipped'],
    [0, 14, 16, true, 'planned'],
    [0, null, 28, true, 'planned'],
    [1, 3, 3, false, 'planned'],
    [1, 10, 10, false, 'planned'],
    [1, 17, 18, true, 'planned'],
    [2, -10, -10, false, 'planned'],
    [2, 11, 11, false, 'done'],
    [4, 13, 13, false, 'planned'],
    [5, 0, 0, false, 'planned'],
    [5, null, 7, false, 'planned'],
  ] as const)
    await aRow(backend, 'rn_planned_calls', {
      distributor_id,
      territory_id: territory.id,
      account_id: accounts[store]!.id,
      planned_on: rnAddDays(today, on),
      rule_date: rule === null ? null : rnAddDays(today, rule),
      pinned,
      status,
    })
  const plan = () =>
    backend.sql(
      `select account_id, planned_on::text, rule_date::text, status, pinned from rn_planned_calls where territory_id = $1`,
      [territory.id],
    )
  const before = (await plan()) as unknown as Call[]
  const { add, drop } = planChanges({ accounts: accounts as never, settings: settings as never, calls: before }, today)
  expect(drop).toHaveLength(2)
  const write = async ({ client }: Login, p_today = today) =>
    (await client.rpc('rn_plan_ahead', { p_territory: territory.id, p_today })).data as unknown as number
  expect([await write(rep), await plan()]).toEqual([0, before])
  const written = await Promise.all(team.map(one => write(one)))
  const wanted = [
    ...before.filter(call => !drop.includes(call)).map(call => `${call.account_id} ${call.planned_on}`),
    ...add.map(({ account, day }) => `${account.id} ${day}`),
  ]
  expect((await plan()).map(call => `${call.account_id} ${call.planned_on}`).sort()).toEqual(wanted.sort())
  expect([written[0]! + written[1]!, await write(team[0]!, '2046-01-01')]).toEqual([add.length, 0])
})

test('a call whose store had no frequency for a while belongs to its series again, and moved it stands on one day', async () => {
  const shop = await aStore(backend, north)
  const [{ today }] = (await backend.sql('select current_date::text as today')) as [{ today: string }]
  const settings = await aRow(backend, 'rn_account_settings', {
    distributor_id,
    account_id: shop.id,
    call_anchor: today,
    call_dow: new Date(`${today}T12:00`).getDay(),
  })
  const on = (days: number) => rnAddDays(today, days)
  const own = { distributor_id, territory_id: north.id, account_id: shop.id, pinned: true }
  for (const days of [14, 30]) await aRow(backend, 'rn_planned_calls', { ...own, planned_on: on(days) })
  const again = await rep.client
    .from('rn_account_settings')
    .update({ call_frequency_weeks: 2 })
    .eq('id', settings.id)
    .select('id')
  expect(again.data).toHaveLength(1)
  await rep.client
    .from('rn_planned_calls')
    .update({ planned_on: on(16) })
    .eq('account_id', shop.id)
    .eq('planned_on', on(14))
  await rep.client.rpc('rn_plan_ahead', { p_territory: north.id, p_today: today })
  const days = await backend.sql<{ day: number }>(
    'select planned_on - current_date as day from rn_planned_calls where account_id = $1 order by 1',
    [shop.id],
  )
  expect(days.map(({ day }) => day)).toEqual([0, 16, 28, 30, 42, 56, 70, 84])
})
