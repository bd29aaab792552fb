import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { losing, refusing } from './line.ts'

const { site, open: openPage } = frame()
let distributor: Row
let north: Row
let van: Row
let store: Row
let admin: Login
let rep: Login

const add = (table: string, values: Row) => aRow(site.backend, table, { distributor_id: distributor.id, ...values })

beforeEach(async () => {
  const { backend } = site
  distributor = await aDistributor(backend, { name: 'Marsh Supply' })
  north = await aTerritory(backend, distributor.id, { name: 'North' })
  van = await aVan(backend, north)
  store = await aStore(backend, north, { name: 'Alder Ford' })
  await add('rn_account_settings', { account_id: store.id, state: 'co', address: '1 Main St', account_no: '410' })
  const list = await add('rn_price_lists', { name: 'Machines' })
  await add('rn_distributor_settings', { equipment_price_list_id: list.id, legal_name: 'Marsh Supply Co' })
  for (const [part_no, price, description] of [
    ['937', 500, 'Fluid exchanger'],
    ['940', 250, 'Fuel rail tool'],
  ]) {
    const { id: product_id } = await add('rn_products', { part_no, description, kind: 'equipment' })
    await add('rn_price_list_items', { price_list_id: list.id, product_id, effective_from: '1900-01-01', price })
    await add('rn_stock_moves', { location_id: van.id, part_no, product_id, qty: 3, reason: 'count' })
  }
  admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id, name: 'Ann' })
  rep = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: north.id, name: 'Rae' })
})

/** What the van holds of a part, after each movement of it. */
async function ledger(part_no: string): Promise<number[]> {
  const rows = await site.backend.sql<{ qty: number }>(
    `select qty::float from rn_stock_moves where location_id = $1 and part_no = $2 and reason <> 'count' order by created_at`,
    [van.id, part_no],
  )
  return rows.map(({ qty }) => qty)
}

/** The card of the store's machines. */
async function openCard(who = rep): Promise<Page> {
  const page = await openPage(`accounts.html?t=${north.id}&a=${store.id}#equipment`, { who, now: '2026-10-09T10:00' })
  await page.locator('#cardEquip:not(.shut) #eqAdd').waitFor()
  return page
}
const says = (page: Page, message: string) => settles(() => page.locator('#eqMsg').textContent()).toBe(message)
const press = (page: Page, name: string) =>
  page.locator('#eqLent').getByRole('button', { name, exact: true }).first().click()

/** Draws a line on the pad. */
async function scribble(page: Page): Promise<void> {
  const { x, y } = (await page.locator('#agrPad').boundingBox())!
  await page.mouse.move(x + 40, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 160, y + 80, { steps: 4 })
  await page.mouse.up()
}

test('one machine goes out and comes back, and the ledger follows each step', async () => {
  const page = await openCard()
  await page.locator('#eqAdd').click()
  const box = (name: string) => page.locator(`#eqLent [data-id=new] [name=${name}]`)
  await box('part').fill('937')
  await box('serial').fill('S1')
  await says(page, '937 is $500.00 on Machines today — that is what it goes out at.')
  expect([await box('description').inputValue(), await box('cost').inputValue()]).toEqual(['Fluid exchanger', '500.00'])
  // The next part's figures take the place of those that nobody typed. Enter does not wait for the price to be seen.
  await box('part').fill('940')
  await box('part').press('Enter')
  await says(page, 'Added — 1 × 940 off the territory North van.')
  expect(await words(page, '#eqSub')).toBe('1 machine on loan · $250.00 at cost')

  // The row stays open for the next one, and keeps what is typed there while another machine is seen to.
  await box('part').fill('937')
  await press(page, 'Returned')
  await press(page, 'Confirm')
  await says(page, 'Marked returned. Back on the territory North van.')
  expect(await box('part').inputValue()).toBe('937')
  await page.locator('#eqShow').click()
  await press(page, 'Undo')
  await says(page, 'Back on site. Off the territory North van again.')

  const serial = page.locator('#eqLent [name=serial_no]')
  await serial.fill('S2')
  await serial.press('Enter')
  await says(page, 'Serial saved for 940.')
  await press(page, 'Delete')
  await page.locator('#removeOk').click()
  await says(page, 'Deleted, and its stock put back.')
  expect(await ledger('940')).toEqual([-1, 1, -1, 1])
  expect(await site.backend.sql('select from rn_account_equipment where account_id = $1', [store.id])).toEqual([])
})

test('an agreement whose raise failed, or whose answer was lost, is raised once', async () => {
  const terms = { jurisdiction: 'CO', title: 'Loan', body: 'Clause one.' }
  await add('rn_equipment_terms', terms)
  await add('rn_account_equipment', { account_id: store.id, part_no: '900', placed_on: '2024-01-02' })
  const page = await openCard()
  await page.locator('#eqAgree').click()
  await page.locator('#agreeNew [name=part]').fill('940')
  await page.locator('#agreeShowOld').click()
  await page.locator('#agreePick input').check()
  const message = page.locator('#agreeMsg')

  site.line.by(refusing('rpc/rn_equipment_place', 'POST'))
  await page.locator('#agreeRaise').click()
  await settles(() => message.textContent()).toBe('Could not raise it: out of order')
  site.line.by(losing('rpc/rn_equipment_place'))
  await page.locator('#agreeRaise').click()
  await settles(() => message.textContent()).toMatch(/nothing is written twice/)
  site.line.by()
  await page.locator('#agreeRaise').click()
  await page.locator('#mPaper.on').waitFor()
  await says(page, 'Agreement raised for 2 machines. 1 off the territory North van.')

  expect(await ledger('940')).toEqual([-1])
  const machines = await site.backend.sql(
    `select part_no from rn_account_equipment join rn_equipment_agreements a on a.id = agreement_id order by part_no`,
  )
  expect(machines).toEqual([{ part_no: '900' }, { part_no: '940' }])
})
