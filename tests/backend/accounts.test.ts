import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory } from './make.ts'

let backend: TestBackend
let distributor_id: string
let mine: Awaited<ReturnType<typeof aTerritory>>
let theirs: Awaited<ReturnType<typeof aTerritory>>
let admin: Login
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  mine = await aTerritory(backend, distributor_id)
  theirs = await aTerritory(backend, distributor_id)
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: mine.id })
})
afterAll(() => backend?.stop())

const refusal = async (asked: PromiseLike<{ error: { message: string } | null }>) => (await asked).error?.message
const stands = async (id: string) => (await backend.sql('select * from accounts where id = $1', [id]))[0]

test('who reads which stores', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const [north, south] = [await aTerritory(backend, distributor_id), await aTerritory(backend, distributor_id)]
  const group = await aRow(backend, 'account_groups', { distributor_id, name: 'Under one roof' })
  const stores = [
    await aStore(backend, north, { name: 'North 1', group_id: group.id, archived_at: '2024-01-01' }),
    await aStore(backend, north, { name: 'North 2' }),
    await aStore(backend, south, { name: 'South', group_id: group.id }),
  ] as const
  await aRow(backend, 'accounts', { distributor_id, name: 'Nowhere' })
  for (const { id: account_id } of stores) {
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id })
    await aRow(backend, 'rn_account_employees', { distributor_id, account_id, name: 'Sam', kind: 'advisor' })
  }
  const sees = async (person: object, scope_id?: string) => {
    const { id, client } = await backend.login({ distributor_id, ...person })
    if (scope_id)
      await aRow(backend, 'role_assignments', {
        distributor_id,
        person_id: id,
        role: 'manager',
        scope_kind: 'group',
        scope_id,
      })
    const [names, settings, people] = await Promise.all([
      client.from('accounts').select('name').order('name'),
      client.from('rn_account_settings').select('id'),
      client.from('rn_account_employees').select('id'),
    ])
    return [names.data!.map(row => row.name).join(', '), settings.data!.length, people.data!.length]
  }
  expect({
    admin: await sees({ role: 'distributor_admin' }),
    rep: await sees({ role: 'fieldhand', territory_id: north.id }),
    warehouse: await sees({ role: 'warehouse_manager' }),
    driver: await sees({ role: 'driver' }),
    store: await sees({ role: 'parts', dealer_id: stores[2].id }),
    'store of a group': await sees({ role: 'manager', dealer_id: stores[1].id }, group.id),
    retired: await sees({ role: 'distributor_admin', retired_at: '2024-01-01' }),
    'another tenant': await sees({ role: 'admin', distributor_id: (await aDistributor(backend)).id }),
  }).toEqual({
    admin: ['North 1, North 2, Nowhere, South', 3, 3],
    rep: ['North 1, North 2', 2, 2],
    warehouse: ['North 1, North 2, Nowhere, South', 3, 0],
    driver: ['', 0, 0],
    store: ['South', 0, 0],
    'store of a group': ['North 1, North 2, South', 0, 0],
    retired: ['', 0, 0],
    'another tenant': ['', 0, 0],
  })
})

test('a rep adds stores on its own territories, under names that are free', async () => {
  const add = (values: object) =>
    rep.client
      .from('accounts')
      .insert({ distributor_id, territory_id: mine.id, ...values })
      .select('id, archived_at, group_id')
  const id = randomUUID()
  const group = await aRow(backend, 'account_groups', { distributor_id, name: 'Not for reps' })
  expect((await add({ id, name: 'Main  Street Ford', group_id: group.id })).data).toEqual([
    { id, archived_at: null, group_id: null },
  ])
  // If the first answer was lost, the page sends the same insert again. The refusal then has to name the id (`accounts_pkey`), even if somebody has
  // taken the name since.
  expect(await refusal(add({ id, name: 'Main  Street Ford' }))).toContain('accounts_pkey')
  expect(await refusal(add({ id, name: (await aStore(backend, theirs)).name }))).toContain('accounts_pkey')
  expect(await refusal(add({ name: ' main street\u00a0FORD ' }))).toBe('Main  Street Ford already exists.')
  expect(await refusal(add({ name: 'Elsewhere', territory_id: theirs.id }))).toBe(
    'You can only add accounts on your own territories.',
  )
  expect(await refusal(add({ name: 'Nowhere', territory_id: null }))).toBe(
    'You can only add accounts on your own territories.',
  )
  expect(await refusal(add({ name: 'Gone', archived_at: '2024-01-01' }))).toBe(
    'Only a distributor admin can retire or restore an account.',
  )
  const driver = await backend.login({ role: 'driver', distributor_id })
  await aGrant(backend, distributor_id, 'driver', 'see_all_territories')
  expect(
    await refusal(driver.client.from('accounts').insert({ distributor_id, territory_id: mine.id, name: 'Driven' })),
  ).toBe('You can only add accounts on your own territories.')
})

test('reps rename the stores in reach; where a store stands is for admins', async () => {
  const [store, other] = [await aStore(backend, mine), await aStore(backend, theirs)]
  const change = (login: Login, id: string, values: object) =>
    login.client.from('accounts').update(values).eq('id', id).select('name')
  expect(await change(rep, store.id, { name: 'Renamed' })).toMatchObject({ data: [{ name: 'Renamed' }], error: null })
  expect(await change(rep, other.id, { name: 'Mine' })).toMatchObject({ data: [], error: null })
  expect(await refusal(change(rep, store.id, { name: other.name }))).toBe(`${other.name} already exists.`)
  expect(await refusal(change(rep, store.id, { territory_id: null }))).toBe(
    'Only a distributor admin can move an account to another territory.',
  )
  expect(await refusal(change(rep, store.id, { archived_at: '2026-01-01' }))).toBe(
    'Only a distributor admin can retire or restore an account.',
  )
  expect(await refusal(change(admin, store.id, { distributor_id: (await aDistributor(backend)).id }))).toBe(
    'An account stays with its distributor.',
  )
  // The territory was deleted, and the page still names it.
  expect(await refusal(change(admin, store.id, { territory_id: randomUUID() }))).toBe(
    'That territory is outside your reach.',
  )

  expect(
    await refusal(change(admin, store.id, { archived_at: '2026-01-01T00:00:00Z', archived_by: rep.id })),
  ).toBeUndefined()
  expect((await stands(store.id))!.archived_by).toBe(admin.id)
  await change(admin, store.id, { archived_at: null })
  expect((await stands(store.id))!.archived_by).toBeNull()
})

test('a store that moves takes its plan along from today on', async () => {
  const store = await aStore(backend, mine)
  for (const [days, status] of [
    [-1, 'planned'],
    [0, 'planned'],
    [3, 'skipped'],
  ]) {
    await backend.sql(
      `insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, status)
      values ($1, $2, $3, private.today($1) + $4::integer, $5)`,
      [distributor_id, mine.id, store.id, days, status],
    )
  }
  const plan = async () => {
    const calls = await backend.sql(
      'select territory_id from rn_planned_calls where account_id = $1 order by planned_on',
      [store.id],
    )
    return calls.map(call => call.territory_id)
  }
  await admin.client.from('accounts').update({ territory_id: theirs.id }).eq('id', store.id)
  expect(await plan()).toEqual([mine.id, theirs.id, theirs.id])
  await admin.client.from('accounts').update({ territory_id: null }).eq('id', store.id)
  expect((await stands(store.id))!.territory_id).toBeNull()
  expect(await plan()).toEqual([mine.id, theirs.id, theirs.id])
  await admin.client.from('accounts').update({ territory_id: mine.id }).eq('id', store.id)
  expect(await plan()).toEqual([mine.id, mine.id, mine.id])
})

test('stores join a group once, by who manages groups; others are left out of the answer', async () => {
  const group = await aRow(backend, 'account_groups', { distributor_id, name: 'One' })
  const other = await aRow(backend, 'account_groups', { distributor_id, name: 'Two' })
  const [free, taken] = [await aStore(backend, mine), await aStore(backend, mine, { group_id: other.id })]
  const join = async (login: Login) =>
    (await login.client.from('accounts').update({ group_id: group.id }).in('id', [free.id, taken.id]).select('id')).data
  expect(await join(rep)).toEqual([])
  await aRow(backend, 'role_capabilities', { distributor_id, role: 'fieldhand', capability: 'manage_groups' })
  expect(await join(rep)).toEqual([{ id: free.id }])
  expect((await stands(taken.id))!.group_id).toBe(other.id)
})

test('a store goes when nothing hangs on it, by an admin only', async () => {
  const store = await aStore(backend, mine)
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, internal_kind: 'writeoff' })
  const visit = await aRow(backend, 'rn_visits', {
    distributor_id,
    account_id: store.id,
    territory_id: mine.id,
    visit_date: '2026-01-05',
    week_ending: '2026-01-09',
    source: 'app',
  })
  const remove = (login: Login) => login.client.from('accounts').delete().eq('id', store.id).select('id')
  expect(await remove(rep)).toMatchObject({ data: [], error: null })
  expect(await refusal(remove(admin))).toBe('This account still has calls, documents or payout runs. Clear them first.')
  await backend.sql('delete from rn_visits where id = $1', [visit.id])
  const advisor = await backend.login({ role: 'advisor', distributor_id, dealer_id: store.id })
  expect(await refusal(remove(admin))).toBe('This account still has store logins. Move or remove them first.')
  await backend.sql('delete from profiles where id = $1', [advisor.id])
  expect((await remove(admin)).data).toEqual([{ id: store.id }])
})

test('settings are saved in groups of columns, terms and internal marks by who may', async () => {
  const [store, other] = [await aStore(backend, mine), await aStore(backend, theirs)]
  const save = (login: Login, values: object, account_id = store.id) =>
    login.client
      .from('rn_account_settings')
      .upsert({ distributor_id, account_id, ...values }, { onConflict: 'account_id' })
      .select('phone, terms, internal_kind')
  expect((await save(rep, { phone: '555', terms: 'COD' })).data).toEqual([
    { phone: '555', terms: 'COD', internal_kind: null },
  ])
  expect((await save(rep, { labor_rate: 120, terms: 'COD' })).data).toEqual([
    { phone: '555', terms: 'COD', internal_kind: null },
  ])
  const held = 'A change of terms needs approval. Ask for it on the account.'
  expect(await refusal(save(rep, { terms: 'Net 30' }))).toBe(held)
  expect(await refusal(save(admin, { terms: null }))).toBe(held)
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_term_change')
  expect(await refusal(save(admin, { terms: null }))).toBeUndefined()
  expect(await refusal(save(rep, { terms: '' }))).toBeUndefined()

  const marked = "Only a distributor admin can mark an account as the territory's own."
  expect(await refusal(save(rep, { internal_kind: 'writeoff' }))).toBe(marked)
  expect(await refusal(save(rep, { internal_kind: 'writeoff' }, (await aStore(backend, mine)).id))).toBe(marked)
  expect(await refusal(save(admin, { internal_kind: 'writeoff' }))).toBeUndefined()
  expect((await save(rep, { phone: '556', internal_kind: 'writeoff' })).data).toMatchObject([
    { phone: '556', internal_kind: 'writeoff' },
  ])

  expect(await refusal(save(rep, { phone: '557' }, other.id))).toBe('That store is outside your reach.')
  // Moved to another store, the settings would bring along terms that nobody approved for it.
  expect(
    await refusal(
      rep.client
        .from('rn_account_settings')
        .update({ account_id: (await aStore(backend, mine)).id })
        .eq('account_id', store.id),
    ),
  ).toBe('The settings of an account stay with it.')
  expect(await rep.client.from('rn_account_settings').delete().eq('account_id', store.id).select('id')).toMatchObject({
    data: [],
    error: null,
  })
})

test('people and contacts are written for the stores in reach', async () => {
  const [store, other] = [await aStore(backend, mine), await aStore(backend, theirs)]
  const tables = {
    rn_account_contacts: { role_label: 'Parts Manager', name: 'Sam' },
    rn_account_employees: { name: 'Sam', kind: 'parts' },
  }
  for (const [table, values] of Object.entries(tables)) {
    const row = { id: randomUUID(), distributor_id, account_id: store.id, ...values }
    const theirsToo = await aRow(backend, table, { ...row, id: randomUUID(), account_id: other.id })
    const save = (row: object) => rep.client.from(table).upsert(row).select('name')
    expect((await save(row)).data).toEqual([{ name: 'Sam' }])
    expect((await save({ ...row, name: 'Samuel' })).data).toEqual([{ name: 'Samuel' }])
    expect(await refusal(save({ ...row, id: randomUUID(), account_id: other.id }))).toBe(
      'That store is outside your reach.',
    )
    expect(await rep.client.from(table).delete().in('id', [row.id, theirsToo.id]).select('id')).toMatchObject({
      data: [{ id: row.id }],
    })
  }
})
