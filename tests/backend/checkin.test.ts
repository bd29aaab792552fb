import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aTerritory } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let distributor_id: string, north: Row
let rep: Login, mate: Login, keeper: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id)
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: (await aTerritory(backend, distributor_id)).id })
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
})
afterAll(() => backend?.stop())

const sheets = (by: Login) => by.client.from('rn_week_checkins')
const items = (by: Login) => by.client.from('rn_week_checkin_items')
const save = (by: Login, values: Row) => sheets(by).upsert(
  { distributor_id, territory_id: north.id, week_ending: '2026-03-06', ...values }, { onConflict: 'territory_id,week_ending' },
).select().single()

test('a turned-in sheet stays turned in while it is corrected, and everybody who works reads it', async () => {
  const refused = 'This territory\'s sheet is not yours to fill in.'
  const { data: sheet } = await save(rep, { ending_mileage: 48210.5, exp_gas: 62.1 })
  expect(sheet).toMatchObject({ submitted_at: null, exp_auto: null })
  const [receipt] = (await items(rep).insert({ distributor_id, checkin_id: sheet.id, description: 'Tape', amount: 4.99 }).select()).data!
  expect(receipt).toMatchObject({ kind: 'misc', sort: 0 })
  for (const by of [mate, keeper]) expect([(await sheets(by).select()).data, (await items(by).select()).data]).toEqual([[], []])

  const turnIn = (submitted_by: string) => sheets(rep).update({ submitted_at: '2026-03-07T01:00:00Z', submitted_by }).eq('id', sheet.id).select()
  expect((await turnIn(mate.id)).error?.message).toBe('This can only be recorded under your own login.')
  expect((await turnIn(rep.id)).data).toHaveLength(1)
  expect((await save(rep, { exp_gas: 70 })).data).toMatchObject({ id: sheet.id, ending_mileage: 48210.5, exp_gas: 70, submitted_by: rep.id })

  expect([(await sheets(mate).select('id')).data, (await items(mate).select('id')).data]).toEqual([[{ id: sheet.id }], [{ id: receipt.id }]])
  expect((await sheets(keeper).select()).data).toEqual([])
  expect((await save(mate, { exp_gas: 0 })).error?.message).toBe(refused)
  expect((await sheets(mate).update({ submitted_at: null }).eq('id', sheet.id)).error?.message).toBe(refused)
  expect((await items(mate).insert({ distributor_id, checkin_id: sheet.id })).error?.message).toBe(refused)
  expect((await items(mate).delete().eq('id', receipt.id).select()).data).toEqual([])
  expect((await sheets(rep).delete().eq('id', sheet.id).select()).data).toEqual([])
  expect((await items(rep).delete().eq('id', receipt.id).select()).data).toHaveLength(1)

  // A closed pay period outlives its territory.
  await backend.sql('delete from territories where id = $1', [north.id])
  expect((await sheets(mate).select('id')).data).toEqual([{ id: sheet.id }])
})
