// A check-in sheet that was turned in says the same for good. What happens to its sales, payments and loans since then stands on the open one.
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { oemRows } from '../../public/checkin/oem/rows.ts'
import { readSheet } from '../../public/checkin/period/read.ts'
import { adpOf } from '../../public/checkin/period/sums.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import { rnAddDays, rnLoadPeriods, rnPeriodFor, rnSetWeekEnd, totOf } from '../../public/session/index.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from './make.ts'

const [first, second] = ['2026-09-04', '2026-09-11']

let backend: TestBackend
let distributor_id: string
let north: Row, south: Row, store: Row
let rep: Login, admin: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterEach(() => void rnSetWeekEnd(5))
afterAll(() => backend?.stop())
beforeEach(async () => {
  distributor_id = (await aDistributor(backend)).id
  await aRow(backend, 'rn_distributor_settings', { distributor_id, periods_began_on: '2026-08-29' })
  north = await aTerritory(backend, distributor_id)
  south = await aTerritory(backend, distributor_id)
  store = await aStore(backend, north)
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
})

const own = () => ({ distributor_id, account_id: store.id })

async function sell(week_ending: string, unit_price: number): Promise<string> {
  const signed = { status: 'signed', signed_on_paper: true, delivered_at: `${week_ending}T15:00:00Z` }
  const { id } = await aDocument(backend, store, { week_ending, doc_date: week_ending, ...signed })
  await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: id, part_no: 'K7', qty: 1, unit_price })
  return id
}
const take = async (week_ending: string, amount: number): Promise<void> => {
  const payment = { ...own(), method: 'check', received_on: week_ending, week_ending, amount }
  await admin.client.from('rn_payments').insert(payment).throwOnError()
}
const lend = async (agreement_date: string): Promise<string> => {
  const loan = { ...own(), agreement_date, jurisdiction: 'UT', terms_title: '', terms_body: '' }
  const { id: agreement_id } = await aRow(backend, 'rn_equipment_agreements', loan)
  await aRow(backend, 'rn_account_equipment', { ...own(), part_no: 'P', agreement_id })
  return agreement_id
}
const turnIn = async ({ id: territory_id }: Row, week_ending: string): Promise<void> => {
  await aRow(backend, 'rn_week_checkins', { distributor_id, territory_id, week_ending, submitted_at: new Date() })
}
const moveTo = ({ id }: Row) => backend.sql('update accounts set territory_id = $1 where id = $2', [id, store.id])
const write = async (id: string, values: Row): Promise<void> => {
  const { data, error } = await admin.client.from('rn_invoices').update(values).eq('id', id).select('id')
  expect([error, data?.length]).toEqual([null, 1])
}

/** The sums of a check-in sheet: sales, payments, what the bank pays, and how many agreements there are. */
async function sheet({ id }: Row, start: string, end: string, { client }: Login = admin): Promise<number[]> {
  const list = [...[first, second].filter(week => week >= start && week < end), end]
  const period = { start, end, weeks: list.length, list, open: true, startKnown: true }
  const d = await readSheet(client, period, id)
  expect(d.unread).toEqual([])
  return [totOf(salesRows(d, new Map(), new Map()).rows, 'amt'), totOf(d.pays, 'amount'), adpOf(d), d.agree.length]
}
const closed = (place = north, by = admin) => sheet(place, '2026-08-29', first, by)
/** The open sheet. It ends so late that it has everything that isn't turned in yet, whatever day it is. */
const open = (place = north, since = '2026-09-05') => sheet(place, since, '2199-12-27')

test('void paper comes off the open sheet, and what is signed again stays where it was sold', async () => {
  const [gone, again, late] = [await sell(first, 10), await sell(first, 20), await sell(first, 40)]
  await write(late, { signed_on_paper: false })
  await turnIn(north, first)
  await write(gone, { status: 'void' })
  await write(again, { signed_on_paper: false })
  expect([await closed(), await open()]).toEqual([
    [30, 0, 0, 0],
    [-10, 0, 0, 0],
  ])
  for (const id of [again, late]) await write(id, { signed_on_paper: true })
  expect([await closed(), await open()]).toEqual([
    [30, 0, 0, 0],
    [30, 0, 0, 0],
  ])
  // Once its week is reopened, a sheet is read from the documents again.
  await admin.client.from('rn_week_checkins').update({ submitted_at: null }).eq('territory_id', north.id).throwOnError()
  expect(await sheet(north, '2026-08-29', '2199-12-27')).toEqual([60, 0, 0, 0])
})

test('a loan that is dated back stands on the open sheet; one that was told of stays, whatever its date', async () => {
  const told = await lend(first)
  await turnIn(north, first)
  await lend('2026-09-01')
  await admin.client.from('rn_equipment_agreements').update({ agreement_date: second }).eq('id', told).throwOnError()
  expect([(await closed())[3], (await open())[3]]).toEqual([1, 1])
})

test('a store that is moved leaves what was turned in, and takes the rest past the weeks that its new territory has closed', async () => {
  for (const [week_ending, amount] of [
    [first, 10],
    [second, 20],
  ] as const) {
    await sell(week_ending, amount)
    await aRow(backend, 'rn_payments', { ...own(), week_ending, received_on: week_ending, method: 'check', amount })
    const run = await aRow(backend, 'rn_spiff_runs', { ...own(), run_date: week_ending, week_ending })
    const paid = { payee_name: 'Pat', method: 'card', payout_type: 'Spiff', paid: amount }
    await aRow(backend, 'rn_spiff_lines', { ...own(), run_id: run.id, ...paid })
    await lend(week_ending)
  }
  await turnIn(north, first)
  await turnIn(south, second)
  await moveTo(south)
  const none = [0, 0, 0, 0]
  // The rep who has turned in the sheet still sees it as before, and can read nothing else of the store that has left.
  expect([await closed(), await closed(north, rep), await open()]).toEqual([[10, 10, 10, 1], [10, 10, 10, 1], none])
  expect([await sheet(south, '2026-08-29', second), await open(south, '2026-09-12')]).toEqual([none, [20, 20, 20, 1]])
})

test('a week that a later sheet was turned in for leaves everything there when it is turned in by itself; its own it gets back', async () => {
  const work = async (week: string, amount: number) => {
    await sell(week, amount)
    await take(week, amount)
    await lend(week)
  }
  await work(first, 10)
  await turnIn(north, second)
  await turnIn(north, first)
  expect([await closed(), await sheet(north, '2026-08-29', second)]).toEqual([
    [0, 0, 0, 0],
    [10, 10, 0, 1],
  ])

  store = await aStore(backend, south)
  await work(first, 20)
  await turnIn(south, first)
  await turnIn(south, second)
  const again = (submitted_at: Date | null) =>
    admin.client
      .from('rn_week_checkins')
      .update({ submitted_at })
      .match({ territory_id: south.id, week_ending: first })
      .throwOnError()
  await again(null)
  await again(new Date())
  expect([await closed(south), await sheet(south, '2026-09-05', second)]).toEqual([
    [20, 20, 0, 1],
    [0, 0, 0, 0],
  ])
})

test('what a sheet has taken along stays on it alone, also beneath a third one that reaches over the weeks between', async () => {
  const [third, fourth] = ['2026-09-18', '2026-09-25']
  const write = (week: string, submitted_at: Date | null) =>
    backend.sql('update rn_week_checkins set submitted_at = $1 where (territory_id, week_ending) = ($2, $3)', [
      submitted_at,
      north.id,
      week,
    ])
  await take(first, 10)
  for (const week of [first, fourth]) await turnIn(north, week)
  await write(first, null)
  await turnIn(north, third)
  await expect(turnIn(north, second)).rejects.toThrow(
    'This week stands on the sheet of the week ending 09/18/2026. Reopen that one first.',
  )
  for (const at of [null, new Date()]) await write(fourth, at)
  expect([await sheet(north, '2026-08-29', third), await sheet(north, '2026-09-05', fourth)]).toEqual([
    [0, 10, 0, 0],
    [0, 0, 0, 0],
  ])
})

test('what a store did in the first days of the first period goes along with it, too', async () => {
  // Weeks ended on Sundays then, so the period's first one ended on 8/30.
  const day = '2026-08-30'
  await sell(day, 10)
  await take(day, 10)
  const run = await aRow(backend, 'rn_spiff_runs', { ...own(), run_date: day, week_ending: day })
  const paid = { payee_name: 'Pat', method: 'card', payout_type: 'Spiff', paid: 10 }
  await aRow(backend, 'rn_spiff_lines', { ...own(), run_id: run.id, ...paid })
  await lend(day)
  await turnIn(south, first)
  await moveTo(south)
  expect([await closed(south), await open(south)]).toEqual([
    [0, 0, 0, 0],
    [10, 10, 10, 1],
  ])
})

test('a week is not turned in by itself while a later sheet has what a store did there that has left since', async () => {
  const write = (week_ending: string, submitted_at: Date | null) =>
    admin.client.from('rn_week_checkins').update({ submitted_at }).match({ territory_id: north.id, week_ending })
  await sell(first, 10)
  await take(first, 10)
  await turnIn(north, first)
  await moveTo(south)
  await write(first, null).throwOnError()
  const third = '2026-09-18'
  await turnIn(north, third)
  await turnIn(south, third)
  await aRow(backend, 'rn_week_checkins', { distributor_id, territory_id: north.id, week_ending: second })
  for (const week of [first, second])
    expect((await write(week, new Date())).error?.message).toBe(
      'A store that has left since stands on the sheet of the week ending 09/18/2026. Reopen that one first.',
    )
  const both = () => Promise.all([north, south].map(place => sheet(place, '2026-08-29', third)))
  expect(await both()).toEqual([
    [10, 10, 0, 0],
    [0, 0, 0, 0],
  ])
  await write(third, null).throwOnError()
  await write(first, new Date()).throwOnError()
  expect(await closed()).toEqual([10, 10, 0, 0])
})

test.each([
  ['was away in the weeks between', [first], '2026-09-18', true],
  ['has left since, though another day closes the weeks by then', [first, second], '2026-09-13', false],
])('what a later sheet was turned in for stays there, also of a store that %s', async (_, before, later, isBack) => {
  const write = (week: string, submitted_at: Date | null) =>
    backend.sql('update rn_week_checkins set submitted_at = $1 where (territory_id, week_ending) = ($2, $3)', [
      submitted_at,
      north.id,
      week,
    ])
  await sell(first, 10)
  await take(first, 10)
  await lend(first)
  for (const week of before) await turnIn(north, week)
  await turnIn(south, second)
  await moveTo(south)
  for (const week of before) await write(week, null)
  if (isBack) await moveTo(north)
  await turnIn(north, later)
  await write(first, new Date())
  // A reopened sheet shows what is there now.
  await write(later, null)
  expect([await closed(), await sheet(north, '2026-09-05', later)]).toEqual([
    [0, 0, 0, 0],
    [10, 10, 0, 1],
  ])
})

test("a payout that stays in the bank's list of an earlier week goes with its store past what is turned in there", async () => {
  const run = await aRow(backend, 'rn_spiff_runs', { ...own(), run_date: first, week_ending: first })
  const paid = { payee_name: 'Pat', method: 'card', payout_type: 'Spiff', paid: 10 }
  await aRow(backend, 'rn_spiff_lines', { ...own(), run_id: run.id, ...paid })
  await turnIn(north, second)
  await turnIn(north, first)
  await backend.sql('update rn_week_checkins set submitted_at = null where (territory_id, week_ending) = ($1, $2)', [
    north.id,
    second,
  ])
  await turnIn(south, second)
  await moveTo(south)
  await turnIn(south, '2026-09-18')
  expect([await sheet(south, '2026-08-29', second), await sheet(south, '2026-09-12', '2026-09-18')]).toEqual([
    [0, 0, 0, 0],
    [0, 0, 10, 0],
  ])
})

test('what an invoice was paid with is said of it on the sheet of its new territory, also where that covers the week of the payment', async () => {
  const payment = { ...own(), invoice_id: await sell(second, 20), method: 'check', amount: 20 }
  await aRow(backend, 'rn_payments', { ...payment, received_on: first, week_ending: first })
  await turnIn(north, first)
  await moveTo(south)
  const period = { start: '2026-08-29', end: second, weeks: 2, list: [first, second], open: true, startKnown: true }
  const d = await readSheet(admin.client, period, south.id)
  expect([d.pays, salesRows(d, new Map(), new Map()).rows.map(({ pay }) => pay)]).toEqual([[], ['check']])
})

test('void paper comes off the sheet of a store that has moved, also where that covers the week it was sold in', async () => {
  const gone = await sell(first, 10)
  await turnIn(north, first)
  await moveTo(south)
  await write(gone, { status: 'void' })
  expect([await closed(), await sheet(south, '2026-08-29', '2199-12-27')]).toEqual([
    [10, 0, 0, 0],
    [-10, 0, 0, 0],
  ])
})

test('void paper and orders that come along with a store stand on no sheet that its new territory has turned in, then or later', async () => {
  const [gone, ordered] = [await sell(first, 10), await sell(second, 20)]
  await turnIn(north, first)
  await write(gone, { status: 'void' })
  const unsigned = `status = 'ordered', signed_on_paper = false, signed_at = null, delivered_at = null`
  await backend.sql(`update rn_invoices set ${unsigned} where id = $1`, [ordered])
  const [off] = await backend.sql('select off_week::text as week from rn_invoices where id = $1', [gone])
  await turnIn(south, off!.week)
  await moveTo(south)
  await turnIn(south, '2199-12-20')
  await write(ordered, { signed_on_paper: true })
  await write(ordered, { status: 'signed' })
  expect([
    await sheet(south, '2026-08-29', off!.week),
    await sheet(south, rnAddDays(off!.week, 1), '2199-12-20'),
    await open(south, '2199-12-21'),
  ]).toEqual([
    [0, 0, 0, 0],
    [-10, 0, 0, 0],
    [20, 0, 0, 0],
  ])
})

test('a sheet that has taken void paper off keeps that when the one that it was sold on is reopened', async () => {
  const gone = await sell(first, 10)
  await turnIn(north, first)
  await moveTo(south)
  await write(gone, { status: 'void' })
  await turnIn(south, '2199-12-27')
  await admin.client.from('rn_week_checkins').update({ submitted_at: null }).eq('territory_id', north.id).throwOnError()
  expect([await closed(), await open(south)]).toEqual([
    [10, 0, 0, 0],
    [-10, 0, 0, 0],
  ])
})

test('money stays on the sheet that was turned in with it, however often its store has moved since', async () => {
  const gone = await sell(first, 10)
  const payment = { ...own(), invoice_id: gone, method: 'check', received_on: first, week_ending: first, amount: 10 }
  const { id } = await aRow(backend, 'rn_payments', { ...payment, territory_id: north.id })
  await moveTo(south)
  await turnIn(south, first)
  await moveTo(await aTerritory(backend, distributor_id))
  await write(gone, { status: 'void' })
  await admin.client.rpc('rn_money_back', { p_ids: [id] }).throwOnError()
  expect(await closed(south)).toEqual([10, 10, 0, 0])
})

test('a slip is worth the same to its rep once the store has left', async () => {
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: '500', oem: true })
  const list = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'Retail' })
  const priced = { distributor_id, price_list_id: list.id }
  await aRow(backend, 'rn_price_list_items', {
    ...priced,
    product_id: product.id,
    price: 7,
    effective_from: '2026-01-01',
  })
  for (const { id: account_id } of [store, await aStore(backend, north)])
    await aRow(backend, 'rn_account_settings', { ...priced, account_id })
  const slip = await sell(first, 0)
  await backend.sql("update rn_invoices set kind = 'oem' where id = $1", [slip])
  await backend.sql('update rn_invoice_lines set product_id = $2 where invoice_id = $1', [slip, product.id])
  await turnIn(north, first)
  await moveTo(south)
  const period = { start: '2026-08-29', end: first, weeks: 1, list: [first], open: false, startKnown: true }
  expect(oemRows(await readSheet(rep.client, period, north.id), new Map())).toMatchObject({ val: 7, blind: [] })
})

test('the first period of a new territory has what its stores had not turned in elsewhere', async () => {
  await backend.sql('update rn_distributor_settings set periods_began_on = null where distributor_id = $1', [
    distributor_id,
  ])
  const [old, fresh] = [
    await aTerritory(backend, distributor_id, { periods_began_on: '2026-08-29' }),
    await aTerritory(backend, distributor_id, { periods_began_on: '2026-09-05' }),
  ]
  store = await aStore(backend, old)
  await moveTo(fresh)
  await rnLoadPeriods(admin.client, distributor_id)
  expect(rnPeriodFor(second, fresh.id).list).toEqual([first, second])
})

test('void paper from before the first period was on no sheet, and comes off none', async () => {
  const gone = await sell('2026-08-14', 10)
  await turnIn(north, first)
  await write(gone, { status: 'void' })
  expect(await open()).toEqual([0, 0, 0, 0])
})

test('whichever day closes the weeks by then, what was taken in stands on one sheet', async () => {
  const weeksEndOn = async (week_ends_on: number) => {
    await admin.client.from('rn_distributor_settings').update({ week_ends_on }).match({ distributor_id }).throwOnError()
    rnSetWeekEnd(week_ends_on)
  }
  const taken = async ({ id }: Row, week: string) => {
    await rnLoadPeriods(admin.client, distributor_id)
    return totOf((await readSheet(admin.client, rnPeriodFor(week, id), id)).pays, 'amount')
  }
  await take(first, 10)
  await turnIn(north, first)
  // Weeks end on Sundays now, and money comes in for Sunday 9/06. Once weeks end on Fridays again, that day belongs to Friday 9/04.
  await weeksEndOn(0)
  await take('2026-09-06', 20)
  await weeksEndOn(5)
  expect([await taken(north, first), await taken(north, second)]).toEqual([10, 20])

  await weeksEndOn(6)
  await moveTo(south)
  expect([await taken(north, first), await taken(south, '2026-09-19')]).toEqual([10, 20])
})

test('a week that another day has closed since is not turned in a second time', async () => {
  const { client } = admin
  await client.from('rn_distributor_settings').update({ week_ends_on: 0 }).match({ distributor_id }).throwOnError()
  await take('2026-09-13', 10)
  await turnIn(north, '2026-09-13')
  await client.from('rn_distributor_settings').update({ week_ends_on: 5 }).match({ distributor_id }).throwOnError()
  const again = { distributor_id, territory_id: north.id, week_ending: second, submitted_at: new Date() }
  const { error } = await client.from('rn_week_checkins').insert(again)
  expect(error?.message).toBe('This week is turned in already, with the week ending 09/13/2026. Reopen that one first.')
  expect((await sheet(north, '2026-08-29', '2026-09-13'))[1]).toBe(10)
  await client
    .from('rn_week_checkins')
    .update({ submitted_at: null })
    .match({ territory_id: north.id, week_ending: '2026-09-13' })
    .throwOnError()
  await client.from('rn_week_checkins').insert(again).throwOnError()
  expect((await sheet(north, '2026-08-29', second))[1]).toBe(10)

  // A territory that turned in both weeks before the day changed has a sheet for each of them.
  for (const week of [second, '2026-09-13']) await turnIn(south, week)
  const its = { territory_id: south.id, week_ending: second }
  for (const submitted_at of [null, new Date()])
    await client.from('rn_week_checkins').update({ submitted_at }).match(its).throwOnError()
})
