// The warehouse's page as its people find it. It is Monday 2026-09-28, and weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import {
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  type Row,
} from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { quiet, settles, tablet } from './kit.ts'
import { gate, late, refusing } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let van: Row
let page: Page

beforeEach(async () => {
  distributor_id = String((await aDistributor(site.backend)).id)
  van = await aVan(site.backend, await aTerritory(site.backend, distributor_id, { name: '12' }))
})

const worker = async (role: string, ...capabilities: string[]): Promise<Login> => {
  await aGrant(site.backend, distributor_id, role, ...capabilities)
  return site.backend.login({ role, distributor_id })
}
const enter = async (who: Login, device = {}) => {
  page = await open('warehouse.html', { who, now: '2026-09-28T09:00', ...device })
  await page.locator('#v-queue.on').waitFor()
}
const words = (selector: string) => wordsOn(page, selector)
const cards = async () => {
  const ids = await page.locator('#v-queue > .card:visible').evaluateAll(all => all.map(({ id }) => id))
  return ids.join(' ')
}

const aLoad = (values: Row = {}) =>
  aRow(site.backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    kind: 'load',
    status: 'draft',
    doc_date: '2026-09-28',
    notes: '0 lines requested',
    ...values,
  })

test.each([
  ['driver', ['deliver', 'pull_orders'], 'roundCard'],
  ['warehouse_manager', ['pull_bulk', 'build_stock_order'], 'pullCard whOrderCard whStockCard'],
  ['distributor_admin', [], 'pullCard roundCard whStockCard'],
  ['fieldhand', [], ''],
])('a %s who may %j sees the cards of that work', async (role, capabilities, seen) => {
  await aWarehouse(site.backend, distributor_id)
  await enter(await worker(role, ...capabilities))
  await settles(cards).toBe(seen)
})

test('the deliveries have their place before they come', async () => {
  const { land } = late(site.line, 'rn_deliveries_gone')
  await enter(await worker('distributor_admin'))
  expect(await cards()).toBe('pullCard roundCard')
  land()
  await settles(() => words('#roundSub')).toMatch(/^Nothing waiting\./)
})

test('a building without a name of its own is not offered', async () => {
  await enter(await worker('warehouse_manager', 'verify'))
  await quiet(page)
  expect(await cards()).toBe('pullCard')
  expect([await words('#pullCount'), await words('#pullSub'), await words('#pullEmpty')]).toEqual([
    'nothing waiting',
    'Nothing waiting. A load appears here when a rep writes a ticket.',
    'No loads yet. A rep builds one from Inventory → Build a load.',
  ])
})

test('loads that wait stand in sight, those that are done fold under their day', async () => {
  const puller = await worker('warehouse_manager', 'pull_bulk')
  const pulled = { pulled_by: puller.id, pulled_at: '2026-09-28T14:00:00Z' }
  await aLoad({ doc_date: '2026-09-24' })
  await aLoad({ doc_date: '2026-09-25', ...pulled })
  await aLoad({
    doc_date: '2026-09-26',
    ...pulled,
    discard_requested_by: puller.id,
    discard_requested_at: '2026-09-28T15:00:00Z',
  })
  // This load is verified but not on the van yet. It still waits, but nobody has anything left to do with it here.
  await aLoad({ doc_date: '2026-09-23', ...pulled, verified_by: puller.id, verified_at: '2026-09-28T16:00:00Z' })
  await aLoad({
    doc_date: '2026-08-24',
    status: 'posted',
    ...pulled,
    pulled_at: '2026-09-09T14:00:00Z',
  })
  await enter(puller)
  const rows = () =>
    page
      .locator('#pullRows tr:visible')
      .evaluateAll(all => all.map(row => (row as HTMLElement).innerText.replace(/\s+/g, ' ').trim()))
  expect(await rows()).toEqual([
    '2026-09-26 12 0 0 discard asked',
    '2026-09-25 12 0 0 pulled, not verified',
    '2026-09-24 12 0 0 waiting',
    '▸ Mon, 09/28/2026 · 1',
    '▸ Week ending 09/11/2026 · 1',
  ])
  expect([await words('#pullCount'), await words('#pullSub')]).toEqual([
    '4 waiting',
    '1 load waiting to be pulled, 2 to be verified and 1 to be received.',
  ])
  await page.getByRole('button', { name: 'Mon, 09/28/2026' }).click()
  expect((await rows()).slice(3, 5)).toEqual(['▾ Mon, 09/28/2026 · 1', '2026-09-23 12 0 0 verified'])
  await page.getByRole('button', { name: 'Mon, 09/28/2026' }).click()
  expect(await rows()).toHaveLength(5)
  // The rep doesn't want the verified load any more, and waits until the warehouse has discarded it.
  await site.backend.sql(
    'update rn_stock_docs set discard_requested_by = $1, discard_requested_at = now() where verified_at is not null',
    [puller.id],
  )
  await page.reload()
  await settles(rows).toContain('2026-09-23 12 0 0 discard asked')
})

test('what waits stays in sight, however much was loaded and delivered since', async () => {
  await aLoad({ doc_date: '2026-03-02' })
  const store = await aStore(site.backend, { id: van.territory_id, distributor_id })
  await aDocument(site.backend, store, { status: 'ordered', ordered_at: '2026-03-02' })
  await site.backend.sql(
    `insert into rn_stock_docs (distributor_id, location_id, kind, status, posted_at, doc_date)
     select $1, $2, 'load', 'posted', now(), current_date from generate_series(1, 1000)`,
    [distributor_id, van.id],
  )
  await site.backend.sql(
    `insert into rn_invoices (distributor_id, account_id, kind, status, ordered_at, doc_date)
     select $1, $2, 'product', 'signed', now(), current_date from generate_series(1, 1000)`,
    [distributor_id, store.id],
  )
  await enter(await worker('distributor_admin'))
  await settles(() => words('#pullCount')).toBe('1 waiting')
  await settles(() => words('#roundCount')).toBe('1 to deliver')
})

test('a queue that could not be read says so, and comes by itself later', async () => {
  await aLoad()
  const puller = await worker('warehouse_manager', 'pull_bulk')
  site.line.by(refusing('rn_pull_queue', 'GET'))
  await enter(puller)
  await settles(() => page.locator('#pullEmpty').textContent()).toMatch(/^Could not read the queue: ./)
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => words('#pullCount')).toBe('1 waiting')
})

test('whoever comes in without signal finds their cards as soon as there is some', async () => {
  const driver = await worker('driver', 'deliver')
  site.line.by(async (call, pass) =>
    call.method === 'GET' && /\/rn_(can|delivery_queue)\?/.test(call.path) ? undefined : pass(),
  )
  await enter(driver)
  expect(await cards()).toBe('')
  expect(await words('#canMsg')).toBe(
    'Could not read what your login may do here, so something may be missing: No signal',
  )
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(cards).toBe('roundCard')
  expect(await words('#canMsg')).toBe('')
  await settles(() => words('#roundSub')).toMatch(/^Nothing waiting\./)
})

test('a reading that left without signal is made again, though it fails after the signal has come back', async () => {
  await aLoad()
  const puller = await worker('warehouse_manager', 'pull_bulk')
  const { open: fail, opened } = gate()
  let asked = 0
  site.line.by(async (call, pass) => {
    if (!call.path.includes('/rn_pull_queue?') || asked++) return pass()
    await opened
    return refusing('rn_pull_queue')(call, pass)
  })
  page = await open('warehouse.html', { who: puller, now: '2026-09-28T09:00' })
  await settles(() => asked).toBe(1)
  // The page waits for nothing but this answer then.
  await quiet(page, () => 1)
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  fail()
  await settles(() => words('#pullCount')).toBe('1 waiting')
})

test('on a tablet Back leads from a load to the list that it was opened from, then to the cards, then away', async () => {
  await aLoad()
  await enter(await worker('warehouse_manager', 'pull_bulk'), tablet)
  expect(await page.locator('#pullCard.shut').count()).toBe(1)
  await page.locator('#pullCard h2').tap()
  await page.locator('#pullRows [data-load]').tap()
  await page.locator('#v-sheet.on').waitFor()
  await page.goBack()
  await page.locator('#pullCard.rnScreen').waitFor()
  await page.locator('#pullRows [data-load]').tap()
  await page.locator('#v-sheet.on').waitFor()
  await page.goBack()
  await page.locator('#pullCard.rnScreen').waitFor()
  await page.goBack()
  await settles(() => page.locator('#pullCard.shut').count()).toBe(1)
  expect(await page.locator('#v-queue.on').count()).toBe(1)
})

test('a double press does not fall on what the first half has brought there', async () => {
  for (let i = 0; i < 24; i++) await aLoad()
  await enter(await worker('warehouse_manager', 'pull_bulk'), tablet)
  const twice = async (selector: string) => {
    const { x, y, width, height } = (await page.locator(selector).boundingBox())!
    await page.mouse.click(x + width / 2, y + height / 2)
    return async () => {
      for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
    }
  }
  const onCard = await twice('#pullCard h2')
  await page.locator('#pullCard.rnScreen').waitFor()
  await onCard()
  await quiet(page)
  expect(await page.locator('#v-queue.on').count()).toBe(1)

  await page.locator('#pullRows [data-load]').first().click()
  await page.locator('#v-sheet.on').waitFor()
  const onBack = await twice('#sheetBack')
  await page.locator('#pullCard.rnScreen').waitFor()
  await onBack()
  await quiet(page)
  expect(await page.locator('#v-queue.on').count()).toBe(1)
})
