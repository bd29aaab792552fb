// What a form saves of its rows, when others save theirs at the same moment.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { inDoubt, saveRows, type Client } from '../../public/data/index.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from './make.ts'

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
  // Nobody had configured the store yet: what both find there is nothing.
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
    `This has changed meanwhile: phone is ${second ? 1 : 2} now. Save again to put yours in its place.`,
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
  // A box that is blank on file takes nothing away from anybody, and the same words or figure, spelled otherwise, are nobody's change.
  expect(await save(0, { city: 'Elko ' }, { ...stood, city: 'Reno' })).toBe(1)
  expect(await save(1, { city: 'Reno' }, { ...stood, city: 'Elko' })).toBe(1)
  expect(await save(0, { labor_rate: 11 }, { ...stood, labor_rate: '9.50' as never })).toBe(1)
})

test('what was sent without an answer is written again when it is typed back', async () => {
  const { stands, save } = await aStoreWith(stood)
  const sent = { ...stood, labor_rate: 95 }
  for (const landed of [true, false]) {
    if (landed) await save(0, sent)
    expect(await save(0, {}, inDoubt(stood, sent))).toBe(1)
    expect(await stands()).toEqual(stood)
  }
  // Neither of the two that it may be: somebody else was there.
  await save(1, { labor_rate: 12 })
  expect(await save(0, {}, inDoubt(stood, sent))).toMatch('labor rate is 12 now')
})
