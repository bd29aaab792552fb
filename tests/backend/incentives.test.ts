import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, whileUncommitted } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let mine: Row
let north: Row
let south: Row
let admin: Login
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  mine = await aDistributor(backend)
  north = await aTerritory(backend, mine.id)
  south = await aTerritory(backend, mine.id)
  await aGrant(backend, mine.id, 'distributor_admin', 'approve_spiff_change')
  admin = await backend.login({ role: 'distributor_admin', distributor_id: mine.id })
  rep = await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: north.id })
})
afterAll(() => backend?.stop())

const run = (store: Row, values: Row = {}): Row => ({
  distributor_id: store.distributor_id,
  account_id: store.id,
  run_date: '2026-03-04',
  week_ending: '2026-03-06',
  ...values,
})
const line = ({ id: run_id, distributor_id, account_id }: Row, values: Row = {}): Row => ({
  run_id,
  distributor_id,
  account_id,
  payee_name: 'Ann',
  earned: 5,
  paid: 5,
  ...values,
})
const aRun = (store: Row, values?: Row) => aRow(backend, 'rn_spiff_runs', run(store, values))
const aLine = (of: Row, values?: Row) => aRow(backend, 'rn_spiff_lines', line(of, values))

describe('payout runs', () => {
  let store: Row
  let elsewhere: Row
  beforeEach(async () => {
    store = await aStore(backend, north)
    elsewhere = await aStore(backend, south)
  })

  test('a week is saved, read back with its run and its people, and keeps the money of a person who is gone', async () => {
    const person = await aRow(backend, 'rn_account_employees', {
      distributor_id: mine.id,
      account_id: store.id,
      name: 'Ann',
      kind: 'advisor',
      account_number: '0012345678901234',
    })
    const saved = await rep.client.from('rn_spiff_runs').insert(run(store)).select().single()
    expect(saved.data).toMatchObject({ territory_id: north.id, basis: 'counted' })
    const written = await rep.client.from('rn_spiff_lines').insert([
      line(saved.data, {
        employee_id: person.id,
        staff_group: 'advisor',
        paid_for: 'service',
        column_id: randomUUID(),
        earned: 3,
        paid: 3,
      }),
      line(saved.data, {
        payee_name: store.name,
        payee_is_store: true,
        paid_for: 'total',
        payout_type: 'Rebate',
        earned: 40,
        paid: 40,
      }),
    ])
    expect(written.error).toBeNull()

    const week = () =>
      rep.client
        .from('rn_spiff_lines')
        .select(
          'payee_name, paid, territory_id, rn_spiff_runs!inner(week_ending, basis), rn_account_employees(account_number)',
        )
        .eq('rn_spiff_runs.week_ending', '2026-03-06')
        .in('account_id', [store.id])
        .order('payee_name')
        .order('id')
    const of = { territory_id: north.id, rn_spiff_runs: { week_ending: '2026-03-06', basis: 'counted' } }
    expect((await week()).data).toEqual([
      { ...of, payee_name: 'Ann', paid: 3, rn_account_employees: { account_number: '0012345678901234' } },
      { ...of, payee_name: store.name, paid: 40, rn_account_employees: null },
    ])

    await backend.sql('delete from rn_account_employees where id = $1', [person.id])
    expect((await week()).data?.[0]).toMatchObject({ payee_name: 'Ann', paid: 3, rn_account_employees: null })
    await rep.client.from('rn_spiff_runs').delete().eq('id', saved.data.id)
    expect((await week()).data).toEqual([])
  })

  test('a run copied into another week keeps its territory; a new one takes the territory that the store is on by then', async () => {
    const { id: _, created_at: __, updated_at: ___, ...copy } = await aRun(store)
    await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
    const manager = await backend.login({ role: 'sales_manager', distributor_id: mine.id, territory_id: south.id })
    const runs = manager.client.from('rn_spiff_runs')
    expect(
      (
        await runs
          .insert({ ...copy, run_date: '2026-03-11', week_ending: '2026-03-13' })
          .select()
          .single()
      ).data.territory_id,
    ).toBe(north.id)
    expect(
      (
        await runs
          .insert({ ...copy, territory_id: null })
          .select()
          .single()
      ).data.territory_id,
    ).toBe(south.id)
  })

  test('payments move to another run of their store only', async () => {
    const [from, to, other] = [
      await aRun(store),
      await aRun(store, { week_ending: '2026-03-13' }),
      await aRun(elsewhere),
    ]
    const { id } = await aLine(from)
    const move = (into: Row) =>
      admin.client.from('rn_spiff_lines').update({ run_id: into.id }).in('id', [id]).select('id')
    expect((await move(to)).data).toEqual([{ id }])
    expect((await move(other)).error?.message).toBe('These payouts belong to another store.')
    const handed = await admin.client
      .from('rn_spiff_runs')
      .update({ account_id: elsewhere.id })
      .eq('id', to.id)
      .select()
    expect(handed.error?.message).toBe('These payouts belong to another store.')
    const both = admin.client.from('rn_spiff_lines').update({ run_id: other.id, account_id: elsewhere.id }).eq('id', id)
    expect((await both).error?.message).toBe('These payouts belong to another store.')
  })

  test("nobody is paid onto the card of another store's person", async () => {
    const [own, stranger] = await Promise.all(
      [store, elsewhere].map(({ id: account_id }) =>
        aRow(backend, 'rn_account_employees', {
          distributor_id: mine.id,
          account_id,
          name: 'Ann',
          kind: 'advisor',
          account_number: '0012345678901234',
        }),
      ),
    )
    const theirs = 'This person belongs to another store.'
    const week = await aRun(store)
    const lines = admin.client.from('rn_spiff_lines')
    expect((await lines.insert(line(week, { employee_id: stranger!.id }))).error?.message).toBe(theirs)
    const paid = await lines
      .insert(line(week, { employee_id: own!.id }))
      .select('id')
      .single()
    expect((await lines.update({ employee_id: stranger!.id }).eq('id', paid.data!.id)).error?.message).toBe(theirs)
    const people = admin.client.from('rn_account_employees')
    expect((await people.update({ account_id: elsewhere.id }).eq('id', own!.id)).error?.message).toBe(theirs)
  })

  test('the pot adds up a store’s payments and says when it last paid, and whom', async () => {
    const ann = await aRow(backend, 'rn_account_employees', {
      distributor_id: mine.id,
      account_id: store.id,
      name: 'Ann',
      kind: 'advisor',
    })
    const first = await aRun(store)
    await aLine(first, { earned: 7, paid: 7, employee_id: ann.id, payout_type: 'Spiff', method: 'card' })
    // Cash that a rep hands over at the shelf doesn't come out of the store's pot.
    await aLine(first, { earned: 3, paid: 3, payout_type: 'Spiff', method: 'cash' })
    await aLine(await aRun(store, { week_ending: null, run_date: '2026-03-16' }), {
      earned: 2.5,
      paid: 1,
      payout_type: 'Rebate',
    })
    await aLine(await aRun(store, { week_ending: '2026-03-20' }), { earned: 4, paid: 0, employee_id: ann.id })
    const theirs = await aRun(elsewhere)
    await aLine(theirs)
    // NaN would turn every sum that contains it into NaN.
    expect((await admin.client.from('rn_spiff_lines').insert(line(theirs, { paid: 'NaN' }))).error?.message).toBe(
      "Paid can't be right: NaN. Check it.",
    )
    const { data } = await rep.client.from('rn_spiff_pot').select()
    expect(data?.filter(pot => pot.account_id === store.id)).toEqual([
      {
        account_id: store.id,
        earned: 16.5,
        paid: 11,
        owed: 5.5,
        last_paid_on: '2026-03-16',
        paid_spiff: 7,
        paid_oem: 1,
        people: { [String(ann.id)]: '2026-03-06' },
      },
    ])
    expect(data?.map(pot => pot.account_id)).not.toContain(elsewhere.id)
  })

  test('whoever does not work the store reads nothing, changes nothing and is told why an insert fails', async () => {
    const theirs = await aRun(elsewhere)
    await aLine(theirs)
    const foreign = await aDistributor(backend)
    const outsiders = [
      rep,
      await backend.login({ role: 'admin', distributor_id: foreign.id }),
      await backend.login({ role: 'warehouse_manager', distributor_id: mine.id }),
      await backend.login({ role: 'manager', distributor_id: mine.id, dealer_id: elsewhere.id }),
    ]
    for (const { client } of outsiders) {
      expect((await client.from('rn_spiff_lines').select().eq('account_id', elsewhere.id)).data).toEqual([])
      const runs = client.from('rn_spiff_runs')
      expect(await runs.update({ week_ending: '2026-04-03' }).eq('id', theirs.id).select()).toMatchObject({
        data: [],
        error: null,
      })
      expect(await runs.delete().eq('id', theirs.id).select()).toMatchObject({ data: [], error: null })
      expect((await runs.insert(run(elsewhere))).error?.message).toBe('That store is outside your reach.')
    }
    expect(await backend.sql('select week_ending::text from rn_spiff_runs where id = $1', [theirs.id])).toEqual([
      { week_ending: '2026-03-06' },
    ])
  })
})

describe('the grid and its tokens', () => {
  const refusal = "What a token is worth changes only with the distributor's approval."
  let store: Row
  beforeAll(async () => {
    for (const [colour, unit_value] of [
      ['black', 0.5],
      ['platinum', 0.5],
      ['orange', 0.25],
    ])
      await aRow(backend, 'rn_spiff_rates', {
        distributor_id: mine.id,
        colour,
        unit_value,
        method: 'cash',
        funded_by: 'account',
      })
  })
  beforeEach(async () => {
    store = await aStore(backend, north)
  })

  const column = (values: Row) => ({
    distributor_id: mine.id,
    account_id: store.id,
    staff_group: 'technician',
    ...values,
  })
  const rate = (values: Row = {}) => ({
    distributor_id: mine.id,
    account_id: store.id,
    colour: 'black',
    unit_value: 0.75,
    method: 'cash',
    funded_by: 'account',
    ...values,
  })

  test('a second column of one rate or one service is refused by the names that pages know', async () => {
    const product = await aRow(backend, 'rn_products', { distributor_id: mine.id, part_no: `P-${store.id}` })
    const columns = rep.client.from('rn_account_spiff_columns')
    const paid = (rate: number, payout_type: string) => column({ rate, payout_type })
    const grid = [paid(1, 'Spiff'), paid(2, 'Spiff'), paid(1, 'Ford'), { ...paid(1, 'Spiff'), staff_group: 'advisor' }]
    expect((await columns.insert(grid)).error).toBeNull()
    expect((await columns.insert(column({ rate: 1 }))).error?.message).toContain('rn_spiffcol_band_uniq')
    expect((await columns.update({ rate: 1 }).eq('account_id', store.id).eq('rate', 2)).error?.message).toContain(
      'rn_spiffcol_band_uniq',
    )
    expect((await columns.insert(column({ rate: 1, product_id: product.id }))).error).toBeNull()
    expect((await columns.insert(column({ rate: 3, product_id: product.id }))).error?.message).toContain(
      'rn_spiffcol_prod_uniq',
    )
  })

  test('a rep builds the grid at the token values in force and changes none of them', async () => {
    await aRow(backend, 'rn_spiff_rates', rate({ colour: 'orange', unit_value: 0.4 }))
    const columns = rep.client.from('rn_account_spiff_columns')
    const built = await columns
      .insert([
        column({ kind: 'token', colour: 'black', rate: 9 }),
        column({ kind: 'token', colour: 'orange', rate: 9 }),
        column({ kind: 'incentive', colour: null, rate: 3 }),
      ])
      .select('id, colour, rate')
    expect(built.data?.map(c => [c.colour, c.rate])).toEqual([
      ['black', 0.5],
      ['orange', 0.4],
      [null, 3],
    ])
    expect((await columns.insert(column({ kind: 'token', colour: 'blue', rate: 1 }))).error?.message).toBe(refusal)

    const [token, , plain] = built.data!
    expect((await columns.update({ label: 'BLK' }).eq('id', token!.id).select('label')).data).toEqual([
      { label: 'BLK' },
    ])
    const { id: account_id } = await aStore(backend, north)
    for (const change of [{ rate: 1 }, { colour: 'red' }, { kind: 'incentive' }, { account_id }])
      expect((await columns.update(change).eq('id', token!.id)).error?.message).toBe(refusal)
    expect((await columns.update({ kind: 'token', colour: 'black' }).eq('id', plain!.id)).error?.message).toBe(refusal)
    expect((await columns.update({ rate: 4 }).eq('id', plain!.id).select('rate')).data).toEqual([{ rate: 4 }])
    expect((await columns.delete().eq('account_id', store.id).select('id')).data).toHaveLength(3)
  })

  test('a store’s own token value is written by those who may approve it; the distributor’s values stand for every page', async () => {
    const stands = await aRow(backend, 'rn_spiff_rates', rate({ colour: 'orange' }))
    const rates = (login: Login) => login.client.from('rn_spiff_rates')
    expect(
      (
        await rates(rep).select('colour').eq('distributor_id', mine.id).is('account_id', null).order('colour')
      ).data?.map(r => r.colour),
    ).toEqual(['black', 'orange', 'platinum'])
    expect((await rates(rep).insert(rate())).error?.message).toBe(refusal)
    expect((await rates(rep).update({ unit_value: 1 }).eq('id', stands.id)).error?.message).toBe(refusal)
    expect((await rates(rep).delete().eq('id', stands.id)).error?.message).toBe(refusal)
    expect((await rates(admin).insert(rate()).select('unit_value').single()).data).toEqual({ unit_value: 0.75 })
    expect(await rates(admin).update({ unit_value: 5 }).is('account_id', null).select()).toMatchObject({
      data: [],
      error: null,
    })

    // An admin without this capability can still delete a store with everything that belongs to it.
    await backend.sql('delete from rn_role_capabilities where distributor_id = $1', [mine.id])
    expect((await rates(admin).update({ unit_value: 1 }).eq('id', stands.id)).error?.message).toBe(refusal)
    expect((await rates(admin).delete().eq('account_id', store.id).select('id')).data).toHaveLength(2)
    await aGrant(backend, mine.id, 'distributor_admin', 'approve_spiff_change')
  })

  test('whoever may approve a token value sets it in one act, which answers what somebody has asked for', async () => {
    const [token] = (
      await admin.client
        .from('rn_account_spiff_columns')
        .insert([column({ kind: 'token', colour: 'black', rate: 0.5 })])
        .select()
    ).data!
    const set = async (p_value: number | null, who = admin) => {
      const { data, error } = await who.client.rpc('rn_token_set', { p_account: store.id, p_colour: 'black', p_value })
      return error?.message ?? data
    }
    const ask = (new_value: number) =>
      aRow(backend, 'rn_token_changes', {
        distributor_id: mine.id,
        account_id: store.id,
        colour: 'black',
        new_value,
        requested_by: rep.id,
      })
    const worth = async () => [
      ...(
        await backend.sql(
          'select colour, unit_value::float from rn_spiff_rates where account_id = $1 order by colour',
          [store.id],
        )
      ).map(r => Object.values(r).join(' ')),
      ...(await backend.sql('select rate::float from rn_account_spiff_columns where id = $1', [token.id])).map(
        r => r.rate,
      ),
    ]
    const decided = async ({ id }: Row) =>
      Object.values((await backend.sql('select status, decline_reason from rn_token_changes where id = $1', [id]))[0]!)

    const first = await ask(0.6)
    expect([await set(0.6, rep), await set(0.6), await worth(), await decided(first)]).toEqual([
      refusal,
      'approved',
      ['black 0.6', 'platinum 0.6', 0.6],
      ['approved', null],
    ])
    const second = await ask(0.7)
    expect([await set(0.8), await worth(), await decided(second)]).toEqual([
      'set',
      ['black 0.8', 'platinum 0.8', 0.8],
      ['declined', 'Set to $0.80 directly by the distributor'],
    ])
    for (const none of [0.5, null]) {
      expect([await set(0.8), await set(none), await worth()]).toEqual(['set', 'followed', [0.5]])
    }
    // The person has seen another value, or another request, than there is now. So nothing is set.
    const seen = async (p_seen: (number | null)[]) => {
      const given = { p_account: store.id, p_colour: 'black', p_value: 0.9, p_seen: p_seen as number[] }
      return (await admin.client.rpc('rn_token_set', given)).data
    }
    const third = await ask(0.7)
    expect([await seen([0.4, 0.7]), await seen([0.5, null]), await seen([0.5, 0.6]), await worth()]).toEqual([
      'changed',
      'changed',
      'changed',
      [0.5],
    ])
    expect([await seen([0.5, 0.7]), await seen([0.4, null]), (await decided(third))[0]]).toEqual([
      'set',
      'set',
      'declined',
    ])
    const press = "select rn_token_set($1, 'platinum', 3)"
    expect(await whileUncommitted(backend, admin, press, [store.id], () => set(0.5))).toBe('followed')
    expect(await worth()).toEqual([0.5])
    const handful = column({ kind: 'token', colour: 'black' })
    const { data: joining } = await whileUncommitted(backend, admin, press, [store.id], () =>
      rep.client.from('rn_account_spiff_columns').insert([handful]).select('rate'),
    )
    expect(joining).toEqual([{ rate: 3 }])
  })
})
