// A rep's whole day: twenty stores in a row, half of them in basements. At its end van, paper, money and calls agree to the unit and the cent.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { settles } from './kit.ts'
import { aShelf, someGoods } from './route.ts'

const { site, open } = frame()

const stores = 20
/** What a unit of each part is billed at, with the incentive. */
const prices = { A: 22.5, B: 10, R: 32.15 }
type Part = keyof typeof prices | 'Q'

/** What each store orders: every third returns something, every fourth takes a case of the manufacturer's. */
const orderOf = (i: number): [Part, number][] => [
  ['A', (i % 5) + 1],
  ['B', (i % 3) + 1],
  ...(i % 3 ? [] : [['R', -1] as [Part, number]]),
  ...(i % 4 ? [] : [['Q', 24] as [Part, number]]),
]
const isBelow = (i: number) => i % 2 === 1
const isCash = (i: number) => i % 4 > 1

const sum = (list: number[]) => Math.round(list.reduce((all, one) => all + one, 0) * 100) / 100
const billed = (i: number) => sum(orderOf(i).map(([part, qty]) => (part === 'Q' || qty < 0 ? 0 : prices[part] * qty)))
const days = [...Array(stores).keys()]

async function aTerritoryWithStores(): Promise<{ territory: Row; van: Row; distributor_id: string }> {
  const { backend } = site
  const distributor_id = String((await aDistributor(backend)).id)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  const territory = await aTerritory(backend, distributor_id, { name: '12' })
  const van = await aVan(backend, territory)
  const goods = await someGoods(backend, distributor_id, [
    { part_no: 'A', price: 20, incentive: 2.5 },
    { part_no: 'B', price: prices.B },
    { part_no: 'R', price: prices.R },
    { part_no: 'Q', case_qty: 24 },
  ])
  for (const part_no of Object.keys(prices))
    await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty: 100, reason: 'count' })
  for (const i of days) {
    const store = await aStore(backend, territory, { name: `Store ${String(i).padStart(2, '0')}` })
    await aShelf(backend, store, goods, { terms: isCash(i) ? 'COD' : 'Net 30' })
  }
  return { territory, van, distributor_id }
}

async function draw(page: Page, pad: string): Promise<void> {
  const box = page.locator(pad)
  await box.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await box.boundingBox())!
  await page.mouse.move(x + width * 0.2, y + height * 0.6)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.5, y + height * 0.3)
  await page.mouse.move(x + width * 0.7, y + height * 0.6)
  await page.mouse.up()
}

/** Opens the store from the list, counts and orders, and raises the call's paper. */
async function call(page: Page, i: number): Promise<void> {
  await page.locator('#v-pick.on').waitFor()
  await page
    .locator('#pickRows tr.click', { hasText: `Store ${String(i).padStart(2, '0')}` })
    .locator('td')
    .nth(1)
    .click()
  await page.locator('#v-sheet.on').waitFor()
  for (const [part, qty] of orderOf(i)) {
    const row = page.locator('#sheetRows tr', { has: page.locator('.part b', { hasText: new RegExp(`^${part}$`) }) })
    await row.locator('[data-box=count]').fill('1')
    await row.locator('[data-box=order]').fill(String(qty))
  }
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await page.locator('#sumInvoice').click()
}

async function signOnline(page: Page): Promise<void> {
  await page.waitForURL(/\/invoice\.html/)
  await page.locator('#signDoc').click()
  await page.locator('#mSign.on').waitFor()
  await draw(page, '#signPad')
  await page.locator('#signSubmit').click()
  await page.waitForURL(/\/visit\.html/)
}

async function signBelow(page: Page): Promise<void> {
  await page.locator('#v-held.on').waitFor()
  const docs = await page.locator('#heldDocs [data-act=sign]').count()
  for (let n = 0; n < docs; n++) {
    await page.locator('#heldDocs [data-act=sign]').first().click()
    await draw(page, '#hsPad')
    await page.locator('#hsSave').click()
    await page.locator('#heldDocs [data-act=submit]').click()
    await page.locator('#rnConfYes').click()
    await settles(() => page.locator('#heldDocMsg').innerText()).toMatch(/^Submitted/)
  }
  await page.locator('#heldBack').click()
  await page.locator('#v-sheet .toPick').click()
}

test('twenty stores, half without signal', async () => {
  const { backend, line } = site
  const { territory, van, distributor_id } = await aTerritoryWithStores()
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  const page = await open(`visit.html?t=${territory.id}`, {
    who: rep,
    now: '2026-10-13T08:00',
    serviceWorkers: 'allow',
  })
  await expect
    .poll(() => page.locator('#warmMsg').innerText(), { timeout: 120_000 })
    .toBe(`${stores} of ${stores} ready for no signal`)
  for (const i of days) {
    if (isBelow(i)) await line.cut()
    await call(page, i)
    await (isBelow(i) ? signBelow(page) : signOnline(page))
    if (isBelow(i)) await line.mend()
  }
  await expect.poll(() => page.evaluate(() => window.rnOutbox!.count()), { timeout: 120_000 }).toBe(0)

  const [paper] = await backend.sql(
    `select count(*)::int as docs, count(*) filter (where status = 'signed')::int as signed,
    sum(invoice_total) filter (where kind = 'product')::float as sold, sum(invoice_total) filter (where kind = 'credit')::float as credited
    from rn_invoice_summary where territory_id = $1`,
    [territory.id],
  )
  const returns = days.filter(i => i % 3 === 0).length
  const docs = stores + returns + days.filter(i => i % 4 === 0).length
  expect(paper).toEqual({ docs, signed: docs, sold: sum(days.map(billed)), credited: sum([-returns * prices.R]) })
  const sold = (part: Part) =>
    days.flatMap(i => orderOf(i).flatMap(([one, qty]) => (one === part ? qty : []))).reduce((all, qty) => all + qty, 0)
  expect(
    await backend.sql(
      'select part_no, sum(qty)::float as left from rn_stock_moves where location_id = $1 group by part_no order by part_no',
      [van.id],
    ),
  ).toEqual((['A', 'B', 'R'] as const).map(part => ({ part_no: part, left: 100 - sold(part) })))
  expect(
    await backend.sql(
      'select count(*)::int as n, sum(amount)::float as taken from rn_payments where territory_id = $1',
      [territory.id],
    ),
  ).toEqual([{ n: days.filter(isCash).length, taken: sum(days.filter(isCash).map(billed)) }])
  expect(
    await backend.sql('select status, count(*)::int as n from rn_visits where territory_id = $1 group by status', [
      territory.id,
    ]),
  ).toEqual([{ status: 'complete', n: stores }])
}, 900_000)
