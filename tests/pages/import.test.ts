import { utils, write } from '@e965/xlsx'
import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, type Row } from '../backend/make.ts'
import { testSite, troubleOn, type TestSite } from './kit.ts'

type Cells = (string | number | null)[][]

let site: TestSite
let distributor: string
let admin: Login
let device: BrowserContext
let page: Page
let trouble: string[]

beforeAll(async () => { site = await testSite() })
afterAll(() => site.stop())

beforeEach(async () => {
  distributor = (await aDistributor(site.backend)).id
  admin = await site.backend.login({ role: 'distributor_admin', name: 'Ann', distributor_id: distributor })
  device = await site.device()
  await device.addInitScript(() => localStorage.setItem('rn.motion', 'off'))
})
afterEach(async () => {
  site.line.by()
  await site.line.mend()
  await device.close()
  expect(trouble).toEqual([])
})

async function open(who = admin): Promise<void> {
  await site.signIn(device, who)
  page = await device.newPage()
  trouble = troubleOn(page)
  await page.clock.setFixedTime(new Date('2026-09-25T10:00:00-06:00'))
  await page.goto('import.html')
  await page.locator('#who b').waitFor()
}

function workbook(tabs: Record<string, Cells>): Buffer {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(tabs)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name)
  return Buffer.from(write(book, { type: 'buffer', bookType: 'xlsx', compression: true }) as Uint8Array)
}

const choose = (content: Buffer | string, name = 'master.xlsx') =>
  page.locator('#file').setInputFiles({ name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) })

/** Waits for the preview of what was asked for last. */
const previewed = () => page.waitForFunction(() => !document.getElementById('preview')!.hidden && document.getElementById('applyMsg')!.textContent !== 'Reading…')

async function read(tabs: Record<string, Cells>, { pricing = false } = {}): Promise<void> {
  if (pricing) await page.getByLabel('Include pricing').check()
  await choose(workbook(tabs))
  await previewed()
}

async function applied(message = 'Imported'): Promise<string> {
  await page.getByRole('button', { name: 'Apply to database' }).click()
  await page.locator('#applyMsg', { hasText: message }).waitFor()
  return text('log')
}

const text = (id: string) => page.locator(`#${id}`).innerText()
const sum = (what: string) => page.locator('#summary tr', { hasText: what }).locator('td').nth(1).innerText()
const sql = (query: string) => site.backend.sql(query, [distributor])

const aProduct = (part_no: string, values = {}) => aRow(site.backend, 'rn_products', { distributor_id: distributor, part_no, ...values })
const aList = (name: string) => aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name })
const aPrice = (list: Row, product: Row, price: number, values = {}) => aRow(site.backend, 'rn_price_list_items', {
  distributor_id: distributor, price_list_id: list.id, product_id: product.id, price, price_source: 'master', effective_from: '2026-01-01', ...values })

const pricesOnFile = () => sql(`select l.name as list, p.part_no as part, i.effective_from::text as day, i.price::float, i.incentive::float, i.price_source as source
  from rn_price_list_items i join rn_price_lists l on l.id = i.price_list_id join rn_products p on p.id = i.product_id
  where i.distributor_id = $1 order by 1, 2, 3`)

const headings = ['Proper Part Number', 'Part #', null, 'Contains', 'Category', 'Case Qty', 'Advisor', 'Tech', 'Current', 'Effective', 'Source']

test('a dated import changes what moved, keeps what the catalogue knows better, and finds nothing to do the second time', async () => {
  const [list, a, b, kit] = await Promise.all([aList('West Product List'), aProduct('115', { case_qty: 24 }), aProduct('203'), aProduct('KT-100')])
  await aPrice(list, a, 9.5, { advisor_spiff: 2, tech_spiff: 1 })
  await aPrice(list, b, 4)
  await aPrice(list, kit, 20)
  const tabs = {
    'WEST product list ': [
      headings,
      ['115', null, null, null, null, 12, 2, 1, 9.5],
      ['203', null, null, null, null, null, null, null, 4.25],
      ['310', null, null, null, null, 0.4, null, null, 7],
      ['KT-100', null, 'Service kit', '(2) 115 203', null, null, null, null, 20],
    ],
  }
  await open()
  await read(tabs, { pricing: true })
  expect(await text('tabs')).toContain('West Product List — price list, 4 parts — updates the list on file (the tab says “WEST product list”; read as the list on file)')
  expect(await Promise.all(['Products', 'of which kits', 'Kit components', 'of those, actually changing'].map(sum)))
    .toEqual(['4', '1', '2', '1 changing · 1 new to a list · 2 unchanged'])

  const log = await applied()
  for (const line of ['115 keeps 24 a case (the sheet says 12)', '  2 components', '  4 / 4', 'dated 2026-09-25 — 1 changed, 1 new to a list, 2 unchanged and left alone', 'Done.']) {
    expect(log).toContain(line)
  }
  expect(await sql(`select c.component_part_no as part, c.qty::int, p.part_no as resolved from rn_product_components c
    left join rn_products p on p.id = c.resolved_id where c.distributor_id = $1 order by position`))
    .toEqual([{ part: '115', qty: 2, resolved: '115' }, { part: '203', qty: 2, resolved: '203' }])
  expect(await sql('select part_no, case_qty from rn_products where distributor_id = $1 and part_no in (\'115\', \'310\') order by 1'))
    .toEqual([{ part_no: '115', case_qty: 24 }, { part_no: '310', case_qty: null }])
  expect((await pricesOnFile()).filter(({ part }) => part === '203').map(({ day, price }) => [day, price])).toEqual([['2026-01-01', 4], ['2026-09-25', 4.25]])
  expect(await sql('select name from rn_price_lists where distributor_id = $1')).toEqual([{ name: 'West Product List' }])

  await read(tabs)
  expect(await applied()).toContain('0 changed, 0 new to a list, 4 unchanged and left alone')
})

describe('a pricing matrix and corporate prices', () => {
  const tabs = {
    'Group A': [['Product SKU', 'Part Cost on Invoice', 'Advisor', 'Tech'], ['12*5', 10, 2, 1.5]],
    'OEM Master': [['Item', 'Dealer cost from 09/01', 'Incentive'], ['12-5', 8, 0.5]],
  }
  beforeEach(async () => {
    const [group, fleet, part] = await Promise.all([aList('Group A'), aList('Fleet'), aProduct('12-5')])
    await aPrice(group, part, 7)
    await aPrice(fleet, part, 9)
  })
  const ofToday = async () => (await pricesOnFile()).filter(({ day }) => day === '2026-09-25')

  test('the corporate price lands on every list that has a row of the day', async () => {
    await open()
    await read(tabs, { pricing: true })
    const warnings = await text('summary')
    expect(warnings).toContain('Group A is a pricing matrix, read by its headers — the price is Part Cost on Invoice, less the tech and advisor incentives')
    expect(warnings).toContain('12*5 → 12-5')
    await applied()
    expect(await ofToday()).toEqual([{ list: 'Group A', part: '12-5', day: '2026-09-25', price: 8, incentive: 0.5, source: 'oem' }])
  })

  test('without its tab each list keeps its own sheet’s price, and the page says so first', async () => {
    await open()
    await read(tabs, { pricing: true })
    await page.getByLabel('OEM Master').uncheck()
    await page.getByText('OEM Master is unticked:').waitFor()
    await previewed()
    await applied()
    expect(await ofToday()).toEqual([{ list: 'Group A', part: '12-5', day: '2026-09-25', price: 6.5, incentive: null, source: 'master' }])
  })
})
