// Who reaches what: territories and stores, the logins that each role sees and places, coverage, the grid, and what nobody may touch.
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { aCall, aDistributor, aGrant, aRow, aStore, aTerritory, aVan } from './make.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'

type Row = Awaited<ReturnType<typeof aRow>>

let backend: TestBackend
let firm: string
let other: string
let today: string
const places: Record<string, Row> = {}

/** The territories and the stores in the login's reach, as row rules ask for them. */
async function reach(login: Login): Promise<string[]> {
  const client = await backend.pool.connect()
  try {
    await client.query('begin')
    await client.query('set local role authenticated')
    await client.query(`select set_config('request.jwt.claims', $1, true)`, [
      JSON.stringify({ sub: login.id, role: 'authenticated' }),
    ])
    const {
      rows: [found],
    } = await client.query(
      'select private.my_territories() as territories, array(select private.my_accounts()) as stores',
    )
    const name = (id: string) => Object.keys(places).find(name => places[name]!.id === id) ?? id
    return [found.territories, found.stores].map((ids: string[]) => ids.map(name).sort().join(' '))
  } finally {
    await client.query('rollback')
    client.release()
  }
}

const covers = (login: Login, role: string, scope_id: string, values: Row = {}) =>
  aRow(backend, 'role_assignments', {
    person_id: login.id,
    role,
    scope_kind: 'territory',
    scope_id,
    distributor_id: firm,
    ...values,
  })

beforeAll(async () => {
  backend = await testBackend()
  firm = (await aDistributor(backend)).id
  other = (await aDistributor(backend)).id
  today = (await backend.sql('select private.today($1)::text as today', [firm]))[0]!.today
  for (const name of ['north', 'south', 'east']) places[name] = await aTerritory(backend, firm, { name })
  places.abroad = await aTerritory(backend, other)
  const group = await aRow(backend, 'account_groups', { distributor_id: firm, name: 'Miller Auto' })
  places.alpine = await aStore(backend, places.north!)
  places.retired = await aStore(backend, places.north!, { archived_at: new Date() })
  places.basin = await aStore(backend, places.south!, { group_id: group.id })
  places.canyon = await aStore(backend, places.east!)
  places.nowhere = await aStore(backend, { id: null, distributor_id: firm })
  places.foreign = await aStore(backend, places.abroad)
})
afterAll(() => backend.stop())

describe('reach', () => {
  test.each([
    ['admin', 'east north south', 'alpine basin canyon nowhere retired'],
    ['super_admin', 'east north south', 'alpine basin canyon nowhere retired'],
    ['distributor_admin', 'east north south', 'alpine basin canyon nowhere retired'],
    ['sales_manager', 'north', 'alpine retired'],
    ['fieldhand', 'north', 'alpine retired'],
    ['warehouse_manager', '', ''],
    ['driver', '', ''],
    ['manager', '', 'canyon'],
    ['advisor', '', 'canyon'],
    ['parts', '', 'canyon'],
  ])('of %s', async (role, territories, stores) => {
    // Each login names a territory and a store. Its role decides which of them counts.
    const person = { role, territory_id: places.north!.id, dealer_id: places.canyon!.id }
    expect(await reach(await backend.login({ ...person, distributor_id: firm }))).toEqual([territories, stores])
    for (const nobody of [{ distributor_id: firm, retired_at: '2020-01-01' }, { distributor_id: null }]) {
      const login = await backend.login({ ...person, ...nobody })
      expect(await reach(login)).toEqual(['', ''])
      expect((await login.client.from('profiles').select('id')).data).toEqual([{ id: login.id }])
      expect((await login.client.from('territories').select('id')).data).toEqual([])
      expect((await login.client.rpc('rn_can', { cap: 'invoice' })).data).toBe(false)
    }
  })

  test('coverage counts from its first to its last day, for the role it was written for', async () => {
    const manager = await backend.login({ role: 'sales_manager', distributor_id: firm, territory_id: places.north!.id })
    const day = (offset: number) => new Date(Date.parse(today) + offset * 86_400_000).toISOString().slice(0, 10)
    await covers(manager, 'fieldhand', places.south!.id)
    await covers(manager, 'sales_manager', places.south!.id, { starts_on: day(-9), ends_on: day(-1) })
    await covers(manager, 'sales_manager', places.south!.id, { starts_on: day(1) })
    await covers(manager, 'sales_manager', places.abroad!.id)
    await covers(manager, 'sales_manager', places.south!.id, { distributor_id: other })
    expect(await reach(manager)).toEqual(['north', 'alpine retired'])
    await covers(manager, 'sales_manager', places.south!.id, { starts_on: day(-9), ends_on: today })
    await covers(manager, 'sales_manager', places.east!.id)
    expect(await reach(manager)).toEqual(['east north south', 'alpine basin canyon retired'])
  })

  test('a group hands a store login its further stores', async () => {
    const manager = await backend.login({ role: 'manager', distributor_id: firm, dealer_id: places.canyon!.id })
    await covers(manager, 'parts', places.basin!.group_id, { scope_kind: 'group' })
    expect(await reach(manager)).toEqual(['', 'canyon'])
    await covers(manager, 'manager', places.basin!.group_id, { scope_kind: 'group' })
    expect(await reach(manager)).toEqual(['', 'basin canyon'])
  })

  test('the grid opens every territory, and their stores to those who work there', async () => {
    const house = (await aDistributor(backend)).id
    places.hill = await aTerritory(backend, house)
    places.hillside = await aStore(backend, places.hill)
    await aGrant(backend, house, 'fieldhand', 'see_all_territories')
    await aGrant(backend, house, 'driver', 'see_all_territories')
    expect(await reach(await backend.login({ role: 'fieldhand', distributor_id: house }))).toEqual(['hill', 'hillside'])
    expect(await reach(await backend.login({ role: 'driver', distributor_id: house }))).toEqual(['hill', ''])
    expect(await reach(await backend.login({ role: 'sales_manager', distributor_id: house }))).toEqual(['', ''])
  })
})

describe('people', () => {
  const logins: Record<string, Login> = {}
  let house: string
  let west: Row
  let coast: Row

  beforeAll(async () => {
    house = (await aDistributor(backend)).id
    west = await aTerritory(backend, house)
    coast = await aTerritory(backend, house)
    const near = await aStore(backend, west)
    const far = await aStore(backend, coast)
    const people = {
      boss: { role: 'admin' },
      chief: { role: 'distributor_admin' },
      manager: { role: 'sales_manager', territory_id: west.id },
      rep: { role: 'fieldhand', territory_id: west.id, name: 'Rae' },
      colleague: { role: 'fieldhand', territory_id: coast.id },
      driver: { role: 'driver' },
      near: { role: 'parts', dealer_id: near.id },
      far: { role: 'parts', dealer_id: far.id },
    }
    for (const [name, person] of Object.entries(people))
      logins[name] = await backend.login({ distributor_id: house, ...person })
    // A manager who may see all territories doesn't oversee them yet.
    await aGrant(backend, house, 'sales_manager', 'see_all_territories')
  })

  const place = async (by: string, who: string, territory_id: string | null) => {
    const { data, error } = await logins[by]!.client.from('profiles')
      .update({ territory_id })
      .eq('id', logins[who]!.id)
      .select('territory_id')
    return error?.message ?? data!.map(row => row.territory_id)
  }

  test.each([
    ['boss', ['boss', 'chief', 'manager', 'rep', 'colleague', 'driver', 'near', 'far']],
    ['chief', ['chief', 'manager', 'rep', 'colleague', 'driver', 'near', 'far']],
    ['manager', ['manager', 'rep', 'colleague', 'driver', 'near', 'far']],
    ['rep', ['rep', 'near']],
    ['driver', ['driver']],
    ['near', ['near']],
  ])('%s sees %s', async (viewer, seen) => {
    const { data } = await logins[viewer]!.client.from('profiles').select('id')
    expect(data!.map((row): string => row.id).sort()).toEqual(seen.map(name => logins[name]!.id).sort())
  })

  test('a name is told to colleagues, not to stores or other distributors', async () => {
    const name = async (login: Login, of = logins.rep!) =>
      (await login.client.rpc('rn_person_name', { p_id: of.id })).data
    expect(await name(logins.driver!)).toBe('Rae')
    // The first administrator has no name, so the login's address is used.
    expect(await name(logins.driver!, logins.boss)).toBe(logins.boss!.email.split('@')[0])
    expect(await name(logins.near!)).toBeNull()
    expect(await name(await backend.login({ role: 'admin', distributor_id: firm }))).toBeNull()
  })

  test('are placed on territories by those who oversee them', async () => {
    const refused = 'You can only place people on territories you oversee.'
    expect(await place('rep', 'rep', coast.id)).toEqual([])
    expect(await place('manager', 'near', west.id)).toEqual([])
    expect(await place('manager', 'rep', coast.id)).toBe(refused)
    expect(await place('manager', 'colleague', west.id)).toBe(refused)
    expect(await place('manager', 'rep', null)).toEqual([null])
    expect(await place('manager', 'rep', west.id)).toEqual([west.id])
    expect(await place('chief', 'boss', west.id)).toEqual([])
    expect(await place('chief', 'rep', places.north!.id)).toBe(refused)
    expect(await place('chief', 'rep', coast.id)).toEqual([coast.id])
    expect(await place('chief', 'rep', west.id)).toEqual([west.id])
    expect(await place('chief', 'rep', crypto.randomUUID())).toBe('That territory has been deleted meanwhile.')
  })

  test('pages write nothing else of a login', async () => {
    const profiles = () => logins.boss!.client.from('profiles')
    for (const { error } of [
      await profiles().update({ role: 'admin' }).eq('id', logins.rep!.id),
      await profiles().update({ dealer_id: null, territory_id: null }).eq('id', logins.near!.id),
      await profiles().delete().eq('id', logins.rep!.id),
      await profiles().insert({
        id: crypto.randomUUID(),
        email: 'new@example.com',
        role: 'fieldhand',
        distributor_id: house,
      }),
    ])
      expect(error?.code).toBe('42501')
  })

  test('coverage is set by admins, further stores by whoever may issue the store login', async () => {
    const group = (await aRow(backend, 'account_groups', { distributor_id: house, name: 'West Auto' })).id
    const foreign = places.basin!.group_id
    const assign = async (by: string, who: string, role: string, scope_kind: string, scope_id: string) => {
      const row = { person_id: logins[who]!.id, role, scope_kind, scope_id, distributor_id: house }
      const { data, error } = await logins[by]!.client.from('role_assignments').insert(row).select('id')
      return error?.message ?? data!.length
    }
    expect(await assign('manager', 'manager', 'sales_manager', 'territory', coast.id)).toBe(
      'Only a distributor admin sets the territories somebody oversees.',
    )
    expect(await assign('chief', 'manager', 'sales_manager', 'territory', coast.id)).toBe(1)
    expect(await place('manager', 'colleague', west.id)).toEqual([west.id])

    const refused = 'Your login may not give this login further stores.'
    expect(await assign('rep', 'far', 'parts', 'group', group)).toBe(refused)
    expect(await assign('rep', 'near', 'parts', 'group', foreign)).toBe(refused)
    expect(await assign('driver', 'near', 'parts', 'group', group)).toBe(refused)
    expect(await assign('chief', 'near', 'parts', 'group', group)).toBe(refused)
    expect(await assign('rep', 'near', 'parts', 'group', group)).toBe(1)

    // Nobody can give a login stores that they can't read themselves, even if they manage groups.
    const wide = (await aRow(backend, 'account_groups', { distributor_id: house, name: 'Both coasts' })).id
    for (const territory of [west, coast]) await aStore(backend, territory, { group_id: wide })
    expect(await assign('rep', 'near', 'parts', 'group', wide)).toBe(refused)
    const grant = await aRow(backend, 'role_capabilities', {
      distributor_id: house,
      role: 'fieldhand',
      capability: 'manage_groups',
    })
    expect(await assign('rep', 'near', 'parts', 'group', wide)).toBe(
      'This login would reach stores that yours does not. Somebody who works them all has to hand them over.',
    )
    await backend.sql('delete from role_capabilities where id = $1', [grant.id])

    const remove = async (by: string, scope_id: string) =>
      (await logins[by]!.client.from('role_assignments').delete().eq('scope_id', scope_id).select('id')).data!.length
    expect(await remove('manager', coast.id)).toBe(0)
    expect(await remove('chief', coast.id)).toBe(1)
    expect(await remove('rep', group)).toBe(1)
  })
})

test('a territory goes with what hangs on it, but never from under a store or stock', async () => {
  const chief = await backend.login({ role: 'distributor_admin', distributor_id: firm })
  const territory = await aTerritory(backend, firm)
  const rep = await backend.login({ role: 'fieldhand', distributor_id: firm, territory_id: territory.id })
  await covers(rep, 'fieldhand', territory.id)
  await aRow(backend, 'rn_territory_settings', { territory_id: territory.id, distributor_id: firm, van_no: '7' })
  const van = await aVan(backend, territory)
  const store = await aStore(backend, territory, { archived_at: new Date() })
  const remove = async (by: Login) => {
    const { data, error } = await by.client.from('territories').delete().eq('id', territory.id).select('id')
    return error?.message ?? data!.length
  }
  expect(await remove(rep)).toBe(0)
  expect(await remove(chief)).toBe('This territory still has accounts. Move them out first.')
  await backend.sql('delete from accounts where id = $1', [store.id])
  const load = await aRow(backend, 'rn_stock_docs', {
    distributor_id: firm,
    location_id: van.id,
    kind: 'load',
    status: 'draft',
  })
  expect(await remove(chief)).toBe(
    `This territory's van has stock on the books, so the territory stays. Rename it instead.`,
  )
  // The van takes over the territory's new name. Another territory may have the old one by now.
  await chief.client.from('territories').update({ name: 'Far North' }).eq('id', territory.id)
  expect(await backend.sql('select name from rn_stock_locations where id = $1', [van.id])).toEqual([
    { name: 'Far North' },
  ])
  await backend.sql('delete from rn_stock_docs where id = $1', [load.id])

  // Requests and expenses of a rep keep their territory from being deleted.
  const there = { distributor_id: firm, territory_id: territory.id }
  const waits = await aRow(backend, 'rn_account_requests', { ...there, name: 'Birch', requested_by: rep.id })
  const sheet = await aRow(backend, 'rn_week_checkins', { ...there, week_ending: '2026-10-16', exp_gas: 88 })
  expect(await remove(chief)).toBe("This territory can't go: 1 × account requests, 1 × week checkins exist only there.")
  await backend.sql('delete from rn_account_requests where id = $1', [waits.id])
  await backend.sql('delete from rn_week_checkins where id = $1', [sheet.id])

  // A throw-away account is made and deleted with its territory, unless it was used.
  const own = await aStore(backend, territory)
  await aRow(backend, 'rn_account_settings', { distributor_id: firm, account_id: own.id, internal_kind: 'writeoff' })
  const call = await aCall(backend, own)
  expect(await remove(chief)).toBe(
    "This territory's throw-away account has been used, so the territory stays. Rename it instead.",
  )
  await backend.sql('delete from rn_visits where id = $1', [call.id])
  expect(await remove(chief)).toBe(1)
  const [left] = await backend.sql(
    `select (select territory_id from profiles where id = $2),
    (select count(*)::integer from role_assignments where scope_id = $1) + (select count(*)::integer from rn_stock_locations where id = $3) as rows`,
    [territory.id, rep.id, van.id],
  )
  expect(left).toEqual({ territory_id: null, rows: 0 })
})

test('the grid grants by rows that admins alone write', async () => {
  const house = (await aDistributor(backend)).id
  const roles = ['admin', 'distributor_admin', 'sales_manager']
  const [boss, chief, manager] = await Promise.all(roles.map(role => backend.login({ role, distributor_id: house })))
  const can = async (login: Login, cap: string) => (await login.client.rpc('rn_can', { cap })).data
  const grant = { distributor_id: house, role: 'sales_manager', capability: 'manage_groups' }
  const group = () =>
    manager!.client.from('account_groups').insert({ distributor_id: house, name: 'Miller Auto' }).select('name')

  expect(await can(boss!, 'set_quotas')).toBe(true)
  expect(await can(chief!, 'set_quotas')).toBe(false)
  expect((await manager!.client.from('role_capabilities').insert(grant)).error?.message).toBe(
    'Only a distributor admin sets what each role may do.',
  )
  expect((await group()).error?.message).toBe('Your login may not make account groups.')
  expect((await chief!.client.from('role_capabilities').insert(grant)).error).toBeNull()
  expect(await can(manager!, 'manage_groups')).toBe(true)
  expect((await group()).data).toEqual([{ name: 'Miller Auto' }])
  expect((await group()).error?.message).toContain('duplicate')
  expect((await manager!.client.from('role_capabilities').delete().match(grant).select('id')).data).toEqual([])
  expect((await chief!.client.from('role_capabilities').delete().match(grant).select('id')).data).toHaveLength(1)
  expect(await can(manager!, 'manage_groups')).toBe(false)
})

describe('the whole schema', () => {
  const none = async (text: string) =>
    expect((await backend.sql<{ name: string }>(text)).map(row => row.name)).toEqual([])

  test('lays nothing open without a session', async () => {
    expect((await backend.anon.from('distributors').select('id')).error?.code).toBe('42501')
    expect((await backend.anon.rpc('rn_can', { cap: 'invoice' })).error?.code).toBe('42501')
    await none(`select oid::regclass::text as name from pg_class where relnamespace = 'public'::regnamespace and relkind in ('r', 'v', 'm', 'S')
      and case relkind when 'S' then has_sequence_privilege('anon', oid, 'usage, select, update')
          else has_table_privilege('anon', oid, 'delete, truncate') or has_any_column_privilege('anon', oid, 'select, insert, update') end`)
    await none(`select oid::regprocedure::text as name from pg_proc where pronamespace in ('public'::regnamespace, 'private'::regnamespace)
      and has_function_privilege('anon', oid, 'execute')`)
  })

  test('has row rules on every table, and lets no login past them', async () => {
    await none(`select oid::regclass::text as name from pg_class where relnamespace = 'public'::regnamespace and relkind = 'r'
      and (not relrowsecurity or has_table_privilege('authenticated', oid, 'truncate'))`)
    // A view that runs with its owner's rights passes by the row rules of its tables, so no login may write to it.
    await none(`select oid::regclass::text as name from pg_class where relnamespace = 'public'::regnamespace and relkind = 'v'
      and not coalesce(reloptions::text like '%security_invoker=true%', false) and pg_relation_is_updatable(oid, true) <> 0
      and has_table_privilege('authenticated', oid, 'insert, update, delete')`)
  })

  test('is open to the edge function, whatever the service grants by itself', async () => {
    await none(`select oid::regclass::text as name from pg_class where relnamespace = 'public'::regnamespace and relkind in ('r', 'v')
      and (select bool_or(not has_table_privilege('service_role', oid, act)) from unnest('{select,insert,update,delete}'::text[]) act)`)
  })

  test("pins the search path of functions that run with their owner's rights", async () => {
    await none(`select oid::regprocedure::text as name from pg_proc where pronamespace in ('public'::regnamespace, 'private'::regnamespace)
      and prosecdef and not coalesce(array_to_string(proconfig, ',') like '%search_path=%', false)`)
  })
})
