import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { aDocument, aRow, type Row } from '../backend/make.ts'
import { settles, testSite, troubleOn, type TestSite } from './kit.ts'
import { onTheDay, openInvoice, paperCall, type PaperCall } from './paper-call.ts'

let site: TestSite
let call: PaperCall
let device: BrowserContext
let trouble: string[] = []

beforeAll(async () => { site = await testSite() })
afterAll(() => site.stop())
afterEach(async () => {
  site.line.by()
  await site.line.mend()
  await device.close()
  const seen = trouble
  trouble = []
  expect(seen).toEqual([])
})

async function open(doc: Row, more = ''): Promise<Page> {
  const page = await openInvoice(device, `?t=${call.territory.id}&i=${doc.id}${more}`)
  trouble = trouble.concat(troubleOn(page))
  return page
}

const words = (page: Page, selector: string) => page.locator(selector).innerText().then(text => text.replace(/\s+/g, ' ').trim())
const one = async (text: string, ...values: unknown[]) => (await site.backend.sql(text, values))[0]!
const stands = (doc: Row) => one('select status, received_by, doc_date::text, week_ending::text, delivered_at from rn_invoices where id = $1', doc.id)
const onVan = async () => Number((await one('select sum(qty) as n from rn_stock_moves where location_id = $1', call.van.id)).n)
const payments = () => site.backend.sql('select invoice_id, method, amount::float, reference from rn_payments where account_id = $1', [call.store.id])

async function openWindow(page: Page): Promise<void> {
  await page.locator('#signDoc').click()
  await page.locator('#mSign.on').waitFor()
}

async function draw(page: Page): Promise<void> {
  await page.locator('#signPad').scrollIntoViewIfNeeded()
  const { x, y } = (await page.locator('#signPad').boundingBox())!
  await page.mouse.move(x + 60, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 200, y + 90, { steps: 5 })
  await page.mouse.up()
}

test('one signature covers the call, and Undo takes it back with its money', async () => {
  call = await paperCall(site, { account: { terms: 'COD' } })
  device = await onTheDay(site, call.rep)
  const way = `&from=${encodeURIComponent('app.html')}&v=${encodeURIComponent(`visit.html?a=${call.store.id}`)}`
  const page = await open(call.invoice, way)
  await openWindow(page)
  await settles(() => words(page, '#signDocs')).toBe('Invoice VOD-000001 $127.50 OEM slip VOD-000002')
  expect(await page.locator('#signDocs input[type=checkbox]:disabled').count()).toBe(1)
  expect(await words(page, '#payHow')).toBe('This account is COD — collect at signature. Leave the amount blank if nothing was handed over.')
  expect([await page.locator('#payMethod').inputValue(), await page.locator('#payAmount').inputValue()]).toEqual(['check', '127.50'])

  await page.locator('#signPad').click()
  await page.locator('#signSubmit').click()
  expect(await words(page, '#signMsg')).toBe('Nothing signed yet.')
  await draw(page)
  await page.locator('#signBy').fill('Pat Lee')
  await page.locator('#payRef').fill('77')
  await page.locator('#signSubmit').click()
  await page.waitForURL('**/app.html*')
  await settles(() => words(page, 'body')).toContain('Submitted and signed. All of this call’s paper is settled — the visit is complete.')
  expect(await words(page, '#rnUndo')).toBe('Submitted 2 documents: VOD-000001, VOD-000002. Undo')
  for (const doc of [call.invoice, call.slip]) expect(await stands(doc)).toMatchObject({ status: 'signed', received_by: 'Pat Lee', doc_date: '2026-10-14' })
  expect(await onVan()).toBe(4)
  expect(await payments()).toEqual([{ invoice_id: call.invoice.id, method: 'check', amount: 127.5, reference: '77' }])
  expect((await one('select status from rn_visits where id = $1', call.call.id)).status).toBe('complete')
  expect(await one('select name, kind from rn_account_employees where account_id = $1', call.store.id)).toEqual({ name: 'Pat Lee', kind: 'parts' })

  await page.locator('#rnUndo a').click()
  await settles(() => words(page, '#docMsg')).toBe('Undone. Voided VOD-000001 and VOD-000002. The call is open again: back to the visit to correct it and raise the paper again.')
  expect(await onVan()).toBe(10)

  const again = await aDocument(site.backend, call.store, { visit_id: call.call.id, doc_date: '2026-10-14', week_ending: '2026-10-16' })
  await aRow(site.backend, 'rn_invoice_lines', { distributor_id: call.distributor_id, invoice_id: again.id, part_no: '002310', qty: 6, unit_price: 20, unit_incentive: 1.25 })
  await page.goto(`invoice.html?t=${call.territory.id}&i=${again.id}`)
  await openWindow(page)
  expect(await Promise.all(['#payMethod', '#payAmount', '#payRef'].map(box => page.locator(box).inputValue()))).toEqual(['check', '127.50', '77'])
  await draw(page)
  await page.locator('#signSave').click()
  await settles(() => words(page, '#docMsg')).toBe('Signed. Submit commits it.')
  expect(await payments()).toEqual([{ invoice_id: again.id, method: 'check', amount: 127.5, reference: '77' }])
})
