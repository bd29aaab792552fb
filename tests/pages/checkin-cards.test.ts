// What was sold, lent and lost: on a territory's sheet, and for every territory at once. Weeks end on Friday, and both territories have turned in the
// week of 9/25.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { besideScreen, frame, words as wordsOn } from './frame.ts'
import { phone, settles } from './kit.ts'
import { refusing } from './line.ts'

const { site, open } = frame()

const week = '2026-10-02'
let distributor_id: string
let north: Row, south: Row
let alder: Row, birch: Row, own: Row, cedar: Row
let rep: Login, admin: Login
let page: Page

const turnIn = (territory: Row, week_ending: string) =>
  aRow(site.backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: territory.id,
    week_ending,
    submitted_at: `${week_ending}T23:00:00Z`,
  })

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  south = await aTerritory(backend, distributor_id, { name: 'South' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Rae Lund' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
  birch = await aStore(backend, north, { name: 'Birch Auto' })
  own = await aStore(backend, north, { name: 'North Throw-away' })
  await aRow(backend, 'rn_account_settings', { account_id: own.id, distributor_id, internal_kind: 'writeoff' })
  cedar = await aStore(backend, south, { name: 'Cedar Kia' })
  for (const territory of [north, south]) await turnIn(territory, '2026-09-25')
})

const called = (store: Row, values: Row = {}) =>
  aCall(site.backend, store, { visit_date: '2026-09-29', week_ending: week, visited_by: rep.id, ...values })

/** Makes a document with one line, signed and delivered, on a call of its own. */
async function sold(store: Row, document_no: string, line: Row, values: Row = {}): Promise<Row> {
  const { backend } = site
  const call = await called(store)
  const at = '2026-09-29T16:00:00Z'
  const invoice = await aDocument(backend, store, {
    visit_id: call.id,
    doc_date: '2026-09-29',
    week_ending: week,
    status: 'signed',
    signed_on_paper: true,
    signed_at: at,
    delivered_at: at,
    ...values,
  })
  await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: invoice.id, part_no: 'A', qty: 1, ...line })
  await backend.sql('update rn_invoices set document_no = $2 where id = $1', [invoice.id, document_no])
  return invoice
}
const paid = (invoice: Row, amount: number, reference: string) =>
  aRow(site.backend, 'rn_payments', {
    distributor_id,
    account_id: invoice.account_id,
    territory_id: north.id,
    invoice_id: invoice.id,
    method: 'check',
    amount,
    reference,
    received_on: '2026-09-29',
    week_ending: week,
  })

/** Makes an OEM slip for six units of a part that costs $10 on the store's price list. */
async function aSlip(store: Row, document_no: string): Promise<Row> {
  const product = await aRow(site.backend, 'rn_products', { distributor_id, part_no: 'A' })
  const list = await aRow(site.backend, 'rn_price_lists', { distributor_id, name: 'Kia', oem: true })
  await aRow(site.backend, 'rn_price_list_items', {
    distributor_id,
    price_list_id: list.id,
    product_id: product.id,
    effective_from: '2026-01-01',
    price: 10,
  })
  await aRow(site.backend, 'rn_account_settings', { account_id: store.id, distributor_id, price_list_id: list.id })
  return sold(store, document_no, { qty: 6, product_id: product.id, oem: true }, { kind: 'oem' })
}

const words = (selector: string, from = page) => wordsOn(from, selector)
const rows = (selector: string, from = page) =>
  from
    .locator(`${selector} > :is(tbody, tfoot) > tr:visible`)
    .allInnerTexts()
    .then(texts => texts.map(text => text.replace(/\s+/g, ' ').trim()))
const sheetOf = (territory: Row, who = admin, now = '2026-10-03T09:00') =>
  open(`checkin.html?t=${territory.id}`, { who, now })
const again = () => page.evaluate(() => dispatchEvent(new Event('rn-data-again')))

test('sales are a row a call, without what was thrown away, and every document listed is printed in that order', async () => {
  const invoice = await sold(alder, 'N-1', { unit_price: 800 })
  await paid(invoice, 300, '1107')
  const second = await sold(birch, 'N-2', { unit_price: 50 })
  await paid(second, 60, '')
  await sold(own, 'N-3', { unit_price: 40 })
  await aSlip(alder, 'N-4')
  page = await sheetOf(north, rep, '2026-09-30T09:00')
  await settles(() => rows('#salesTbl')).toEqual([
    '09/29/2026 Alder Ford N-1 $800.00 $800.00 $0.00 check · 1107',
    '09/29/2026 Birch Auto N-2 $50.00 $50.00 $0.00 check',
    'Totals $850.00 $850.00 $0.00',
  ])
  expect(await words('#salesCard')).toContain(
    "1 document ($40.00 invoiced, $40.00 V&O) on the territory's own throw-away account — North Throw-away $40.00 " +
      '($40.00 V&O) — is not sales and is left out of every figure here.',
  )
  expect(await words('#salesCard')).toContain(
    '2 accounts with invoiced or incentive activity, out of 3 calls made — the other 1 had nothing billed',
  )
  expect(await rows('#oemTbl')).toEqual(['09/29/2026 Alder Ford N-4 6 $60.00', 'OEM total 6 $60.00 $0.00'])
  // The rep's territory has another price list than the store, so the rep may not see the store's prices.
  const other = await aRow(site.backend, 'rn_price_lists', { distributor_id, name: 'Other' })
  await aRow(site.backend, 'rn_territory_price_lists', {
    distributor_id,
    territory_id: north.id,
    price_list_id: other.id,
  })
  const narrowed = await sheetOf(north, rep, '2026-09-30T09:00')
  await settles(() => rows('#oemTbl', narrowed)).toEqual(['09/29/2026 Alder Ford N-4 6 —', 'OEM total 6 — $0.00'])
  expect(await words('#oemCard', narrowed)).toContain('Their value is not known here')
  expect(await words('#oemCard', narrowed)).not.toContain('not on the account')
  await narrowed.close()
  expect(await page.locator('#salesTbl a').first().getAttribute('href')).toBe(
    `invoice.html?t=${north.id}&i=${invoice.id}`,
  )

  await page.locator('#print').click()
  const [pack] = await Promise.all([page.context().waitForEvent('page'), page.getByText('All invoices (3)').click()])
  await settles(() =>
    pack
      .locator('.sheet')
      .allInnerTexts()
      .then(sheets => sheets.map(sheet => /N-\d/.exec(sheet)?.[0])),
  ).toEqual(['N-1', 'N-2', 'N-4'])
  expect(await words('#what', pack)).toBe('Week ending 10/02/2026 · North · 3 documents')
})

test("a territory's row is its own sheet, and an account takes all it did with it", async () => {
  await sold(alder, 'N-1', { unit_price: 720, unit_incentive: 80 })
  await turnIn(north, week)
  await sold(cedar, 'S-1', { unit_price: 180, unit_incentive: 20 })
  await aSlip(cedar, 'S-2')
  page = await open('checkin.html', { who: admin, now: '2026-10-03T09:00' })
  await settles(() => rows('#orgTbl')).toEqual([
    '› North 1 of 3 1 $800.00 $720.00 $80.00 turned in',
    '› South 1 of 1 1 $200.00 $180.00 $20.00 not started',
    'Whole distributor 2 2 $1,000.00 $900.00 $100.00',
  ])
  expect([await words('#title'), await page.locator('#save').isVisible()]).toEqual([
    'Check-in — every territory',
    false,
  ])
  expect(await words('#salesCard')).toContain('1 of 2 check-in sheets turned in.')
  expect(await rows('#orgOem')).toEqual(['South 1 1 6 $60.00 Cedar Kia', 'Whole distributor 1 1 6 $60.00 $0.00'])
  expect(await words('#oemCard')).toContain('1 territory writes no OEM at all and is not listed.')
  await page.emulateMedia({ media: 'print' })
  expect(await words('#everySheet')).toBe('Check-in — every territory · Week ending 10/02/2026')
  // The card about lent machines is not printed when nothing was lent.
  expect([await page.locator('#oemCard').isVisible(), await page.locator('#equipCard').isVisible()]).toEqual([
    true,
    false,
  ])
  await page.emulateMedia({ media: null })
  // A manager of some territories reads "your territories", not "every territory".
  const manager = await site.backend.login({ role: 'sales_manager', distributor_id, territory_id: south.id })
  const theirs = await open('checkin.html', { who: manager, now: '2026-10-03T09:00' })
  await settles(() => rows('#orgTbl', theirs)).toContain('Your territories 1 1 $200.00 $180.00 $20.00')
  expect(await words('#title', theirs)).toBe('Check-in — your territories')

  await page.locator('#orgTbl [aria-expanded]').last().click()
  expect(await rows('#orgTbl .calls:visible table')).toEqual(['09/29/2026 Cedar Kia S-1 $200.00 $180.00 $20.00 Net 30'])
  const [sheet] = await Promise.all([
    page.context().waitForEvent('page'),
    page.locator('#orgTbl a').getByText('South').click(),
  ])
  await settles(() => rows('#salesTbl', sheet)).toContain('Totals $200.00 $180.00 $20.00')
  expect(await rows('#oemTbl', sheet)).toContain('OEM total 6 $60.00 $0.00')
  const other = await sheetOf(north)
  await settles(() => rows('#salesTbl', other)).toContain('Totals $800.00 $720.00 $80.00')

  // A store that has moved to another territory still stands on the sheet that was turned in before.
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, alder.id])
  await page.reload()
  await settles(() => rows('#orgTbl')).toContain('› North 1 of 3 1 $800.00 $720.00 $80.00 turned in')
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [north.id, alder.id])

  // A sheet that was turned in stays as it was. One that is open also has what its stores did before they came to the territory.
  await site.backend.sql(
    'update rn_week_checkins set submitted_at = null where (territory_id, week_ending) = ($1, $2)',
    [north.id, week],
  )
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [north.id, cedar.id])
  await page.reload()
  await settles(() => rows('#orgTbl')).toEqual([
    '› North 2 of 4 2 $1,000.00 $900.00 $100.00 started',
    'South no accounts yet not started',
    'Whole distributor 2 2 $1,000.00 $900.00 $100.00',
  ])
  expect(await rows('#orgOem')).toEqual(['North 1 1 6 $60.00 Cedar Kia', 'Whole distributor 1 1 6 $60.00 $0.00'])

  // A store without a territory is on no check-in sheet, so nobody turns in what it paid and what its people got.
  await paid({ id: null, account_id: birch.id }, 40, '77')
  await site.backend.sql('update accounts set territory_id = null where id = $1', [birch.id])
  await page.reload()
  const stray = (cash: string) =>
    `Stores without a territory took in $40.00 and paid out ${cash} in cash. That is on no check-in sheet`
  await settles(() => words('#salesCard')).toContain(stray('$0.00'))
  const at = { distributor_id, account_id: birch.id }
  const run = await aRow(site.backend, 'rn_spiff_runs', { ...at, run_date: week, week_ending: week })
  await aRow(site.backend, 'rn_spiff_lines', { ...at, run_id: run.id, payee_name: 'Sam', method: 'cash', paid: 7 })
  await page.reload()
  await settles(() => words('#salesCard')).toContain(stray('$7.00'))
})

test('a longer period is broken out by week, with what was lent and lost in it', async () => {
  const { backend } = site
  await sold(alder, 'N-1', { unit_price: 720, unit_incentive: 80 })
  await sold(alder, 'N-2', { unit_price: 50 }, { week_ending: '2026-10-09', delivered_at: '2026-10-06T16:00:00Z' })
  const run = await aRow(backend, 'rn_spiff_runs', {
    distributor_id,
    account_id: birch.id,
    run_date: '2026-10-06',
    week_ending: '2026-10-09',
  })
  await aRow(backend, 'rn_spiff_lines', {
    distributor_id,
    run_id: run.id,
    account_id: birch.id,
    payee_name: 'Sam',
    payout_type: 'Kia',
    paid: 5,
    method: 'card',
  })
  const stop = await called(birch, {
    visit_date: '2026-10-05',
    week_ending: '2026-10-09',
    outcome: 'no_sale',
    outcome_reason: 'Manager out',
  })
  const other = await called(own)
  for (const [call, part_no, lost_qty, lost_unit_value] of [
    [stop, 'B', 1, 4],
    [other, 'B', 1, 5],
    [stop, 'C', 0.5, null],
    [other, 'C', 0.1667, null],
  ] as const) {
    await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, lost_qty, lost_unit_value })
  }
  const loan = {
    distributor_id,
    account_id: alder.id,
    account_name: 'Alder Ford',
    jurisdiction: 'UT',
    terms_title: '',
    terms_body: '',
  }
  const { id: agreement_id } = await aRow(backend, 'rn_equipment_agreements', { ...loan, agreement_date: '2026-09-26' })
  await aRow(backend, 'rn_account_equipment', {
    distributor_id,
    account_id: alder.id,
    agreement_id,
    part_no: 'P',
    description: 'Pump',
    cost: 1200,
  })

  page = await sheetOf(north, rep)
  await page.locator('#week').fill('2026-10-09')
  await settles(() => rows('#weeksTbl')).toEqual([
    '10/02/2026 1 $800.00 $720.00 $80.00',
    '10/09/2026 2 $50.00 $50.00 $0.00 $0.00 + $5.00 OEM',
    'The period 2 $850.00 $770.00 $80.00 $0.00 + $5.00 OEM',
  ])
  expect(await words('#weeksCard')).toContain('If nothing is turned in, another week joins this list on 10/16/2026.')
  expect(await rows('#salesTbl')).toEqual([
    '09/29/2026 Alder Ford N-1 $800.00 $720.00 $80.00 Net 30',
    '10/05/2026 Birch Auto — $0.00 + $5.00 OEM',
    '10/06/2026 called 09/29/2026 Alder Ford N-2 $50.00 $50.00 $0.00 Net 30',
    'Totals $850.00 $770.00 $80.00 $0.00 + $5.00 OEM',
  ])
  expect(await words('#equipCard')).toBe(
    'Equipment agreements raised New agreements written in the 14 days to 10/09/2026. The cost is what the machine was worth ' +
      "on the day it went out — a snapshot, never today's price. Date Account Machines Value State 09/26/2026 Alder Ford 1 $1,200.00 draft Total 1 $1,200.00",
  )
  expect(await words('#lostCard')).toBe(
    'No-sale stops and lost sales 4 calls this period; 1 with no sale; 2.67 units lost because the van did not have them. ' +
      'Date Account Why 10/05/2026 Birch Auto Manager out Lost — not on the van Units Would have billed B 2 $9.00 C 0.67 unpriced Total $9.00',
  )

  await page.setViewportSize(phone.viewport!)
  expect(await besideScreen(page, '#sheet td')).toEqual([])
})

test('what could not be read is never said to be nothing', async () => {
  const invoice = await sold(alder, 'N-1', { unit_price: 800 })
  await paid(invoice, 300, '')
  site.line.by(refusing('rpc/rn_checkin_sheet'))
  page = await sheetOf(north, rep)
  await settles(() => words('#salesCard')).toContain('Could not read the documents')
  expect(await words('#oemCard')).toContain('Could not read the documents')

  site.line.by(refusing('rn_week_checkins'))
  page = await open('checkin.html', { who: admin, now: '2026-10-03T09:00' })
  await settles(() => words('#noAccess')).toContain('Could not read which weeks are turned in: out of order')
  site.line.by(refusing('rpc/rn_checkin_all'))
  await page.reload()
  await settles(() => words('#unread')).toBe(
    'Could not read the accounts, the documents, the payouts, the payments, the calls and the equipment agreements, so these figures are short.',
  )
  expect(await words('#sheet')).toBe('')
  site.line.by()
  await again()
  await settles(() => rows('#orgTbl')).toContain('› North 1 of 3 1 $800.00 $800.00 $0.00 not started')
  site.line.by(refusing('rn_week_checkins'))
  await page.locator('#week').fill('2026-10-09')
  await settles(() => rows('#orgTbl')).toContain('› North 1 of 3 1 $800.00 $800.00 $0.00 —')
  expect(await words('#salesCard')).not.toContain('sheets turned in')
  await turnIn(north, week)
  site.line.by()
  await again()
  await settles(() => words('#sub')).toBe(
    'Open — week ending 10/09/2026 (open — it moves to the next week end if nothing is submitted) · every territory',
  )
})
