// A week of incentives is saved in one request. What its boxes held before is replaced by what they hold now, whole or not at all.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
let north: Row
let south: Row
let rep: Login
let store: Row
let amy: Row
let bo: Row

beforeAll(async () => {
  backend = await testBackend()
  const { id } = await aDistributor(backend)
  north = await aTerritory(backend, id)
  south = await aTerritory(backend, id)
  rep = await backend.login({ role: 'fieldhand', distributor_id: id, territory_id: north.id })
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  store = await aStore(backend, north)
  amy = await aPerson('Amy Lee')
  bo = await aPerson('Bo Ray')
})

const aPerson = (name: string, { id: account_id, distributor_id }: Row = store) =>
  aRow(backend, 'rn_account_employees', { distributor_id, account_id, name, kind: 'advisor' })

const friday = '2026-10-09'

const paid = (person: Row, qty: number, more: Row = {}): Row => ({
  id: randomUUID(),
  employee_id: person.id,
  payee_name: person.name,
  staff_group: 'advisor',
  paid_for: 'service',
  payout_type: 'Spiff',
  method: 'card',
  funded_by: 'account',
  column_id: randomUUID(),
  qty,
  unit_value: 4,
  earned: qty * 4,
  paid: qty * 4,
  ...more,
})

const ids = (lines: Row[]) => lines.map(({ id }) => id)
const saving = (lines: Row[], seen: Row[][] = [[]], kept: Row[] = [], run: Row = {}) => ({
  p_run: { account_id: store.id, week_ending: friday, run_date: '2026-10-08', ...run },
  p_lines: lines,
  p_seen: seen.map(ids),
  p_kept: ids(kept),
})
async function send(what: ReturnType<typeof saving>, by = rep): Promise<Row> {
  const { data, error } = await by.client.rpc('rn_spiff_save', what)
  return error ? { refused: error.message } : data
}
const save = (...what: Parameters<typeof saving>) => send(saving(...what))
const week = async (day = friday) =>
  (await rep.client.rpc('rn_spiff_week', { p_account: store.id, p_week: day }, { get: true })).data as Row
const money = ({ lines }: Row) => lines.map((line: Row) => [line.payee_name, line.paid])
const stands = async (day?: string) => money(await week(day))

test('a week is saved, corrected and cleared in one run, and the same save twice is one', async () => {
  const first = saving([paid(amy, 2), paid(bo, 3)])
  const saved = await send(first)
  expect(saved).toMatchObject({
    moved: false,
    runs: [{ week_ending: friday, run_date: '2026-10-08', basis: 'counted' }],
  })
  expect(money(saved)).toEqual([
    ['Amy Lee', 8],
    ['Bo Ray', 12],
  ])
  expect(await send(first)).toEqual(saved)

  const second = await save([paid(bo, 4)], [saved.lines], [], {
    run_date: '2026-10-09',
    basis: 'dms',
    source_file: 'July.xlsx',
  })
  expect(money(second)).toEqual([['Bo Ray', 16]])
  expect(second.runs).toMatchObject([
    { id: saved.runs[0].id, run_date: '2026-10-09', basis: 'dms', source_file: 'July.xlsx' },
  ])

  const clearing = saving([], [second.lines])
  expect(await send(clearing)).toMatchObject({ moved: false, runs: [], lines: [] })
  expect(await send(clearing)).toMatchObject({ moved: false, runs: [], lines: [] })
})

test('only what the boxes held makes way: the rest of the week stays, on however many runs, and its run with it', async () => {
  const old = await save([paid(amy, 1), paid(bo, 1, { payee_name: 'Hidden' })])
  const [shown, hidden] = old.lines
  // A payout that was moved here from another week, with a run of its own.
  const run = await aRow(backend, 'rn_spiff_runs', {
    distributor_id: store.distributor_id,
    account_id: store.id,
    run_date: '2026-10-01',
    week_ending: '2026-10-07',
    created_at: '2026-01-01',
  })
  // This run's week ending is four days off, which is nearer to the week before. So it belongs there.
  const other = await aRow(backend, 'rn_spiff_runs', {
    distributor_id: store.distributor_id,
    account_id: store.id,
    run_date: '2026-10-01',
    week_ending: '2026-10-05',
  })
  const { distributor_id, account_id } = run
  await aRow(backend, 'rn_spiff_lines', {
    distributor_id,
    account_id,
    run_id: other.id,
    payee_name: 'Monday',
    paid: 1,
    earned: 1,
  })
  const moved = await aRow(backend, 'rn_spiff_lines', {
    distributor_id,
    account_id,
    run_id: run.id,
    payee_name: 'Moved',
    paid: 7,
    earned: 7,
  })

  const saved = await save([paid(amy, 3)], [[shown]], [hidden, moved])
  expect(money(saved)).toEqual([
    ['Amy Lee', 12],
    ['Hidden', 4],
    ['Moved', 7],
  ])
  expect(saved.runs).toHaveLength(2)
  const cleared = await save([], [[saved.lines[0]]], [hidden, moved])
  expect(money(cleared)).toEqual([
    ['Hidden', 4],
    ['Moved', 7],
  ])
  expect(cleared.runs).toHaveLength(2)
  expect(await stands('2026-10-02')).toEqual([['Monday', 1]])
})

test('a save whose answer was lost is followed by another one, whether it has landed or not', async () => {
  const first = [paid(amy, 2)]
  const second = [paid(amy, 3), paid(bo, 1)]
  await save(first)
  expect(money(await save(second, [[], first]))).toEqual([
    ['Amy Lee', 12],
    ['Bo Ray', 4],
  ])
  // This save never arrives.
  const lost = [paid(bo, 9)]
  const third = [paid(bo, 2)]
  expect(money(await save(third, [second, lost]))).toEqual([['Bo Ray', 8]])
  await save([], [third])
  expect(money(await save([paid(amy, 5)], [third, []]))).toEqual([['Amy Lee', 20]])
})

test('a week that was changed elsewhere is answered as it stands, and nothing is written', async () => {
  const mine = await save([paid(amy, 4)])
  const theirs = await save([paid(amy, 5)], [mine.lines])
  expect(await save([paid(amy, 4), paid(bo, 1)], [mine.lines])).toEqual({ ...theirs, moved: true, elsewhere: [] })

  // Counts that were moved to another week, or cleared, don't come back.
  await backend.sql('update rn_spiff_runs set week_ending = $1 where account_id = $2', ['2026-10-02', store.id])
  expect(await save([paid(amy, 6)], [theirs.lines])).toMatchObject({ moved: true, runs: [], lines: [] })
  expect(await stands('2026-10-02')).toEqual([['Amy Lee', 20]])
  expect(await stands()).toEqual([])
})

test('what was sent without an answer and moved to another week since is not paid a second time', async () => {
  const first = [paid(amy, 2), paid(bo, 3)]
  await save(first)
  await backend.sql('update rn_spiff_runs set week_ending = $1 where account_id = $2', ['2026-10-02', store.id])
  for (const again of [first, [paid(amy, 2), paid(bo, 3)]]) {
    const answer = await save(again, [[], first])
    expect(answer).toMatchObject({ moved: true, lines: [] })
    expect(money({ lines: answer.elsewhere })).toEqual([
      ['Amy Lee', 8],
      ['Bo Ray', 12],
    ])
  }
  expect(await stands()).toEqual([])
})

test('whoever was paid since the People card looked keeps the row with their payout account', async () => {
  await save([paid(amy, 2)])
  const remove = ({ id }: Row) => rep.client.from('rn_account_employees').delete().eq('id', id).select('id')
  expect((await remove(amy)).error?.message).toBe('Amy Lee has been paid meanwhile. Save again, and they are retired.')
  expect((await remove(bo)).data).toEqual([{ id: bo.id }])
})

test('of two devices that save one week at the same instant the second is told', async () => {
  const [mine, theirs] = [saving([paid(amy, 4)]), saving([paid(amy, 5)])]
  const second = await whileUncommitted(
    backend,
    rep,
    'select rn_spiff_save($1, $2)',
    [JSON.stringify(theirs.p_run), JSON.stringify(theirs.p_lines)],
    () => send(mine),
  )
  expect(second).toMatchObject({ moved: true })
  expect(await stands()).toEqual([['Amy Lee', 20]])
})

test('cash that is paid at the moment of a turn-in stands on the next sheet', async () => {
  const { distributor_id, id: territory_id } = await aTerritory(backend, north.distributor_id)
  const [by, sheet] = [
    await backend.login({ role: 'fieldhand', distributor_id, territory_id }),
    await aRow(backend, 'rn_week_checkins', { distributor_id, territory_id, week_ending: friday }),
  ]
  store = await aStore(backend, { distributor_id, id: territory_id })
  const cash = [paid(await aPerson('Cy'), 2, { method: 'cash' })]
  const { lines } = await whileUncommitted(
    backend,
    by,
    'update rn_week_checkins set submitted_at = now() where id = $1',
    [sheet.id],
    () => send(saving(cash), by),
  )
  expect(lines).toMatchObject([{ claim_week: '2026-10-16', claimed_on: null }])
})

test('a refused line leaves the week as it was, and so does whoever does not work the store', async () => {
  const saved = await save([paid(amy, 2)])
  const stranger = await aPerson('Eve', await aStore(backend, south))
  const bad = [paid(amy, 9), paid(stranger, 1)]
  expect(await save(bad, [saved.lines])).toEqual({ refused: "Eve: no longer among this account's people." })
  expect((await save([paid(amy, 9), paid(bo, 1, { method: 'coin' })], [saved.lines])).refused).toContain('method')
  const other = await backend.login({ role: 'fieldhand', distributor_id: store.distributor_id, territory_id: south.id })
  for (const lines of [[], [paid(amy, 9)]])
    expect(await send(saving(lines, [saved.lines, []]), other)).toEqual({
      refused: 'That store is outside your reach.',
    })
  expect(await stands()).toEqual([['Amy Lee', 8]])
})
