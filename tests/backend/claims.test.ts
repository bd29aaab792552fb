// What check-in sheets claim for a rep, whose first period began on 8/29.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { periodOf, rnLoadPeriods } from '../../public/session/index.ts'
import { readCash } from '../../public/spiffs/read.ts'
import { ask } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, said, type Row } from './make.ts'

const [first, second, third] = ['2026-09-04', '2026-09-11', '2026-09-18']

let backend: TestBackend
let distributor_id: string
let territory_id: string
let store: Row
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  distributor_id = (await aDistributor(backend)).id
  await aRow(backend, 'rn_distributor_settings', { distributor_id, periods_began_on: '2026-08-29' })
  const north = await aTerritory(backend, distributor_id)
  territory_id = north.id
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id })
  store = await aStore(backend, north)
})

/** Saves somebody's payouts of a week as the Incentives card does: what was turned in stays, and a correction is paid on top. */
async function count(week: string, paid: number, method = 'cash', by = rep): Promise<void> {
  const { lines } = await ask(by, 'rn_spiff_week', { p_account: store.id, p_week: week })
  const some = (isClaimed: boolean): Row[] => lines.filter((line: Row) => !!line.claimed_on === isClaimed)
  const more = paid - some(true).reduce((sum, line) => sum + line.paid, 0)
  const line = { id: randomUUID(), payee_name: 'Pat', payout_type: 'Spiff', qty: 1, method, paid: more }
  const saved = await ask(by, 'rn_spiff_save', {
    p_run: { account_id: store.id, week_ending: week, run_date: week },
    p_lines: more ? [line] : [],
    p_seen: [some(false).map(({ id }) => id)],
    p_kept: some(true).map(({ id }) => id),
  })
  expect(saved.moved, JSON.stringify(saved)).toBe(false)
}

async function save(week_ending: string, values: Row = {}): Promise<string> {
  const { data, error } = await rep.client
    .from('rn_week_checkins')
    .upsert({ distributor_id, territory_id, week_ending, ...values }, { onConflict: 'territory_id,week_ending' })
    .select('id')
  return error?.message ?? data![0]!.id
}
async function turnIn(week: string, p_total: number, p_cash = p_total): Promise<string> {
  const { error } = await rep.client.rpc('rn_sheet_turn_in', { p_sheet: await save(week), p_total, p_cash })
  return error?.message ?? 'closed'
}
const reopen = (week: string) =>
  rep.client
    .from('rn_week_checkins')
    .update({ submitted_at: null })
    .eq('territory_id', territory_id)
    .eq('week_ending', week)
    .throwOnError()

/** Each sheet in words: its week, its expenses for Rings and gas, and the week of the sheet that has claimed it. */
async function sheets(): Promise<string[]> {
  const rows = await backend.sql(
    `select to_char(week_ending, 'MM/DD') as week, exp_rings::float as rings, exp_gas::float as gas, to_char(claim_week, 'MM/DD') as with
     from rn_week_checkins where territory_id = $1 order by week_ending`,
    [territory_id],
  )
  return rows.map(row => Object.values(row).join(' '))
}

test('tokens that are paid out after the first save are claimed, once, and only as the person saw it', async () => {
  await save(first, { exp_gas: 20 })
  await count(first, 50)
  expect(await turnIn(first, 20, 0)).toBe(
    'The expenses come to $70.00 by now, not to $20.00. Look them over, and turn the sheet in again.',
  )
  expect(await turnIn(first, 90, 50)).toMatch('$70.00 by now, not to $90.00')
  expect(await sheets()).toEqual(['09/04  20 '])
  expect([await turnIn(first, 70, 50), await turnIn(first, 0)]).toEqual(['closed', 'closed'])
  // An Incentives card that was opened before the turn-in would take off payouts that are claimed now, so nothing is saved.
  const { lines } = await ask(rep, 'rn_spiff_week', { p_account: store.id, p_week: first })
  const p_run = { account_id: store.id, week_ending: first, run_date: first }
  const p_seen = [lines.map(({ id }: Row) => id)]
  expect(await ask(rep, 'rn_spiff_save', { p_run, p_lines: [], p_seen, p_kept: [] })).toMatchObject({ moved: true })
  await count(first, 61)
  expect(await turnIn(second, 11)).toBe('closed')
  expect(await sheets()).toEqual(['09/04 50 20 ', '09/11 11  '])

  await save(third, { exp_rings: 5 })
  await count(third, 9)
  expect(await turnIn(third, 5)).toBe(
    'The cash payouts come to $9.00 by now, not to $5.00. Look them over, and turn the sheet in again.',
  )
})

test('a week that a later sheet has claimed claims nothing by itself, whichever of them is reopened', async () => {
  await count(first, 50)
  const sheet = await save(first, { exp_gas: 20 })
  expect(await turnIn(second, 70, 50)).toBe('closed')
  const both = ['09/04  20 09/11', '09/11 50  ']
  expect(await sheets()).toEqual(both)
  const claimed = 'These expenses are claimed with the week ending 09/11/2026. Reopen that one to change them.'
  const receipt = { distributor_id, checkin_id: sheet, amount: 3 }
  expect([
    await save(first, { exp_gas: 90 }),
    (await rep.client.from('rn_week_checkin_items').insert(receipt)).error?.message,
    await save(first, { notes: 'Two tanks', claim_week: third }),
  ]).toEqual([claimed, claimed, sheet])

  expect(await turnIn(first, 0)).toBe('closed')
  expect(await sheets()).toEqual(both)
  await reopen(second)
  expect(await sheets()).toEqual(['09/04  20 09/11', '09/11   '])
  expect(await turnIn(third, 70, 50)).toBe('closed')
  expect(await sheets()).toEqual(['09/04  20 09/18', '09/11   09/18', '09/18 50  '])
  await reopen(third)
  await reopen(first)
  expect(await sheets()).toEqual(['09/04  20 ', '09/11   ', '09/18   '])
})

test('an older week that is reopened changes no later sheet, and claims all of its own again', async () => {
  await count(first, 50)
  await save(first, { exp_gas: 20 })
  await count(second, 8)
  expect([await turnIn(first, 70, 50), await turnIn(second, 8)]).toEqual(['closed', 'closed'])
  await reopen(first)
  await save(first, { exp_gas: 25 })
  expect(await sheets()).toEqual(['09/04  25 ', '09/11 8  '])
  expect(await turnIn(third, 0)).toBe('closed')
  expect(await turnIn(first, 75, 50)).toBe('closed')
  expect(await sheets()).toEqual(['09/04 50 25 ', '09/11 8  ', '09/18   '])

  // Payouts and payments that are entered while the week is reopened stand on its own sheet.
  await reopen(first)
  await count(first, 61)
  const payment = { distributor_id, territory_id, account_id: store.id, method: 'cash', amount: 9, received_on: first }
  const paidIn = async (week_ending: string) =>
    (
      await said(
        rep.client
          .from('rn_payments')
          .insert({ ...payment, week_ending })
          .select(),
      )
    ).week_ending
  const later = '2026-09-25'
  expect([await paidIn(first), await paidIn(second)]).toEqual([first, later])
  expect([await turnIn(first, 86, 61), await paidIn(first)]).toEqual(['closed', later])
  expect(await sheets()).toEqual(['09/04 61 25 ', '09/11 8  ', '09/18   '])
})

test('what no turned-in sheet claims is told of, also in a week that was reopened beneath a later one', async () => {
  const left = async () => (await ask(rep, 'rn_left_to_claim', { p_territory: territory_id })).cash
  await count(first, 50)
  await count(second, 20)
  await count(third, 5)
  expect([await turnIn(first, 50), await turnIn(second, 20), await left()]).toEqual(['closed', 'closed', 5])
  await reopen(first)
  expect(await left()).toBe(55)
  expect([await turnIn(first, 50), await left()]).toEqual(['closed', 5])
})

test('what a reopened sheet has claimed for a week that was turned in by itself is told of, too', async () => {
  await save(first, { exp_gas: 20 })
  const left = async () => (await ask(rep, 'rn_left_to_claim', { p_territory: territory_id })).weeks
  const waits = [{ week_ending: first, amount: 20 }]
  expect([await left(), await turnIn(second, 20, 0), await turnIn(first, 0), await left()]).toEqual([
    waits,
    'closed',
    'closed',
    [],
  ])
  await reopen(second)
  expect([await left(), await turnIn(second, 20, 0), await left()]).toEqual([waits, 'closed', []])
})

test('whoever leaves a territory is owed what they kept there, and all of it once nobody runs it', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  const bo = await backend.login({ role: 'fieldhand', distributor_id, territory_id })
  const sheet = (week_ending: string, exp_gas: number) => ({ distributor_id, territory_id, week_ending, exp_gas })
  await said(bo.client.from('rn_week_checkins').insert(sheet(first, 20)).select())
  await said(rep.client.from('rn_week_checkins').insert(sheet(second, 8)).select())
  await count(second, 5)
  // An admin who only corrects the sheets hasn't spent the money on them.
  await said(admin.client.from('rn_week_checkins').update({ notes: 'Seen' }).eq('territory_id', territory_id).select())
  const move = (who: Login, to: string | null) =>
    backend.sql('update profiles set territory_id = $1 where id = $2', [to, who.id])
  const left = async (...gone: Login[]) => {
    const asked = { p_territory: territory_id, p_gone: gone.map(({ id }) => id) }
    const { weeks, cash, shut, is_run } = await ask(admin, 'rn_left_by', asked)
    return [weeks.map(({ amount }: Row) => amount), cash, shut.length, is_run]
  }
  await move(bo, null)
  expect(await left(bo)).toEqual([[20], 0, 1, true])
  await move(bo, territory_id)
  await move(rep, null)
  expect(await left(rep)).toEqual([[8], 5, 1, true])
  // Sheets of earlier versions don't say who has spent the money (`kept_by`), and the office may have turned in the last one.
  const asItWas = await backend.sql('select id, kept_by from rn_week_checkins where territory_id = $1', [territory_id])
  await backend.sql('update rn_week_checkins set kept_by = null where territory_id = $1', [territory_id])
  const before = { distributor_id, territory_id, submitted_by: admin.id, submitted_at: '2026-08-29T15:00:00Z' }
  const { id: oldest } = await aRow(backend, 'rn_week_checkins', { ...before, week_ending: '2026-08-28' })
  expect(await left(rep)).toEqual([[20, 8], 5, 1, true])
  await backend.sql('delete from rn_week_checkins where id = $1', [oldest])
  for (const { id, kept_by } of asItWas)
    await backend.sql('update rn_week_checkins set kept_by = $2 where id = $1', [id, kept_by])
  const scope = {
    person_id: rep.id,
    role: 'fieldhand',
    scope_kind: 'territory',
    scope_id: territory_id,
    distributor_id,
  }
  await aRow(backend, 'role_assignments', scope)
  await move(bo, null)
  expect(await left(rep, bo)).toEqual([[20, 8], 5, 1, false])
})

test('what an earlier week claims beyond the cash by now is taken off', async () => {
  // A week from before the first period.
  await count('2026-08-28', 7)
  expect(await turnIn('2026-08-28', 7)).toBe('closed')
  await count(first, 50)
  await save(first, { exp_rings: 50 })
  await count(first, 10)
  expect(await turnIn(second, 10, -40)).toBe('closed')
  expect(await sheets()).toEqual(['08/28 7  ', '09/04 50  09/11', '09/11 -40  '])
})

test('cash that nobody has claimed moves with its store, past the weeks that are turned in there', async () => {
  await count(first, 5)
  const south = await aTerritory(backend, distributor_id)
  const closed = { distributor_id, territory_id: south.id, week_ending: second, submitted_at: '2026-09-12T15:00:00Z' }
  await aRow(backend, 'rn_week_checkins', closed)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  const payouts = await backend.sql('select week_ending::text from rn_sheet_payouts where account_id = $1', [store.id])
  expect(payouts).toEqual([{ week_ending: third }])
})

test('cash stays with whoever laid it out, also in a week that is reopened after its store has left', async () => {
  await count(first, 7)
  expect(await turnIn(first, 7)).toBe('closed')
  const south = await aTerritory(backend, distributor_id)
  const sam = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  await reopen(first)
  await count(first, 11, 'cash', sam)
  const stands = () =>
    backend.sql(
      `select to_char(week_ending, 'MM/DD') as on, paid::float from rn_sheet_payouts where account_id = $1 order by 1, 2`,
      [store.id],
    )
  const each = [
    { on: '09/04', paid: 7 },
    { on: '09/11', paid: 4 },
  ]
  expect(await stands()).toEqual(each)
  // For each territory, only its own unclaimed cash is told.
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  const left = async (p_territory: string) => (await ask(admin, 'rn_left_to_claim', { p_territory })).cash
  expect([await left(territory_id), await left(south.id)]).toEqual([7, 4])
  const { runs, lines } = await ask(sam, 'rn_spiff_week', { p_account: store.id, p_week: first })
  const p_lines = lines.map(({ id }: Row) => id)
  const to = { p_run: runs[0].id, p_seen: runs[0].updated_at, p_lines, p_stay: [], p_week: second }
  expect([await ask(sam, 'rn_spiff_move', to), await stands()]).toEqual([null, each])
  expect([await turnIn(first, 7), await stands()]).toEqual(['closed', each])
})

test('the rings claim asks for what the check-in claims, of a territory and of all, wherever the store is by then', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  const south = await aTerritory(backend, distributor_id)
  const sam = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  await count(first, 7)
  await count(second, 5)
  expect(await turnIn(first, 7)).toBe('closed')
  const claims = async (week: string) => {
    const of = async (who: Login, place?: string) =>
      (await readCash(who.client, week, place)).data.map(({ paid, territory_id: of }) => [paid, of === south.id])
    return [await of(rep, territory_id), await of(sam, south.id), await of(sam, territory_id), await of(admin)]
  }
  expect(await claims(first)).toEqual([[[7, false]], [], [], [[7, false]]])
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  expect(await claims(first)).toEqual([[[7, false]], [], [], [[7, false]]])
  // The cash of the second week wasn't turned in yet, so it has gone to the new territory with its store.
  expect(await claims(second)).toEqual([[], [[5, true]], [], [[5, true]]])
})

test('a sheet that is reopened covers the weeks as before, also those that were turned in by themselves beneath it', async () => {
  for (const week of [first, second, third]) await count(week, 10)
  const weeks = async () => {
    await rnLoadPeriods(rep.client, distributor_id)
    return [first, second, third].map(week => periodOf(week, territory_id).weeks)
  }
  expect([await turnIn(third, 30), await turnIn(first, 0), await weeks()]).toEqual(['closed', 'closed', [1, 2, 3]])
  await reopen(third)
  expect(await weeks()).toEqual([1, 1, 3])
  expect([await turnIn(third, 30), await weeks()]).toEqual(['closed', [1, 2, 3]])
  // Once the weeks beneath it are turned in by themselves, the reopened sheet covers only its own week.
  await reopen(third)
  expect([await turnIn(second, 10), await weeks(), await turnIn(third, 20)]).toEqual(['closed', [1, 1, 1], 'closed'])
})

test('beneath a later sheet a reopened one covers the weeks as before, too, and takes along what was spent in them', async () => {
  const fourth = '2026-09-25'
  expect([await turnIn(second, 0), await turnIn(fourth, 0)]).toEqual(['closed', 'closed'])
  await reopen(second)
  expect([await turnIn(third, 0), await turnIn(second, 0)]).toEqual(['closed', 'closed'])
  await reopen(third)
  await save(first, { exp_gas: 20 })
  await rnLoadPeriods(rep.client, distributor_id)
  expect(periodOf(third, territory_id).list).toEqual([first, second, third, fourth])
  expect([await turnIn(third, 20, 0), await sheets()]).toEqual([
    'closed',
    ['09/04  20 09/18', '09/11   09/18', '09/18   ', '09/25   '],
  ])
})

test('cash of a week that is reopened beneath a later one stays there when its store leaves', async () => {
  await count(first, 7)
  await count(second, 5)
  expect([await turnIn(first, 7), await turnIn(second, 5)]).toEqual(['closed', 'closed'])
  await reopen(first)
  const south = await aTerritory(backend, distributor_id)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  expect(await turnIn(first, 7)).toBe('closed')
  expect(await sheets()).toEqual(['09/04 7  ', '09/11 5  '])
})

test('a sheet keeps what it has claimed, whatever becomes of a week that the store had before it moved', async () => {
  await count(first, 8, 'card')
  expect([await turnIn(second, 0), await turnIn(first, 0)]).toEqual(['closed', 'closed'])
  await reopen(second)
  const south = await aTerritory(backend, distributor_id)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  const closed = { distributor_id, territory_id: south.id, week_ending: second, submitted_at: '2026-09-12T15:00:00Z' }
  const { id: claimed_on } = await aRow(backend, 'rn_week_checkins', closed)
  const paid = () =>
    backend.sql('select claimed_on, list_week::text from rn_spiff_lines where account_id = $1', [store.id])
  expect(await paid()).toEqual([{ claimed_on, list_week: first }])
  await reopen(first)
  expect(await paid()).toEqual([{ claimed_on, list_week: first }])
})

test('what the bank had in the list of a turned-in week stays marked with it, wherever it is moved', async () => {
  const paid = () =>
    backend.sql(
      `select paid::float, to_char(list_week, 'MM/DD') as list from rn_spiff_lines where account_id = $1 order by paid desc`,
      [store.id],
    )
  await count(first, 20, 'card')
  await count(second, 3, 'card')
  expect([await turnIn(first, 0), await turnIn(second, 0)]).toEqual(['closed', 'closed'])
  await count(first, 27, 'card')
  const stands = [
    { paid: 20, list: '09/04' },
    { paid: 7, list: null },
    { paid: 3, list: '09/11' },
  ]
  expect(await paid()).toEqual(stands)
  const { runs, lines } = await ask(rep, 'rn_spiff_week', { p_account: store.id, p_week: first })
  const p_lines = lines.map(({ id }: Row) => id)
  const to = { p_run: runs[0].id, p_seen: runs[0].updated_at, p_lines, p_stay: [], p_week: third }
  expect(await ask(rep, 'rn_spiff_move', to)).toBe(null)
  expect(await paid()).toEqual(stands)
  // `first` lies before a week that is turned in. So the bank's list of it stays closed, even while the week itself is reopened.
  await reopen(first)
  expect(await paid()).toEqual(stands)
  await reopen(second)
  expect((await paid()).map(({ list }) => list)).toEqual([null, null, null])
})
