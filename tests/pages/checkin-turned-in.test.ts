// What a turned-in sheet shows stays, whatever is done to its week since. It is Saturday 2026-10-10, and North's periods began on 9/19.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { settles } from './kit.ts'

const { site, open } = frame()

const [older, first, second] = ['2026-09-25', '2026-10-02', '2026-10-09'] as const
let distributor_id: string
let north: Row, south: Row, alder: Row
let rep: Login, admin: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  await aRow(backend, 'rn_distributor_settings', { distributor_id, periods_began_on: '2026-09-19' })
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  south = await aTerritory(backend, distributor_id, { name: 'South' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Rae Lund' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
})

const own = () => ({ distributor_id, account_id: alder.id })

async function sold(week_ending: string, line: Row, values: Row = {}): Promise<Row> {
  const [day, at] = [{ doc_date: week_ending, week_ending }, `${week_ending}T16:00:00Z`]
  const call = await aCall(site.backend, alder, { visit_date: week_ending, week_ending, visited_by: rep.id })
  const signed = { status: 'signed', signed_on_paper: true, signed_at: at, delivered_at: at }
  const invoice = await aDocument(site.backend, alder, { visit_id: call.id, ...day, ...signed, ...values })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id: invoice.id,
    part_no: 'A',
    qty: 1,
    ...line,
  })
  return invoice
}

async function paidOut(week_ending: string, method: string, paid: number): Promise<{ run: Row; line: Row }> {
  const run = await aRow(site.backend, 'rn_spiff_runs', { ...own(), run_date: week_ending, week_ending })
  const payee = { payee_name: 'Sam', payout_type: 'Spiff' }
  const line = await aRow(site.backend, 'rn_spiff_lines', { ...own(), run_id: run.id, ...payee, method, paid })
  return { run, line }
}

const words = (selector: string) => wordsOn(page, selector)
const says = (line: string) => settles(() => words(`#${line}`))

async function show(week: string): Promise<void> {
  page ??= await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-10-10T09:00' })
  await page.reload()
  await page.locator('#coverCard').waitFor()
  await page.locator('#week').fill(week)
  await settles(() => words('#coverWeek')).toBe(`${week.slice(5, 7)}/${week.slice(8)}/2026`)
  await page.locator('#sheet[aria-busy=false]').waitFor()
}
async function turnIn(week: string): Promise<void> {
  await show(week)
  await page.locator('#turnIn').click()
  await says('saveMsg').toMatch(/^Closed\./)
}

test('prices, paper, money, calls, payouts and the weeks before change; the sheet does not', async () => {
  page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-10-10T09:00' })
  const { backend } = site
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: 'A' })
  const [list, other] = await Promise.all(
    ['Kia', 'Other'].map(name => aRow(backend, 'rn_price_lists', { distributor_id, name, oem: true })),
  )
  const price = await aRow(backend, 'rn_price_list_items', {
    distributor_id,
    price_list_id: list!.id,
    product_id: product.id,
    effective_from: '2026-01-01',
    price: 95.4,
  })
  await aRow(backend, 'rn_account_settings', { ...own(), price_list_id: list!.id })
  await sold(older, { unit_price: 40 })
  await sold(first, { qty: 6, product_id: product.id, oem: true }, { kind: 'oem' })
  const [paid, next] = [await sold(first, { unit_price: 50 }), await sold(second, { unit_price: 90 })]
  const late = await sold(
    first,
    { unit_price: 5 },
    { status: 'issued', signed_on_paper: false, signed_at: null, delivered_at: null },
  )
  const taken = { invoice_id: paid.id, method: 'check', amount: 50, received_on: first, week_ending: first }
  const payment = await aRow(backend, 'rn_payments', { ...own(), territory_id: north.id, ...taken })
  const stop = {
    visit_date: first,
    week_ending: first,
    outcome: 'no_sale',
    outcome_reason: 'Closed early',
    visited_by: rep.id,
  }
  const call = await aCall(backend, alder, stop)
  const { run, line } = await paidOut(first, 'card', 25)
  const { run: later } = await paidOut(second, 'card', 30)
  await turnIn(older)
  await turnIn(first)
  await show(first)
  const before = await words('#sheet')
  expect(before).toContain('1 other document on this week was not signed and submitted, so it is not counted here.')
  for (const part of ['$572.40', 'Cash / check $50.00 Charge $0.00', 'Closed early', 'ADP $ $25.00'])
    expect(before).toContain(part)

  const { client } = rep
  const boss = admin.client
  const reopened = 'the week before is reopened'
  const acts: [what: string, act: () => PromiseLike<unknown>][] = [
    ['a price is typed over', () => boss.from('rn_price_list_items').update({ price: 120 }).eq('id', price.id)],
    [
      'what was not signed then is',
      () => boss.from('rn_invoices').update({ status: 'signed', signed_on_paper: true }).eq('id', late.id),
    ],
    [
      'the store gets another price list',
      () => boss.from('rn_account_settings').update({ price_list_id: other!.id }).eq('account_id', alder.id),
    ],
    ...['promo', null].map((internal_kind): (typeof acts)[0] => [
      `the store is for throw-away calls: ${internal_kind}`,
      () => boss.from('rn_account_settings').update({ internal_kind }).eq('account_id', alder.id),
    ]),
    ['a call is deleted', () => boss.from('rn_visits').delete().eq('id', call.id)],
    [
      'kept money pays a later invoice',
      async () => {
        await boss.from('rn_invoices').update({ status: 'void' }).eq('id', paid.id).throwOnError()
        await backend.sql('update rn_payments set invoice_id = $2, moved_from = $3 where id = $1', [
          payment.id,
          next.id,
          paid.id,
        ])
      },
    ],
    [
      'a call is made on the Saturday after',
      () =>
        client.from('rn_visits').insert({
          ...own(),
          ...stop,
          territory_id: north.id,
          source: 'app',
          visit_date: '2026-10-03',
          outcome_reason: 'Saturday',
        }),
    ],
    ['payouts are moved by hand', () => client.from('rn_spiff_lines').update({ run_id: later.id }).eq('id', line.id)],
    ['their run, too', () => client.from('rn_spiff_runs').update({ week_ending: second }).eq('id', run.id)],
    [reopened, () => client.from('rn_week_checkins').update({ submitted_at: null }).eq('week_ending', older)],
  ]
  const office = await open('checkin.html', { who: admin, now: '2026-10-03T09:00' })
  const everybody = async () => {
    await office.reload()
    await office.locator('#orgTbl').waitFor()
    return [await wordsOn(office, '#salesCard'), await wordsOn(office, '#orgOem')]
  }
  const sums = await everybody()
  expect(sums.join()).toContain('$572.40')
  expect(sums.join()).not.toContain('not signed and submitted, so')
  for (const [what, act] of acts) {
    const answer = (await act()) as { error?: { message: string } } | undefined
    expect(answer?.error?.message, what).toBeUndefined()
    await show(first)
    expect(await words('#sheet'), what).toBe(before)
    // Once the older week is reopened, the sheet of all territories reaches back to it, and its sums change.
    if (what !== reopened) expect(await everybody(), what).toEqual(sums)
  }
  // What came later stands on the open sheet.
  await show(second)
  expect(await words('#salesCard')).toContain('$90.00')
  expect(await words('#lostCard')).toContain('Saturday')
  await show(older)
  expect(await words('#coverSales')).toContain('Total invoiced $40.00')
})

test('a reopened week is turned in again though its store works elsewhere by now, and tells nothing of it', async () => {
  page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-10-10T09:00' })
  await sold(first, { unit_price: 50 })
  await paidOut(first, 'cash', 35)
  await turnIn(first)
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, alder.id])
  await sold(second, { unit_price: 777 })
  await page.locator('#reopen').click()
  await page.locator('#rnConfYes').click()
  await says('closeMsg').toBe('Reopened — these weeks are back in the open period.')
  expect([await words('#f_expTotal'), await words('#coverSales')]).toEqual([
    '$35.00',
    expect.stringContaining('$50.00'),
  ])
  await page.locator('#turnIn').click()
  await says('saveMsg').toMatch(/^Closed\./)
  // The territory has no store left, and its sheets are read all the same.
  await show(first)
  expect([await words('#f_expTotal'), await words('#coverSales')]).toEqual([
    '$35.00',
    expect.stringContaining('$50.00'),
  ])
  await show(second)
  expect(await words('#sheet')).not.toContain('777')
})
