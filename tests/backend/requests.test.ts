import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { REQ_KIND, REQ_TABLE } from '../../public/app/requests/words.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, whileUncommitted } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let distributor: string
let north: Row
let south: Row
let store: Row
/** A distributor admin with every capability to decide, and a second one. */
let admin: Login
let boss: Login
let rep: Login
/** Works the same territory as the rep. */
let colleague: Login
/** A rep of another territory. */
let stranger: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor = (await aDistributor(backend)).id
  await aGrant(
    backend,
    distributor,
    'distributor_admin',
    'approve_special_order',
    'approve_time_off',
    'approve_spiff_change',
    'approve_new_account',
    'approve_term_change',
    'approve_login_request',
  )
  await aGrant(backend, distributor, 'sales_manager', 'approve_time_off')
  north = await aTerritory(backend, distributor)
  south = await aTerritory(backend, distributor)
  admin = await login('distributor_admin', { name: 'Ada' })
  boss = await login('distributor_admin')
  rep = await login('fieldhand', { territory_id: north.id })
  colleague = await login('fieldhand', { territory_id: north.id })
  stranger = await login('fieldhand', { territory_id: south.id })
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  store = await aStore(backend, north)
})

const make = (table: string, values: Row) => aRow(backend, table, { distributor_id: distributor, ...values })
const login = (role: string, person: Row = {}) => backend.login({ role, distributor_id: distributor, ...person })

/** The rows that come back, or the sentence of a refusal. */
async function said(work: PromiseLike<{ data: unknown; error: { message: string } | null }>): Promise<Row[] | string> {
  const { data, error } = await work
  return error ? error.message : (data as Row[])
}
const ask = async (who: Login, table: string, row: Row) =>
  said(
    who.client
      .from(table)
      .insert({ distributor_id: distributor, requested_by: who.id, ...row })
      .select(),
  )
const change = (who: Login, table: string, id: string, row: Row) =>
  said(who.client.from(table).update(row).eq('id', id).select())
const withdraw = (who: Login, table: string, id: string) => said(who.client.from(table).delete().eq('id', id).select())

/** Makes a request as the rep, and answers its row. */
async function asked(table: string, row: Row, who = rep): Promise<Row> {
  const rows = await ask(who, table, row)
  if (typeof rows === 'string') throw new Error(rows)
  return rows[0]!
}

const now = () => new Date().toISOString()
const approve = (who: Login, table: string, id: string, more: Row = {}) =>
  change(who, table, id, { approved_at: now(), ...more })
const decline = (who: Login, table: string, id: string) =>
  change(who, table, id, { declined_at: now(), decline_reason: 'no room' })
const takeBack = (who: Login, table: string, id: string) =>
  change(who, table, id, { revoked_at: now(), revoke_reason: 'a slip' })

/** The distributor's settings for the length of one test. */
async function settings(values: Row): Promise<void> {
  onTestFinished(async () => {
    await backend.sql('delete from rn_distributor_settings where distributor_id = $1', [distributor])
  })
  await make('rn_distributor_settings', values)
}
const aLine = (values: Row = {}) => make('rn_account_products', { account_id: store.id, part_no: 'K7-5', ...values })
const anArrival = () =>
  make('rn_special_orders', {
    account_id: store.id,
    part_no: 'K7-5',
    qty: 12,
    requested_by: rep.id,
    approved_at: now(),
    fulfilled_at: now(),
  })

/** A request of each kind for the present store. `brings`: what its approval has to set. `final`: why the approval can't be taken back. */
const kinds: Record<string, { row: () => Promise<Row>; brings?: (id: string) => Promise<Row>; final?: string }> = {
  rn_special_orders: { row: async () => ({ account_id: store.id, part_no: 'K7-5', qty: 2 }) },
  rn_special_order_turndowns: {
    row: async () => ({ special_order_id: (await anArrival()).id }),
    final: 'A turned-down special order stays closed. Raise a new request for the part.',
  },
  rn_time_off: { row: async () => ({ territory_id: north.id, from_date: '2026-10-05', to_date: '2026-10-07' }) },
  rn_spiff_changes: {
    row: async () => ({
      account_id: store.id,
      account_product_id: (await aLine({ part_no: randomUUID() })).id,
      part_no: 'K7-5',
      new_advisor: 2,
    }),
  },
  rn_token_changes: { row: async () => ({ account_id: store.id, colour: 'black', new_value: 0.6 }) },
  rn_term_changes: { row: async () => ({ account_id: store.id, new_terms: 'COD' }) },
  rn_account_requests: {
    row: async () => ({ territory_id: north.id, name: 'Corner Garage' }),
    brings: async id => ({ account_id: (await aStore(backend, north, { id })).id, account_no: '0042' }),
    final: 'An approved account is retired from its own page, not taken back here.',
  },
  rn_login_requests: {
    row: async () => ({ account_id: store.id, email: 'sam@example.com', role: 'parts' }),
    brings: async () => ({ login_user_id: (await login('parts', { dealer_id: store.id })).id }),
    final: 'A store login is removed under Users, not taken back here.',
  },
}

test.each(Object.entries(kinds))(
  '%s: asked, decided once, by somebody else, and taken back',
  async (table, { row, brings, final }) => {
    const longAgo = '2001-01-01T00:00:00+00:00'
    const request = await asked(table, {
      ...(await row()),
      status: 'approved',
      raised_by: boss.id,
      requested_at: longAgo,
      approved_at: longAgo,
      approved_by: boss.id,
      revoked_at: longAgo,
    })
    expect(request).toMatchObject({
      status: 'requested',
      territory_id: north.id,
      requested_by: rep.id,
      raised_by: rep.id,
      approved_at: null,
      approved_by: null,
      declined_at: null,
      revoked_at: null,
      ...('account_name' in request ? { account_name: store.name } : {}),
    })
    expect(request.requested_at > longAgo).toBe(true)

    expect(await approve(rep, table, request.id)).toBe('Your role may not decide this kind of request.')
    expect(await decline(rep, table, request.id)).toBe('Your role may not decide this kind of request.')
    expect(await takeBack(admin, table, request.id)).toBe('There is no approval to take back.')
    expect(await approve(stranger, table, request.id)).toEqual([])

    const made = (await brings?.(request.id)) ?? {}
    const decided = { status: 'approved', requested_by: rep.id, approved_by: admin.id, ...made }
    expect(
      await change(admin, table, request.id, {
        approved_at: longAgo,
        approved_by: boss.id,
        requested_by: boss.id,
        ...made,
      }),
    ).toMatchObject([decided])
    expect(
      await backend.sql(
        `
    select approved_at > now() - interval '1 minute' as clocked, updated_at > requested_at as moved
    from ${table} where id = $1`,
        [request.id],
      ),
    ).toEqual([{ clocked: true, moved: true }])
    expect(await approve(boss, table, request.id, made)).toBe('This request has already been decided.')
    expect(await decline(boss, table, request.id)).toBe('This request has already been decided.')

    expect(await takeBack(rep, table, request.id)).toBe('Only a distributor admin takes an approval back.')
    if (final) expect(await takeBack(boss, table, request.id)).toBe(final)
    else {
      expect(await takeBack(boss, table, request.id)).toMatchObject([
        { status: 'revoked', approved_by: admin.id, revoked_by: boss.id, revoke_reason: 'a slip' },
      ])
      expect(await takeBack(boss, table, request.id)).toBe('There is no approval to take back.')
    }

    store = await aStore(backend, north)
    const own = await asked(table, await row(), admin)
    expect(await approve(admin, table, own.id, made)).toBe('You raised this one, so somebody else has to approve it.')
    expect(await decline(admin, table, own.id)).toMatchObject([
      { status: 'declined', declined_by: admin.id, decline_reason: 'no room', approved_at: null },
    ])
  },
)

test('of two who decide at once the second is told', async () => {
  for (let round = 0; round < 5; round++) {
    const { id } = await asked('rn_time_off', await kinds.rn_time_off!.row())
    const answers = await Promise.all([
      approve(admin, 'rn_time_off', id),
      decline(boss, 'rn_time_off', id),
      approve(boss, 'rn_time_off', id),
    ])
    // An approval in the very millisecond of the first decision would write the same moment again. That changes nothing, so no row comes back.
    const told = answers.filter(answer => answer === 'This request has already been decided.' || !answer.length)
    expect([answers.length, told.length]).toEqual([3, 2])
  }
})

test('who decides for figures that were corrected meanwhile is told', async () => {
  const corrected = {
    rn_special_orders: { qty: 40 },
    rn_spiff_changes: { new_advisor: 25 },
    rn_token_changes: { new_value: 6 },
    rn_term_changes: { new_terms: 'Net 90' },
  }
  for (const [table, correction] of Object.entries(corrected)) {
    const { id } = await asked(table, await kinds[table]!.row())
    const seen = async () =>
      (await admin.client.from('rn_open_requests').select('updated_at').eq('id', id).single()).data as Row
    const before = await seen()
    await change(rep, table, id, correction)
    expect(await approve(admin, table, id, before), table).toBe(
      'This request has been changed since you read it. Look at it again, then decide.',
    )
    expect(await approve(admin, table, id, await seen()), table).toMatchObject([{ ...correction, status: 'approved' }])
    expect(await approve(admin, table, id, before), table).toBe('This request has already been decided.')
  }
})

test("a request is asked under one's own login, for a store or territory in reach", async () => {
  const order = await kinds.rn_special_orders!.row()
  const off = await kinds.rn_time_off!.row()
  expect(await ask(stranger, 'rn_special_orders', order)).toBe('That store is outside your reach.')
  expect(await ask(stranger, 'rn_time_off', off)).toBe('That territory is outside your reach.')
  expect(await ask(await login('manager', { dealer_id: store.id }), 'rn_special_orders', order)).toBe(
    'That store is outside your reach.',
  )
  expect(await ask(rep, 'rn_special_orders', { ...order, requested_by: colleague.id })).toBe(
    'This can only be recorded under your own login.',
  )
  expect(await ask(admin, 'rn_time_off', { ...off, requested_by: rep.id })).toBe(
    'This can only be recorded under your own login.',
  )

  const { id: visit_id } = await aCall(backend, await aStore(backend, south))
  expect(await ask(rep, 'rn_special_orders', { ...order, visit_id })).toBe('That visit was at another store.')

  // An admin enters a special order for a rep, and may then approve it.
  const entered = await asked('rn_special_orders', { ...order, requested_by: rep.id }, admin)
  expect(entered).toMatchObject({ requested_by: rep.id, raised_by: admin.id })
  expect(await approve(admin, 'rn_special_orders', entered.id)).toMatchObject([{ status: 'approved' }])
  const elsewhere = await backend.login({ role: 'fieldhand', distributor_id: (await aDistributor(backend)).id })
  expect(await ask(admin, 'rn_special_orders', { ...order, requested_by: elsewhere.id })).toBe(
    'This can only be recorded under your own login.',
  )
})

test('what waits is corrected and withdrawn, what is decided stays without a word', async () => {
  const only = 'Only the person who asked or a distributor admin can change this request.'
  const order = await asked('rn_special_orders', { account_id: store.id, part_no: 'K7-5', qty: 2 })
  expect(await change(colleague, 'rn_special_orders', order.id, { qty: 3 })).toBe(only)
  expect(await withdraw(colleague, 'rn_special_orders', order.id)).toEqual([])
  expect(
    await change(rep, 'rn_special_orders', order.id, { qty: 3, note: 'soon', part_no: 'Z9', account_id: null }),
  ).toMatchObject([{ qty: 3, note: 'soon', part_no: 'K7-5', account_id: store.id }])
  expect(await change(admin, 'rn_special_orders', order.id, { needed_by: '2026-10-05' })).toMatchObject([
    { qty: 3, needed_by: '2026-10-05', status: 'requested' },
  ])
  await approve(admin, 'rn_special_orders', order.id)
  expect(await change(rep, 'rn_special_orders', order.id, { qty: 3, needed_by: '2026-10-05', note: 'soon' })).toEqual(
    [],
  )
  expect(await withdraw(rep, 'rn_special_orders', order.id)).toEqual([])
  expect(await withdraw(admin, 'rn_special_orders', order.id)).toHaveLength(1)

  // Requests that come from saving the store's record. A colleague who saves the same store can change or withdraw them.
  const shared = {
    rn_spiff_changes: { new_advisor: null },
    rn_token_changes: { new_value: 0.7 },
    rn_term_changes: { new_terms: 'Net 30' },
  }
  for (const [table, correction] of Object.entries(shared)) {
    const first = await asked(table, await kinds[table]!.row())
    expect(await change(colleague, table, first.id, correction)).toMatchObject([
      { ...correction, status: 'requested', requested_by: rep.id },
    ])
    expect(await withdraw(stranger, table, first.id)).toEqual([])
    expect(await withdraw(colleague, table, first.id)).toHaveLength(1)
    const second = await asked(table, await kinds[table]!.row())
    await decline(admin, table, second.id)
    expect(await change(rep, table, second.id, correction)).toEqual([])
    expect(await withdraw(rep, table, second.id)).toEqual([])
  }

  for (const table of ['rn_time_off', 'rn_login_requests', 'rn_special_order_turndowns', 'rn_account_requests']) {
    const { id } = await asked(table, await kinds[table]!.row())
    expect(
      await change(rep, table, id, table === 'rn_account_requests' ? { name: 'Else' } : { decline_reason: 'mine' }),
    ).toEqual([])
    expect(await withdraw(colleague, table, id)).toEqual([])
    await decline(admin, table, id)
    // A declined request for a new account can be deleted by the rep who made it. Other declined requests stay.
    expect(await withdraw(rep, table, id)).toHaveLength(table === 'rn_account_requests' ? 1 : 0)
  }
})

test('an approved incentive change is in force on the shelf line until it is taken back', async () => {
  const line = await aLine({ advisor_incentive: 2, tech_incentive: 1 })
  const figures = async () =>
    (
      await backend.sql(
        `
    select advisor_incentive::float as advisor, tech_incentive::float as tech, alt_incentive::float as alt
    from rn_account_products where id = $1`,
        [line.id],
      )
    )[0]
  const row = {
    account_id: store.id,
    account_product_id: line.id,
    part_no: 'K7-5',
    new_advisor: 2.5,
    old_tech: 1,
    new_tech: null,
    new_alt: 0.5,
  }
  const request = await asked('rn_spiff_changes', { ...row, old_advisor: 99 })
  expect(request).toMatchObject({ old_advisor: 2, old_tech: 1, old_alt: null })
  expect(await ask(colleague, 'rn_spiff_changes', row)).toMatch(/duplicate/)
  expect(await figures()).toEqual({ advisor: 2, tech: 1, alt: null })
  await approve(admin, 'rn_spiff_changes', request.id)
  expect(await figures()).toEqual({ advisor: 2.5, tech: null, alt: 0.5 })
  await takeBack(admin, 'rn_spiff_changes', request.id)
  expect(await figures()).toEqual({ advisor: 2, tech: 1, alt: null })

  const declined = await asked('rn_spiff_changes', row)
  await decline(admin, 'rn_spiff_changes', declined.id)
  expect(await figures()).toEqual({ advisor: 2, tech: 1, alt: null })
  const open = await asked('rn_spiff_changes', row)
  await rep.client.from('rn_account_products').delete().eq('id', line.id)
  const left = await backend.sql('select id, account_product_id from rn_spiff_changes where account_id = $1', [
    store.id,
  ])
  expect(left.map(({ id }) => id)).not.toContain(open.id)
  expect(left).toHaveLength(2)
  expect(left.every(({ account_product_id }) => account_product_id === null)).toBe(true)

  const elsewhere = await aLine({ account_id: (await aStore(backend, south)).id })
  expect(await ask(rep, 'rn_spiff_changes', { ...row, account_product_id: elsewhere.id })).toBe(
    "That part is not on this store's shelf.",
  )
})

test('an approval that is taken back gives back only what nobody has set since, and says what it left alone', async () => {
  const line = await aLine({ advisor_incentive: 2, tech_incentive: 1 })
  await make('rn_account_settings', { account_id: store.id, terms: 'Net 15' })
  const approved = async (table: string, row: Row) => {
    const { id } = await asked(table, { account_id: store.id, ...row })
    await approve(admin, table, id)
    return async () => ((await takeBack(admin, table, id)) as Row[])[0]!.kept
  }
  const figures = { account_product_id: line.id, part_no: 'K7-5', new_advisor: 2.5, new_tech: 1.5, new_alt: null }
  const spiff = await approved('rn_spiff_changes', figures)
  const terms = await approved('rn_term_changes', { new_terms: 'Net 30' })
  const token = await approved('rn_token_changes', { colour: 'red', new_value: 0.5 })
  await backend.sql('update rn_account_products set advisor_incentive = 3 where id = $1', [line.id])
  await backend.sql(`update rn_account_settings set terms = 'Cash' where account_id = $1`, [store.id])
  await admin.client.rpc('rn_token_set', { p_account: store.id, p_colour: 'red', p_value: 1.1 })

  expect([await spiff(), await terms(), await token()]).toEqual(['advisor $3.00', 'Cash', '$1.10 a token'])
  const stands = `
    select l.advisor_incentive::float as advisor, l.tech_incentive::float as tech, s.terms, r.unit_value::float as token
    from rn_account_products l join rn_account_settings s using (account_id) join rn_spiff_rates r using (account_id) where l.id = $1`
  expect(await backend.sql(stands, [line.id])).toEqual([{ advisor: 3, tech: 1, terms: 'Cash', token: 1.1 }])

  // The terms were changed while the request waited. When the approval is taken back, these terms come back.
  const { id } = await asked('rn_term_changes', { account_id: store.id, new_terms: 'Net 30' })
  await backend.sql(`update rn_account_settings set terms = 'COD' where account_id = $1`, [store.id])
  await approve(admin, 'rn_term_changes', id, { old_terms: 'COD' })
  await takeBack(admin, 'rn_term_changes', id)
  expect((await backend.sql(stands, [line.id]))[0]!.terms).toBe('COD')
})

test('only what was changed is asked for, and an approval names what stands by then', async () => {
  const { id } = await aLine({ advisor_incentive: 2, tech_incentive: 1, alt_incentive: 1 })
  await make('rn_account_settings', { account_id: store.id, terms: 'Net 30' })
  await make('rn_spiff_rates', { colour: 'red', unit_value: 1, payout_type: 'Ford', method: 'card', funded_by: 'oem' })
  const read = { old_advisor: 2, old_tech: 1, old_alt: 1 }
  const spiff = { account_product_id: id, part_no: 'K7-5', ...read, new_advisor: 2.5, new_tech: 1, new_alt: 1 }
  const requests = {
    rn_spiff_changes: await asked('rn_spiff_changes', { account_id: store.id, ...spiff }),
    rn_token_changes: await asked('rn_token_changes', { account_id: store.id, colour: 'red', new_value: 1.5 }),
    rn_term_changes: await asked('rn_term_changes', { account_id: store.id, new_terms: 'Net 15' }),
  }
  const queue = async (request: Row) =>
    (await admin.client.from('rn_open_requests').select('summary, stands, since').eq('id', request.id)).data![0]!
  expect((await queue(requests.rn_spiff_changes)).since).toBeNull()

  // The office has set the same figures to other values meanwhile, and one that nobody asked about.
  await backend.sql('update rn_account_products set advisor_incentive = 3, tech_incentive = 1.75 where id = $1', [id])
  await backend.sql(`update rn_account_settings set terms = 'COD' where account_id = $1`, [store.id])
  await backend.sql('update rn_spiff_rates set unit_value = 2 where distributor_id = $1', [distributor])
  const reads = {
    rn_spiff_changes: ['K7-5 · advisor $3.00 → $2.50', 'advisor $2.00'],
    rn_token_changes: ['red tokens $2.00 → $1.50', '$1.00'],
    rn_term_changes: ['terms COD → Net 15', 'Net 30'],
  }
  for (const [table, request] of Object.entries(requests)) {
    const { summary, since, stands } = await queue(request)
    expect([summary, since]).toEqual(reads[table as keyof typeof reads])
    expect(await approve(admin, table, request.id)).toBe(
      'What this would change has been set since you read it. Look at it again, then decide.',
    )
    expect(await approve(admin, table, request.id, stands as Row)).toMatchObject([
      { status: 'approved', ...(stands as Row) },
    ])
  }
  const sharesOf = `select advisor_incentive::float as advisor, tech_incentive::float as tech, alt_incentive::float as alt
    from rn_account_products where id = $1`
  expect(await backend.sql(sharesOf, [id])).toEqual([{ advisor: 2.5, tech: 1.75, alt: 1 }])
  await takeBack(admin, 'rn_spiff_changes', requests.rn_spiff_changes.id)
  expect(await backend.sql(sharesOf, [id])).toEqual([{ advisor: 3, tech: 1.75, alt: 1 }])

  // Once a request is corrected, it compares with the figures that are in force by then.
  const again = await asked('rn_spiff_changes', {
    account_id: store.id,
    ...spiff,
    old_advisor: 3,
    old_tech: 1.75,
    new_tech: 1.75,
  })
  await backend.sql('update rn_account_products set advisor_incentive = 4 where id = $1', [id])
  const typed = { old_advisor: 4, new_advisor: 4, old_alt: 1, new_alt: null }
  expect(await change(rep, 'rn_spiff_changes', again.id, typed)).toMatchObject([{ old_advisor: 4, new_advisor: 4 }])
  expect(await queue(again)).toMatchObject({ summary: 'K7-5 · alt $1.00 → —', since: null })
})

test('a token value is paid at the store for both colours of its pair, until the store follows the distributor again', async () => {
  for (const [colour, unit_value] of [
    ['black', 0.5],
    ['platinum', 0.5],
    ['orange', 0.25],
  ]) {
    await make('rn_spiff_rates', { colour, unit_value, payout_type: 'Spiff', method: 'cash', funded_by: 'account' })
  }
  for (const [colour, rate] of [
    ['black', 0.5],
    ['orange', 0.25],
  ]) {
    await make('rn_account_spiff_columns', {
      account_id: store.id,
      kind: 'token',
      staff_group: 'technician',
      colour,
      rate,
    })
  }
  const paid = async () => ({
    own: await backend.sql(
      `
      select colour, unit_value::float as worth, payout_type, method, funded_by, note
      from rn_spiff_rates where account_id = $1 order by colour`,
      [store.id],
    ),
    columns: (
      await backend.sql('select rate from rn_account_spiff_columns where account_id = $1 order by colour', [store.id])
    ).map(({ rate }) => Number(rate)),
  })
  const own = (colour: string, worth: number) => ({
    colour,
    worth,
    payout_type: 'Spiff',
    method: 'cash',
    funded_by: 'account',
    note: 'set on the account by Ada',
  })
  const value = async (colour: string, new_value: number) =>
    asked('rn_token_changes', { account_id: store.id, colour, new_value })

  const first = await value('black', 0.6)
  expect(first).toMatchObject({ old_value: 0.5 })
  await approve(admin, 'rn_token_changes', first.id)
  expect(await paid()).toEqual({ own: [own('black', 0.6), own('platinum', 0.6)], columns: [0.6, 0.25] })

  const second = await value('platinum', 0.7)
  expect(second).toMatchObject({ old_value: 0.6 })
  await approve(boss, 'rn_token_changes', second.id)
  expect(await paid()).toEqual({ own: [own('black', 0.7), own('platinum', 0.7)], columns: [0.7, 0.25] })
  await takeBack(boss, 'rn_token_changes', second.id)
  expect(await paid()).toEqual({ own: [own('black', 0.6), own('platinum', 0.6)], columns: [0.6, 0.25] })
  await takeBack(boss, 'rn_token_changes', first.id)
  expect(await paid()).toEqual({ own: [], columns: [0.5, 0.25] })

  // Tokens come in pairs of colours. The distributor has no value for the other colour of this pair.
  const orange = await value('orange', 0.3)
  await approve(admin, 'rn_token_changes', orange.id)
  expect(await paid()).toEqual({ own: [own('orange', 0.3)], columns: [0.5, 0.3] })
})

test("approved terms stand in the store's settings, which are made when they are missing", async () => {
  const terms = async () =>
    (await backend.sql('select terms from rn_account_settings where account_id = $1', [store.id])).map(row => row.terms)
  const first = await asked('rn_term_changes', { account_id: store.id, new_terms: 'COD' })
  expect(await ask(colleague, 'rn_term_changes', { account_id: store.id, new_terms: 'Check' })).toMatch(/duplicate/)
  await approve(admin, 'rn_term_changes', first.id)
  expect(await terms()).toEqual(['COD'])
  const second = await asked('rn_term_changes', { account_id: store.id, new_terms: 'Net 30' })
  expect(second).toMatchObject({ old_terms: 'COD' })
  await approve(admin, 'rn_term_changes', second.id)
  expect(await terms()).toEqual(['Net 30'])
  await takeBack(admin, 'rn_term_changes', second.id)
  expect(await terms()).toEqual(['COD'])
})

test('an admin without any capability still takes approvals back, and the old figures pass the gates of their tables', async () => {
  const line = await aLine({ advisor_incentive: 2 })
  await settings({ spiff_approval: true })
  await make('rn_account_settings', { account_id: store.id, terms: 'COD' })
  await make('rn_spiff_rates', { account_id: store.id, colour: 'red', unit_value: 1, method: 'card', funded_by: 'oem' })
  const figures = async () =>
    (
      await backend.sql(
        `
    select advisor_incentive::float as advisor, terms, unit_value::float as token
    from rn_account_products p join rn_account_settings using (account_id) join rn_spiff_rates using (account_id) where p.id = $1`,
        [line.id],
      )
    )[0]
  const requests: [string, Row][] = [
    ['rn_spiff_changes', { account_id: store.id, account_product_id: line.id, part_no: 'K7-5', new_advisor: 3 }],
    ['rn_term_changes', { account_id: store.id, new_terms: 'Net 30' }],
    ['rn_token_changes', { account_id: store.id, colour: 'red', new_value: 1.5 }],
  ]
  const approved = await Promise.all(
    requests.map(async ([table, row]) => {
      const { id } = await asked(table, row)
      await approve(admin, table, id)
      return [table, id] as const
    }),
  )
  expect(await figures()).toEqual({ advisor: 3, terms: 'Net 30', token: 1.5 })
  const granted = await backend.sql(
    `delete from rn_role_capabilities where role = 'distributor_admin' returning capability`,
  )
  onTestFinished(() =>
    aGrant(backend, distributor, 'distributor_admin', ...granted.map(({ capability }) => capability as string)),
  )
  for (const [table, id] of approved) expect(await takeBack(boss, table, id)).toMatchObject([{ status: 'revoked' }])
  expect(await figures()).toEqual({ advisor: 2, terms: 'COD', token: 1 })
})

test('a new account is made by its approval: not by a second one, nor where somebody else has declined', async () => {
  const open = async (who: Login, { id, updated_at }: Row, more: Row = {}) => {
    const given = { p_id: id, p_seen: updated_at, p_account_no: '83800', p_settings: { terms: 'COD' }, ...more }
    const contacts = [{ role_label: 'Owner', name: 'Olga', sort: 0 }]
    const { data, error } = await who.client.rpc('rn_account_approve', { p_contacts: contacts, ...given })
    return error?.message ?? data
  }
  const stands = (id: string) =>
    backend.sql(
      `select a.name, s.terms, c.name as contact, r.status, r.account_no from accounts a join rn_account_requests r on r.id = a.id
      join rn_account_settings s on s.account_id = a.id join rn_account_contacts c on c.account_id = a.id where a.id = $1`,
      [id],
    )
  const wanted = (name: string) => asked('rn_account_requests', { territory_id: north.id, name })
  const [fern, gale, ferns] = [await wanted(' Fern Auto'), await wanted('Gale Auto'), await wanted('fern  AUTO')]

  expect(await open(rep, fern)).toBe('Your role may not decide this kind of request.')
  expect(await open(admin, { ...fern, updated_at: '2026-01-01T00:00Z' })).toMatch(/changed since you read it/)
  expect(await stands(fern.id)).toEqual([])
  for (let press = 0; press < 2; press++) expect(await open(admin, fern)).toEqual({ account_no: '83800' })
  expect(await open(boss, fern)).toBe('This request has already been decided.')
  expect(await stands(fern.id)).toEqual([
    { name: 'Fern Auto', terms: 'COD', contact: 'Olga', status: 'approved', account_no: '83800' },
  ])
  expect(await open(admin, ferns)).toBe(
    '"Fern Auto" already exists on this territory. Decline this request, or rename that account first.',
  )

  const no = 'update rn_account_requests set declined_at = now() where id = $1'
  const late = await whileUncommitted(backend, boss, no, [gale.id], () => open(admin, gale))
  expect([late, await stands(gale.id)]).toEqual(['This request has already been decided.', []])
})

test('a new account is made, too, where the price list and the type that were asked for are gone', async () => {
  const list = await make('rn_price_lists', { name: 'Fleet' })
  const kept = await make('rn_account_types', { name: 'Fleet' })
  const asks = [
    { terms: 'COD', price_list_id: randomUUID(), account_type_id: kept.id },
    { terms: 'COD', price_list_id: list.id, account_type_id: randomUUID() },
  ]
  const made: Row[] = []
  for (const [nth, p_settings] of asks.entries()) {
    const { id, updated_at } = await asked('rn_account_requests', { territory_id: north.id, name: `Fleet ${nth}` })
    const given = { p_id: id, p_seen: updated_at, p_account_no: null, p_settings, p_contacts: [] }
    await admin.client.rpc('rn_account_approve', given).throwOnError()
    const settings = 'select terms, price_list_id, account_type_id from rn_account_settings where account_id = $1'
    made.push(...(await backend.sql(settings, [id])))
  }
  expect(made).toEqual([
    { ...asks[0], price_list_id: null },
    { ...asks[1], account_type_id: null },
  ])
})

test('nobody asks for a new account under the id of one that is on file', async () => {
  const far = await aStore(backend, south)
  const row = { id: far.id, territory_id: north.id, name: 'Fern Motors' }
  expect(await ask(rep, 'rn_account_requests', row)).toBe('An account is on file under this id already.')
})

test('what an approval creates has to be named with it', async () => {
  const account = await asked('rn_account_requests', {
    territory_id: north.id,
    name: 'Corner Garage',
    account_id: store.id,
  })
  expect(account.account_id).toBeNull()
  const abroad = await aTerritory(backend, (await aDistributor(backend)).id)
  for (const made of [{}, { account_id: (await aStore(backend, abroad)).id }]) {
    expect(await approve(admin, 'rn_account_requests', account.id, made)).toBe(
      'An approval of a new account has to name the account that was created.',
    )
  }

  const request = await asked('rn_login_requests', { account_id: store.id, email: 'sam@example.com', role: 'advisor' })
  for (const made of [{}, { login_user_id: rep.id }]) {
    expect(await approve(admin, 'rn_login_requests', request.id, made)).toBe(
      'An approval of a store login has to name the login that was created.',
    )
  }
  expect(
    await ask(rep, 'rn_login_requests', { account_id: store.id, email: 'sam@example.com', role: 'parts' }),
  ).toMatch(/rn_login_requests_one_open/)
  expect(
    await ask(rep, 'rn_login_requests', { account_id: store.id, email: 'kim@example.com', role: 'distributor_admin' }),
  ).toMatch(/check constraint/)
})

test('a special order is marked filled once approved, and only the database says which document carries it', async () => {
  const early = { fulfilled_at: now(), invoiced_at: now(), refused_at: now() }
  const order = await asked('rn_special_orders', { account_id: store.id, part_no: 'K7-5', qty: 2, ...early })
  expect(order).toMatchObject({
    status: 'requested',
    fulfilled_at: null,
    invoiced_at: null,
    refused_at: null,
    is_test: false,
  })
  const fill = (who: Login) => change(who, 'rn_special_orders', order.id, { fulfilled_at: now() })
  expect(await fill(admin)).toBe('Only an approved special order can be marked filled.')
  await approve(admin, 'rn_special_orders', order.id)
  expect(await fill(rep)).toBe('Your role may not decide this kind of request.')
  expect(await fill(boss)).toMatchObject([{ status: 'fulfilled', fulfilled_by: boss.id, approved_by: admin.id }])
  expect(await takeBack(admin, 'rn_special_orders', order.id)).toBe('There is no approval to take back.')
  const paper = await make('rn_invoices', { account_id: store.id, kind: 'product', doc_date: '2026-10-05' })
  expect(await change(rep, 'rn_special_orders', order.id, { invoiced_at: now(), invoice_id: paper.id })).toMatchObject([
    { id: order.id, status: 'fulfilled', invoiced_at: null, invoice_id: null },
  ])
})

test("a turn-down closes an arrived order, at once where the rep's word is enough", async () => {
  const missing = 'This special order has not arrived, so there is nothing to turn down.'
  const refused = async (id: string) =>
    (
      await backend.sql('select refused_at is not null as refused, status from rn_special_orders where id = $1', [id])
    )[0]
  const waiting = await asked('rn_special_orders', { account_id: store.id, part_no: 'K7-5', qty: 2 })
  expect(await ask(rep, 'rn_special_order_turndowns', { special_order_id: waiting.id })).toBe(missing)

  const arrival = await anArrival()
  const asking = await asked('rn_special_order_turndowns', { special_order_id: arrival.id, reason: 'sold the lift' })
  expect(asking).toMatchObject({ status: 'requested', account_id: store.id, part_no: 'K7-5', qty: 12 })
  expect(await ask(colleague, 'rn_special_order_turndowns', { special_order_id: arrival.id })).toMatch(/duplicate/)
  expect(await ask(stranger, 'rn_special_order_turndowns', { special_order_id: arrival.id })).toBe(
    'That store is outside your reach.',
  )
  await decline(admin, 'rn_special_order_turndowns', asking.id)
  expect(await refused(arrival.id)).toEqual({ refused: false, status: 'fulfilled' })
  const again = await asked('rn_special_order_turndowns', { special_order_id: arrival.id })
  await approve(admin, 'rn_special_order_turndowns', again.id)
  expect(await refused(arrival.id)).toEqual({ refused: true, status: 'fulfilled' })
  expect(await ask(rep, 'rn_special_order_turndowns', { special_order_id: arrival.id })).toBe(missing)

  await settings({ special_order_turn_down: 'rep', proving_mode: true })
  const second = await anArrival()
  expect(second.is_test).toBe(true)
  const first = await asked('rn_special_order_turndowns', { special_order_id: second.id })
  expect(first).toMatchObject({ status: 'approved', approved_by: rep.id })
  // The answer was lost, so the same request is sent again.
  expect(await ask(rep, 'rn_special_order_turndowns', { id: first.id, special_order_id: second.id })).toMatch(
    /duplicate/,
  )
  expect(await refused(second.id)).toEqual({ refused: true, status: 'fulfilled' })
})

test('a store that takes what it was about to turn down has turned down only the rest', async () => {
  const arrivals = [await anArrival(), await anArrival()]
  for (const { id } of arrivals) await asked('rn_special_order_turndowns', { special_order_id: id })
  const { id: invoice_id } = await aDocument(backend, store)
  await make('rn_invoice_lines', { invoice_id, part_no: 'K7-5', qty: 17 })
  await backend.sql(`update rn_invoices set status = 'issued' where id = $1`, [invoice_id])
  const { data } = await admin.client.from('rn_special_order_turndowns').select('id, qty').eq('account_id', store.id)
  expect(data).toMatchObject([{ qty: 7 }])
  await approve(admin, 'rn_special_order_turndowns', data![0]!.id)
  const orders = `select qty::int, invoice_id is not null as billed, refused_at is not null as refused
    from rn_special_orders where account_id = $1 order by qty`
  expect(await backend.sql(orders, [store.id])).toEqual([
    { qty: 5, billed: true, refused: false },
    { qty: 7, billed: false, refused: true },
    { qty: 12, billed: true, refused: false },
  ])
})

test('each kind of request has its words, and is asked for in these tests', async () => {
  const tables = await backend.sql(
    `select tgrelid::regclass::text as name from pg_trigger where tgfoid = 'private.request_guard'::regproc order by 1`,
  )
  const names = tables.map(({ name }) => name as string)
  expect(Object.values(REQ_TABLE).toSorted()).toEqual(names)
  expect(Object.keys(kinds).toSorted()).toEqual(names)
})

test('each role sees, in the queue and in the tables, what it may', async () => {
  const place = await aTerritory(backend, distributor)
  store = await aStore(backend, place)
  const elsewhere = await aStore(backend, south)
  const runner = await login('fieldhand', { territory_id: place.id })
  for (const [table, { row }] of Object.entries(kinds)) {
    const values = await row()
    await asked(table, 'territory_id' in values ? { ...values, territory_id: place.id } : values, runner)
  }
  const all = Object.keys(REQ_KIND).toSorted()
  const queue = async (who: Login) => {
    const { data, error } = await who.client.from('rn_open_requests').select('kind').eq('territory_id', place.id)
    expect(error).toBeNull()
    return data!.map(({ kind }) => kind as string).toSorted()
  }
  const overseer = await login('sales_manager')
  await make('role_assignments', {
    person_id: overseer.id,
    role: 'sales_manager',
    scope_kind: 'territory',
    scope_id: place.id,
  })
  await aGrant(backend, distributor, 'driver', 'build_stock_order')
  const cases: [string, Login, string[]][] = [
    ['admin', admin, all],
    ['asker', runner, all],
    ['manager of the territory', overseer, all],
    ['manager of another', await login('sales_manager', { territory_id: south.id }), []],
    ['rep of another', stranger, []],
    ['warehouse', await login('warehouse_manager'), ['special_order']],
    ['who builds stock orders', await login('driver'), ['special_order']],
    ['the store itself', await login('manager', { dealer_id: store.id }), []],
    [
      'another distributor',
      await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id }),
      [],
    ],
    ['retired', await login('distributor_admin', { retired_at: now() }), []],
  ]
  for (const [who, login, kinds] of cases) expect([who, await queue(login)]).toEqual([who, kinds])

  // A manager can decide a request that they can read, if their role has the capability for it.
  const { data: off } = await overseer.client.from('rn_time_off').select('id').eq('territory_id', place.id).single()
  expect(await approve(overseer, 'rn_time_off', off!.id)).toMatchObject([{ status: 'approved' }])

  // The asker keeps sight of a request whose store has moved on; the new territory's rep gains it.
  await backend.sql('update accounts set territory_id = $1 where id = $2', [elsewhere.territory_id, store.id])
  expect(await queue(runner)).toHaveLength(7)
  expect(await queue(stranger)).toHaveLength(6)
})

test('the queue says in one line what is asked', async () => {
  await backend.sql('delete from rn_spiff_rates')
  await make('rn_spiff_rates', { colour: 'black', unit_value: 0.5, method: 'cash', funded_by: 'account' })
  await make('rn_account_settings', { account_id: store.id, terms: 'Net 30' })
  const spiff = async (values: Row) => {
    const { id: account_id } = await aStore(backend, north)
    const line = await aLine({ account_id, advisor_incentive: 2, tech_incentive: 1, alt_incentive: 1 })
    return {
      account_id,
      account_product_id: line.id,
      // The database replaces this number by the one of the shelf line.
      part_no: 'K9',
      new_advisor: 2,
      new_tech: 1,
      new_alt: 1,
      ...values,
    }
  }
  const order = { account_id: store.id, part_no: 'K7-5' }
  const off = { territory_id: north.id, from_date: '2026-10-05', to_date: '2026-10-07' }
  const account = { territory_id: north.id, name: 'Corner Garage' }
  const address = { address: '12 Main St', city: 'Provo', state: 'UT' }
  const person = { account_id: store.id, email: 'sam@example.com' }
  const cases: [string, Row, string][] = [
    ['rn_special_orders', { ...order, qty: 12, description: 'Fuel cleaner' }, '12 × K7-5 — Fuel cleaner'],
    ['rn_special_orders', { ...order, qty: 0.5 }, '0.5 × K7-5'],
    [
      'rn_special_order_turndowns',
      { special_order_id: (await anArrival()).id, reason: 'sold the lift' },
      '12 × K7-5 turned down — sold the lift',
    ],
    ['rn_special_order_turndowns', { special_order_id: (await anArrival()).id }, '12 × K7-5 turned down'],
    ['rn_time_off', { ...off, reason: 'wedding' }, '10/05/2026 – 10/07/2026 · wedding'],
    ['rn_time_off', { ...off, to_date: '2026-10-05' }, '10/05/2026'],
    [
      'rn_spiff_changes',
      await spiff({ new_advisor: 2.5, new_tech: 1.25 }),
      'K7-5 · advisor $2.00 → $2.50 · tech $1.00 → $1.25',
    ],
    ['rn_spiff_changes', await spiff({ old_alt: 1, new_alt: null }), 'K7-5 · alt $1.00 → —'],
    [
      'rn_token_changes',
      { account_id: store.id, colour: 'black', new_value: 0.6 },
      'black/platinum tokens $0.50 → $0.60',
    ],
    ['rn_token_changes', { account_id: store.id, colour: 'green', new_value: 0.3 }, 'orange/green tokens — → $0.30'],
    ['rn_term_changes', { account_id: store.id, new_terms: 'COD' }, 'terms Net 30 → COD'],
    ['rn_term_changes', { account_id: (await aStore(backend, north)).id, new_terms: 'COD' }, 'terms (none) → COD'],
    [
      'rn_account_requests',
      { ...account, settings: { ...address, terms: 'Net 30' } },
      '12 Main St, Provo, UT · terms Net 30',
    ],
    ['rn_account_requests', { ...account, settings: { address: null, city: '', terms: null } }, 'name only'],
    ['rn_login_requests', { ...person, role: 'parts' }, 'Parts login for sam@example.com'],
    [
      'rn_login_requests',
      { ...person, email: 'kim@example.com', role: 'manager' },
      'Account manager login for kim@example.com',
    ],
  ]
  for (const [table, row, summary] of cases) {
    const { id } = await asked(table, row)
    const { data } = await admin.client.from('rn_open_requests').select().eq('id', id)
    expect(data).toMatchObject([{ summary, requested_by: rep.id, needed_by: null }])
    if (table === 'rn_account_requests') expect(data![0]!.account_name).toBe('Corner Garage')
  }
  const { count } = await admin.client.from('rn_open_requests').select('*', { count: 'exact', head: true })
  expect(count).toBeGreaterThanOrEqual(cases.length)
})
