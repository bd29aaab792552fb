// Payouts go to another week whole or not at all, and only as the person saw them.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
let north: Row
let rep: Login
let stranger: Login
let store: Row
let run: Row
let amy: Row
let bo: Row

const here = '2026-10-09'
const before = '2026-10-02'

beforeAll(async () => {
  backend = await testBackend()
  const { id: distributor_id } = await aDistributor(backend)
  north = await aTerritory(backend, distributor_id)
  const south = await aTerritory(backend, distributor_id)
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  stranger = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  store = await aStore(backend, north)
  run = await aRun(here, { basis: 'dms', source_file: 'July.xlsx', period_start: '2026-07-01' })
  amy = await aLine(run, 'Amy', 8)
  bo = await aLine(run, 'Bo', 15)
})

const aRun = (week_ending: string, values: Row = {}) =>
  aRow(backend, 'rn_spiff_runs', {
    distributor_id: store.distributor_id,
    account_id: store.id,
    run_date: week_ending,
    week_ending,
    ...values,
  })
const aLine = ({ id: run_id, account_id, distributor_id }: Row, payee_name: string, paid: number) =>
  aRow(backend, 'rn_spiff_lines', { distributor_id, account_id, run_id, payee_name, earned: paid, paid })

const ids = (lines: Row[]) => lines.map(({ id }) => id)
const seenAt = async () =>
  (await rep.client.from('rn_spiff_runs').select('updated_at').eq('id', run.id).single()).data!.updated_at
const moving = async (lines: Row[], stay: Row[], p_week = before) => ({
  p_run: run.id,
  p_seen: await seenAt(),
  p_lines: ids(lines),
  p_stay: ids(stay),
  p_week,
})
const send = async (what: Awaited<ReturnType<typeof moving>>, by = rep) =>
  (await by.client.rpc('rn_spiff_move', what)).error?.message ?? 'moved'

/** Who is paid in which week, with a line for each run. */
const stands = async () =>
  (
    await backend.sql(
      `select week_ending::text || ' ' || coalesce(string_agg(payee_name || ' ' || paid, ', ' order by payee_name), 'nobody') as said
       from rn_spiff_runs r left join rn_spiff_lines l on l.run_id = r.id where r.account_id = $1 group by r.id order by week_ending, run_date, said`,
      [store.id],
    )
  ).map(({ said }) => said)

test('a run moves whole, and the same request twice is one', async () => {
  const all = await moving([amy, bo], [])
  expect([await send(all), await send(all), await stands()]).toEqual([
    'moved',
    'moved',
    ['2026-10-02 Amy 8.00, Bo 15.00'],
  ])

  const empty = await aRun(here)
  run = empty
  const none = await moving([], [])
  expect([await send(none), await send(none), await stands()]).toEqual([
    'moved',
    'moved',
    ['2026-10-02 Amy 8.00, Bo 15.00', '2026-10-02 nobody'],
  ])
})

test('some people join the earliest run of the other week, or take a copy of theirs along', async () => {
  const one = await moving([bo], [amy])
  expect([await send(one), await send(one), await stands()]).toEqual([
    'moved',
    'moved',
    ['2026-10-02 Bo 15.00', '2026-10-09 Amy 8.00'],
  ])
  expect(
    await backend.sql('select basis, source_file, period_start::text from rn_spiff_runs where week_ending = $1', [
      before,
    ]),
  ).toContainEqual({ basis: 'dms', source_file: 'July.xlsx', period_start: '2026-07-01' })

  await aRun(before, { run_date: '2026-09-30' })
  const cy = await aLine(run, 'Cy', 3)
  expect(await send(await moving([cy], [amy]))).toBe('moved')
  expect(await stands()).toEqual(['2026-10-02 Cy 3.00', '2026-10-02 Bo 15.00', '2026-10-09 Amy 8.00'])
})

test('what has changed since it was seen stays where it is', async () => {
  const changed = 'This week was changed elsewhere meanwhile.'
  const [all, one] = [await moving([amy, bo], []), await moving([bo], [amy])]
  const cy = await aLine(run, 'Cy', 3)
  expect([await send(all), await send(one)]).toEqual([changed, changed])
  await backend.sql('delete from rn_spiff_lines where id = $1', [cy.id])
  await backend.sql(`update rn_spiff_runs set source_file = 'August.xlsx' where id = $1`, [run.id])
  expect([await send(all), await send(one)]).toEqual([changed, changed])
  expect(await send(await moving([bo], [amy]), stranger)).toBe(changed)
  for (const [week, why] of Object.entries({
    '9999-10-01': '10/01/9999 is more than a year ahead — check the year.',
    '0026-10-02': '10/02/0026 is long past — check the year.',
  }))
    expect([await send(await moving([amy, bo], [], week)), await send(await moving([bo], [amy], week))]).toEqual([
      why,
      why,
    ])
  expect(await stands()).toEqual(['2026-10-09 Amy 8.00, Bo 15.00'])
})

test('of two people who move the same at the same moment to different weeks one is told', async () => {
  const first = await moving([bo], [amy])
  const second = await moving([bo, amy], [], '2026-09-25')
  const answer = await whileUncommitted(
    backend,
    rep,
    'select rn_spiff_move($1, $2, $3, $4, $5)',
    [first.p_run, first.p_seen, first.p_lines, first.p_stay, first.p_week],
    () => send(second),
  )
  expect([answer, await stands()]).toEqual([
    'This week was changed elsewhere meanwhile.',
    ['2026-10-02 Bo 15.00', '2026-10-09 Amy 8.00'],
  ])
})
