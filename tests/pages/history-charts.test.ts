import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet, settles, tablet } from './kit.ts'
import { late, refusing } from './line.ts'

const { site, open } = frame()

let store: Row
let admin: Login
let dealer: Row

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, distributor_id, { name: 'T1' })
  store = await aStore(site.backend, territory, { name: 'Elm Honda' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id })
  dealer = {
    distributor_id,
    territory_code: 'T1',
    territory_id: territory.id,
    dealer_name: 'Elm <b>Honda',
    account_id: store.id,
  }
})

const today = { now: '2026-10-15T09:00' }
const address = `history.html?${new URLSearchParams({ d: 'T1|Elm <b>Honda' }).toString()}`

/** A document with one line, signed and handed over. */
async function sold(doc_date: string, net: number, billed: number, values: Row = {}): Promise<Row> {
  const done = { status: 'signed', signed_on_paper: true, delivered_at: `${doc_date}T18:00:00Z` }
  const document = await aDocument(site.backend, store, { ...done, doc_date, ...values })
  const line = { part_no: 'K7', qty: 1, unit_price: net, unit_incentive: billed - net }
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id: store.distributor_id,
    invoice_id: document.id,
    ...line,
  })
  return document
}

test('the system’s own documents carry the bars on after the last old call, test documents only when they count', async () => {
  const calls = { ...dealer, cost: 500, cost_incentive: 540 }
  await aRow(site.backend, 'rn_history_visits', { ...calls, visit_date: '2026-08-14', units: 6 })
  await aRow(site.backend, 'rn_history_months', { ...calls, year: 2026, month: 8, visits: 1 })
  const other = await aStore(
    site.backend,
    { id: dealer.territory_id, distributor_id: store.distributor_id },
    { name: 'Oak Kia' },
  )
  await sold('2026-08-14', 100, 100)
  // One call is billed twice: on the rep's own paper, and on a delivery that a driver brings later.
  const { id: visit_id } = await aCall(site.backend, store, { visit_date: '2026-08-20' })
  const twice = [await sold('2026-08-20', 150, 190, { visit_id }), await sold('2026-09-02', 100, 100, { visit_id })]
  for (const [i, { id }] of twice.entries())
    await site.backend.sql('update rn_invoices set document_no = $2 where id = $1', [id, `V-${i + 1}`])
  await sold('2026-08-21', 30, 30, { status: 'issued', delivered_at: null })
  await sold('2026-08-22', 40, 40, { product_kind: 'promo' })
  const trials = [await sold('2026-08-25', 70, 70), await sold('2026-08-25', 70, 70, { account_id: other.id })]
  await site.backend.sql('update rn_invoices set is_test = true where id = any ($1)', [trials.map(({ id }) => id)])

  const page = await open(address, { who: admin, ...today })
  const listed = () => words(page, '#hVisits tbody')
  await settles(listed).toBe('8/20/2026 App · V-1 · V-2 $250 $40 $290 2 8/14/2026 Runsheet $500 $40 $540 6')
  const august = () => words(page, '#hMonths tbody tr:nth-child(8)')
  expect(await august()).toBe('Aug $650 2 — — —')
  expect(await words(page, '#liveNote')).toContain('— 1 call so far.')

  // A tick that can't be followed yet stays, and one that is taken off again meanwhile has no effect later.
  const note = () => words(page, '#liveNote')
  const box = page.getByLabel('count test documents')
  const withSignal = () => {
    site.line.by()
    return page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))
  }
  const notRead = 'They could not be read again: out of order'
  site.line.by(refusing('rpc/rn_report_live_months'))
  await box.check()
  await settles(note).toContain(notRead)
  expect([await box.isChecked(), await note()]).toEqual([true, expect.stringContaining('— 1 call so far.')])
  await box.uncheck()
  await quiet(page)
  await withSignal()
  await settles(note).not.toContain(notRead)
  expect([await box.isChecked(), await note()]).toEqual([false, expect.stringContaining('— 1 call so far.')])

  await box.check()
  await settles(listed).toMatch(/^8\/25\/2026 App test \$70 — \$70 1 8\/20/)
  expect(await august()).toBe('Aug $720 3 — — —')
  expect(await note()).toContain('3 calls so far, counting proving-mode test documents.')

  // What could not be read again is asked for once more with the signal.
  site.line.by(refusing('rpc/rn_report_live_months'))
  await box.uncheck()
  await settles(note).toContain(notRead)
  await withSignal()
  await settles(note).toContain('— 1 call so far.')
  await box.check()
  await settles(note).toContain('3 calls so far')

  // Oak Kia has nothing but a test document, so its report disappears together with test documents.
  await page.getByRole('button', { name: 'All territories' }).click()
  await page.locator('#hRank').getByRole('button', { name: 'Oak Kia' }).click()
  await page.getByLabel('count test documents').uncheck()
  await settles(() => page.locator('#title').innerText()).toBe('Dashboard — dealerships in territory T1')

  // A year that can't be read is asked for again once it can, and until then nothing is said to be none.
  site.line.by(refusing('rn_history_visits'))
  await page.goto(address)
  await settles(() => words(page, '#visitsBody')).toBe('The calls could not be read: out of order')
  site.line.by()
  await page.getByRole('button', { name: 'Bars' }).click()
  await settles(listed).toContain('8/14/2026 Runsheet')

  // When only documents tell of a year, and they can't be read, its figures are "not read", and not zero.
  await site.backend.sql('update rn_history_months set year = 2025 where account_id = $1', [store.id])
  const { account_id: _, ...named } = dealer
  await aRow(site.backend, 'rn_history_products', {
    ...named,
    year: 2026,
    product_code: 'K7',
    monthly: [40],
    total: 40,
  })
  site.line.by(refusing('rpc/rn_report_live_months'))
  await page.reload()
  const unread = '— not read: out of order'
  await settles(() => words(page, '#tiles')).toMatch(
    new RegExp(`^Purchases 2026 to date ${unread} Same months 2025 \\$500 .* Year on year — .* Calls ${unread}`),
  )
  expect(await words(page, '#hMonths tfoot')).toBe('Year so far — $500 1 — —')
})

test('a price that was wrong on the sheet is corrected where it stands, and every figure of the year follows', async () => {
  const monthly = Array.from({ length: 12 }, (_, i) => (i < 8 ? 100 : 0))
  const year = { ...dealer, product_code: 'K7', product_name: 'Flush', monthly, total: 800, price: 50, units: 16 }
  await aRow(site.backend, 'rn_history_products', { ...year, year: 2026, unit_cost: 20 })
  const before = { monthly: monthly.map(() => 100), total: 1200, price: null }
  await aRow(site.backend, 'rn_history_products', { ...year, year: 2025, ...before })
  await aRow(site.backend, 'rn_history_months', { ...dealer, year: 2026, month: 8, cost: 100 })

  const page = await open(address, { who: admin, ...today, ...tablet })
  const price = page.locator('#hProds [data-price]')
  await price.tap()
  const box = (name: string) => page.getByLabel(name, { exact: true })
  expect(await box('Cost').inputValue()).toBe('20')
  await box('Service $').fill('')
  await page.getByRole('button', { name: 'Save' }).tap()
  await settles(() => words(page, '#priceMsg')).toBe('A service price is needed.')
  await box('Markup %').fill('100')
  await box('Labor hrs').fill('0.5')
  await box('Labor $/hr').fill('40')
  expect(await box('Service $').inputValue()).toBe('60')

  // The report is redrawn under the dialog, as when the signal comes back.
  await page.setViewportSize({ width: 700, height: 1100 })
  await settles(() => page.locator('#hTrend svg').getAttribute('width')).toBe('618')
  expect(await box('Labor $/hr').inputValue()).toBe('40')

  // Meanwhile somebody else corrects the same price: theirs isn't overwritten unseen.
  const theirs = { service_price: 55, adjusted_by: admin.id, adjusted_at: '2026-10-15T15:00:00Z' }
  const { distributor_id, territory_code, dealer_name } = dealer
  const key = { distributor_id, territory_code, dealer_name, product_code: 'K7', year: 2026 }
  await aRow(site.backend, 'rn_history_price_adjust', { ...key, ...theirs })
  await page.getByRole('button', { name: 'Save' }).tap()
  await settles(() => words(page, '#priceMsg')).toBe(
    'Could not save: somebody else has just corrected this price. Press again to go ahead.',
  )
  expect(await price.innerText()).toBe('$55.00')
  await page.getByRole('button', { name: 'Save' }).tap()
  await settles(() => price.innerText()).toBe('$60.00')
  expect(await page.locator('#priceStrip').count()).toBe(0)
  expect(await words(page, '#hProds tbody')).toBe('K7 Flush $60.00 $960 $800 +20%')
  const [saved] = await site.backend.sql('select * from rn_history_price_adjust where dealer_name = $1', [dealer_name])
  expect(saved).toMatchObject({ cost: '20', markup: '1', labor_hours: '0.5', labor_rate: '40', service_price: '60' })

  // Without signal, sales are computed with the corrected price, too.
  await site.line.cut()
  await page.reload()
  await settles(() => words(page, '#hProds tbody')).toBe('K7 Flush $60.00 $960 $800 +20%')
  await site.line.mend()

  // People of the store read the same figures, but can't correct them.
  const manager = await site.backend.login({ role: 'manager', distributor_id, dealer_id: store.id })
  const shop = await open('history.html', { who: manager, ...today })
  await shop.locator('#shopCard h2').click()
  await settles(() => words(shop, '#shopProducts tbody')).toBe('K7 Flush $60.00 $960 $800 +20%')
  expect(await shop.locator('button[data-price]').count()).toBe(0)
  await shop.locator('#shopProducts tbody button').click()
  await settles(() => shop.locator('#title').innerText()).toBe('Your KX Program — Flush')

  await page.locator('#hProds tbody button.plain').tap()
  await settles(() => words(page, '#hProduct .prices tbody')).toBe('2026 16 $60.00 $800 $960 2025 16 — $1,200 —')
  expect(await words(page, '#hProduct tfoot')).toBe('Year so far $960 $1,200 $0 +20%')
  await page.locator('#hProduct [data-price]').tap()
  const reading = late(site.line, 'rn_history_price_adjust')
  await page.getByRole('button', { name: 'Clear' }).tap()
  await reading.asked
  // Whoever opens a price while the figures are read again goes on in its box.
  await page.locator('#hProduct [data-price]').tap()
  await box('Note').tap()
  reading.land()
  await settles(() => page.locator('#hProduct [data-price]').innerText()).toBe('$50.00')
  await page.keyboard.type('x')
  // Whichever way somebody leaves the price, they are asked before the text is lost.
  for (const leave of [
    () => page.goBack(),
    () => page.getByRole('button', { name: 'All territories' }).tap(),
    () => page.locator('#year').selectOption('2025'),
    () => page.locator('nav a').first().tap(),
  ]) {
    await leave()
    await page.getByRole('button', { name: 'Keep editing' }).tap()
  }
  expect(await box('Note').inputValue()).toBe('x')
  await page.getByRole('button', { name: 'Cancel' }).tap()
  await settles(() => words(page, '#hProduct .prices tbody')).toBe('2026 16 $50.00 $800 — 2025 16 — $1,200 —')
})

test('a card that fills the screen closes at Done, also after somebody has gone on with a price in it', async () => {
  const monthly = Array.from({ length: 12 }, () => 100)
  const product = { ...dealer, product_code: 'K7', monthly, total: 1200, price: 50, units: 24 }
  await aRow(site.backend, 'rn_history_products', { ...product, year: 2026 })
  await aRow(site.backend, 'rn_history_months', { ...dealer, year: 2026, month: 8, cost: 100 })
  const page = await open(address, { who: admin, ...today, ...tablet })
  const card = page.locator('#hProds.rnScreen')
  // The card is folded, and then opened again. By keys, because a second tap would count as a double one.
  for (let i = 0; i < 2; i++) await page.locator('#hProds h2').press('Enter')
  await card.locator('[data-price]').tap()
  const note = page.getByLabel('Note')
  await note.fill('x')
  const done = page.getByRole('button', { name: '‹ Done' })
  for (const leave of [() => done.tap(), () => page.goBack()]) {
    await leave()
    await page.getByRole('button', { name: 'Keep editing' }).tap()
    expect(await note.inputValue()).toBe('x')
  }
  await page.getByRole('button', { name: 'Cancel' }).tap()
  await done.tap()
  await card.waitFor({ state: 'detached' })
})

test('a rep who sees one territory is told who can open the others, unless they are open', async () => {
  const { distributor_id, territory_id } = dealer
  await aRow(site.backend, 'rn_history_months', { ...dealer, year: 2026, month: 3, visits: 1, cost: 500 })
  const who = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id })
  const page = await open('history.html', { who, ...today })
  const note = () => words(page, '#liveNote')
  const hint = 'You see your own territory; a distributor admin can let your role see every territory'
  await settles(note).toContain(hint)
  await aRow(site.backend, 'rn_role_capabilities', {
    distributor_id,
    role: 'fieldhand',
    capability: 'report_all_territories',
  })
  await page.reload()
  await settles(note).toContain('These are the old runsheets.')
  expect(await note()).not.toContain(hint)
})

test('a year of which a part is out of reach is drawn, and compared with none', async () => {
  const { distributor_id } = dealer
  const { id: territory_id } = await aTerritory(site.backend, distributor_id, { name: 'T2' })
  const own = { ...dealer, territory_code: 'T2', territory_id, dealer_name: 'Oak Kia', account_id: null }
  for (const row of [dealer, own])
    for (const year of [2025, 2026])
      await aRow(site.backend, 'rn_history_months', { ...row, year, month: 3, visits: 1, cost: 500 })
  await aRow(site.backend, 'rn_role_capabilities', {
    distributor_id,
    role: 'fieldhand',
    capability: 'report_all_territories',
  })
  const rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id })
  for (const [who, isCompared] of [
    [rep, false],
    [admin, true],
  ] as const) {
    const page = await open('history.html', { who, ...today })
    const march = page.locator('#hTrend svg rect').nth(2)
    await settles(() => march.getAttribute('data-tip')).toContain('2026: $1,000')
    expect((await march.getAttribute('data-tip'))!.includes('not compared yet')).toBe(!isCompared)
  }
})
