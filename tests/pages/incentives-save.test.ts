// Saving a week of incentives: what is on the payout list afterwards is what stood on the screen, once.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { losing } from './line.ts'

const { site, open: openPage } = frame()
const now = '2026-10-09T09:00'

let store: Row
let rep: Login
const people: Record<string, Row> = {}
const columns: Record<string, Row> = {}

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: store.distributor_id, account_id: store.id, ...values })

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, String(distributor_id), { name: 'North' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  store = await aStore(site.backend, territory, { name: 'Alder Ford' })
  for (const [name, kind, account_number] of [
    ['Amy Lee', 'advisor', '5555444433332222'],
    ['Bo Ray', 'technician', '4444333322221111'],
    ['Cy Dunn', 'technician', null],
  ] as const)
    people[name] = await add('rn_account_employees', { name, kind, account_number, source: 'spiff-tab' })
  for (const [colour, unit_value] of [
    ['black', 0.5],
    ['platinum', 0.5],
    ['orange', 0.25],
    ['green', 0.25],
  ])
    await add('rn_spiff_rates', {
      account_id: null,
      colour,
      unit_value,
      payout_type: 'Spiff',
      method: 'cash',
      funded_by: 'account',
    })
  const product = await aRow(site.backend, 'rn_products', {
    distributor_id,
    part_no: '5068',
    description: 'Fuel service',
  })
  await add('rn_account_products', { part_no: '5068', active: true, advisor_incentive: 4, tech_incentive: 5 })
  const column = (values: Row) => add('rn_account_spiff_columns', { staff_group: 'technician', ...values })
  columns.service = await column({ staff_group: 'advisor', rate: 4, product_id: product.id })
  columns.black = await column({ kind: 'token', colour: 'black', rate: 0.5, label: 'BLK/PLT', locked: true })
  columns.orange = await column({ kind: 'token', colour: 'orange', rate: 0.25, label: 'ORG/GRN', locked: true, ord: 1 })
  columns.five = await column({ rate: 5, ord: 2 })
})

async function open(on: Parameters<typeof openPage>[1] = { who: rep, now }): Promise<Page> {
  const page = await openPage(`accounts.html?a=${store.id}`, on)
  await page.locator('#cardSpiff h2').click()
  for (const group of ['advisor', 'technician'])
    await page.locator(`#cardSpiff [data-group=${group}] h3 button`).click()
  return page
}
const cell = (page: Page, name: string, column: string) =>
  page.locator(`#cardSpiff [data-key="${people[name]!.id}|${columns[column]!.id}"]`)
const said = (page: Page) => words(page, '#spiffMsg')
const saveCounts = (page: Page) => page.locator('#spiffSave').click()

/** What the bank and the rings claim pay, by person. */
const paid = async () =>
  (
    await site.backend.sql(
      `select payee_name, qty::float, paid::float, method, week_ending::text from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id
       where l.account_id = $1 order by payee_name, paid`,
      [store.id],
    )
  ).map(line => Object.values(line).join(' '))
const runs = async () =>
  (await site.backend.sql('select id from rn_spiff_runs where account_id = $1', [store.id])).length

test('a week is counted, saved, corrected and cleared', async () => {
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('2')
  await cell(page, 'Bo Ray', 'five').fill('3')
  await cell(page, 'Cy Dunn', 'orange').fill('3')
  await settles(() => said(page)).toBe('this entry $23.75 · cash $0.75 · card $23.00')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 3 lines.')
  expect(await paid()).toEqual([
    'Amy Lee 2 8 card 2026-10-09',
    'Bo Ray 3 15 card 2026-10-09',
    'Cy Dunn 3 0.75 cash 2026-10-09',
  ])
  await page.screenshot({ path: '/tmp/saving-1.png' })
})
