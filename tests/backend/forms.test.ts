// What a form saves of its rows, when others save theirs at the same moment.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { inDoubt, saveRows, sayValueNow, type Client } from '../../public/data/index.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, type Row } from './make.ts'

let backend: TestBackend
let territory: Row
let people: Client[]

beforeAll(async () => {
  backend = await testBackend()
  const distributor_id = String((await aDistributor(backend)).id)
  territory = await aTerritory(backend, distributor_id)
  const rep = { role: 'fieldhand', distributor_id, territory_id: String(territory.id) }
  people = [(await backend.login(rep)).client, (await backend.login(rep)).client]
})
afterAll(() => backend?.stop())

interface Typed {
  phone: string | null
  city: string | null
  labor_rate: number | null
}
const stood: Typed = { phone: '555 0100', city: null, labor_rate: 9.5 }

async function aStoreWith(settings: Partial<Typed> | null) {
  const { id: account_id, distributor_id } = await aStore(backend, territory)
  if (settings) await aRow(backend, 'rn_account_settings', { distributor_id, account_id, ...settings })
  const stands = async () =>
    (
      await backend.sql<Typed>('select phone, city, labor_rate::float from rn_account_settings where account_id = $1', [
        account_id,
      ])
    )[0]
  const save = async (who: number, now: Partial<Typed>, known: Partial<Typed> = stood) => {
    const row = { key: { account_id }, now: { ...stood, ...now }, known, rest: { distributor_id } }
    const { data, error } = await saveRows(people[who]!, 'rn_account_settings', [row])
    return error ? error.message : data!.length
  }
  return { stands, save }
}

test('two people who save neighbouring fields at once both keep theirs', async () => {
  const { stands, save } = await aStoreWith(stood)
  expect(await Promise.all([save(0, { phone: '1' }), save(1, { labor_rate: 10 })])).toEqual([1, 1])
  expect(await stands()).toEqual({ phone: '1', city: null, labor_rate: 10 })
  // Nobody had configured the store yet, so both people saw empty boxes.
  const bare = await aStoreWith(null)
  const none = { phone: null, city: null, labor_rate: null }
  expect(
    await Promise.all([bare.save(0, { ...none, phone: '1' }, none), bare.save(1, { ...none, city: 'Reno' }, none)]),
  ).toEqual([1, 1])
  expect(await bare.stands()).toEqual({ ...none, phone: '1', city: 'Reno' })
})

test('of two who change the same field the second is told, once', async () => {
  const { stands, save } = await aStoreWith(stood)
  const said = await Promise.all([save(0, { phone: '1' }), save(1, { phone: '2', city: 'Reno' })])
  const second = said.findIndex(one => typeof one === 'string')
  expect(said[second]).toBe(
    `This has changed since you opened it: phone is ${second ? 1 : 2} now. Save again to put yours in its place.`,
  )
  expect(said[1 - second]).toBe(1)
  expect(await stands()).toEqual(
    [
      { ...stood, phone: '1' },
      { ...stood, phone: '2', city: 'Reno' },
    ][1 - second],
  )
  expect(await save(second, { phone: '3' })).toBe(1)
  expect(await stands()).toMatchObject({ phone: '3' })
  // Emptying a field is a change, too. The same words or figure, spelled otherwise, are none.
  expect(await save(0, { city: 'Elko ' }, { ...stood, city: second ? null : 'Reno' })).toBe(1)
  expect(await save(1, { city: null }, { ...stood, city: 'Elko' })).toBe(1)
  expect(await save(0, { city: 'Ely' }, { ...stood, city: 'Elko' })).toMatch('city is blank now')
  expect(await save(0, { labor_rate: 11 }, { ...stood, labor_rate: '9.50' as never })).toBe(1)
})

test('what a colleague was seen to put there and has taken back since is written when it is typed', async () => {
  const { stands, save } = await aStoreWith({ ...stood, city: 'Reno' })
  expect(await save(0, { city: 'Elko' })).toMatch('city is Reno now')
  await backend.sql(`update rn_account_settings set city = null where city = 'Reno'`)
  expect(await save(0, { city: 'Reno' })).toMatch('city is blank now')
  expect(await save(0, { city: 'Reno' })).toBe(1)
  expect(await stands()).toMatchObject({ city: 'Reno' })
})

test('what was sent without an answer is written again when it is typed back', async () => {
  const { stands, save } = await aStoreWith(stood)
  const sent = { ...stood, labor_rate: 95 }
  for (const landed of [true, false]) {
    if (landed) await save(0, sent)
    expect(await save(0, {}, inDoubt(stood, sent))).toBe(1)
    expect(await stands()).toEqual(stood)
  }
  // The field holds neither what was read nor what was sent, because somebody else has changed it.
  await save(1, { labor_rate: 12 })
  expect(await save(0, {}, inDoubt(stood, sent))).toMatch('labor rate is 12 now')
})

test('what is taken off goes as it was seen, and what somebody else has taken off is told', async () => {
  const { id: account_id, distributor_id } = await aStore(backend, territory)
  const person = (name: string) =>
    aRow(backend, 'rn_account_contacts', { distributor_id, account_id, name, role_label: 'Owner', sort: 0 })
  const save = async (
    who: number,
    { id }: Row,
    now: { name: string } | null,
    known: { name: string } | null,
    isNew = false,
  ) => {
    const rest = isNew ? { rest: { account_id, distributor_id, role_label: 'Owner' } } : {}
    const { data, error } = await saveRows(people[who]!, 'rn_account_contacts', [{ key: { id }, now, known, ...rest }])
    return error ? error.message : data!.map(({ name }) => name)
  }
  const names = async () =>
    (await backend.sql('select name from rn_account_contacts where account_id = $1', [account_id])).map(
      ({ name }) => name,
    )

  const ann = await person('Ann')
  expect(await save(0, ann, { name: 'Otto' }, { name: 'Ann' })).toEqual(['Otto'])
  expect(await save(1, ann, null, { name: 'Ann' })).toMatch('name is Otto now')
  expect(await names()).toEqual(['Otto'])
  expect([
    await save(1, ann, null, { name: 'Ann' }),
    await save(0, ann, null, { name: 'Otto' }),
    await names(),
  ]).toEqual([[], [], []])

  expect(await save(0, ann, { name: 'Ada' }, { name: 'Otto' })).toBe('Somebody has deleted this.')
  expect(await save(0, ann, { name: 'Ada' }, { name: 'Otto' }, true)).toMatch('it is gone now')
  expect([await save(0, ann, { name: 'Ada' }, { name: 'Otto' }, true), await names()]).toEqual([['Ada'], ['Ada']])

  // Somebody who accepts that the contact was deleted doesn't bring it back.
  expect(await save(1, ann, null, { name: 'Ada' })).toEqual([])
  expect(await save(0, ann, { name: 'Eve' }, { name: 'Ada' }, true)).toMatch('it is gone now')
  expect([await save(0, ann, { name: 'Ada' }, { name: 'Ada' }, true), await names()]).toEqual([[], []])
})

test('what one has taken off comes back only by whoever was told, and by name', async () => {
  const { id: account_id, distributor_id } = await aStore(backend, territory)
  const van = await aVan(backend, await aTerritory(backend, String(distributor_id)))
  const admin = (await backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id) })).client
  const gone = (what: string) =>
    expect.stringContaining(
      `This has changed since you opened it: ${what} is gone now. Save again to put yours in its place.`,
    )
  const person = { name: 'Bo', email: null, role_label: 'Owner' }
  const card = { title: 'May news', body: 'Rings are half price' }
  const week = { territory_id: territory.id, week_ending: '2026-05-01' }
  for (const [table, key, stood, now, rest, said] of [
    ['rn_account_contacts', {}, person, { ...person, email: 'bo@x.example' }, { account_id }, 'Bo'],
    ['rn_shop_cards', { slot: 'newsletter' }, card, { ...card, title: 'June news' }, {}, 'it'],
    ['rn_van_par', { location_id: van.id, part_no: 'A' }, { par: 5 }, { par: 6 }, {}, 'it'],
    ['rn_sales_weeks', week, { sales: 5000 }, { sales: 6000 }, { source: 'typed' }, 'it'],
  ] as const) {
    const file = await aRow(backend, table, { distributor_id, ...rest, ...key, ...stood })
    await backend.sql(`delete from ${table} where id = $1`, [file.id])
    const found = Object.keys(key).length ? { distributor_id, ...key } : { id: file.id }
    const row = { key: found, now, known: stood, rest: { distributor_id, ...rest } }
    const save = async () => {
      const telling = (field: string, stands: unknown) => sayValueNow(field, stands, said === 'it' ? '' : said)
      const { data, error } = await saveRows(admin, table, [row as never], telling)
      return error ? error.message : data!.length
    }
    const count = async () =>
      (await backend.sql(`select from ${table} where distributor_id = $1`, [distributor_id])).length
    const before = await count()
    expect([table, await save(), (await count()) - before]).toEqual([table, gone(said), 0])
    expect([table, await save(), (await count()) - before]).toEqual([table, 1, 1])
  }
})

test('a page of 1.0.0 that is open through the update is answered as before', async () => {
  const { id: account_id, distributor_id } = await aStore(backend, territory)
  const save = async (table: string, key: Row, changes: Row, seen: Row[]) => {
    const rows = [{ key, changes, seen, rest: { distributor_id, ...changes } }]
    return (await people[0]!.rpc('rn_rows_save', { p_table: table, p_rows: rows as never })).data
  }
  const bo = { key: { id: randomUUID() }, now: { account_id, name: 'Bo', role_label: 'Owner' } }
  const seen = { name: 'Bo' }
  expect(await save('rn_account_contacts', bo.key, bo.now, [seen])).toEqual({
    others: [{ key: bo.key, field: 'name' }],
  })
  // The page has told its person that the row is gone, and says so with the empty record.
  expect(await save('rn_account_contacts', bo.key, bo.now, [seen, {}])).toMatchObject({ rows: [{ name: 'Bo' }] })
  const week = { territory_id: territory.id, week_ending: '2026-05-08' }
  expect(await save('rn_sales_weeks', week, { sales: 7, source: 'typed' }, [{ sales: 5 }])).toMatchObject({
    rows: [{ sales: 7 }],
  })
})

test('where the store itself was deleted that is said, whatever was changed', async () => {
  const { stands, save } = await aStoreWith(null)
  await backend.sql(`delete from accounts a where not exists (select from rn_account_settings where account_id = a.id)`)
  expect([await save(0, { phone: '1' }), await stands()]).toEqual(['Somebody has deleted this.', undefined])
})

test('a level that was set without an answer is taken off again, but not what a colleague has set there', async () => {
  const { id: location_id, distributor_id } = await aVan(backend, territory)
  const key = { location_id: String(location_id), part_no: 'A' }
  const away = { rpc: () => Promise.resolve({ data: null, error: { message: '' }, status: 0 }) } as unknown as Client
  const save = async (client: Client, par: number | null) => {
    const row = {
      key,
      now: par === null ? null : { par },
      known: null,
      rest: { distributor_id: String(distributor_id) },
    }
    return (await saveRows(client, 'rn_van_par', [row])).error?.message
  }
  const stands = async () =>
    (await backend.sql('select par::int from rn_van_par where location_id = $1', [location_id])).map(({ par }) => par)
  for (const [theirs, said, left] of [
    [5, undefined, []],
    [7, expect.stringContaining('par is 7 now'), [7]],
  ]) {
    await save(away, 5)
    await aRow(backend, 'rn_van_par', { ...key, distributor_id, par: theirs })
    expect([await save(people[0]!, null), await stands()]).toEqual([said, left])
  }
  expect([await save(people[0]!, null), await stands()]).toEqual([undefined, [7]])
})

test('a stock level from a count sheet brings back no part that has left the shelf since', async () => {
  const { id: account_id, distributor_id } = await aStore(backend, territory)
  const line = (part_no: string) =>
    aRow(backend, 'rn_account_products', { distributor_id, account_id, part_no, par: 6 })
  const [off, gone, here] = [await line('A'), await line('B'), await line('C')]
  await backend.sql('update rn_account_products set active = false where id = $1', [off.id])
  await backend.sql('delete from rn_account_products where id = $1', [gone.id])
  const updated_at = new Date().toISOString()
  const levels = [off, gone, here].map(({ id }) => ({ id, par: 8, updated_at }))
  const visit_date = updated_at.slice(0, 10)
  const call = { id: randomUUID(), distributor_id, account_id, visit_date, source: 'app', status: 'open', updated_at }
  const { data } = await people[0]!.rpc('rn_visit_save', { p_visit: call, p_lines: [], p_levels: levels })
  expect(data).toMatchObject({ newer: null, shelf: [] })
  expect(
    await backend.sql('select part_no, par::float, active from rn_account_products where account_id = $1 order by 1', [
      account_id,
    ]),
  ).toEqual([
    { part_no: 'A', par: 8, active: false },
    { part_no: 'C', par: 8, active: true },
  ])
})
