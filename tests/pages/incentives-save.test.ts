// Saving a week of incentives: what is on the payout list afterwards is what stood on the screen, once.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { gate, holding, losing } from './line.ts'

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

const press = (page: Page, id: string) => page.locator(`#${id}`).click()

test('a week is counted, saved, corrected and cleared', async () => {
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('2')
  await cell(page, 'Bo Ray', 'five').fill('3')
  await cell(page, 'Cy Dunn', 'orange').fill('3')
  await settles(() => said(page)).toBe('this entry $23.75 · cash $0.75 · card $23.00')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 3 lines.')
  expect(await page.locator('#spiffSave').isVisible()).toBe(false)
  const [amy, cy] = ['Amy Lee 2 8 card 2026-10-09', 'Cy Dunn 3 0.75 cash 2026-10-09']
  expect(await paid()).toEqual([amy, 'Bo Ray 3 15 card 2026-10-09', cy])

  // The answer is lost, and the browser may send it again; then somebody presses once more.
  site.line.by(losing('rpc/rn_spiff_save'))
  await cell(page, 'Bo Ray', 'five').fill('9')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^No answer/)
  site.line.by()
  await cell(page, 'Bo Ray', 'five').fill('4')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 3 lines.')
  expect([await paid(), await runs()]).toEqual([[amy, 'Bo Ray 4 20 card 2026-10-09', cy], 1])

  for (const [name, column] of [
    ['Amy Lee', 'service'],
    ['Bo Ray', 'five'],
    ['Cy Dunn', 'orange'],
  ] as const)
    await cell(page, name, column).fill('0')
  await saveCounts(page)
  await settles(() => words(page, '#rnConfirm')).toMatch(
    /^Clear this week for Alder Ford\? 3 saved lines come off the payout list\. Cancel Clear$/,
  )
  await press(page, 'rnConfYes')
  await settles(() => said(page)).toBe('Cleared this week: 3 lines removed.')
  expect(await runs()).toBe(0)
  expect(await page.locator('#spiffSave').isVisible()).toBe(false)
})

test('what was typed and never saved waits on the device, and is saved in its own week', async () => {
  const first = await open()
  await cell(first, 'Amy Lee', 'service').fill('2')
  await saveCounts(first)
  await settles(() => said(first)).toBe('Saved 1 line.')
  await cell(first, 'Amy Lee', 'service').fill('5')
  await settles(() => first.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain('"5"')
  const device = first.context()
  await first.close()

  const page = await open(device)
  await settles(() => words(page, '#spiffWeekNote')).toMatch(
    /^Restored 1 count typed here on 10\/9 at 9:\d\d AM and never saved/,
  )
  await page.getByRole('button', { name: 'Throw them away' }).click()
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('2')

  await cell(page, 'Amy Lee', 'service').fill('5')
  await page.locator('#spiffWeek').fill('2026-10-07')
  await settles(() => words(page, '#unsavedWhat')).toBe(
    'You have unsaved changes to the incentive counts for the week ending 10/9/2026.',
  )
  await press(page, 'unsavedSave')
  await settles(() => said(page)).toBe("Moved to 2026-10-09 — this distributor's week ends on Friday.")
  expect([await page.locator('#spiffWeek').inputValue(), await paid()]).toEqual([
    '2026-10-09',
    ['Amy Lee 5 20 card 2026-10-09'],
  ])

  const sent = gate()
  site.line.by(holding(sent))
  await cell(page, 'Amy Lee', 'service').fill('6')
  await saveCounts(page)
  await settles(() => page.locator('#spiffSave').textContent()).toBe('Saving…')
  await cell(page, 'Bo Ray', 'five').fill('1')
  sent.open()
  await settles(() => said(page)).toBe(
    'Saved 1 line. 1 count typed while it saved is on screen and not saved yet — press Save counts again.',
  )
  expect([await cell(page, 'Bo Ray', 'five').inputValue(), await paid()]).toEqual([
    '1',
    ['Amy Lee 6 24 card 2026-10-09'],
  ])
})

test('money of a column that has left the grid stays on the payout list, and is not paid a second time', async () => {
  const active = (on: boolean) =>
    site.backend.sql('update rn_account_products set active = $1 where account_id = $2', [on, store.id])
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('3')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  const amy = 'Amy Lee 3 12 card 2026-10-09'

  await active(false)
  const later = await open()
  await settles(() => words(later, '#spiffWeekNote')).toBe(
    '1 line from an earlier save ($12.00) cannot be shown in the grid — it is still on the payout list and saving keeps it.',
  )
  await cell(later, 'Bo Ray', 'five').fill('1')
  await saveCounts(later)
  await settles(() => said(later)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([amy, 'Bo Ray 1 5 card 2026-10-09'])
  await active(true)

  const rebuilt = await open()
  await settles(() => cell(rebuilt, 'Amy Lee', 'service').inputValue()).toBe('3')
  await press(rebuilt, 'spRebuild')
  await press(rebuilt, 'rnConfYes')
  await press(rebuilt, 'spBuildGo')
  const count = rebuilt.locator('#cardSpiff [data-group=advisor] td input').first()
  await count.fill('3')
  await saveCounts(rebuilt)
  await settles(() => words(rebuilt, '#askBody')).toMatch(
    /^1 line \(\$12\.00\) is left from columns that this grid no longer has/,
  )
  await rebuilt.getByRole('button', { name: 'Take them off' }).click()
  await settles(() => said(rebuilt)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([amy, 'Bo Ray 1 5 card 2026-10-09'])
})

test('of two devices with one week open the second is told, and keeps what was typed there', async () => {
  const [mine, theirs] = [await open(), await open()]
  await cell(theirs, 'Amy Lee', 'service').fill('5')
  await saveCounts(theirs)
  await settles(() => said(theirs)).toBe('Saved 1 line.')
  await cell(mine, 'Amy Lee', 'service').fill('4')
  await cell(mine, 'Bo Ray', 'five').fill('1')
  await saveCounts(mine)
  await settles(() => said(mine)).toBe(
    'This week was changed elsewhere meanwhile. 2 counts typed here are on screen and not saved yet — press Save counts again.',
  )
  expect(await paid()).toEqual(['Amy Lee 5 20 card 2026-10-09'])
  await saveCounts(mine)
  await settles(() => said(mine)).toBe('Saved 2 lines.')
  expect([await paid(), await runs()]).toEqual([['Amy Lee 4 16 card 2026-10-09', 'Bo Ray 1 5 card 2026-10-09'], 1])
})
