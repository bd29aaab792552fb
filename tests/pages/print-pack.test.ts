import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { settles } from './kit.ts'

const { site, device: aDevice } = frame()
let rep: Login
let docs: Row[]

beforeAll(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend, { name: 'Marsh Supply' })
  await aRow(backend, 'rn_distributor_settings', { distributor_id, legal_name: 'Marsh LLC', document_prefix: 'VOD' })
  const territory = await aTerritory(backend, distributor_id)
  const store = await aStore(backend, territory)
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, terms: 'COD' })
  docs = []
  for (const part_no of ['A1', 'B1', 'C1']) {
    const doc = await aDocument(backend, store)
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: doc.id, part_no, qty: 2, unit_price: 5 })
    docs.push(doc)
  }
  await aRow(backend, 'rn_payments', {
    distributor_id,
    account_id: store.id,
    invoice_id: docs[0]!.id,
    method: 'check',
    amount: 10,
    reference: '77',
    received_on: '2026-03-02',
  })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
})

/** The page as the check-in sheet opens it, counting its prints. */
async function open(pack: unknown, login: Login | null = rep): Promise<Page> {
  const device = await aDevice({ now: '2026-03-02T16:00', ...(login ? { who: login } : {}) })
  await device.addInitScript(given => {
    if (!sessionStorage.getItem('handed')) localStorage.setItem('rn.printPack', given)
    sessionStorage.setItem('handed', '1')
    Object.assign(window, {
      prints: 0,
      RNPrintBridge: {
        print: () => {
          ;(window as unknown as { prints: number }).prints++
        },
      },
    })
  }, JSON.stringify(pack))
  const page = await device.newPage()
  await page.goto('print-pack.html')
  await page.locator('#msg:not(:empty)').waitFor()
  return page
}
const prints = (page: Page) => page.evaluate('prints')
const says = async (page: Page) => [
  await page.locator('#what').innerText(),
  (await page.locator('#msg').innerText()).replace(/\s+/g, ' '),
]
const parts = (page: Page) => page.locator('.sheet tbody td:first-child .mono').allInnerTexts()

const ids = (...order: number[]) => order.map(i => docs[i]!.id)
const missing = (m: number, n: number) =>
  `${m} of ${n} could not be loaded and are NOT in this pack. Open them individually from the Invoices screen.`

test('a pack prints by itself, once, in the order of its list', async () => {
  const page = await open({
    ids: ids(2, 0, 1),
    label: 'Week ending 3/6/2026 · 01 · 3 documents',
    from: 'catalog.html?t=1',
  })
  expect([...(await says(page)), ...(await parts(page))]).toEqual([
    'Week ending 3/6/2026 · 01 · 3 documents',
    '3 documents, one per page.',
    'C1',
    'A1',
    'B1',
  ])
  const sheets = await page.locator('.sheet').allInnerTexts()
  expect(
    sheets.map(text => [text.includes('Marsh LLC'), /Paid by .*|Balance.*/g.exec(text)?.[0].replace(/\s+/g, ' ')]),
  ).toEqual([
    [true, 'Paid by Check: $0.00'],
    [true, 'Paid by Check #77: -$10.00'],
    [true, 'Paid by Check: $0.00'],
  ])
  await settles(() => prints(page)).toBe(1)
  await page.reload()
  await page.getByText('Nothing to print.').waitFor()
  expect(await says(page)).toEqual(['Nothing to print.', 'On the check-in sheet press Print, then All invoices.'])
})

test('a document names who has delivered it, in the pack and on its own page', async () => {
  const { id, distributor_id, territory_id } = docs[1]!
  const driver = await site.backend.login({ role: 'driver', distributor_id: String(distributor_id), name: 'Lee' })
  await site.backend.sql('update rn_invoices set delivered_at = now(), delivered_by = $2 where id = $1', [
    id,
    driver.id,
  ])
  const page = await open({ ids: ids(0, 1) })
  const named = () => page.locator('.sheet .sign > :last-child').allInnerTexts()
  expect(await named()).toEqual(['Delivered by:', 'Delivered by: Lee'])
  await page.goto(`invoice.html?t=${territory_id}&i=${id}`)
  await page.locator('#sheet .sign').waitFor()
  expect(await named()).toEqual(['Delivered by: Lee'])
})

test('a pack that is not whole says so and waits for the button', async () => {
  await site.backend.sql(`update rn_invoices set status = 'void', voided_at = now() where id = $1`, ids(2))
  const page = await open({ ids: [...ids(1), crypto.randomUUID(), ...ids(2, 0)] })
  const voided = 'Void by now, and NOT in this pack: Invoice VOD-000003.'
  expect([...(await says(page)), ...(await parts(page))]).toEqual(['', `${voided} ${missing(1, 4)}`, 'B1', 'A1'])
  await page.clock.runFor(600)
  expect(await prints(page)).toBe(0)
  await page.click('#print')
  expect(await prints(page)).toBe(1)
})

test.each([
  ['lines', 'rn_invoice_lines', missing(2, 2), 0],
  ['a letterhead', 'rn_distributor_settings', 'The letterhead could not be read: No signal', 2],
])('documents without %s are not printed unseen', async (_, table, words, sheets) => {
  const opened = open({ ids: ids(0, 1) })
  site.line.by(async ({ path }, pass) => (path.includes(table) ? undefined : pass()))
  const page = await opened
  expect([(await says(page))[1], await page.locator('.sheet').count()]).toEqual([words, sheets])
  await page.clock.runFor(600)
  expect(await prints(page)).toBe(0)
})

test('nobody signed in leaves the pack for who comes', async () => {
  const page = await open({ ids: ids(0) }, null)
  expect(await says(page)).toEqual(['Not signed in.', 'Open this from the check-in sheet.'])
  expect(await page.evaluate(() => localStorage.getItem('rn.printPack'))).toContain(docs[0]!.id)
})

test.each([
  ['catalog.html?t=1', 'catalog.html?t=1'],
  ['catalog.html?u=https://elsewhere.example', 'checkin.html'],
  [{}, 'checkin.html'],
])('back from a tab of its own, to %o', async (from, to) => {
  const page = await open({ ids: [], from })
  // In a tab that the check-in sheet has opened, there is no page to go back to. A tab that a test opens has a blank one.
  await page.evaluate(() => Object.defineProperty(history, 'length', { value: 1 }))
  await page.click('#back')
  await page.waitForURL(`**/${to}`)
})
