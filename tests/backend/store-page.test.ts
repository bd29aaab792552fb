import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let mine: Row
let north: Row
let south: Row
let fluid: Row
let rep: Login
let store: Row
let manager: Login

beforeAll(async () => {
  backend = await testBackend()
  mine = await aDistributor(backend)
  north = await aTerritory(backend, mine.id)
  south = await aTerritory(backend, mine.id)
  fluid = await aRow(backend, 'rn_products', {
    distributor_id: mine.id,
    part_no: 'K7-5',
    part_short: 'K7',
    description: 'Fluid',
  })
  rep = await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: north.id })
})
beforeEach(async () => {
  store = await aStore(backend, north)
  manager = await backend.login({ role: 'manager', distributor_id: mine.id, dealer_id: store.id, name: 'Pat' })
})
afterAll(() => backend?.stop())

const notTied = 'This login is not tied to a store, so nothing can be saved.'

describe('repair-order counts', () => {
  const set = (login: Login, p_from: string, p_to: string, p_count: number | null) =>
    login.client.rpc('rn_shop_cpro_set', { p_from, p_to, p_count })
  const counts = async (login = manager) => {
    const { data } = await login.client
      .from('rn_shop_cpro')
      .select('from_date, to_date, ro_count')
      .eq('account_id', store.id)
      .order('from_date')
    return data?.map(Object.values)
  }

  test('a new range takes its days, and what it cuts keeps its share of the others', async () => {
    await set(manager, '2025-08-26', '2025-09-05', 100)
    expect((await set(manager, '2025-09-01', '2025-09-30', 300)).data).toEqual({
      removed: 0,
      trimmed: [{ from_date: '2025-08-26', to_date: '2025-09-05', ro_count: 100 }],
    })
    expect(await counts()).toEqual([
      ['2025-08-26', '2025-08-31', 55],
      ['2025-09-01', '2025-09-30', 300],
    ])
    await set(manager, '2025-09-10', '2025-09-16', 80)
    expect(await counts()).toEqual([
      ['2025-08-26', '2025-08-31', 55],
      ['2025-09-01', '2025-09-09', 90],
      ['2025-09-10', '2025-09-16', 80],
      ['2025-09-17', '2025-09-30', 140],
    ])
    expect((await set(manager, '2025-09-01', '2025-09-30', null)).data).toEqual({ removed: 3, trimmed: [] })
    expect(await counts()).toEqual([['2025-08-26', '2025-08-31', 55]])
  })

  test('a refused count leaves the earlier ones', async () => {
    await set(manager, '2025-09-01', '2025-09-30', 300)
    expect((await set(manager, '2025-09-10', '2025-09-16', -1)).error).not.toBeNull()
    expect(await counts()).toEqual([['2025-09-01', '2025-09-30', 300]])
    const overlap = await manager.client.from('rn_shop_cpro').insert({
      distributor_id: mine.id,
      account_id: store.id,
      from_date: '2025-09-30',
      to_date: '2025-10-01',
      ro_count: 1,
    })
    expect(overlap.error?.message).toContain('rn_shop_cpro_no_overlap')
  })

  test('a store sets its own counts; its rep and its group read them', async () => {
    await set(manager, '2025-09-01', '2025-09-30', 300)
    const group = await aRow(backend, 'account_groups', { distributor_id: mine.id, name: `Group of ${store.name}` })
    await backend.sql('update accounts set group_id = $1 where id = $2', [group.id, store.id])
    const sister = await backend.login({
      role: 'manager',
      distributor_id: mine.id,
      dealer_id: (await aStore(backend, south)).id,
    })
    const scope = { role: 'manager', scope_kind: 'group', scope_id: group.id }
    await aRow(backend, 'role_assignments', { distributor_id: mine.id, person_id: sister.id, ...scope })
    for (const login of [rep, sister]) {
      expect(await counts(login)).toEqual([['2025-09-01', '2025-09-30', 300]])
      expect((await login.client.from('rn_shop_cpro').delete().eq('account_id', store.id).select()).data).toEqual([])
      const added = await login.client.from('rn_shop_cpro').insert({
        distributor_id: mine.id,
        account_id: store.id,
        from_date: '2025-10-01',
        to_date: '2025-10-31',
        ro_count: 1,
      })
      expect(added.error?.message).toBe("Only the store's own login can change this.")
    }
    expect((await set(rep, '2025-09-01', '2025-09-30', 1)).error?.message).toBe(notTied)
    const stranger = await backend.login({
      role: 'manager',
      distributor_id: mine.id,
      dealer_id: (await aStore(backend, south)).id,
    })
    expect(await counts(stranger)).toEqual([])
  })
})

describe('the shelf as its store sees it', () => {
  const lines = async (login = manager) => (await login.client.rpc('rn_my_account_lines', { p_account: store.id })).data
  const spans = async (login = manager) => (await login.client.rpc('rn_my_account_spans', { p_account: store.id })).data
  const figures = {
    p_additional_parts: 3,
    p_labor_rate: null,
    p_labor_time: 0.5,
    p_labor_price: null,
    p_retail_price: null,
    p_effective_from: null,
  }
  const setLine = (changes: Row, login = manager) =>
    login.client.rpc('rn_my_account_line_set', { p_part_no: 'K7', ...figures, ...changes })
  const call = async (visit_date: string, line: Row, source = 'import') => {
    const visit = await aRow(backend, 'rn_visits', {
      distributor_id: mine.id,
      account_id: store.id,
      visit_date,
      week_ending: visit_date,
      source,
    })
    await aRow(backend, 'rn_visit_lines', { distributor_id: mine.id, visit_id: visit.id, part_no: 'K7', ...line })
    return visit
  }
  const prices = async () =>
    (
      await backend.sql(
        `
    select effective_from::text as day, retail_price::float as retail, part_no from rn_line_prices
    where account_id = $1 order by part_no, effective_from`,
        [store.id],
      )
    ).map(Object.values)
  const price = (effective_from: string, amount: number | null) =>
    aRow(backend, 'rn_price_list_items', {
      distributor_id: mine.id,
      price_list_id: list.id,
      product_id: fluid.id,
      effective_from,
      price: amount,
    })
  let list: Row
  let shelf: Row
  let today: string

  beforeEach(async () => {
    list = await aRow(backend, 'rn_price_lists', { distributor_id: mine.id, name: `Prices of ${store.name}` })
    await price('2024-02-10', 640)
    const settings = { price_list_id: list.id, labor_rate: 120, markup: 0.67 }
    await aRow(backend, 'rn_account_settings', { distributor_id: mine.id, account_id: store.id, ...settings })
    shelf = await aRow(backend, 'rn_account_products', {
      distributor_id: mine.id,
      account_id: store.id,
      part_no: 'K7',
      product_id: fluid.id,
      size_gallons: 16,
      qts_per_service: 2,
      advisor_incentive: 2.5,
      tech_incentive: 2.5,
      labor_time: 0.5,
      additional_parts: 3,
      service_label: 'Flush',
    })
    today = (await backend.sql('select private.today($1)::text as today', [mine.id]))[0]!.today
  })

  test('lines come with their figures, to the store and to whoever works it, and to nobody else', async () => {
    const priced = {
      part_no: 'K7',
      description: 'Fluid',
      service_label: 'Flush',
      container_cost: 640,
      cost_with_incentives: 25,
      incentive_per_container: 160,
      container_cost_with_incentives: 800,
      retail_parts: 41.75,
      labor_charge: 60,
      labor_rate_line: null,
      labor_rate_in_force: 120,
      total_service: 104.75,
      shop_labor_cost: null,
    }
    expect(await lines()).toMatchObject([priced])
    expect(await lines(rep)).toMatchObject([priced])
    expect((await manager.client.rpc('rn_my_account_shop_set', { p_labor_cost: 42.5 })).error).toBeNull()
    await backend.sql('update rn_account_products set active = false where id = $1', [shelf.id])
    expect(await lines()).toMatchObject([{ total_service: 104.75, shop_labor_cost: 42.5 }])
    expect((await rep.client.rpc('rn_my_account_shop_set', { p_labor_cost: 1 })).error?.message).toBe(notTied)

    const foreign = await aDistributor(backend)
    for (const outsider of [
      await backend.login({ role: 'manager', distributor_id: mine.id, dealer_id: (await aStore(backend, north)).id }),
      await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: south.id }),
      await backend.login({ role: 'warehouse_manager', distributor_id: mine.id }),
      await backend.login({ role: 'admin', distributor_id: foreign.id }),
    ]) {
      expect(await lines(outsider)).toEqual([])
      expect(await spans(outsider)).toEqual([])
    }
  })

  test('a rep whose territory does not carry the store’s list gets no costs, and nothing that follows from them', async () => {
    await call('2024-03-02', { counted: 8, ordered: 4 })
    const other = await aRow(backend, 'rn_price_lists', { distributor_id: mine.id, name: `Other than ${store.name}` })
    const carried = await aRow(backend, 'rn_territory_price_lists', {
      distributor_id: mine.id,
      territory_id: north.id,
      price_list_id: other.id,
    })
    expect(await lines(rep)).toMatchObject([
      { container_cost: null, cost_with_incentives: null, retail_parts: null, total_service: null },
    ])
    expect(await spans(rep)).toMatchObject([{ cost_with_incentives: null, total_service: null, is_withheld: true }])
    expect(await spans()).toMatchObject([{ cost_with_incentives: 25, total_service: 104.75 }])
    // A retail price that the store has typed itself gives nothing away about the price list.
    await backend.sql('update rn_account_products set retail_price = 50 where id = $1', [shelf.id])
    expect(await lines(rep)).toMatchObject([{ retail_parts: 50, markup_in_force: null, total_service: 113 }])
    const { data } = await rep.client.from('rn_account_pricing').select('total_service').eq('account_id', store.id)
    expect(data).toEqual([{ total_service: 113 }])
    await backend.sql('delete from rn_territory_price_lists where id = $1', [carried.id])
  })

  test('what sold between two counts, over calls without a count and over spellings of a part', async () => {
    await call('2024-01-05', { counted: 10, ordered: 5 })
    await call('2024-02-02', { ordered: 9, delivered: 3, part_no: 'k7-5' })
    const closing = await call('2024-03-02', { counted: 8, ordered: 4 })
    expect(await spans()).toMatchObject([
      {
        visit_id: closing.id,
        visit_date: '2024-03-02',
        part_no: 'K7',
        description: 'Fluid',
        prev_date: '2024-01-05',
        prev_counted: 10,
        basis: 'counted',
        counted: 8,
        moved: 8,
        moved_now: 4,
        sold: 10,
        price_from: '1900-01-01',
        services_per_container: 32,
      },
      {
        visit_id: null,
        visit_date: null,
        prev_date: '2024-03-02',
        prev_counted: 8,
        basis: 'stocked',
        moved: 4,
        sold: 4,
      },
    ])
    // The store sends back more than it got since the count, and a call that nobody has begun holds goods for it that have come in.
    await call('2024-03-09', { ordered: -9 })
    await call('2024-03-16', { ordered: 20 }, 'app')
    expect((await spans())[1]).toMatchObject({ basis: 'stocked', moved: -5, sold: 0 })
    await price('2024-03-02', 1280)
    // An import that reads no prices puts the part on its list without one.
    await price('1900-01-01', null)
    await backend.sql('delete from rn_account_products where id = $1', [shelf.id])
    expect(await lines()).toEqual([])
    expect(await spans()).toMatchObject([
      { part_no: 'K7', total_service: 104.75 },
      { part_no: 'K7', total_service: 138.15 },
    ])
  })

  test('a store’s change is marked with the rep’s own figure until that is back', async () => {
    const blankBefore = { name: 'Pat', at: expect.any(String), from: null }
    expect((await setLine({ p_retail_price: 50 })).data).toEqual({
      changed: ['retail_price'],
      edits: { retail_price: blankBefore },
      effective_from: today,
    })
    expect((await setLine({ p_retail_price: 55, p_additional_parts: 4 })).data).toMatchObject({
      changed: ['retail_price', 'additional_parts'],
      edits: { retail_price: { from: null }, additional_parts: { from: 3 } },
    })
    expect(
      (await setLine({ p_retail_price: 55, p_additional_parts: 4, p_effective_from: '2999-01-01' })).data,
    ).toMatchObject({ changed: [], effective_from: today })
    expect((await setLine({ p_retail_price: 55 })).data.edits).toEqual({ retail_price: blankBefore })
    expect((await setLine({})).data).toEqual({ changed: ['retail_price'], edits: null, effective_from: today })
    expect(await lines()).toMatchObject([{ retail_price: null, additional_parts: 3, shop_edits: null }])

    // Only the figure that the person has typed is written, and only if they have seen the value that it replaces.
    const typed = (retail: number, seen: (number | null)[]) =>
      setLine({ p_retail_price: retail, p_additional_parts: 9, p_seen: { retail_price: seen } })
    expect((await typed(50, [null])).data).toMatchObject({ changed: ['retail_price'] })
    expect((await typed(60, [null, 55])).data).toEqual({ others: { retail_price: 50 } })
    expect((await typed(50, [null])).data).toMatchObject({ changed: [] })
    expect((await typed(60, [null, 50])).data).toMatchObject({ changed: ['retail_price'] })
    expect(await lines()).toMatchObject([{ retail_price: 60, additional_parts: 3 }])

    expect((await setLine({ p_part_no: 'k7' })).error?.message).toBe('That part is not on your shelf.')
    // The engine's own refusal would show the whole row, also what a store may not read of it.
    for (const figure of [-0.5, 'NaN', 'Infinity']) {
      const refused = { message: 'A figure here is 0 or more.', details: null }
      expect((await setLine({ p_labor_time: figure })).error).toMatchObject(refused)
      expect((await manager.client.rpc('rn_my_account_shop_set', { p_labor_cost: figure })).error).toMatchObject(
        refused,
      )
    }
    expect((await setLine({ p_retail_price: 1 }, rep)).error?.message).toBe(notTied)
  })

  test('a change dated earlier reprices the spans that end from that day on', async () => {
    await call('2024-01-05', { counted: 10 })
    await call('2024-02-02', { counted: 9 })
    await call('2024-03-02', { counted: 8 })
    const retail = async () => (await spans()).map((span: Row) => span.retail_parts)
    expect((await setLine({ p_retail_price: 50, p_effective_from: '2024-03-01' })).data.effective_from).toBe(
      '2024-03-01',
    )
    expect(await retail()).toEqual([41.75, 50, 50])
    await setLine({ p_retail_price: 60, p_effective_from: '2024-02-02' })
    // Browsers take a date that was typed as 3/1/24 for one in the year 24.
    expect((await setLine({ p_retail_price: 70, p_effective_from: '0024-03-01' })).error?.message).toBe(
      "Applies from can't be right: 0024-03-01. Check it.",
    )
    expect(await retail()).toEqual([41.75, 60, 60])
    expect(await prices()).toEqual([
      ['1900-01-01', null, 'K7'],
      ['2024-02-02', 60, 'K7'],
      ['2024-03-01', 60, 'K7'],
    ])
  })

  test('every change of a price is kept by its day, one row a day, and follows a renamed part, but no other one', async () => {
    const edit = (values: Row) =>
      rep.client.from('rn_account_products').update(values).eq('id', shelf.id).select('id').single()
    await edit({ retail_price: 40 })
    await edit({ par: 12 })
    expect(await prices()).toEqual([['1900-01-01', 40, 'K7']])
    await backend.sql(`update rn_line_prices set written_on = written_on - 1 where account_id = $1`, [store.id])
    await edit({ par: 13 })
    expect(await prices()).toHaveLength(1)
    await edit({ retail_price: 45 })
    expect((await edit({ retail_price: 46, part_no: 'K7-5' })).error).toBeNull()
    expect(await prices()).toEqual([
      ['1900-01-01', 40, 'K7-5'],
      [today, 46, 'K7-5'],
    ])
    await rep.client.from('rn_account_settings').update({ markup: 0.5 }).eq('account_id', store.id)
    expect(
      await backend.sql(
        'select account_markup::float as markup from rn_line_prices where account_id = $1 order by effective_from',
        [store.id],
      ),
    ).toEqual([{ markup: 0.67 }, { markup: 0.5 }])
    expect((await manager.client.from('rn_line_prices').select()).data).toEqual([])
    const before = await prices()
    const { id: product_id } = await aRow(backend, 'rn_products', { distributor_id: mine.id, part_no: 'M3' })
    await edit({ retail_price: 50, part_no: 'M3', product_id })
    expect(await prices()).toEqual([...before, ['1900-01-01', 50, 'M3']])
  })
})
