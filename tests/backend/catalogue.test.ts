import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aTerritory } from './make.ts'

let backend: TestBackend
let home: string
let abroad: string
let territory: string
let admin: Login
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  home = (await aDistributor(backend)).id
  abroad = (await aDistributor(backend)).id
  territory = (await aTerritory(backend, home)).id
  admin = await backend.login({ role: 'distributor_admin', distributor_id: home })
  rep = await backend.login({ role: 'fieldhand', distributor_id: home, territory_id: territory })
})
afterAll(() => backend?.stop())

const aProduct = (part_no: string, values = {}, distributor_id = home) =>
  aRow(backend, 'rn_products', { distributor_id, part_no, ...values })
const aPriceList = (name: string, distributor_id = home) => aRow(backend, 'rn_price_lists', { distributor_id, name })
const billNo = async (id: string) =>
  (await backend.sql('select bill_no from rn_products where id = $1', [id]))[0]!.bill_no

test('a written part number means one product, or none', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const reader = await backend.login({ role: 'driver', distributor_id })
  await aProduct('B5', { part_short: 'S1' }, distributor_id)
  await aProduct('0B5', { part_short: 'S1' }, distributor_id)
  await aProduct('K7-5', { part_short: 'K7' }, distributor_id)
  await aProduct('12', { part_short: 'B5' }, distributor_id)
  // Another distributor's products mean nothing here.
  await aProduct('Z9')

  const { data } = await reader.client.from('rn_part_canon').select('k, part_no, ambiguous').order('k')
  const means = Object.fromEntries(
    data!.map(row => [row.k, row.ambiguous ? `several, first ${row.part_no}` : row.part_no]),
  )
  expect(means).toMatchObject({
    B5: 'B5',
    '0B5': '0B5',
    'K7-5': 'K7-5',
    K7: 'K7-5',
    '0K7': 'K7-5',
    '012': '12',
    '00B5': 'several, first 0B5',
    S1: 'several, first 0B5',
  })
  expect(means).not.toHaveProperty('Z9')
  expect(await backend.sql(`select private.part_key(E'\\u00a0k7 -\\t5 ') as k`)).toEqual([{ k: 'K7-5' }])
})

test('the price import upserts a whole catalogue, keeps what it does not send, and never writes billing numbers', async () => {
  const sheet = Array.from({ length: 400 }, (_, n) => ({
    distributor_id: home,
    part_no: `I-${n}`,
    description: `Item ${n}`,
    bill_no: 'X',
  }))
  const importing = (rows: object[]) =>
    admin.client
      .from('rn_products')
      .upsert(rows, { onConflict: 'distributor_id,part_no' })
      .select('id, part_no, part_short')
  const first = await importing(sheet)
  expect(first.error).toBeNull()
  expect(first.data).toHaveLength(400)
  const one = first.data!.find(row => row.part_no === 'I-7')!.id
  await backend.sql(`update rn_products set bill_no = '4711', category = 'Fluids' where id = $1`, [one])

  const again = await importing(sheet.map(row => ({ ...row, description: 'Renamed' })))
  expect(again.data!.find(row => row.part_no === 'I-7')!.id).toBe(one)
  expect(await backend.sql('select description, category, bill_no from rn_products where id = $1', [one])).toEqual([
    { description: 'Renamed', category: 'Fluids', bill_no: '4711' },
  ])
})

test('a kit is billed under its spelling with leading zeros while no other product owns it', async () => {
  const kit = await aProduct('KB5', { part_short: '0KB5', is_kit: true })
  const plain = await aProduct('PB5', { part_short: '0PB5' })
  const loaded = await aProduct('LB5', { part_short: '0LB5', is_kit: true, bill_no: '4711' })
  expect([await billNo(kit.id), await billNo(plain.id), await billNo(loaded.id)]).toEqual(['0KB5', null, '4711'])

  await admin.client.from('rn_products').insert({ distributor_id: home, part_no: '0KB5' })
  expect(await billNo(kit.id)).toBeNull()
  await admin.client.from('rn_products').update({ part_short: '00KB5' }).eq('id', kit.id)
  expect(await billNo(kit.id)).toBe('00KB5')
  await admin.client.from('rn_products').update({ is_kit: false }).eq('id', kit.id)
  expect(await billNo(kit.id)).toBeNull()
})

test('only admins write the catalogue', async () => {
  const { id } = await aProduct('RULED')
  expect(await rep.client.from('rn_products').update({ description: 'Mine' }).eq('id', id).select('id')).toMatchObject({
    data: [],
    error: null,
  })
  expect((await rep.client.from('rn_products').insert({ distributor_id: home, part_no: 'NEW' })).error?.message).toBe(
    'Only a distributor admin can change the catalogue.',
  )
  expect(
    (await admin.client.from('rn_products').insert({ distributor_id: abroad, part_no: 'NEW' })).error?.message,
  ).toBe('Only a distributor admin can change the catalogue.')
  const elsewhere = await aProduct('ABROAD', {}, abroad)
  expect(
    (
      await admin.client
        .from('rn_product_components')
        .insert({ parent_id: elsewhere.id, component_part_no: 'X', position: 0 })
    ).error?.message,
  ).toBe('Only a distributor admin can change the catalogue.')
  const contents = { parent_id: id, component_part_no: 'X', position: 0 }
  expect(
    (await admin.client.from('rn_product_components').insert(contents).select('distributor_id, qty')).data,
  ).toEqual([{ distributor_id: home, qty: 1 }])
})

test('the newest price that has begun where the distributor is counts, priced or not', async () => {
  // The two places are never on the same day.
  const days = await Promise.all(
    ['Pacific/Kiritimati', 'Etc/GMT+12'].map(async timezone => {
      const { id: distributor_id } = await aDistributor(backend)
      await aRow(backend, 'rn_distributor_settings', { distributor_id, timezone })
      const list = await aPriceList('A', distributor_id)
      const [product, unpriced] = [await aProduct('P', {}, distributor_id), await aProduct('Q', {}, distributor_id)]
      const east = (await backend.sql(`select (now() at time zone 'Pacific/Kiritimati')::date::text as day`))[0]!.day
      const price = (product_id: string, effective_from: string, price: number | null) =>
        aRow(backend, 'rn_price_list_items', { price_list_id: list.id, product_id, effective_from, price })
      await price(product.id, '1900-01-01', 1)
      await price(product.id, '2020-05-01', 2)
      await price(product.id, east, 3)
      await price(product.id, '2199-01-01', 4)
      await price(unpriced.id, '1900-01-01', 5)
      await price(unpriced.id, '2020-05-01', null)
      const reader = await backend.login({ role: 'warehouse_manager', distributor_id })
      return (await reader.client.from('rn_current_prices').select('price').order('price', { nullsFirst: false })).data
    }),
  )
  expect(days).toEqual([
    [{ price: 3 }, { price: null }],
    [{ price: 2 }, { price: null }],
  ])
})

test('prices are written by admins, within one distributor, once a day', async () => {
  const [list, product] = [await aPriceList('Import'), await aProduct('PRICED')]
  const row = { price_list_id: list.id, product_id: product.id, effective_from: '2024-01-01', price: 10 }
  const items = () => admin.client.from('rn_price_list_items')
  expect((await items().insert(row).select('distributor_id')).data).toEqual([{ distributor_id: home }])
  expect((await items().insert(row)).error?.message).toContain('duplicate key')
  expect(
    (
      await items()
        .upsert([{ ...row, price: 11 }], { onConflict: 'price_list_id,product_id,effective_from' })
        .select('price')
    ).data,
  ).toEqual([{ price: 11 }])
  const foreign = 'That price list or product belongs to another distributor.'
  expect(
    (await items().insert({ ...row, price_list_id: (await aPriceList('Abroad', abroad)).id })).error?.message,
  ).toBe(foreign)
  expect(
    (await items().insert({ ...row, product_id: (await aProduct('FOREIGN', {}, abroad)).id })).error?.message,
  ).toBe(foreign)
  expect((await items().insert({ ...row, product_id: randomUUID() })).error?.message).toContain('foreign key')
  expect(
    (await rep.client.from('rn_price_list_items').insert({ ...row, effective_from: '2025-01-01' })).error?.message,
  ).toBe('Only a distributor admin can change the price lists.')
})

test('a rep reads the prices of the lists its territories carry, and every list by name', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const { id: territory_id } = await aTerritory(backend, distributor_id)
  const product = await aProduct('P', {}, distributor_id)
  const lists = [await aPriceList('A', distributor_id), await aPriceList('B', distributor_id)]
  for (const [n, list] of lists.entries()) {
    await aRow(backend, 'rn_price_list_items', {
      price_list_id: list.id,
      product_id: product.id,
      effective_from: '1900-01-01',
      price: n + 1,
    })
  }
  const sees = async (role: string) => {
    const { client } = await backend.login({ role, distributor_id, territory_id })
    const [names, prices] = await Promise.all([
      client.from('rn_price_lists').select('name').order('name'),
      client.from('rn_current_prices').select('price').order('price'),
    ])
    return [names.data!.map(row => row.name), prices.data!.map(row => row.price)]
  }
  expect(await sees('fieldhand')).toEqual([
    ['A', 'B'],
    [1, 2],
  ])
  await aRow(backend, 'rn_territory_price_lists', { distributor_id, territory_id, price_list_id: lists[1]!.id })
  expect(
    await Promise.all(['fieldhand', 'distributor_admin', 'warehouse_manager', 'driver', 'parts'].map(sees)),
  ).toEqual([
    [['A', 'B'], [2]],
    [
      ['A', 'B'],
      [1, 2],
    ],
    [
      ['A', 'B'],
      [1, 2],
    ],
    [[], []],
    [[], []],
  ])
})
