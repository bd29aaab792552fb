// Workbooks with what people really type into cells: numbers that name something, units, remarks, and what a spreadsheet has made of them. Only what
// was read correctly may be stored.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { runsheetTabs } from './runsheet-book.ts'
import { workbook, type Cells } from './workbook.ts'

const { site, open } = frame()

let distributor_id: string
let store: Row
let admin: Login
let page: Page

beforeEach(async () => {
  distributor_id = String((await aDistributor(site.backend)).id)
  const territory = await aTerritory(site.backend, distributor_id, { name: 'North' })
  store = await aStore(site.backend, territory, { name: 'Alder Ford' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
})

const add = (table: string, values: Row) => aRow(site.backend, table, { distributor_id, ...values })
const stored = (query: string) => site.backend.sql(query, [distributor_id])
const number = (v: number, z = 'General') => ({ t: 'n' as const, v, z })
const date = number(46082, 'm/d/yy')
const shortened = '5.55544E+15'

const hand = (input: string, tabs: Record<string, Cells>) =>
  page.locator(input).setInputFiles({ name: 'Alder Ford 2026.xlsx', mimeType: '', buffer: workbook(tabs) })

async function openFolder(): Promise<void> {
  page = await open(`accounts.html?t=${String(store.territory_id)}`, { who: admin, now: '2026-10-09T10:00' })
  await page.locator('#newAccount').click()
  await page.getByRole('button', { name: 'Import runsheets' }).click()
}

/** Puts values into a tab, by the names of the cells, such as `B7`. */
function put(rows: Cells, cells: Record<string, Cells[0][0]>): void {
  for (const [place, value] of Object.entries(cells)) {
    const [, column, row] = /^([A-Z])(\d+)$/.exec(place)!
    const at = Number(row) - 1
    rows[at] = Object.assign([...(rows[at] ?? [])], { [column!.charCodeAt(0) - 65]: value })
  }
}

test('a runsheet', async () => {
  for (const part_no of ['0050', '60', '0060']) await add('rn_products', { part_no })
  const people = { Amy: '0441720395', Bo: '4417203958', Cy: '4417203951' }
  for (const [name, account_number] of Object.entries(people))
    await add('rn_account_employees', {
      account_id: store.id,
      name,
      kind: 'advisor',
      source: 'spiff-tab',
      account_number,
    })
  await add('rn_account_products', { account_id: store.id, part_no: '5-12', source: 'card' })
  const tabs = runsheetTabs({ calls: [], parts: [] })
  put(tabs['Info Sheet']!, { B2: number(412, '00000'), B6: 4037, B7: number(5055550142, '(000) 000-0000') })
  put(tabs['Set Up Sheet']!, { C9: '$150/hr', D9: number(0.67, '0%') })
  put(tabs['Set Up Sheet']!, {
    B12: number(50, '0000'),
    C12: '6 ea',
    B13: number(60, '0000'),
    C13: '1 case',
    B14: date,
  })
  put(tabs['Pricing']!, { A4: 50, B4: '$8', C4: '10%', E4: '$4.50', F4: '30 min', A5: shortened, B5: 99 })
  tabs['Spiffs 2026'] = [
    ['Service Writer', 'Account Number'],
    // The spreadsheet has dropped the zero at the beginning of this account number.
    ['Amy', 441720395],
    ['Bo', 'closed'],
    ['Cy', date],
    ['Di', shortened],
    ['Ed', number(441720396, '0000000000')],
    ['Flo', 5555444433332220],
  ]
  await openFolder()
  await hand('#bulkFiles', tabs)
  const review = page.locator('#cardRows tr')
  await review.getByText("8 cells can't be read").waitFor()
  expect(await review.innerText()).not.toContain('off the shelf')
  await page.getByRole('button', { name: /^Import \d/ }).click()
  await page.locator('#bulkBanner', { hasText: 'Import complete' }).waitFor()
  const log = await words(page, '#bulkLog')
  for (const cell of ['closed', 'Mar 1, 2026', shortened, '1 case', '10%']) expect(log).toContain(cell)

  expect(
    await stored(
      `select account_no, postal_code, phone, labor_rate::float, markup::float, active from rn_account_settings where distributor_id = $1`,
    ),
  ).toEqual([
    { account_no: '00412', postal_code: '04037', phone: '(505) 555-0142', labor_rate: 150, markup: 0.67, active: true },
  ])
  expect(
    await stored(`select l.part_no, p.part_no as product, par::int, advisor_incentive::float as advisor, tech_incentive as tech, additional_parts::float as more,
      labor_time::float as time from rn_account_products l left join rn_products p on p.id = l.product_id where l.distributor_id = $1 order by 1`),
  ).toEqual([
    { part_no: '0050', product: '0050', par: 6, advisor: 8, tech: null, more: 4.5, time: 0.5 },
    { part_no: '0060', product: '0060', par: null, advisor: null, tech: null, more: null, time: null },
    { part_no: '5-12', product: null, par: null, advisor: null, tech: null, more: null, time: null },
  ])
  const accounts = await stored(
    'select name, account_number from rn_account_employees where distributor_id = $1 order by 1',
  )
  expect(accounts.map(({ name, account_number }) => [name, account_number])).toEqual([
    ...Object.entries(people),
    ['Di', null],
    ['Ed', '0441720396'],
    ['Flo', null],
  ])
})

test('a workbook of lent machines', async () => {
  await openFolder()
  await hand('#bulkFiles', {
    Index: [['All']],
    Alder: [
      ['Alder Ford'],
      [],
      [],
      [],
      ['Equipment'],
      [number(937, '0000'), number(812, '00000'), number(44927, 'm/d/yy'), 1000],
      ['K-1', 'closed'],
      ['K-2', date],
      ['K-3', shortened, 'soon', '10%'],
      [date, 'S1'],
      [shortened, 'S2'],
      ['closed'],
    ],
  })
  await page.getByText('4 machines will be written').waitFor()
  await page.getByRole('button', { name: 'Import equipment' }).click()
  await page.getByText('4 machines imported.').waitFor()
  const machines = await stored(
    `select part_no, serial_no, placed_on::text, cost::float from rn_account_equipment where distributor_id = $1 order by 1`,
  )
  expect(machines.map(machine => Object.values(machine))).toEqual([
    ['0937', '00812', '2023-01-01', 1000],
    ['K-1', null, null, null],
    ['K-2', null, null, null],
    ['K-3', null, null, null],
  ])
})

test('the bank’s workbook', async () => {
  const card = '0555444433332222'
  await add('rn_account_employees', { account_id: store.id, name: 'Amy', kind: 'advisor', account_number: card })
  page = await open(`roster-import.html?t=${String(store.territory_id)}`, { who: admin, now: '2026-10-09T09:00' })
  await page.locator('#drop:enabled').waitFor()
  const day = number(46204, 'm/d/yy')
  const paid = [
    555444433332222,
    number(555444433331111, '0000000000000000'),
    'closed',
    date,
    shortened,
    5555444433332220,
  ]
  await hand('#file', {
    Payments: [
      ['Name', 'Account #', 'Date', 'Amount', 'Dealership', 'Address', 'Zip'],
      ...paid.map((cell, i) => [
        ['Amy', 'Bo', 'Cy', 'Di', 'Ed', 'Flo'][i]!,
        cell,
        day,
        1,
        'Alder Ford',
        '1 Elm',
        number(4037, '00000'),
      ]),
    ],
    Contacts: [
      ['Name', 'Dealership', 'Phone', 'DOB'],
      ['Bo', 'Alder Ford', number(5055550142, '(000) 000-0000'), number(29221, 'm/d/yy')],
    ],
  })
  await page.locator('#changes').waitFor()
  expect(await words(page, '#said')).toContain(
    '4 payments had something that is not an account number in the account column; not read. Paid to: Cy, Di, Ed, Flo.',
  )
  await page.getByRole('button', { name: 'Apply' }).click()
  await page.locator('#applyMsg', { hasText: 'everyone chosen is on their account' }).waitFor()
  const people = await stored(
    'select name, account_number, postal_code, phone, dob::text from rn_account_employees where distributor_id = $1 order by 1',
  )
  const nothing = [null, '04037', null, null]
  expect(people.map(({ name, ...person }) => [name, ...Object.values(person)])).toEqual([
    ['Amy', card, '04037', null, null],
    ['Bo', '0555444433331111', '04037', '(505) 555-0142', '1980-01-01'],
    ...['Cy', 'Di', 'Ed', 'Flo'].map(name => [name, ...nothing]),
  ])
})

test('a price list', async () => {
  const list = await add('rn_price_lists', { name: 'West' })
  const known = ['0050', '60', '70', '80', '90']
  for (const part_no of known) {
    const { id: product_id } = await add('rn_products', { part_no })
    await add('rn_price_list_items', { price_list_id: list.id, product_id, price: 9.5, effective_from: '2020-01-01' })
  }
  page = await open('import.html', { who: admin })
  await page.getByLabel('Include pricing').check()
  await hand('#file', {
    West: [
      ['Item', 'Price', 'Tech'],
      [number(50, '0000'), 4, '1'],
      ['60', number(0.1, '0%')],
      ['70', -4],
      ['80', 5555444433332222],
      ['90', 'call'],
      [date, 5],
      [shortened, 6],
      ['Cleaners'],
    ],
  })
  await page.locator('#apply:enabled').waitFor()
  const summary = await words(page, '#summary')
  for (const row of ['3: 10%', '4: -4', '5: 5555444433332222', '6: call', `8: ${shortened}`, '9: Cleaners'])
    expect(summary).toContain(`West row ${row}`)
  expect(summary).toContain(
    '1 part number(s) were turned into a date by the spreadsheet and are left out: Mar 1, 2026 (West)',
  )
  await page.getByRole('button', { name: 'Apply to database' }).click()
  await page.locator('#applyMsg', { hasText: 'Imported' }).waitFor()
  const prices = await stored(`select p.part_no, (
      select price::float from rn_price_list_items where product_id = p.id order by effective_from desc limit 1) as price
    from rn_products p where p.distributor_id = $1 order by 1`)
  expect(prices.map(({ part_no, price }) => [part_no, price])).toEqual(
    known.map(part => [part, part === '0050' ? 4 : 9.5]),
  )
})
