// What a territory sold, moved and paid, and the same of one account. Weeks end on Friday, and today is Wednesday 9/16.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words, type Device } from './frame.ts'
import { settles, tablet } from './kit.ts'
import { refusing } from './line.ts'

const { site, open } = frame()

const now = '2026-09-16T09:00'
const week = '2026-09-18'
let distributor_id: string
let north: Row, south: Row
let alder: Row
let rep: Login, admin: Login

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  south = await aTerritory(backend, distributor_id, { name: 'South' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
})

const add = (table: string, values: Row) => aRow(site.backend, table, { distributor_id, ...values })

/** Makes a document with one line, signed and delivered unless `values` say otherwise. */
async function sold(store: Row, line: Row, values: Row = {}): Promise<Row> {
  const at = '2026-09-15T16:00:00Z'
  const document = await aDocument(site.backend, store, {
    doc_date: '2026-09-15',
    week_ending: week,
    status: 'signed',
    signed_on_paper: true,
    signed_at: at,
    delivered_at: at,
    ...values,
  })
  await add('rn_invoice_lines', { invoice_id: document.id, part_no: 'A', qty: 1, ...line })
  return document
}

const visit = (query = '', device: Device = {}) => open(`dashboard.html${query}`, { who: rep, now, ...device })

/** Expects the figure of the tile `label`, with the words beneath it. */
const tile = (page: Page, label: string, host = '#tiles') =>
  settles(() =>
    page
      .locator(`${host} .stat`, { hasText: new RegExp(`^${label}`) })
      .innerText()
      .then(text => text.replace(/\s+/g, ' ').slice(label.length + 1)),
  )
const row = async (page: Page, table: string, name: string): Promise<string[]> =>
  (
    await page
      .locator(`${table} tr`, { has: page.locator('td:first-child', { hasText: new RegExp(`^\\s*${name}\\s*$`) }) })
      .innerText()
  )
    .split('\t')
    .map(cell => cell.trim().replace(/\s+/g, ' '))

test('regular sales and the manufacturers’ parts are kept apart, and old calls come before documents', async () => {
  const list = await add('rn_price_lists', { name: 'Fleet' })
  await add('rn_account_settings', { account_id: alder.id, price_list_id: list.id })
  const [a, b] = [await add('rn_products', { part_no: 'A' }), await add('rn_products', { part_no: 'B' })]
  const price = { price_list_id: list.id, product_id: a.id, effective_from: '2026-01-01', price: 10, incentive: 2 }
  await add('rn_price_list_items', price)
  await sold(alder, { unit_price: 440, unit_incentive: 60 })
  await sold(alder, { unit_price: -90, unit_incentive: -10 }, { kind: 'credit' })
  const slip = await sold(alder, { product_id: a.id, qty: 6, oem: true }, { kind: 'oem' })
  await add('rn_invoice_lines', { invoice_id: slip.id, product_id: b.id, part_no: 'B', qty: 2, oem: true })
  await sold(alder, { unit_price: 70 }, { status: 'ordered', delivered_at: null })

  // Until 9/5, the calls at Birch were still written into runsheet workbooks, beside the first documents.
  const birch = await aStore(site.backend, north, { name: 'Birch Auto' })
  const old = { territory_id: north.id, territory_code: 'North', dealer_name: 'Birch', account_id: birch.id }
  await add('rn_history_visits', { ...old, visit_date: '2026-09-02', cost: 200, cost_incentive: 230 })
  await add('rn_history_visits', { ...old, visit_date: '2026-09-05', cost: 100, cost_incentive: 110 })
  for (const [end, amount] of Object.entries({ '2026-09-04': 50, '2026-09-11': 70, '2026-09-18': 90 }))
    await sold(birch, { unit_price: amount }, { week_ending: end })

  const page = await visit()
  await tile(page, 'OEM sales').toBe(
    '$72 V&O net $60 · 1 OEM slip, priced from the price list · not on the price list: B',
  )
  await tile(page, 'Regular sales').toBe('$900 V&O net $810 · the runsheets, then completed documents, 06/26 – 09/18')
  await tile(page, 'Not yet completed').toMatch(/^1 /)
  const cells = await row(page, '#salesTbl', 'North')
  expect(cells.slice(-4)).toEqual(['$230', '$180', '$490 OEM $72', '$900 OEM $72'])

  // The device remembers how many weeks to show. Choosing another number reads them again.
  await page.locator('#span').selectOption('8')
  await tile(page, 'Regular sales').toContain('07/31 – 09/18')
  await page.reload()
  await tile(page, 'Regular sales').toContain('07/31 – 09/18')
  expect(await words(page, '#crumb')).toBe('Home › Territory North › Sales Tracker')
})

test('a territory’s week is what was entered for its payout and its check-in', async () => {
  const run = await add('rn_spiff_runs', { account_id: alder.id, run_date: week, week_ending: week })
  const paid = (payout_type: string, amount: number, method: string) =>
    add('rn_spiff_lines', {
      account_id: alder.id,
      run_id: run.id,
      payee_name: 'Bo',
      payout_type,
      paid: amount,
      method,
    })
  await paid('Spiff', 50, 'card')
  await paid('Ford', 15, 'check')
  await paid('Rebate', 10, 'card')
  await paid('Spiff', 5, 'cash')
  await add('rn_week_checkins', { territory_id: north.id, week_ending: week, ending_mileage: 1234 })
  await sold(alder, { unit_price: 90 })
  // An invoice of a week that was turned in is void now, so it is taken off this week's sheet.
  const gone = await sold(alder, { unit_price: 45 }, { week_ending: '2026-09-11' })
  const turnedIn = { week_ending: '2026-09-11', submitted_at: '2026-09-11T20:00:00Z' }
  await add('rn_week_checkins', { territory_id: north.id, ...turnedIn })
  await admin.client.from('rn_invoices').update({ status: 'void' }).eq('id', gone.id).throwOnError()
  // The database takes the void invoice off today's real week. The page in this test shows another week.
  await site.backend.sql('update rn_invoices set off_week = $1 where id = $2', [week, gone.id])

  const page = await visit()
  await tile(page, 'Submitted to the bank', '#payouts').toBe('$75 Spiff $50 · OEM $15 · Rebate $10')
  await tile(page, 'Cash tokens', '#payouts').toBe('$5 reimbursed on the rings slip')
  await tile(page, 'Entered', '#payouts').toBe('1 of 1 accounts with a payout entered · 1 payee')
  await tile(page, 'Sheet', '#checkin').toBe('started, mileage 1,234 — not turned in week ending 09/18/2026')
  await tile(page, 'Spiff collected', '#checkin').toBe('$0 $75 paid out this period')
  await tile(page, 'Regular sales', '#checkin').toBe('$45 V&O net $45')
  // Once the sheet is turned in, it stays the same, although earlier weeks are reopened.
  const sheets = () => rep.client.from('rn_week_checkins')
  await sheets().update({ submitted_at: now }).eq('week_ending', week).throwOnError()
  await sheets().update({ submitted_at: null }).lt('week_ending', week).throwOnError()
  await page.reload()
  await settles(() => words(page, '#checkin h2')).toBe('Check-in — period 09/12/2026 – 09/18/2026')
  await tile(page, 'Regular sales', '#checkin').toBe('$45 V&O net $45')
  // On Monday, Check-in still opens on that sheet, while payouts are entered for the new week.
  const monday = await visit('', { now: '2026-09-21T09:00' })
  await settles(() => words(monday, '#payouts h2')).toBe('Incentives — week ending 09/25/2026')
  expect(await words(monday, '#checkin h2')).toBe('Check-in — period 09/12/2026 – 09/18/2026')

  site.line.by(refusing('rn_spiff_lines'))
  await page.locator('#span').selectOption('26')
  await settles(() => words(page, '#rep')).toBe('Could not read this week: out of order')

  // Figures that could not be read are not shown as zero.
  site.line.by(refusing('rpc/rn_tracker_weeks'))
  await page.locator('#span').selectOption('8')
  await tile(page, 'Regular sales').toBe('— could not read the documents and calls')
  expect(await words(page, '#unread')).toBe('Could not read the documents and calls, so these figures are short.')
})

test('a tablet shows the last weeks and periods, and none of them in part', async () => {
  await sold(alder, { unit_price: 98_765 })
  for (const week_ending of ['07-31', '08-07', '08-14', '08-21', '08-28', '09-04', '09-11'].map(day => `2026-${day}`))
    await add('rn_week_checkins', { territory_id: north.id, week_ending, submitted_at: `${week_ending}T20:00:00Z` })
  const page = await visit('', { ...tablet, viewport: { width: 700, height: 1100 } })
  await tile(page, 'Regular sales').toMatch(/^\$98,765 /)
  await page.locator('#moreBtn').click()
  for (const [card, last] of Object.entries({ '#sales': 'Total', '#turnedIn': '09/12–09/18 open' })) {
    const heads = page.locator(`${card} .weeks th`)
    const [names, ...columns] = await heads.evaluateAll(all =>
      all.map(
        one => ({ ...one.getBoundingClientRect().toJSON(), words: one.textContent }) as DOMRect & { words: string },
      ),
    )
    const shown = columns.filter(({ right }) => right > names!.right + 1)
    expect(shown.length).toBeLessThan(columns.length)
    expect(shown[0]!.left).toBeGreaterThan(names!.right - 1)
    expect([shown.at(-1)!.words, shown.at(-1)!.right < 700]).toEqual([last, true])
  }
})

test('every territory’s row is its own page, without what was thrown away', async () => {
  const cedar = await aStore(site.backend, south, { name: 'Cedar Kia' })
  const own = await aStore(site.backend, north, { name: 'North Throw-away' })
  await add('rn_account_settings', { account_id: own.id, internal_kind: 'writeoff' })
  await sold(alder, { unit_price: 100 })
  await sold(cedar, { unit_price: 30 })
  await sold(own, { unit_price: 40 })
  for (const [store, left] of [
    [alder, 8],
    [cedar, 9],
    [own, 0],
  ] as const) {
    await add('rn_account_products', { account_id: store.id, part_no: '5068', labor_price: 80 })
    for (const [visit_date, counted] of [
      ['2026-09-01', 10],
      ['2026-09-15', left],
    ] as const) {
      const call = await aCall(site.backend, store, { visit_date, week_ending: '2026-09-18', visited_by: rep.id })
      await add('rn_visit_lines', { visit_id: call.id, part_no: '5068', counted })
    }
  }

  site.line.by(refusing('rn_sales_plans'))
  const page = await visit('', { who: admin })
  await tile(page, 'Regular sales').toMatch(/^\$130 /)
  await tile(page, 'Revenue').toMatch(/^\$240 /)
  expect(await words(page, '#sub')).toContain('The 1 throw-away account is left out: nothing sold to them is revenue.')
  await settles(() => words(page, '#quotas')).toContain('Could not read the plan: out of order')
  await page.locator('#moreBtn').click()
  const both = async (name: string, on: Page) => [await row(on, '#salesTbl', name), await row(on, '#soldTbl', name)]
  const rows = [await both('North', page), await both('South', page)]
  expect(rows.map(([, shelf]) => shelf)).toEqual([
    ['North', '1', '2', '0', '-2', '$160'],
    ['South', '1', '1', '0', '-1', '$80'],
  ])
  site.line.by()
  for (const [i, name] of ['North', 'South'].entries()) {
    await page.locator('#rnScope').selectOption(`Territory ${name}`)
    await settles(() => words(page, '#title')).toBe(`Sales Tracker — territory ${name}`)
    await tile(page, 'Revenue').toMatch(/^\$\d/)
    await page.locator('#moreBtn').click()
    expect(await both(name, page)).toEqual(rows[i])
  }
})

test('on the first days of a year that begins within a week, everybody’s year to date is nothing, and no error', async () => {
  await add('rn_distributor_settings', { week_ends_on: 4 })
  const page = await visit('', { who: admin, now: '2027-01-01T09:00' })
  await page.locator('#period[aria-busy=false]').waitFor()
  await page.locator('#span').selectOption('ytd')
  await page.reload()
  await page.locator('#period[aria-busy=false]').waitFor()
  expect(await words(page, '#unread')).toBe('')
})

test('an account’s shelf and its incentive pot', async () => {
  await add('rn_products', { part_no: '005068', description: 'Chain lube' })
  await add('rn_account_products', { account_id: alder.id, part_no: '005068', labor_price: 80 })
  for (const [visit_date, line] of Object.entries({
    '2026-08-31': { part_no: '5068', counted: 10, ordered: 5 },
    '2026-09-07': { part_no: '5068', ordered: 3 },
    '2026-09-14': { part_no: '005068', counted: 8, ordered: 4 },
  })) {
    const call = await aCall(site.backend, alder, { visit_date, week_ending: week, visited_by: rep.id })
    await add('rn_visit_lines', { visit_id: call.id, ...line })
  }
  // The database has opened these calls for goods that came in. Nobody has begun them.
  for (const visit_date of ['2026-09-10', '2026-09-15']) {
    const call = await aCall(site.backend, alder, { visit_date, week_ending: week, status: 'open' })
    await add('rn_visit_lines', { visit_id: call.id, part_no: '5068', ordered: 6 })
  }
  await sold(
    alder,
    { unit_price: 1, unit_incentive: 100 },
    { status: 'issued', signed_at: null, signed_on_paper: false },
  )
  await sold(alder, { unit_price: 1, unit_incentive: -10 }, { kind: 'credit' })
  await sold(alder, { unit_price: 1, unit_incentive: 20 }, { status: 'draft', signed_at: null, signed_on_paper: false })
  await sold(alder, { unit_price: 1, unit_incentive: 30 }, { spiff_paid_outside_at: '2026-09-01T12:00:00Z' })
  const run = await add('rn_spiff_runs', { account_id: alder.id, run_date: week, week_ending: week })
  for (const [payout_type, paid, method] of [
    ['Spiff', 50, 'card'],
    ['Ford', 15, 'card'],
    ['Spiff', 5, 'cash'],
  ])
    await add('rn_spiff_lines', { account_id: alder.id, run_id: run.id, payee_name: 'Bo', payout_type, paid, method })

  const page = await visit(`?a=${alder.id}`)
  await tile(page, 'Incentive pot').toBe(
    '$25 $90 collected, $65 paid by bank · OEM -$15 · 1 document paid before Fieldhand left out',
  )
  await tile(page, 'Revenue').toMatch(/^\$800 /)
  await tile(page, 'Last call').toBe('09/14/2026 2 days ago · nothing planned')
  await tile(page, 'Calls').toMatch(/^3 /)
  expect(await row(page, '#soldCard', '005068')).toEqual(['005068', 'Chain lube', '1', '10', '8', '25%', '$80', '$800'])
  expect(await words(page, '#soldCard tfoot')).toBe('Total 10 8 -2 shelf change $800')
  expect(await words(page, '#crumb')).toBe('Home › Territory North › Alder Ford › Sales Tracker')

  await page.locator('#crumb a', { hasText: 'North' }).click()
  await tile(page, 'Revenue').toMatch(/^\$800 /)
  for (const host of ['#tiles', '#checkin']) await tile(page, 'Calls', host).toMatch(/^3 /)
  await page.locator('#moreBtn').click()
  expect(await row(page, '#soldTbl', 'North')).toEqual(['North', '1', '10', '8', '-2', '$800'])

  site.line.by(refusing('rn_account_equipment'))
  const short = await visit(`?a=${alder.id}`)
  await settles(() => words(short, '#account')).toBe('Could not read this account: out of order')
  const none = await visit(`?a=${north.id}`)
  await settles(() => words(none, '#sub')).toBe('No account with that id is visible from this login.')
})
