// What a distributor sets for itself, its territories, its calendars and its stores, and who may set it.
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { aDistributor, aRow, aStore, aTerritory } from './make.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'

type Row = Awaited<ReturnType<typeof aRow>>

let backend: TestBackend
let firm: string
let north: Row
let south: Row
const logins: Record<string, Login> = {}

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend.stop())

beforeEach(async () => {
  firm = (await aDistributor(backend)).id
  north = await aTerritory(backend, firm)
  south = await aTerritory(backend, firm)
  const store = await aStore(backend, north)
  const people = {
    chief: 'distributor_admin',
    manager: 'sales_manager',
    rep: 'fieldhand',
    driver: 'driver',
    store: 'advisor',
  }
  for (const [name, role] of Object.entries(people)) {
    logins[name] = await backend.login({
      role,
      distributor_id: firm,
      territory_id: north.id,
      dealer_id: store.id,
      name: `A ${name}`,
    })
  }
})

const table = (who: string, name: string) => logins[who]!.client.from(name)

describe('the first-run set-up', () => {
  const setUp = async (who: string, p_prefix = 'VOD', p_timezone = 'America/Phoenix', p_week_ends_on = 6) => {
    const { data, error } = await logins[who]!.client.rpc('rn_setup_distributor', {
      p_prefix,
      p_timezone,
      p_week_ends_on,
    })
    return error?.message ?? data
  }

  test('refuses what it was not offered', async () => {
    expect(await setUp('manager')).toBe('Only a distributor admin sets a distributor up.')
    expect(await setUp('chief', 'vod')).toBe('The prefix is 2 to 8 letters or digits.')
    expect(await setUp('chief', 'VOD', 'Europe/Paris')).toBe('Choose a time zone from the list.')
    expect(await setUp('chief', 'VOD', 'America/Denver', 1)).toBe('Choose the day the week ends on.')
  })

  test('completes a row that an earlier save made, grants once, and changes nothing when run again', async () => {
    const early = { distributor_id: firm, legal_name: 'V&O' }
    expect(
      (await table('chief', 'rn_distributor_settings').upsert(early, { onConflict: 'distributor_id' })).error,
    ).toBeNull()
    const [{ id: worked }] = (await table('chief', 'territories').select('id').limit(1)).data as [{ id: string }]
    await backend.sql("update territories set periods_began_on = '2026-09-05' where id = $1", [worked])
    expect(await setUp('chief')).toEqual({ settings_created: true, prefix: 'VOD', grants_added: 28 })
    expect((await table('chief', 'rn_distributor_settings').select('legal_name, timezone, week_ends_on')).data).toEqual(
      [{ legal_name: 'V&O', timezone: 'America/Phoenix', week_ends_on: 6 }],
    )
    // The weeks of a new territory begin on the day after the distributor's last day of the week.
    const { data: territories } = await table('chief', 'territories')
      .select('periods_began_on')
      .order('periods_began_on')
    const [old, fresh] = territories!.map(({ periods_began_on }) => periods_began_on as string)
    expect([old, new Date(`${fresh}T12:00`).getDay()]).toEqual(['2026-09-05', 0])
    expect((await table('rep', 'rn_spiff_rates').select('colour')).data).toHaveLength(6)
    expect((await table('rep', 'rn_account_types').select('name').order('sort')).data!.map(type => type.name)).toEqual([
      'Dealership',
      'Independent',
    ])

    const cleared = await table('chief', 'rn_role_capabilities').delete().eq('role', 'fieldhand').select('capability')
    expect(cleared.data).toEqual([{ capability: 'invoice' }])
    expect(await setUp('chief', 'NEW', 'America/Denver', 5)).toEqual({
      settings_created: false,
      prefix: 'VOD',
      grants_added: 0,
    })
    expect((await logins.rep!.client.rpc('rn_can', { cap: 'invoice' })).data).toBe(false)
  })
})

test('each screen saves its own settings, admins alone, and nobody the numbering', async () => {
  const save = async (who: string, values: object) => {
    const row = { distributor_id: firm, updated_at: new Date().toISOString(), ...values }
    return (await table(who, 'rn_distributor_settings').upsert(row, { onConflict: 'distributor_id' })).error?.message
  }
  const numbering = 'The document prefix is set once, when the distributor is set up.'
  expect(await save('chief', { document_prefix: 'VOD' })).toBe(numbering)
  expect(await save('chief', { phone: '555-0100' })).toBeUndefined()
  expect(await save('chief', { week_ends_on: 0 })).toBeUndefined()
  expect(await save('chief', { last_document: 7 })).toBe(numbering)
  expect(await save('chief', { oem_case_low: 0.8 })).toContain('check constraint')
  expect(await save('chief', { quota_q_weights: [0.5, 0.5, 0.5, 0.5] })).toContain('check constraint')
  expect(await save('manager', { phone: '555-0199' })).toBe('Only a distributor admin changes these settings.')
  expect((await table('driver', 'rn_distributor_settings').select('phone, week_ends_on, oem_case_low')).data).toEqual([
    { phone: '555-0100', week_ends_on: 0, oem_case_low: 0.25 },
  ])
  expect((await table('store', 'rn_distributor_settings').select('phone')).data).toEqual([])
})

test("a territory's van number is its rep's to write, delivery and salesperson an admin's", async () => {
  const save = async (who: string, values: object, { id: territory_id } = north) => {
    const row = { territory_id, distributor_id: firm, ...values }
    return (await table(who, 'rn_territory_settings').upsert(row, { onConflict: 'territory_id' })).error?.message
  }
  const refused = "Only a distributor admin sets a territory's delivery and salesperson."
  expect(await save('rep', { van_no: '12', salesperson: 'rae' })).toBe(refused)
  expect(await save('rep', { van_no: '12' })).toBeUndefined()
  expect(await save('chief', { delivery_mode: 'rep_orders', salesperson: 'rfenwick' })).toBeUndefined()
  expect(await save('rep', { van_no: '14' })).toBeUndefined()
  expect(await save('rep', { delivery_mode: 'none' })).toBe(refused)
  expect(await save('rep', { van_no: '9' }, south)).toBe('That territory is outside your reach.')
  expect((await table('rep', 'rn_territory_settings').select('delivery_mode, salesperson, van_no')).data).toEqual([
    { delivery_mode: 'rep_orders', salesperson: 'rfenwick', van_no: '14' },
  ])
  expect((await table('rep', 'rn_territory_settings').delete().eq('territory_id', north.id).select('id')).data).toEqual(
    [],
  )
})

test('reps read the prices of the lists that their territories carry', async () => {
  const product = await aRow(backend, 'rn_products', { distributor_id: firm, part_no: 'K7-5' })
  const lists = await Promise.all(
    ['A', 'B'].map(name => aRow(backend, 'rn_price_lists', { distributor_id: firm, name })),
  )
  for (const { id: price_list_id } of lists) {
    await aRow(backend, 'rn_price_list_items', {
      distributor_id: firm,
      price_list_id,
      product_id: product.id,
      effective_from: '1900-01-01',
      price: 5,
    })
  }
  const prices = async (who: string) => (await table(who, 'rn_price_list_items').select('id')).data!.length
  const carry = (who: string, territory: Row, list: Row, created_by = logins[who]!.id) =>
    table(who, 'rn_territory_price_lists').insert({
      distributor_id: firm,
      territory_id: territory.id,
      price_list_id: list.id,
      created_by,
    })

  expect(await prices('rep')).toBe(2)
  expect((await carry('manager', north, lists[0]!)).error?.message).toBe(
    'Only a distributor admin sets the price lists a territory carries.',
  )
  expect((await carry('chief', north, lists[0]!, logins.rep!.id)).error?.message).toBe(
    'This can only be recorded under your own login.',
  )
  expect((await carry('chief', north, lists[0]!)).error).toBeNull()
  expect(await prices('rep')).toBe(1)
  expect(await prices('chief')).toBe(2)
  expect(await prices('driver')).toBe(0)

  // The rep covers a further territory. As long as that one names no price list, the rep can read them all.
  const coverage = { person_id: logins.rep!.id, role: 'fieldhand', scope_kind: 'territory', scope_id: south.id }
  await aRow(backend, 'role_assignments', { distributor_id: firm, ...coverage })
  expect(await prices('rep')).toBe(2)
  expect((await carry('chief', south, lists[0]!)).error).toBeNull()
  expect(await prices('rep')).toBe(1)
})

test('a van count is open while its row stands', async () => {
  const rows = [north, south].map(({ id }) => ({ territory_id: id, distributor_id: firm, opened_at: '2001-01-01' }))
  expect((await table('manager', 'rn_territory_counts').insert(rows)).error?.message).toBe(
    'Only a distributor admin calls a van count.',
  )
  expect((await table('chief', 'rn_territory_counts').insert(rows)).error).toBeNull()
  const { data } = await table('rep', 'rn_territory_counts').select('opened_at')
  expect(data).toHaveLength(2)
  expect(Date.parse(data![0]!.opened_at)).toBeGreaterThan(Date.now() - 3_600_000)
  expect((await table('rep', 'rn_territory_counts').delete().in('territory_id', [north.id]).select('id')).data).toEqual(
    [],
  )
  expect(
    (await table('chief', 'rn_territory_counts').delete().in('territory_id', [north.id, south.id]).select('id')).data,
  ).toHaveLength(2)
})

test("stores read the distributor's texts, whose links lead to the web only", async () => {
  const save = (who: string, values: object) =>
    table(who, 'rn_shop_cards')
      .upsert({ distributor_id: firm, slot: 'feature', ...values }, { onConflict: 'distributor_id,slot' })
      .select('updated_at')
  expect((await save('manager', { title: 'New' })).error?.message).toBe(
    'Only a distributor admin writes to the stores.',
  )
  expect((await save('chief', { link_url: 'javascript:alert(1)' })).error?.message).toContain('check constraint')
  const first = await save('chief', { title: 'New', link_url: 'HTTPS://example.com', updated_at: '2001-01-01' })
  const second = await save('chief', { title: 'Newer' })
  expect(first.data![0]!.updated_at > '2020').toBe(true)
  expect(second.data![0]!.updated_at > first.data![0]!.updated_at).toBe(true)
  expect((await table('store', 'rn_shop_cards').select('title, link_url')).data).toEqual([
    { title: 'Newer', link_url: 'HTTPS://example.com' },
  ])
})

test('a manager posts notices for the territories it holds and changes its own', async () => {
  const refused = 'You can post notices only for the territories you manage.'
  const post = async (who: string, title: string, territory_ids: string[] | null) => {
    const row = {
      distributor_id: firm,
      title,
      from_date: '2026-10-05',
      to_date: '2026-10-07',
      territory_ids,
      created_by: logins.rep!.id,
    }
    const { data, error } = await table(who, 'rn_calendar_events').insert(row).select('created_by, created_by_name')
    return error?.message ?? data
  }
  const change = async (who: string, title: string, values: object) => {
    const { data, error } = await table(who, 'rn_calendar_events')
      .update(values)
      .eq('title', title)
      .select('created_by_name')
    return error?.message ?? data
  }
  await aRow(backend, 'rn_role_capabilities', {
    distributor_id: firm,
    role: 'sales_manager',
    capability: 'see_all_territories',
  })
  expect(await post('chief', 'everywhere', null)).toEqual([
    { created_by: logins.chief!.id, created_by_name: 'A chief' },
  ])
  expect(await post('chief', 'north', [north.id])).toHaveLength(1)
  expect(await post('chief', 'south', [south.id])).toHaveLength(1)
  expect(await post('manager', 'mine', [north.id])).toHaveLength(1)
  expect(await post('manager', 'x', null)).toBe(refused)
  expect(await post('manager', 'x', [north.id, south.id])).toBe(refused)
  expect(await post('rep', 'x', [north.id])).toBe(refused)

  expect(await change('manager', 'north', { note: 'x' })).toEqual([])
  expect(await change('manager', 'mine', { territory_ids: null })).toBe(refused)
  expect(await change('chief', 'mine', { note: 'seen' })).toEqual([{ created_by_name: 'A manager' }])
  const titles = async (who: string) =>
    (await table(who, 'rn_calendar_events').select('title').order('title')).data!.map(row => row.title)
  expect(await titles('manager')).toEqual(['everywhere', 'mine', 'north', 'south'])
  expect(await titles('rep')).toEqual(['everywhere', 'mine', 'north'])
  expect(await titles('driver')).toEqual([])
})

test("days and weeks are the distributor's", async () => {
  const week = async (...days: string[]) => {
    const rows = await backend.sql(
      'select private.pay_week(day, $1)::text as week from unnest($2::date[]) day order by day',
      [firm, days],
    )
    return rows.map(row => row.week)
  }
  // A Friday, the two days after it, the Monday.
  const days = ['2026-10-02', '2026-10-03', '2026-10-04', '2026-10-05']
  expect(await week(...days)).toEqual(['2026-10-02', '2026-10-02', '2026-10-02', '2026-10-09'])
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id: firm,
    week_ends_on: 0,
    timezone: 'Pacific/Kiritimati',
  })
  expect(await week(...days)).toEqual(['2026-10-04', '2026-10-04', '2026-10-04', '2026-10-04'])

  // These two places never share a date for more than an hour.
  const today = async () => (await backend.sql('select private.today($1)::text as day', [firm]))[0]!.day
  const ahead = await today()
  await backend.sql(`update rn_distributor_settings set timezone = 'Pacific/Pago_Pago' where distributor_id = $1`, [
    firm,
  ])
  expect((await today()) < ahead).toBe(true)
})
