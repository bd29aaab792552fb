// What a store has asked for, from the building to its shelf: the rep, the warehouse and the driver each on a device of their own.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aGrant, aRow, aWarehouse, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles, tablet } from './kit.ts'
import { aRoute } from './route.ts'

const { site, open } = frame()
const now = '2026-10-13T10:00'

let distributor_id: string
let territory: Row
let van: Row
let warehouse: Row
let store: Row
let rep: Login
let keeper: Login
let driver: Login

/** No van carries S: 5 of it lie in the building for a store that drivers serve. */
beforeEach(async () => {
  const { backend } = site
  const goods = [
    { part_no: 'A', price: 20 },
    { part_no: 'S', price: 15, special_order: true },
  ]
  let products
  ;({ distributor_id, territory, van, rep, store, products } = await aRoute(backend, goods, { is_delivery: true }))
  warehouse = await aWarehouse(backend, distributor_id)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'pull_orders', 'deliver')
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Kim' })
  driver = await backend.login({ role: 'driver', distributor_id, name: 'Dee' })
  for (const [place, part_no, qty] of [
    [van, 'A', 20],
    [warehouse, 'A', 50],
    [warehouse, 'S', 5],
  ] as const)
    await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: place.id, part_no, qty, reason: 'count' })
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    product_id: products.S!.id,
    part_no: 'S',
    qty: 5,
    requested_by: rep.id,
    approved_at: '2026-10-01',
    fulfilled_at: '2026-10-12',
  })
  const call = await aCall(backend, store, {
    status: 'open',
    visit_date: '2026-10-13',
    week_ending: '2026-10-16',
    visited_by: rep.id,
  })
  for (const [sort, [part_no, ordered]] of [['A', 6] as const, ['S', 5] as const].entries())
    await aRow(backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: call.id,
      part_no,
      product_id: products[part_no]!.id,
      ordered,
      sort,
    })
})

const moved = async () =>
  (
    await site.backend.sql(
      `select l.kind || ' ' || part_no || ' ' || trim_scale(sum(qty)) as line from rn_stock_moves m join rn_stock_locations l on l.id = location_id
       where m.distributor_id = $1 and reason <> 'count' group by l.kind, part_no having sum(qty) <> 0 order by 1`,
      [distributor_id],
    )
  ).map(({ line }) => line)
const call = async () =>
  (await site.backend.sql('select status, carried_by_rep from rn_visits where account_id = $1', [store.id]))[0]

async function atSummary(): Promise<Page> {
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  return page
}
async function raise(page: Page, button: string): Promise<string> {
  await page.locator(button).click()
  if (button === '#sumDeliver') await page.locator('#rnConfYes').click()
  await page.waitForURL(/\/invoice\.html/)
  await page.locator('#v-doc.on #arrive', { hasText: /\S/ }).waitFor()
  return words(page, '#arrive')
}
async function openDrop(who: Login): Promise<Page> {
  const page = await open('warehouse.html', { who, now })
  await page.locator('[data-drop]').first().click()
  await page.locator('#v-drop.on').waitFor()
  return page
}

test('the rep sells off his van, and the driver brings what lies in the building', async () => {
  const own = await atSummary()
  expect(await raise(own, '#sumInvoice')).toMatch(
    /^Generated — invoice, 1 line, .* 5 × S in the warehouse: Submit for delivery/,
  )
  await site.backend.sql(
    `update rn_invoices set signed_on_paper = true, signed_at = now(), received_by = 'Pat' where account_id = $1`,
    [store.id],
  )
  for (const status of ['issued', 'signed'])
    await site.backend.sql('update rn_invoices set status = $2 where account_id = $1', [store.id, status])
  expect([await moved(), await call()]).toEqual([['territory A -6'], { status: 'open', carried_by_rep: false }])

  expect(await raise(await atSummary(), '#sumDeliver')).toMatch(/^Sent to the warehouse — invoice, 1 line, .* 5 × S\.$/)
  const shelf = await openDrop(keeper)
  expect(await words(shelf, '#dropSheet .lines tbody')).toBe('S EACH 5 $15.00 $75.00')
  await shelf.locator('#dropPull').click()
  await settles(() => words(shelf, '#dropMsg')).toBe('Marked pulled.')
  const road = await openDrop(driver)
  await road.locator('#dropSign').click()
  await road.locator('#signBy').fill('Pat')
  await road.locator('#signPaper').click()
  await road.locator('#dropDone').click()
  await road.locator('#dropAsk [name=complete]').click()
  await settles(() => words(road, '#dropMsg')).toBe('Delivered.')
  expect([await moved(), await call()]).toEqual([
    ['territory A -6', 'warehouse S -5'],
    { status: 'complete', carried_by_rep: false },
  ])
})

test('a rep who takes a delivery himself finds its special orders on the load of his van', async () => {
  const page = await atSummary()
  await raise(page, '#sumDeliver')
  await page.locator('#docMore').click()
  await page.getByRole('button', { name: 'Take this delivery myself' }).click()
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#docMsg')).toMatch(/The call is yours to carry/)
  const shelf = await open('warehouse.html', { who: keeper, now })
  await shelf.locator('[data-load]').click()
  await shelf.locator('#v-sheet.on').waitFor()
  await settles(() => words(shelf, '#pullSheet')).toMatch(/S .*Special order for Main St\. Motors/)
  await shelf.locator('#sheetPull').click()
  await settles(() => words(shelf, '#sheetMsg')).toBe('Pulled — somebody else verifies it.')
  const other = await site.backend.login({ role: 'warehouse_manager', distributor_id })
  await other.client.from('rn_stock_docs').update({ verified_by: other.id }).eq('location_id', van.id).throwOnError()
  expect(await moved()).toEqual(['territory S 5', 'warehouse S -5'])
  expect(await raise(await atSummary(), '#sumInvoice')).toMatch(/^Generated — invoice, 2 lines, .* 5 × S\.$/)
})

test('without signal, too, what lies in the building is left to the driver, and needs no request', async () => {
  const page = await atSummary()
  await site.line.cut()
  await page.locator('#sumInvoice').click()
  await settles(() => words(page, '#heldDocMsg')).toBe(
    'No signal — made 1 document on this device. Sign and submit them here. 5 × S in the warehouse: Submit for delivery sends that.',
  )
})
