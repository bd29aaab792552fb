// What a check-in sheet said as it was turned in, it says for good, whatever is changed beneath it.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { paidAndOwed } from '../../public/checkin/cover/split.ts'
import { oemRows } from '../../public/checkin/oem/rows.ts'
import { periodOf } from '../../public/session/dates/periods.ts'
import { readSheet } from '../../public/checkin/period/read.ts'
import { paymentsOf } from '../../public/checkin/period/sums.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import { rnLoadPeriods, totOf } from '../../public/session/index.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from './make.ts'

const [first, second, third] = ['2026-09-04', '2026-09-11', '2026-09-18'] as const
let backend: TestBackend
let distributor_id: string
let north: Row, south: Row, store: Row
let rep: Login, admin: Login

beforeAll(async () => {
  backend = await testBackend()
})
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

async function sell(week_ending: string, unit_price: number, more: Row = {}): Promise<string> {
  const signed = {
    status: 'signed',
    signed_on_paper: true,
    signed_at: `${week_ending}T14:00:00Z`,
    delivered_at: `${week_ending}T15:00:00Z`,
  }
  const { id } = await aDocument(backend, store, { week_ending, doc_date: week_ending, ...signed, ...more })
  await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: id, part_no: 'K7', qty: 1, unit_price })
  return id
}

async function turnIn(week_ending: string, by = rep, total = 0): Promise<string> {
  const { data } = await by.client
    .from('rn_week_checkins')
    .upsert({ distributor_id, territory_id: north.id, week_ending }, { onConflict: 'territory_id,week_ending' })
    .select('id')
    .single()
    .throwOnError()
  const { error } = await by.client.rpc('rn_sheet_turn_in', { p_sheet: data.id, p_total: total, p_cash: total })
  return error?.message ?? 'closed'
}
const reopen = (week_ending: string, by = rep) =>
  by.client
    .from('rn_week_checkins')
    .update({ submitted_at: null })
    .match({ territory_id: north.id, week_ending })
    .throwOnError()
const moveTo = ({ id }: Row) => backend.sql('update accounts set territory_id = $1 where id = $2', [id, store.id])

/** The sheet of a week as the page draws it. */
async function says(week: string, { client }: Login = rep): Promise<Row> {
  await rnLoadPeriods(client, distributor_id)
  const { data } = await client.from('accounts').select('id, name').eq('territory_id', north.id).throwOnError()
  const period = periodOf(week, north.id)
  const d = await readSheet(client, period, north.id, week)
  expect(d.unread).toEqual([])
  const { cash, charge } = paidAndOwed(d)
  const names = new Map(d.accounts.map(({ id, name }) => [id, name]))
  for (const { id, name } of data) if (!names.has(id)) names.set(id, name)
  const sales = salesRows(d, names, new Map())
  return {
    weeks: period.list,
    sold: totOf(sales.rows, 'amt'),
    called: sales.called,
    split: [cash, charge],
    pay: sales.rows.map(({ pay }) => pay).join(),
    pays: paymentsOf(d, names).map(({ doc, amount }) => `${doc} ${amount}`),
    oem: oemRows(d, names).val,
    cash: totOf(
      d.spiff.filter(({ claimed_on }) => !claimed_on),
      'paid',
    ),
  }
}

async function staysAfter(act: () => PromiseLike<unknown>, week: string = first): Promise<void> {
  expect(await turnIn(week)).toBe('closed')
  const before = await says(week)
  await act()
  expect(await says(week)).toEqual(before)
}

async function anOemSlip(): Promise<{ list: Row; price: Row }> {
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: '500', oem: true })
  const list = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'Retail' })
  const its = { distributor_id, price_list_id: list.id }
  const price = await aRow(backend, 'rn_price_list_items', {
    ...its,
    product_id: product.id,
    price: 572.4,
    effective_from: '2026-01-01',
  })
  await aRow(backend, 'rn_account_settings', { ...its, account_id: store.id })
  const slip = await sell(first, 0)
  await backend.sql("update rn_invoices set kind = 'oem' where id = $1", [slip])
  await backend.sql('update rn_invoice_lines set product_id = $2 where invoice_id = $1', [slip, product.id])
  return { list, price }
}

test('a price typed over the one in force', async () => {
  const { price } = await anOemSlip()
  await staysAfter(() =>
    admin.client.from('rn_price_list_items').update({ price: 720 }).eq('id', price.id).throwOnError(),
  )
})

test('on which terms a store buys', async () => {
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, terms: 'COD' })
  await sell(first, 50)
  expect((await says(first)).pay).toBe('unpaid')
  await staysAfter(() =>
    backend.sql(`update rn_account_settings set terms = 'Net 15' where account_id = $1`, [store.id]),
  )
})

test('kept money that pays a later invoice, twice', async () => {
  const [gone, next, last] = [await sell(first, 50), await sell(second, 80), await sell(second, 90)]
  const payment = {
    distributor_id,
    account_id: store.id,
    invoice_id: gone,
    method: 'check',
    received_on: first,
    week_ending: first,
    amount: 50,
  }
  const { id } = await aRow(backend, 'rn_payments', { ...payment, territory_id: north.id })
  await staysAfter(async () => {
    for (const [was, invoice_id] of [
      [gone, next],
      [next, last],
    ] as const) {
      await admin.client.from('rn_invoices').update({ status: 'void' }).eq('id', was).throwOnError()
      await admin.client.from('rn_payments').update({ invoice_id }).eq('id', id).throwOnError()
    }
  })
})

test('an older week that is reopened, seen on the newer one, and the other way round', async () => {
  await sell(first, 10)
  await sell(second, 20)
  await turnIn(first)
  await staysAfter(() => reopen(first), second)
  expect(await says(first)).toMatchObject({ weeks: [first], sold: 10 })
  await turnIn(first)
  expect(await says(first)).toMatchObject({ weeks: [first], sold: 10 })
})

test('a week that a later sheet was turned in for takes along the one before it that was reopened, when it is turned in by itself', async () => {
  await sell(first, 10)
  await sell(second, 20)
  await sell(third, 40)
  expect([await turnIn(first), await turnIn(third)]).toEqual(['closed', 'closed'])
  await reopen(first)
  expect(await turnIn(second)).toBe('closed')
  const all = async () => [(await says(second)).sold, (await says(third)).sold]
  expect(await all()).toEqual([10, 60])
  // If the first week were turned in now, its sales would stay on the second sheet, and go onto the third once the second is reopened.
  const refused = 'This week stands on the sheet of the week ending 09/11/2026. Reopen that one first.'
  expect([await turnIn(first), await all()]).toEqual([refused, [10, 60]])
  await reopen(second)
  expect([await turnIn(first), (await says(first)).sold, (await says(third)).sold]).toEqual(['closed', 10, 60])
})

test('a week that was claimed with a later one reaches no further back than that, though one before it was reopened', async () => {
  await sell(first, 10)
  expect([await turnIn(first), await turnIn(second)]).toEqual(['closed', 'closed'])
  await reopen(second)
  expect(await turnIn(third)).toBe('closed')
  await reopen(first)
  expect([await turnIn(second), (await says(second)).sold]).toEqual(['closed', 0])
  expect([await turnIn(first), (await says(first)).sold]).toEqual(['closed', 10])
})

test('an open week between a closed one and one that is reopened takes along what that has let go', async () => {
  await sell(first, 10)
  expect([await turnIn(first), await turnIn(third)]).toEqual(['closed', 'closed'])
  await reopen(first)
  expect([(await says(second)).sold, (await says(third)).sold]).toEqual([10, 0])
})

test('a call made on the Saturday after, and one that was open for arrived goods and is begun then', async () => {
  await sell(first, 10)
  const { id } = await aCall(backend, store, { visit_date: first, week_ending: first })
  const made = { visit_date: '2026-09-05', week_ending: first, visited_by: rep.id }
  const call = { distributor_id, account_id: store.id, territory_id: north.id, source: 'app', ...made }
  await staysAfter(async () => {
    await rep.client.from('rn_visits').insert(call).throwOnError()
    await rep.client.from('rn_visits').update(made).eq('id', id).throwOnError()
  })
  expect((await says(second)).called).toBe(2)
})

test('a call that is merged into one that was open for arrived goods', async () => {
  const opened = { visit_date: first, week_ending: first, status: 'open' }
  const [told, goods, otherGoods] = [
    await aCall(backend, store, { ...opened, visited_by: rep.id }),
    await aCall(backend, store, opened),
    await aCall(backend, store, opened),
  ]
  const merge = (kept: Row, other: Row) =>
    rep.client.rpc('rn_visit_merge', { p_kept: kept.id, p_others: [other.id] }).throwOnError()
  await staysAfter(() => merge(goods, told))
  expect((await says(second)).called).toBe(0)
  // This one was made after the sheet of its week was turned in.
  await merge(otherGoods, await aCall(backend, store, { ...opened, week_ending: second, visited_by: rep.id }))
  expect((await says(second)).called).toBe(1)
  await reopen(first)
  expect((await says(first)).called).toBe(1)
})

test('a call that a later sheet has told of stays there when its own week is reopened', async () => {
  expect(await turnIn(first)).toBe('closed')
  const made = { visit_date: '2026-09-05', source: 'app', visited_by: rep.id }
  const call = { distributor_id, account_id: store.id, territory_id: north.id, ...made }
  const { data } = await rep.client
    .from('rn_visits')
    .insert({ ...call, week_ending: first })
    .select()
    .single()
    .throwOnError()
  expect(await turnIn(second)).toBe('closed')
  await reopen(first)
  // The device still sends the week that was closed when the call was made.
  await rep.client.from('rn_visits').update({ week_ending: first }).eq('id', data.id).throwOnError()
  expect([(await says(first)).called, (await says(second)).called]).toEqual([0, 1])
})

test('which sheet a payout stands on no request says, while a corrected count goes onto the open one', async () => {
  const of = { distributor_id, account_id: store.id }
  const run = await aRow(backend, 'rn_spiff_runs', { ...of, run_date: first, week_ending: first })
  const other = await aRow(backend, 'rn_spiff_runs', { ...of, run_date: second, week_ending: second })
  const paid = { ...of, payee_name: 'Pat', payout_type: 'Spiff', paid: 50 }
  const line = await aRow(backend, 'rn_spiff_lines', { ...paid, run_id: run.id, method: 'card' })
  expect(await turnIn(first)).toBe('closed')
  const stands = async () =>
    Object.fromEntries(
      (
        await backend.sql(
          'select week_ending::text as week, sum(paid)::float as paid from rn_sheet_payouts where account_id = $1 group by 1',
          [store.id],
        )
      ).map(({ week, paid }) => [week, paid]),
    )
  const { client } = rep
  const lines = () => client.from('rn_spiff_lines')
  const acts: Record<string, () => PromiseLike<unknown>> = {
    claim_week: () => lines().update({ claim_week: second }).eq('id', line.id),
    run_id: () => lines().update({ run_id: other.id }).eq('id', line.id),
    week_ending: () => client.from('rn_spiff_runs').update({ week_ending: second }).eq('id', run.id),
  }
  for (const [what, act] of Object.entries(acts)) {
    await act()
    expect(await stands(), what).toEqual({ [first]: 50 })
  }
  await lines()
    .insert({ ...paid, run_id: other.id, method: 'card', claim_week: first })
    .throwOnError()
  await lines()
    .insert({ ...paid, run_id: run.id, paid: 7, method: 'cash', claim_week: first })
    .throwOnError()
  expect(await stands()).toEqual({ [first]: 50, [second]: 57 })
})

test('who turned a sheet in, and when, nobody writes; its expenses are still corrected', async () => {
  const mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Mo' })
  expect(await turnIn(first)).toBe('closed')
  const sheet = async () =>
    (
      await backend.sql(
        'select submitted_at, submitted_by, submitted_name, exp_gas::float from rn_week_checkins where territory_id = $1',
        [north.id],
      )
    )[0]!
  const before = await sheet()
  // The rep's login has no name yet, so its address is used.
  expect(before.submitted_name).toBe(rep.email.split('@')[0])
  const write = (values: Row) =>
    mate.client.from('rn_week_checkins').update(values).eq('territory_id', north.id).throwOnError()
  await write({ submitted_at: '2020-01-01', submitted_by: mate.id })
  await write({ submitted_by: null, exp_gas: 12 })
  expect(await sheet()).toEqual({ ...before, exp_gas: 12 })
  await write({ submitted_at: null })
  await write({ submitted_at: '2020-01-01' })
  const again = await sheet()
  expect(again).toMatchObject({ submitted_by: mate.id, submitted_name: 'Mo' })
  expect(+again.submitted_at).toBeGreaterThan(+before.submitted_at)
})

test('a rep turns a reopened week in again though a store of it has moved', async () => {
  const of = { distributor_id, account_id: store.id }
  const run = await aRow(backend, 'rn_spiff_runs', { ...of, run_date: first, week_ending: first })
  await aRow(backend, 'rn_spiff_lines', {
    ...of,
    run_id: run.id,
    payee_name: 'Pat',
    payout_type: 'Spiff',
    paid: 50,
    method: 'cash',
  })
  expect(await turnIn(first, rep, 50)).toBe('closed')
  await moveTo(south)
  await reopen(first)
  expect(await turnIn(first, rep, 50)).toBe('closed')
})

test('an open week beneath a closed one is turned in for the cash that is left there by now', async () => {
  const fourth = '2026-09-25'
  const its = { distributor_id, account_id: store.id }
  const run = await aRow(backend, 'rn_spiff_runs', { ...its, run_date: first, week_ending: first })
  const paid = { payee_name: 'Pat', payout_type: 'Spiff', method: 'cash', paid: 20 }
  await aRow(backend, 'rn_spiff_lines', { ...its, run_id: run.id, ...paid })
  const countIn = (week_ending: string) =>
    rep.client.from('rn_spiff_runs').update({ week_ending }).eq('id', run.id).throwOnError()
  expect(await turnIn(first, rep, 20)).toBe('closed')
  await aRow(backend, 'rn_week_checkins', { distributor_id, territory_id: north.id, week_ending: second })
  for (const week of [fourth, third]) expect(await turnIn(week)).toBe('closed')
  await reopen(fourth)
  await countIn(second)
  await reopen(first)
  expect([await turnIn(second), (await says(first)).cash]).toEqual(['closed', 20])
  await countIn(fourth)
  expect([(await says(first)).cash, await turnIn(first)]).toEqual([0, 'closed'])
})

test('a rep reads what a store did there until it left, and nothing since or before, whatever days are asked for', async () => {
  store = await aStore(backend, south)
  await sell(first, 5)
  await aRow(backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: south.id,
    week_ending: first,
    submitted_at: new Date(),
  })
  await moveTo(north)
  await sell(second, 10)
  expect(await turnIn(second)).toBe('closed')
  await moveTo(south)
  await sell(third, 77)
  const far = {
    p_territory: north.id,
    p_from: '2020-01-01',
    p_to: '2199-01-01',
    p_since: '2020-01-01',
    p_end: '2199-01-01',
  }
  for (const name of ['rn_checkin_sheet', 'rn_checkin_left']) {
    const { data } = await rep.client.rpc(name, far).throwOnError()
    expect(
      data.allInv.map(({ week_ending }: Row) => week_ending),
      name,
    ).toEqual([second])
    const { error } = await rep.client.rpc(name, { ...far, p_territory: south.id })
    expect(error?.message, name).toBe("This territory's sheet is not yours to read.")
  }
})

test('another price list of the store', async () => {
  await anOemSlip()
  const other = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'Other' })
  await staysAfter(async () => {
    const settings = () => admin.client.from('rn_account_settings')
    await settings().update({ price_list_id: other.id }).eq('account_id', store.id).throwOnError()
  })
})

test('a call that is deleted since', async () => {
  const call = await aCall(backend, store, { visit_date: first, week_ending: first })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'K7', lost_qty: 2 })
  await staysAfter(() => admin.client.from('rn_visits').delete().eq('id', call.id).throwOnError())
})

test('a territory reads no prices of a list that it does not carry, nor on the sheet of a store that has left', async () => {
  const { list } = await anOemSlip()
  const carried = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'Carried' })
  const carry = (price_list_id: unknown) =>
    aRow(backend, 'rn_territory_price_lists', { distributor_id, territory_id: north.id, price_list_id })
  const days = { p_from: first, p_to: '2199-01-01', p_since: first, p_end: '2199-01-01' }
  const prices = async (name: 'rn_checkin_sheet' | 'rn_checkin_left') => {
    const { data } = await rep.client.rpc(name, { p_territory: north.id, ...days }).throwOnError()
    return (data as unknown as Row).prices.map(({ price }: Row) => price)
  }
  await carry(carried.id)
  expect(await prices('rn_checkin_sheet')).toEqual([])
  expect(await turnIn(first)).toBe('closed')
  await moveTo(south)
  expect(await prices('rn_checkin_left')).toEqual([])
  await carry(list.id)
  expect(await prices('rn_checkin_left')).toEqual([572.4])
})
