// Logins are made, re-passworded, re-addressed and deleted through the edge function, by whoever may.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createClient, type FunctionsHttpError } from '@supabase/supabase-js'
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { functionService } from '../../backend/functions.ts'
import { secretKey } from '../../supabase/functions/admin-users/keys.ts'
import { testBackend, type Login, type Person, type TestBackend } from './kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, whileUncommitted } from './make.ts'

type Row = Awaited<ReturnType<typeof aRow>>

let backend: TestBackend
let firm: string
let admin: Login
const places: Record<string, Row> = {}

beforeAll(async () => {
  backend = await testBackend()
  firm = (await aDistributor(backend)).id
  const other = (await aDistributor(backend)).id
  for (const name of ['north', 'south', 'east']) places[name] = await aTerritory(backend, firm, { name })
  places.abroad = await aTerritory(backend, other)
  places.alpine = await aStore(backend, places.north!)
  places.basin = await aStore(backend, places.south!)
  places.foreign = await aStore(backend, places.abroad)
  await aRow(backend, 'role_capabilities', { distributor_id: firm, role: 'sales_manager', capability: 'manage_users' })
  await aRow(backend, 'role_capabilities', {
    distributor_id: firm,
    role: 'warehouse_manager',
    capability: 'manage_users',
  })
  admin = await here({ role: 'admin' })
})
afterAll(() => backend.stop())
afterEach(() => void vi.restoreAllMocks())

const here = (person: Person) => backend.login({ distributor_id: firm, ...person })

/** What the function answers, refusals with their status. */
async function call({ client }: Pick<Login, 'client'>, action: string, body: object = {}): Promise<Row> {
  const { data, error } = await client.functions.invoke('admin-users', { body: { action, ...body } })
  if (!error) return data
  const answer = (error as FunctionsHttpError).context as Response
  return { status: answer.status, ...(await answer.json()) }
}

const device = () =>
  createClient(backend.url, backend.keys.publishable, {
    auth: { persistSession: false, autoRefreshToken: false },
    realtime: { transport: class {} as never },
  })
const signIn = async (email: string, password: string) =>
  (await device().auth.signInWithPassword({ email, password })).error?.code ?? 'signed in'
const halves = async (email: string) =>
  (
    await backend.sql(
      `select (select count(*)::int from auth.users where email = $1) as users,
          (select count(*)::int from profiles where email = $1) as profiles`,
      [email],
    )
  )[0]

let made = 0
const address = () => `new${++made}@example.com`

describe('a login that a rep has asked for', () => {
  const wanted = async (more: Row = {}) => {
    const rep = await here({ role: 'fieldhand', territory_id: places.north!.id })
    return aRow(backend, 'rn_login_requests', {
      distributor_id: firm,
      account_id: places.alpine!.id,
      email: address(),
      role: 'parts',
      name: 'Pat',
      requested_by: rep.id,
      ...more,
    })
  }
  /** Approves a request as a page has read it. `seen` is a text, because a JavaScript date would lose what is finer than a millisecond. */
  async function open(who: Login, { id }: Row) {
    const [request] = await backend.sql('select updated_at::text as seen from rn_login_requests where id = $1', [id])
    return call(who, 'approve', { request: id, seen: request!.seen })
  }

  test('is made by the approval, once', async () => {
    const request = await wanted()
    const { userId, tempPassword } = await open(admin, request)
    expect(await signIn(request.email, tempPassword)).toBe('signed in')
    expect(
      await backend.sql(
        `select r.status, r.login_user_id, p.dealer_id, p.territory_id, p.name, p.role from rn_login_requests r join profiles p on p.id = r.login_user_id
        where r.id = $1`,
        [request.id],
      ),
    ).toEqual([
      {
        status: 'approved',
        login_user_id: userId,
        dealer_id: places.alpine!.id,
        territory_id: places.north!.id,
        name: 'Pat',
        role: 'parts',
      },
    ])
    expect(await open(await here({ role: 'admin' }), request)).toMatchObject({
      error: 'This request has already been decided.',
    })
  })

  test('is nobody’s where somebody else declines it at the same moment, or the approver asked for it', async () => {
    const request = await wanted()
    const other = await here({ role: 'admin' })
    const no = 'update rn_login_requests set declined_at = now() where id = $1'
    const late = await whileUncommitted(backend, other, no, [request.id], () => open(admin, request))
    expect(late).toMatchObject({ status: 409, error: 'This request has already been decided.' })
    const own = await wanted({ requested_by: admin.id })
    expect((await open(admin, own)).error).toMatch(/^You raised this one/)
    for (const { email } of [request, own]) expect(await halves(email)).toEqual({ users: 0, profiles: 0 })
  })
})

describe('who may issue what', () => {
  const stores = 'manager advisor parts'
  const all = `distributor_admin sales_manager warehouse_manager fieldhand driver ${stores}`

  test.each([
    ['admin', '', all],
    ['super_admin', '', all],
    ['distributor_admin', '', ''],
    ['distributor_admin', 'manage_users', all],
    ['distributor_admin', 'approve_login_request', stores],
    ['sales_manager', '', stores],
    ['sales_manager', 'manage_users', `fieldhand ${stores}`],
    ['fieldhand', 'manage_users', stores],
    ['warehouse_manager', '', ''],
    ['warehouse_manager', 'manage_users', 'driver'],
    ['driver', 'manage_users', ''],
    ['manager', '', ''],
  ])('%s with %j issues %j', async (role, capability, issued) => {
    const distributor_id = (await aDistributor(backend)).id
    if (capability === 'manage_users') await aRow(backend, 'role_capabilities', { distributor_id, role, capability })
    else if (capability) await aGrant(backend, distributor_id, role, capability)
    const caller = await backend.login({ role, distributor_id })
    const { roles } = await call(caller, 'grantable')
    expect(roles.map((entry: Row) => entry.role).join(' ')).toBe(issued)
    // `create` takes exactly these roles. With one of them, the request is refused only because it has no address.
    for (const asked of `admin super_admin ${all}`.split(' ')) {
      const code = issued.split(' ').includes(asked) ? 'bad_email' : 'role_not_allowed'
      expect((await call(caller, 'create', { role: asked })).code, asked).toBe(code)
    }
  })

  test('each role comes with its label, scope and rank', async () => {
    expect((await call(admin, 'grantable')).roles[3]).toEqual({
      role: 'fieldhand',
      label: 'Fieldhand',
      scope_kind: 'territory',
      rank: 40,
      app: 'fieldhand',
    })
  })

  test('a retired login and one without a profile issue nothing', async () => {
    for (const caller of [
      await here({ role: 'admin', retired_at: '2026-01-01' }),
      await backend.login({}),
      await backend.login({ role: 'admin' }),
    ]) {
      expect(await call(caller, 'grantable')).toEqual({ roles: [] })
      expect(await call(caller, 'create', { role: 'driver', email: address() })).toMatchObject({
        status: 403,
        code: 'role_not_allowed',
      })
      expect(await call(caller, 'reset', { userId: admin.id })).toMatchObject({ status: 403, code: 'not_yours' })
    }
  })
})

describe('create', () => {
  test('makes a login that signs in, with its profile', async () => {
    const email = address()
    const answer = await call(admin, 'create', {
      email: ` ${email.toUpperCase()} `,
      role: 'fieldhand',
      name: ' Sam ',
      emp_id: null,
      territory_id: places.north!.id,
      dealer_id: places.alpine!.id,
      retired_at: 'x',
    })
    expect(answer).toEqual({
      userId: expect.any(String),
      tempPassword: expect.stringMatching(/^[2-9a-hjkmnp-z]{4}-[2-9a-hjkmnp-z]{4}$/),
    })
    expect(await signIn(email, answer.tempPassword)).toBe('signed in')
    expect(await backend.sql('select * from profiles where id = $1', [answer.userId])).toEqual([
      {
        id: answer.userId,
        email,
        role: 'fieldhand',
        name: 'Sam',
        emp_id: null,
        distributor_id: firm,
        territory_id: places.north!.id,
        dealer_id: null,
        retired_at: null,
      },
    ])
    const again = await call(admin, 'create', { email, role: 'driver' })
    expect(again).toEqual({ status: 409, code: 'email_taken', error: 'That email already has a login.' })
  })

  test('takes the password that was sent, trimmed, and the territory of the store', async () => {
    const email = address()
    const answer = await call(admin, 'create', {
      email,
      role: 'parts',
      password: ' counter ',
      dealer_id: places.basin!.id,
      territory_id: places.north!.id,
    })
    expect(answer.tempPassword).toBe('counter')
    expect(await signIn(email, 'counter')).toBe('signed in')
    expect(await backend.sql('select territory_id, dealer_id from profiles where id = $1', [answer.userId])).toEqual([
      { territory_id: places.south!.id, dealer_id: places.basin!.id },
    ])
  })

  test('checks one thing after the other', async () => {
    const steps: [object, string][] = [
      [{ role: 'fieldhand', email: 'sam' }, 'bad_email'],
      [{ email: address(), password: ' 12345 ' }, 'weak_password'],
      [{ password: '123456' }, 'no_territory'],
      [{ territory_id: 'north' }, 'no_territory'],
      [{ territory_id: places.abroad!.id }, 'out_of_reach'],
      [{ role: 'advisor' }, 'no_store'],
      [{ dealer_id: places.foreign!.id }, 'out_of_reach'],
      [{ dealer_id: admin.id }, 'out_of_reach'],
    ]
    let body = {}
    for (const [more, code] of steps) {
      body = { ...body, ...more }
      expect(await call(admin, 'create', body)).toMatchObject({ code, error: expect.stringMatching(/\.$/) })
    }
  })

  test('says in plain words what the login service would not take', async () => {
    const login = { role: 'driver', email: address() }
    for (const email of ['ann,bob@x.example', 'ann@x..example']) {
      expect(await call(admin, 'create', { ...login, email })).toEqual({
        status: 400,
        code: 'bad_email',
        error: 'A valid email is needed — it is the username.',
      })
    }
    const refusal = {
      status: 400,
      code: 'long_password',
      error: 'That password is too long: 72 characters at most, and accented ones count twice.',
    }
    expect(await call(admin, 'create', { ...login, password: 'é'.repeat(37) })).toEqual(refusal)
    expect(await call(admin, 'reset', { userId: admin.id, password: 'x'.repeat(73) })).toEqual(refusal)
  })

  test('a manager hires for the territories it holds, not for all that it sees', async () => {
    await aGrant(backend, firm, 'sales_manager', 'see_all_territories')
    const manager = await here({ role: 'sales_manager', territory_id: places.north!.id })
    const holds = (scope_id: string, days: object = {}) =>
      aRow(backend, 'role_assignments', {
        person_id: manager.id,
        role: 'sales_manager',
        scope_kind: 'territory',
        scope_id,
        distributor_id: firm,
        ...days,
      })
    await holds(places.south!.id)
    await holds(places.east!.id, { starts_on: '2020-01-01', ends_on: '2020-12-31' })
    await holds(places.east!.id, { starts_on: '2199-01-01' })
    for (const [place, code] of [['north'], ['south'], ['east', 'out_of_reach'], ['abroad', 'out_of_reach']] as const) {
      const answer = await call(manager, 'create', {
        email: address(),
        role: 'fieldhand',
        territory_id: places[place]!.id,
      })
      expect(answer.code, place).toBe(code)
    }
  })

  test('the first login of a store needs approval, further ones do not', async () => {
    const shop = await aStore(backend, places.north!)
    const rep = await here({ role: 'fieldhand', territory_id: places.north!.id })
    const ask = (dealer_id: string) => call(rep, 'create', { email: address(), role: 'manager', dealer_id })
    expect(await ask(shop.id)).toEqual({
      status: 403,
      code: 'approval_required',
      error: "This account needs the distributor's approval for a login.",
    })
    await here({ role: 'parts', dealer_id: shop.id })
    expect(await ask(shop.id)).toHaveProperty('userId')
    expect((await ask(places.basin!.id)).code).toBe('out_of_reach')
    await aGrant(backend, firm, 'fieldhand', 'approve_login_request')
    expect(await ask((await aStore(backend, places.north!)).id)).toHaveProperty('userId')
  })

  test('leaves nothing behind when the profile cannot be written', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    await backend.sql(`alter table profiles add constraint no_ghosts check (name <> 'Ghost')`)
    const email = address()
    expect(await call(admin, 'create', { email, role: 'driver', name: 'Ghost', password: 'very secret' })).toEqual({
      status: 500,
      code: 'failed',
      error: 'The login service did not answer. Nothing was changed.',
    })
    expect(await halves(email)).toEqual({ users: 0, profiles: 0 })
    expect(JSON.stringify(logged.mock.calls.map(String))).not.toContain('very secret')
    expect(await call(admin, 'create', { email, role: 'driver', name: 'Gus' })).toHaveProperty('userId')
  })
})

describe('reset, email and delete', () => {
  test('a new password replaces the old one at once, on every device', async () => {
    const email = address()
    const { userId, tempPassword } = await call(admin, 'create', { email, role: 'driver' })
    const tablet = device()
    await tablet.auth.signInWithPassword({ email, password: tempPassword })
    const { tempPassword: next } = await call(admin, 'reset', { userId })
    expect(next).not.toBe(tempPassword)
    expect([await signIn(email, tempPassword), await signIn(email, next)]).toEqual(['invalid_credentials', 'signed in'])
    expect((await tablet.auth.refreshSession()).error).toMatchObject({ code: 'refresh_token_not_found' })
    expect(await call(admin, 'reset', { userId, password: '12345' })).toMatchObject({
      status: 400,
      code: 'weak_password',
    })
  })

  test('an address changes in both places or in neither', async () => {
    const [before, after, taken] = [address(), address(), address()]
    const { userId, tempPassword } = await call(admin, 'create', { email: before, role: 'driver' })
    await call(admin, 'create', { email: taken, role: 'driver' })
    expect(await call(admin, 'email', { userId, email: ` ${after.toUpperCase()}` })).toEqual({ ok: true })
    expect(await signIn(after, tempPassword)).toBe('signed in')
    expect(await halves(after)).toEqual({ users: 1, profiles: 1 })
    expect(await call(admin, 'email', { userId, email: taken })).toMatchObject({ status: 409, code: 'email_taken' })
    expect(await call(admin, 'email', { userId, email: 'nothing' })).toMatchObject({ status: 400, code: 'bad_email' })

    vi.spyOn(console, 'error').mockImplementation(() => {})
    await backend.sql(`alter table profiles add constraint no_moves check (email <> 'moved@example.com')`)
    expect(await call(admin, 'email', { userId, email: 'moved@example.com' })).toMatchObject({
      status: 500,
      code: 'failed',
    })
    expect(await halves(after)).toEqual({ users: 1, profiles: 1 })
  })

  test('a deleted login is gone, what it oversaw stays on record', async () => {
    const email = address()
    const { userId } = await call(admin, 'create', { email, role: 'sales_manager' })
    await aRow(backend, 'role_assignments', {
      person_id: userId,
      role: 'sales_manager',
      scope_kind: 'territory',
      scope_id: places.north!.id,
      distributor_id: firm,
    })
    expect(await call(admin, 'delete', { userId })).toEqual({ ok: true })
    expect(await halves(email)).toEqual({ users: 0, profiles: 0 })
    expect(await backend.sql('select person_id from role_assignments where person_id = $1', [userId])).toHaveLength(1)
    expect(await call(admin, 'delete', { userId })).toMatchObject({ status: 403, code: 'not_yours' })
  })

  test('everybody manages itself, but nobody deletes itself', async () => {
    for (const caller of [
      admin,
      await here({ role: 'driver' }),
      await here({ role: 'parts', dealer_id: places.alpine!.id }),
    ]) {
      expect(await call(caller, 'delete', { userId: caller.id })).toMatchObject({ status: 403, code: 'own_login' })
      expect(await call(caller, 'email', { userId: caller.id, email: address() })).toEqual({ ok: true })
      expect(await call(caller, 'reset', { userId: caller.id, password: 'my own' })).toEqual({ tempPassword: 'my own' })
    }
  })

  test('others are managed by role and reach', async () => {
    const callers: Record<string, Login> = {
      admin,
      manager: await here({ role: 'sales_manager', territory_id: places.south!.id }),
      rep: await here({ role: 'fieldhand', territory_id: places.south!.id }),
      warehouse: await here({ role: 'warehouse_manager' }),
    }
    const abroad = { distributor_id: places.foreign!.distributor_id }
    const targets: [string, Login, string][] = [
      ['super admin', await here({ role: 'super_admin' }), ''],
      ['distributor admin', await here({ role: 'distributor_admin' }), 'admin'],
      ['rep of south', await here({ role: 'fieldhand', territory_id: places.south!.id }), 'admin manager'],
      ['rep of east', await here({ role: 'fieldhand', territory_id: places.east!.id }), 'admin'],
      ['rep without a territory', await here({ role: 'fieldhand' }), 'admin'],
      ['driver', await here({ role: 'driver' }), 'admin warehouse'],
      ['store login of basin', await here({ role: 'advisor', dealer_id: places.basin!.id }), 'admin manager rep'],
      ['store login abroad', await backend.login({ ...abroad, role: 'advisor', dealer_id: places.foreign!.id }), ''],
      ['driver abroad', await backend.login({ ...abroad, role: 'driver' }), ''],
    ]
    for (const [name, { id: userId }, may] of targets) {
      for (const [caller, login] of Object.entries(callers)) {
        // An empty address is refused after the rights are checked. So it shows who may manage the login, and changes nothing.
        const code = may.split(' ').includes(caller) ? 'bad_email' : 'not_yours'
        expect((await call(login, 'email', { userId, email: '' })).code, `${caller}: ${name}`).toBe(code)
        if (code === 'not_yours') {
          expect(await call(login, 'delete', { userId })).toMatchObject({ status: 403, code })
          expect(await call(login, 'reset', { userId })).toMatchObject({ status: 403, code })
        }
      }
    }
    expect(await call(admin, 'reset', { userId: `${admin.id}' or true` })).toMatchObject({
      status: 403,
      code: 'not_yours',
    })
  })
})

test('nobody signs in as a login that reaches further than they do', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const [south, east] = [await aTerritory(backend, distributor_id), await aTerritory(backend, distributor_id)]
  const make = (table: string, values: Row) => aRow(backend, table, { distributor_id, ...values })
  const login = (role: string, person: Person = {}) => backend.login({ role, distributor_id, ...person })
  const assign = ({ id: person_id }: Login, role: string, scope_kind: string, { id: scope_id }: Row) =>
    make('role_assignments', { person_id, role, scope_kind, scope_id })
  await make('role_capabilities', { role: 'sales_manager', capability: 'manage_users' })
  const chain = await make('account_groups', { name: 'Chain' })
  const shop = await aStore(backend, south, { group_id: chain.id })
  const chief = await login('manager', { dealer_id: shop.id })
  await assign(chief, 'manager', 'group', chain)
  const [rep, helper] = [
    await login('fieldhand', { territory_id: south.id }),
    await login('fieldhand', { territory_id: south.id }),
  ]
  const manager = await login('sales_manager', { territory_id: south.id })
  const owner = await login('admin')

  const code = async (caller: Login, { id: userId }: Login, action = 'reset') =>
    (await call(caller, action, { userId, ...(action === 'email' && { email: address() }) })).code
  expect([await code(rep, chief), await code(manager, helper)]).toEqual([undefined, undefined])
  // From here on, the manager `chief` reads a store of another territory, and the rep `helper` works that territory, too.
  await aStore(backend, east, { group_id: chain.id })
  await assign(helper, 'fieldhand', 'territory', east)
  for (const action of ['reset', 'email']) {
    expect([await code(rep, chief, action), await code(manager, helper, action)]).toEqual(['not_yours', 'not_yours'])
    expect([await code(owner, chief, action), await code(chief, chief, action)]).toEqual([undefined, undefined])
  }
})

test('nobody hands out stores that they do not work, whatever login they do it through', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const [south, east] = [await aTerritory(backend, distributor_id), await aTerritory(backend, distributor_id)]
  const make = (table: string, values: Row) => aRow(backend, table, { distributor_id, ...values })
  const chain = (await make('account_groups', { name: 'Chain' })).id
  const shop = await aStore(backend, south, { group_id: chain })
  for (const capability of ['manage_users', 'manage_groups'])
    await make('role_capabilities', { role: 'sales_manager', capability })
  await make('role_capabilities', { role: 'fieldhand', capability: 'manage_groups' })
  const manager = await backend.login({ role: 'sales_manager', distributor_id, territory_id: south.id })
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  const owner = await backend.login({ role: 'admin', distributor_id })
  // The store has a login already, because its first one would need an approval.
  await backend.login({ role: 'parts', distributor_id, dealer_id: shop.id })
  const stores = async () =>
    (await backend.sql('select id from accounts where group_id = $1', [chain])).map(({ id }) => id)
  const create = async (caller: Login, more: Row = {}) =>
    call(caller, 'create', { email: address(), role: 'manager', name: 'Mo', dealer_id: shop.id, ...more })
  const throughChain = async () => ({ group_id: chain, group_name: 'Chain', group_stores: await stores() })
  const hand = async (caller: Login, p_person: string) =>
    (
      await caller.client.rpc('rn_group_hand', {
        p_person,
        p_group: chain,
        p_name: 'Chain',
        p_stores: await stores(),
      })
    ).error?.message

  expect(await create(manager, await throughChain())).toHaveProperty('tempPassword')
  expect(await hand(manager, (await create(manager)).userId)).toBeUndefined()
  await aStore(backend, east, { group_id: chain })
  const why = expect.stringContaining('would reach stores that yours does not')
  expect(await create(manager, await throughChain())).toEqual({ status: 409, code: 'refused', error: why })
  // The login that was refused leaves no name behind.
  expect((await owner.client.rpc('rn_gone_names')).data).toEqual({})

  // A login doesn't get these stores in two steps either, nor by way of somebody else, nor once it has given itself another password.
  const email = address()
  const own = await create(manager, { email })
  const shell = device()
  await shell.auth.signInWithPassword({ email, password: own.tempPassword })
  expect(await call({ client: shell }, 'reset', { userId: own.userId })).toHaveProperty('tempPassword')
  for (const caller of [manager, rep]) expect(await hand(caller, own.userId)).toEqual(why)
  expect(await hand(owner, own.userId)).toBeUndefined()
  expect((await call(manager, 'reset', { userId: own.userId })).code).toBe('not_yours')

  const hire = () => create(manager, { role: 'fieldhand', territory_id: south.id })
  const offered = async () => (await call(manager, 'grantable')).roles.map(({ role }: Row) => role)
  expect([await hire(), await offered()]).toMatchObject([{ tempPassword: expect.any(String) }, { 0: 'fieldhand' }])
  await make('rn_role_capabilities', { role: 'fieldhand', capability: 'see_all_territories' })
  expect([await hire(), await offered()]).toEqual([
    { status: 403, code: 'reaches_further', error: why },
    ['manager', 'advisor', 'parts'],
  ])
})

describe('the request', () => {
  const post = async (name: string, body: string, token = admin.token) => {
    const headers = { authorization: `Bearer ${token}`, origin: 'http://localhost:1' }
    const answer = await fetch(`${backend.url}/functions/v1/${name}`, { method: 'POST', headers, body })
    expect(answer.headers.get('access-control-allow-origin')).toMatch(/^(\*|http:\/\/localhost:1)$/)
    return { status: answer.status, ...((await answer.json()) as Row) }
  }

  test('without a session that stands nothing is answered', async () => {
    const refusal = { status: 401, code: 'not_signed_in', error: 'Your session has ended. Sign in again.' }
    expect(await post('admin-users', '{"action":"grantable"}', backend.keys.publishable)).toEqual(refusal)
    expect(await call({ client: device() }, 'grantable')).toEqual(refusal)
    const email = address()
    const { tempPassword } = await call(admin, 'create', { email, role: 'distributor_admin' })
    const client = device()
    const {
      data: { session },
    } = await client.auth.signInWithPassword({ email, password: tempPassword })
    expect(await call({ client }, 'grantable')).toEqual({ roles: [] })
    await client.auth.signOut()
    expect(await post('admin-users', '{"action":"grantable"}', session!.access_token)).toEqual(refusal)
  })

  test.each([
    '',
    '{"action":',
    'null',
    '[]',
    '7',
    '{"action":"promote"}',
    '{"action":"constructor"}',
    '{"action":["create"]}',
  ])('%j is not understood', async body => {
    expect(await post('admin-users', body)).toEqual({
      status: 400,
      code: 'bad_request',
      error: 'The request was not understood.',
    })
  })

  test.each([
    ['named', { SUPABASE_SECRET_KEYS: '{"default":"new","other":"no"}', SUPABASE_SERVICE_ROLE_KEY: 'old' }, 'new'],
    ['named otherwise', { SUPABASE_SECRET_KEYS: '{"functions":"new"}' }, 'new'],
    ['none named yet', { SUPABASE_SECRET_KEYS: '{}', SUPABASE_SERVICE_ROLE_KEY: 'old' }, 'old'],
    ['an older project', { SUPABASE_SERVICE_ROLE_KEY: 'old' }, 'old'],
  ])("the service's key: %s", (_, env, key) => {
    vi.stubGlobal('Deno', { env: { get: (name: keyof typeof env) => env[name] } })
    expect(secretKey()).toBe(key)
    vi.unstubAllGlobals()
  })

  test('only functions of the folder run', async () => {
    for (const name of ['nothing', '..%2f..%2fbackend', '__proto__', 'admin-users.ts']) {
      expect(await post(name, '{}')).toMatchObject({ status: 404, code: 'not_found' })
    }
  })

  test('a function that throws answers so, and the next call is served', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    const dir = join(tmpdir(), `fieldhand-functions-${process.pid}`)
    mkdirSync(join(dir, 'moody'), { recursive: true })
    writeFileSync(
      join(dir, 'moody/index.ts'),
      `Deno.serve(async (request: Request) => {
      if (await request.text() === 'throw') throw new Error('in a mood')
      return new Response(Deno.env.get('SUPABASE_URL'), { status: 201, headers: { 'x-mood': new URL(request.url).search } })
    })`,
    )
    const run = functionService({ keys: backend.keys, url: 'http://localhost:1', dir })
    const ask = (body: string) =>
      run({ method: 'POST', path: '/moody', query: 'a=1', headers: {}, body: Buffer.from(body), from: '' })
    expect(await ask('throw')).toMatchObject({ status: 500, body: expect.stringContaining('"code":"function_failed"') })
    expect(logged).toHaveBeenCalledOnce()
    expect(await ask('')).toMatchObject({
      status: 201,
      headers: { 'x-mood': '?a=1' },
      body: Buffer.from('http://localhost:1'),
    })
    expect([process.env.SUPABASE_SECRET_KEYS, 'Deno' in globalThis]).toEqual([undefined, false])
    rmSync(dir, { recursive: true })
  })
})
