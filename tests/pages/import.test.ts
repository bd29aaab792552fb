import { readFile } from 'node:fs/promises'
import { CFB, read as readWorkbook, write as writeWorkbook } from '@e965/xlsx'
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { rnAddDays } from '../../public/session/index.ts'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { settles, wholeDay } from './kit.ts'
import { gate, refusing } from './line.ts'
import { masterHeadings as headings, workbook, type Cells } from './workbook.ts'

const { site, open: openPage } = frame()

/** The database's own day: by that, it decides which prices are in force. */
let today: string

let distributor: string
let admin: Login
let page: Page

beforeEach(async () => {
  today = await wholeDay()
  distributor = (await aDistributor(site.backend)).id
  admin = await site.backend.login({ role: 'distributor_admin', name: 'Ann', distributor_id: distributor })
})

async function open(who = admin): Promise<void> {
  page = await openPage('import.html', { who })
  await page.locator('#who b').waitFor()
}

const choose = (content: Buffer | string, name = 'master.xlsx') =>
  page.locator('#file').setInputFiles({ name, mimeType: 'application/octet-stream', buffer: Buffer.from(content) })

/** Waits until the preview is there, and nothing is being read any more. */
const previewed = () =>
  page.waitForFunction(
    () =>
      !document.getElementById('preview')!.hidden && document.getElementById('applyMsg')!.textContent !== 'Reading…',
  )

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

const aProduct = (part_no: string, values = {}) =>
  aRow(site.backend, 'rn_products', { distributor_id: distributor, part_no, ...values })
const aList = (name: string) => aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name })
const aPrice = (list: Row, product: Row, price: number, values = {}) =>
  aRow(site.backend, 'rn_price_list_items', {
    distributor_id: distributor,
    price_list_id: list.id,
    product_id: product.id,
    price,
    price_source: 'master',
    effective_from: '2020-01-01',
    ...values,
  })

const pricesOnFile = () =>
  sql(`select l.name as list, p.part_no as part, i.effective_from::text as day, i.price::float, i.incentive::float, i.price_source as source
  from rn_price_list_items i join rn_price_lists l on l.id = i.price_list_id join rn_products p on p.id = i.product_id
  where i.distributor_id = $1 order by 1, 2, 3`)

test('a dated import changes what moved, keeps what the catalogue knows better, and finds nothing to do the second time', async () => {
  const [list, a, b, kit] = await Promise.all([
    aList('West Product List'),
    aProduct('115', { case_qty: 24 }),
    aProduct('203'),
    aProduct('KT-100'),
  ])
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
  expect(await text('tabs')).toContain(
    'West Product List — price list, 4 parts — updates the list on file (the tab says “WEST product list”; read as the list on file)',
  )
  expect(
    await Promise.all(['Products', 'of which kits', 'Kit components', 'of those, actually changing'].map(sum)),
  ).toEqual(['4', '1', '2', '1 changing · 1 new to a list · 2 unchanged'])

  const log = await applied()
  for (const line of [
    '115 keeps 24 a case (the sheet says 12)',
    '  2 components',
    '  4 / 4',
    `dated ${today} — 1 changed, 1 new to a list, 2 unchanged and left alone`,
    'Done.',
  ]) {
    expect(log).toContain(line)
  }
  expect(
    await sql(`select c.component_part_no as part, c.qty::int, p.part_no as resolved from rn_product_components c
    left join rn_products p on p.id = c.resolved_id where c.distributor_id = $1 order by position`),
  ).toEqual([
    { part: '115', qty: 2, resolved: '115' },
    { part: '203', qty: 2, resolved: '203' },
  ])
  expect(
    await sql(
      "select part_no, case_qty from rn_products where distributor_id = $1 and part_no in ('115', '310') order by 1",
    ),
  ).toEqual([
    { part_no: '115', case_qty: 24 },
    { part_no: '310', case_qty: null },
  ])
  expect((await pricesOnFile()).filter(({ part }) => part === '203').map(({ day, price }) => [day, price])).toEqual([
    ['2020-01-01', 4],
    [today, 4.25],
  ])
  expect(await sql('select name from rn_price_lists where distributor_id = $1')).toEqual([
    { name: 'West Product List' },
  ])

  await read(tabs)
  expect(await applied()).toContain('0 changed, 0 new to a list, 4 unchanged and left alone')
})

describe('a pricing matrix and corporate prices', () => {
  const tabs = {
    'Group A': [
      ['Product SKU', 'Part Cost on Invoice', 'Advisor', 'Tech'],
      ['12*5', 10, 2, 1.5],
    ],
    'OEM Master': [
      ['Item', 'Dealer cost from 09/01', 'Incentive'],
      ['12-5', 8, 0.5],
    ],
  }
  beforeEach(async () => {
    const [group, fleet, part] = await Promise.all([aList('Group A'), aList('Fleet'), aProduct('12-5')])
    await aPrice(group, part, 7)
    await aPrice(fleet, part, 9)
  })
  const ofToday = async () => (await pricesOnFile()).filter(({ day }) => day === today)

  test('the corporate price lands on every list that has a row of the day', async () => {
    await open()
    await read(tabs, { pricing: true })
    const warnings = await text('summary')
    expect(warnings).toContain(
      'Group A is a pricing matrix, read by its headers — the price is Part Cost on Invoice, less the tech and advisor incentives',
    )
    expect(warnings).toContain('12*5 → 12-5')
    await applied()
    expect(await ofToday()).toEqual([
      { list: 'Group A', part: '12-5', day: today, price: 8, incentive: 0.5, source: 'oem' },
    ])
  })

  test('a tab without the dealer’s cost gives what stands under “Price”, or says that it has none', async () => {
    await open()
    const oem = (heading: string) => ({
      ...tabs,
      'OEM Master': [
        ['Item', heading],
        ['12-5', 8.25],
      ] satisfies Cells,
    })
    await read(oem('Retail'), { pricing: true })
    expect(await text('tabs')).toContain('the manufacturer bills 1 part — no prices found')
    await read(oem('Price'), { pricing: true })
    expect(await text('tabs')).toContain('corporate OEM pricing for 1 part')
    await page.getByLabel('Include pricing').uncheck()
    await settles(() => text('tabs')).toContain('the manufacturer bills 1 part — their prices are not imported')
    await page.getByLabel('Include pricing').check()
    await previewed()
    expect(await text('summary')).toContain('“Price” (OEM Master)')
    await applied()
    expect(await ofToday()).toMatchObject([{ list: 'Group A', price: 8.25, source: 'oem' }])
  })

  test('without its tab each list keeps its own sheet’s price, and the page says so first', async () => {
    await open()
    await read(tabs, { pricing: true })
    await page.getByLabel('OEM Master').uncheck()
    await page.getByText('OEM Master is unticked:').waitFor()
    await previewed()
    await applied()
    expect(await ofToday()).toEqual([
      { list: 'Group A', part: '12-5', day: today, price: 6.5, incentive: null, source: 'master' },
    ])
  })
})

test('what cannot be read is named, and nothing can be applied', async () => {
  const rows = [
    ['Item', 'Price'],
    ['115', 9.5],
  ]
  const lastYear = `West ${Number(today.slice(0, 4)) - 1}`
  const good = workbook({ 'West <b>': rows, [lastYear]: rows })
  await open()
  const button = page.getByRole('button', { name: 'Apply to database' })
  await choose(good)
  await previewed()
  expect(await text('tabs')).toContain(`${lastYear} — an earlier year — kept as history, never loaded`)
  expect(await page.getByLabel(lastYear).isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'untick all' }).click()
  await page.getByText('Tick at least one price list tab.').waitFor()
  expect(await button.isDisabled()).toBe(true)

  for (const [name, content, says] of [
    [
      'prices.numbers',
      good,
      'prices.numbers is a Numbers file. In Numbers choose File › Export To › Excel, then pick the .xlsx it makes.',
    ],
    ['prices.xlsx', good.subarray(0, good.length / 2), 'prices.xlsx could not be read as a workbook:'],
    ['table.xls', 'Item,Price', 'table.xls could not be read as a workbook:'],
  ] as const) {
    await choose(good, 'good.xlsx')
    await page.getByText('West <b> — price list, 1 part — a NEW price list').waitFor()
    expect(await button.isEnabled()).toBe(true)
    await choose(content, name)
    await page.locator('#summary', { hasText: says }).waitFor()
    expect([await button.isDisabled(), await text('tabs')]).toEqual([true, ''])
  }

  site.line.by(async ({ path }, pass) =>
    path.includes('/rn_price_lists')
      ? {
          status: 500,
          headers: { 'access-control-allow-origin': '*', 'content-type': 'application/json' },
          body: Buffer.from('{"message":"Out of order"}'),
        }
      : pass(),
  )
  await choose(good, 'good.xlsx')
  await page
    .getByText('The price lists on file could not be read, so nothing can be imported now: Out of order')
    .waitFor()
  expect(await button.isDisabled()).toBe(true)
})

test('an emptied date means today, and one before all prices is refused', async () => {
  await open()
  await read(
    {
      A: [
        ['Item', 'Price'],
        ['115', 9.5],
      ],
    },
    { pricing: true },
  )
  const date = page.getByLabel('These prices take effect')
  await date.fill('1899-12-31')
  await page.getByText('Prices cannot take effect before 1900-01-01.').waitFor()
  await date.fill('1900-01-01')
  await page.getByText('baseline — overwrites in place').waitFor()
  await date.focus()
  for (const key of ['Backspace', 'Tab', 'Backspace', 'Tab', 'Backspace']) await page.keyboard.press(key)
  await page.getByText('supersedes; earlier prices kept').waitFor()
  expect(await sum('These prices take effect')).toContain(today)

  // The preview is drawn again after each key, and the next one still belongs to the same number.
  await date.fill('2031-03-04')
  await date.blur()
  await date.focus()
  for (const [keys, day] of [
    ['051', '2031-05-01'],
    ['5', '2031-05-15'],
  ] as const) {
    await page.keyboard.type(keys)
    await settles(() => sum('These prices take effect')).toContain(day)
  }
})

test('only an admin imports', async () => {
  await open(await site.backend.login({ role: 'fieldhand', distributor_id: distributor }))
  expect(await text('drop')).toBe('Importing needs distributor admin\nYou are signed in as Fieldhand')
  expect([await page.locator('#drop').isDisabled(), await text('who')]).toEqual([
    true,
    expect.stringContaining(' · read-only'),
  ])
})

test('an import that lost its connection half-way is finished by running it again', async () => {
  const rows = Array.from({ length: 450 }, (_, n) => [
    `P${n}`,
    null,
    `Cleaner ${n}`,
    n ? null : 'P101 P102',
    null,
    null,
    null,
    null,
    n,
  ])
  await open()
  await read({ A: [headings, ...rows], B: [headings, ...rows] }, { pricing: true })
  let sent = 0
  // What is sent from the second batch on arrives, but no answer does.
  site.line.by(async ({ method, path }, pass) => {
    const reply = await pass()
    return method === 'POST' && path.includes('/rn_price_list_items') && ++sent > 1 ? undefined : reply
  })
  const log = await applied('Failed')
  expect(log).toContain('  500 / 900')
  expect(log).toContain(
    'FAILED: No signal\nNothing further was written. Fix the cause and run it again — the import is repeatable.',
  )
  site.line.by()
  expect(await applied()).toContain('0 changed, 0 new to a list, 900 unchanged and left alone')
  expect(
    await sql(`select (select count(*)::int from rn_products where distributor_id = $1) as products,
    (select count(*)::int from rn_product_components where distributor_id = $1) as components,
    (select count(*)::int from rn_price_list_items where distributor_id = $1) as prices`),
  ).toEqual([{ products: 450, components: 2, prices: 900 }])
})

describe('kit contents', () => {
  const kits = Array.from({ length: 3 }, (_, n) => [
    `KT-${n}00`,
    null,
    `Service kit ${n}`,
    '(2) P101 P102',
    null,
    null,
    null,
    null,
    20,
  ])
  const tabs = { A: [headings, ...kits] }
  const contents = () =>
    sql(`select p.part_no || ': ' || string_agg(component_part_no, ' ' order by position) as kit from rn_product_components c
    join rn_products p on p.id = parent_id where c.distributor_id = $1 group by p.part_no order by 1`).then(rows =>
      rows.map(({ kit }) => kit),
    )
  beforeEach(async () => {
    await Promise.all(['P101', 'P102'].map(part => aProduct(part)))
    for (const [part] of kits) {
      const kit = await aProduct(String(part), { is_kit: true })
      for (const position of [0, 1, 2]) {
        await aRow(site.backend, 'rn_product_components', {
          distributor_id: distributor,
          parent_id: kit.id,
          component_part_no: `OLD${position}`,
          position,
        })
      }
    }
  })
  /** Holds back all writes to the contents of kits until `go` is called. `reached` tells when the first one has come. */
  function heldUp() {
    const [first, rest] = [gate(), gate()]
    site.line.by(async ({ method, path }, pass) => {
      if (['POST', 'DELETE'].includes(method) && path.includes('/rn_product_components')) {
        first.open()
        await rest.opened
      }
      return pass()
    })
    return { go: rest.open, reached: first.opened }
  }

  test('stand until the new ones do, and whoever leaves is asked first', async () => {
    await open()
    await read(tabs)
    const held = heldUp()
    await page.getByRole('button', { name: 'Apply to database' }).click()
    await held.reached
    // An iPad doesn't ask by itself.
    await page.locator('nav a').first().click()
    await page.getByRole('button', { name: 'Keep working' }).click()
    const asked = page.waitForEvent('dialog')
    await page.close({ runBeforeUnload: true })
    const question = await asked
    expect(question.type()).toBe('beforeunload')
    await question.accept()
    expect(await contents()).toEqual(kits.map(([part]) => `${part}: OLD0 OLD1 OLD2`))
    held.go()
  })

  test('put together by hand stay while the cell says what it said, or nothing that can be understood', async () => {
    await open()
    const said = {
      A: [headings, kits[0]!, ['KT-100', null, 'Service kit 1', 'two of each', null, null, null, null, 20]],
    }
    await read(said)
    await applied()
    expect(await contents()).toEqual(['KT-000: P101 P102', 'KT-100: OLD0 OLD1 OLD2', 'KT-200: OLD0 OLD1 OLD2'])
    for (const part_no of ['KT-000', 'KT-100'])
      await sql(
        `with kit as (update rn_products set is_kit = true where distributor_id = $1 and part_no = '${part_no}' returning id)
        insert into rn_product_components (distributor_id, parent_id, component_part_no, position) select $1, id, 'HAND', 7 from kit`,
      )
    const byHand = ['KT-000: P101 P102 HAND', 'KT-100: OLD0 OLD1 OLD2 HAND', 'KT-200: OLD0 OLD1 OLD2']
    expect(await contents()).toEqual(byHand)
    await read(said)
    await applied()
    expect(await contents()).toEqual(byHand)
  })

  test('are whole after two imports at once, and know parts that the workbook lacks', async () => {
    await open()
    await read(tabs)
    const first = page
    const held = heldUp()
    await first.getByRole('button', { name: 'Apply to database' }).click()
    await held.reached
    site.line.by()
    await open()
    await read(tabs)
    await applied()
    held.go()
    await first.locator('#applyMsg', { hasText: 'Imported' }).waitFor()
    expect(await contents()).toEqual(kits.map(([part]) => `${part}: P101 P102`))
    expect(await sql('select id from rn_product_components where distributor_id = $1 and resolved_id is null')).toEqual(
      [],
    )
  })
})

test('a price for a coming day is compared with what that day would bring, not with today’s', async () => {
  const [list, part] = await Promise.all([aList('West'), aProduct('115')])
  const coming = `${Number(today.slice(0, 4)) + 1}-10-01`
  await aPrice(list, part, 9.5)
  await aPrice(list, part, 95, { effective_from: coming })
  await open()
  await read(
    {
      West: [
        ['Item', 'Price'],
        ['115', 9.5],
      ],
    },
    { pricing: true },
  )
  expect(await sum('of those, actually changing')).toBe('0 changing · 0 new to a list · 1 unchanged')
  await page.getByLabel('These prices take effect').fill(coming)
  await page.locator('#summary', { hasText: '1 changing · 0 new to a list · 0 unchanged' }).waitFor()
  await applied()
  expect((await pricesOnFile()).map(({ day, price }) => [day, price])).toEqual([
    ['2020-01-01', 9.5],
    [coming, 9.5],
  ])

  // A day that has gone by was typed by mistake: stores go on paying 9.50.
  const note = page.locator('#fromRow')
  await page.getByLabel('These prices take effect').fill(today)
  expect(await note.innerText()).toContain('Today. Earlier prices')
  await page.getByLabel('These prices take effect').fill('2019-12-31')
  expect(await note.innerText()).not.toContain('Today')
  await read({
    West: [
      ['Item', 'Price'],
      ['115', 12],
    ],
  })
  expect(await text('summary')).toContain(
    '1 price counts only until 2020-01-01, when a later price on file takes effect: 115 (West)',
  )
})

test('prices that take effect before the chosen day are named, and what the page advises postpones them', async () => {
  const [list, part] = await Promise.all([aList('West'), aProduct('115')])
  await aPrice(list, part, 9, { effective_from: '2019-01-01' })
  await aPrice(list, part, 9.5)
  const [first, later] = [rnAddDays(today, 3), rnAddDays(today, 10)]
  await open()
  await page.getByLabel('Include pricing').check()
  const load = async (from: string, price: number, priceOfNewPart: number | null) => {
    await page.getByLabel('These prices take effect').fill(from)
    await read({
      West: [
        ['Item', 'Price'],
        ['115', price],
        ['310', priceOfNewPart],
      ],
    })
    return text('summary')
  }
  expect(await load(first, 11, 5)).not.toContain('already')
  await applied()
  const summary = await load(later, 11, 5)
  expect(summary).toContain('0 changing · 0 new to a list · 2 unchanged')
  expect(summary).toContain(
    `2 prices take effect on ${first} already. For a later start, first load the former prices (blank where there was none) with that date, then this workbook again`,
  )
  await load(first, 9.5, null)
  await applied()
  expect(await load(later, 11, 5)).not.toContain('already')
  await applied()
  expect((await pricesOnFile()).map(({ part, day, price }) => [part, day, price])).toEqual([
    ['115', '2019-01-01', 9],
    ['115', '2020-01-01', 9.5],
    ['115', first, 9.5],
    ['115', later, 11],
    ['310', first, null],
    ['310', later, 5],
  ])
})

test('a part number keeps the zeros that its cell shows, and one that became a date is named and left out', async () => {
  await Promise.all([aProduct('203', { description: 'Cleaner' }), aProduct('00203', { description: 'Assembly' })])
  const cell = (v: number, z: string) => ({ t: 'n' as const, v, z })
  await open()
  await read({
    A: [
      ['Item', 'Description', 'Case', 'Contains'],
      [cell(203, '00000'), 'Winter assembly', cell(6, '00')],
      ['KT-1', 'Winter kit', null, cell(203, '00000')],
      [cell(1204, '#,##0.00'), 'Oil'],
      [cell(46154, 'd-mmm'), 'Lost'],
    ],
  })
  expect(await text('summary')).toContain(
    '1 part number(s) were turned into a date by the spreadsheet and are left out: May 12, 2026 (A)',
  )
  await applied()
  expect(
    await sql('select part_no, description, case_qty from rn_products where distributor_id = $1 order by 1'),
  ).toEqual([
    { part_no: '00203', description: 'Winter assembly', case_qty: 6 },
    { part_no: '1204', description: 'Oil', case_qty: null },
    { part_no: '203', description: 'Cleaner', case_qty: null },
    { part_no: 'KT-1', description: 'Winter kit', case_qty: null },
  ])
  expect(await sql('select component_part_no from rn_product_components where distributor_id = $1')).toEqual([
    { component_part_no: '00203' },
  ])
})

test('the exported workbook, read back, changes nothing', async () => {
  const [west, fleet, a, twin, kit, byHand, changed] = await Promise.all([
    aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'West Product List', oem: true }),
    // An OEM list, for whose parts nobody has typed spiffs yet.
    aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'Fleet', oem: true }),
    aProduct('115', { part_short: 'B3', description: 'Cleaner', category: 'Fuel', case_qty: 24, oem: 'OEM' }),
    aProduct('0115', { description: 'Its twin' }),
    aProduct('KT-100', { description: 'Service kit', contains_raw: '(2) 115 0115', is_kit: true }),
    aProduct('KT-200', { description: '115 by hand', is_kit: true }),
    aProduct('KT-300', { description: 'Other kit', contains_raw: '115', is_kit: true }),
  ])
  await Promise.all(
    [a, twin].map((part, position) =>
      aRow(site.backend, 'rn_product_components', {
        distributor_id: distributor,
        parent_id: kit.id,
        component_part_no: part.part_no,
        qty: 2,
        position,
        resolved_id: part.id,
      }),
    ),
  )
  // These kits were put together on the catalogue page, with parts and quantities that a workbook's words can't tell.
  for (const [parent, component_part_no, qty, position] of [
    [byHand, '115', 1, 0],
    [byHand, 'K7', 0.5, 2],
    [changed, '0115', 3, 0],
  ] as const) {
    const resolved_id = { 115: a.id, '0115': twin.id, K7: null }[component_part_no]
    await aRow(site.backend, 'rn_product_components', {
      distributor_id: distributor,
      parent_id: parent.id,
      component_part_no,
      qty,
      position,
      resolved_id,
    })
  }
  await aPrice(west, a, 9.55, { advisor_spiff: 2.5, tech_spiff: 1, incentive: 0.5 })
  for (const each of [kit, byHand, changed]) await aPrice(west, each, 20)
  await aPrice(fleet, a, 1.005)
  await aPrice(fleet, twin, 4.25, { price_source: 'manual' })
  const onFile = async () => [
    await sql('select id, name, oem from rn_price_lists where distributor_id = $1 order by id'),
    await sql(`select to_jsonb(p) - 'updated_at' as p from rn_products p where distributor_id = $1 order by id`),
    await sql(`select to_jsonb(c) as c from rn_product_components c where distributor_id = $1 order by id`),
    await sql('select * from rn_price_list_items where distributor_id = $1 order by id'),
  ]
  const before = await onFile()

  await open()
  await page.goto('catalog.html')
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Export master price list' }).click(),
  ])
  await page.getByText('Exported 2 price sheets, 5 products, 6 prices in force today.').waitFor()
  expect(download.suggestedFilename()).toBe(`master-price-list-${today}.xlsx`)
  const file = await readFile(await download.path())
  const book = readWorkbook(file, { cellNF: true })
  expect(book.SheetNames).toEqual(['All sheets', 'Fleet', 'West Product List'])
  expect(['A3', 'B3', 'G3', 'H3'].map(cell => book.Sheets['All sheets']![cell] as unknown)).toMatchObject([
    { v: '115' },
    { v: 'B3' },
    { v: 1.01 },
    { v: 9.55, z: '0.00' },
  ])
  expect(String(CFB.find(CFB.read(file, { type: 'buffer' }), '/xl/worksheets/sheet1.xml')!.content)).toContain(
    'state="frozen"',
  )

  await page.goto('import.html')
  await choose(file)
  await previewed()
  expect(await text('tabs')).toContain('All sheets — an overview — its parts are read from the price list tabs')
  expect(await applied()).toContain('0 memberships written, 6 unchanged')
  expect(await onFile()).toEqual(before)
  await page.getByLabel('Include pricing').check()
  await page.getByText('0 changing · 0 new to a list · 6 unchanged').waitFor()
  await applied()
  expect(await onFile()).toEqual(before)
})

test('cells that nobody can read leave the prices that stand, and the preview names them and the column it reads', async () => {
  const broken = [
    { t: 'e' as const, v: 42 },
    '$9.10',
    '12,50',
    '9.50 USD',
    { t: 'n' as const, f: '11.45*1.1' } as never,
  ]
  const list = await aList('West')
  for (const part of ['0', '1', '2', '3', '4', '5', '6'])
    await aPrice(list, await aProduct(`P-${part}`), 9.5, { effective_from: '1900-01-01' })
  await open()
  const rows: Cells = [...broken, null, 12.595].map((price, i) => [`P-${i}`, price, 20])
  await read({ West: [['Item', 'Cost', 'Price'], ...rows] }, { pricing: true })
  const summary = await text('summary')
  expect(summary).toContain(
    "5 cells can't be read, West row 2: #N/A; West row 3: $9.10; West row 4: 12,50; West row 5: 9.50 USD; " +
      'West row 6: a formula without its result (open the workbook in Excel and save it: that fills them in) — what is on file',
  )
  expect(summary).toContain('West: the price is read from “Cost”. “Price” could be meant, too')
  expect(await sum('of those, actually changing')).toBe('2 changing · 0 new to a list · 5 unchanged')
  await applied()
  const of = async (wanted: string) =>
    (await pricesOnFile())
      .filter(({ day }) => day === wanted)
      .map(({ part, price }) => `${String(part)}: ${String(price)}`)
  expect(await of(today)).toEqual(['P-5: null', 'P-6: 12.6'])

  await page.getByLabel('These prices take effect').fill('1900-01-01')
  await page.getByText('baseline — overwrites in place').waitFor()
  await applied()
  const kept = [0, 1, 2, 3, 4].map(part => `P-${part}: 9.5`)
  expect(await of('1900-01-01')).toEqual([...kept, 'P-5: null', 'P-6: 12.6'])
})

test('older prices that go on are named, a few of many', async () => {
  await open()
  const rows: Cells = Array.from({ length: 9 }, (_, i) => [`P-${i}`, 9.5, i ? null : 10])
  await read({ West: [['Item', '2025 Cost', '2026 Cost'], ...rows] }, { pricing: true })
  expect(await text('summary')).toContain(
    '8 older prices go on, because the newer price column is blank: ' +
      'P-1 (West), P-2 (West), P-3 (West), P-4 (West), P-5 (West), P-6 (West) and 2 more',
  )
})

test('a price of 0 is none, a sum no product, and whoever would earn nothing any more is named', async () => {
  await aPrice(await aList('West'), await aProduct('P-1'), 9.5, { advisor_spiff: 2 })
  await open()
  await read({
    West: [
      ['Item', 'Price', 'Advisor'],
      ['P-1', 0],
      ['Total', 9.5],
    ],
  })
  const loss = '1 part loses an incentive, because its cell is blank: P-1 (West)'
  expect(await text('summary')).toContain(loss)
  await page.getByLabel('Include pricing').check()
  await page.getByText("1 cell can't be read, West row 2: a price of 0").waitFor()
  expect([await sum('Products'), (await text('summary')).includes(loss)]).toEqual(['1', true])
  await applied()
  expect((await pricesOnFile()).map(({ part, price }) => [part, price])).toEqual([
    ['P-1', 9.5],
    ['P-1', 9.5],
  ])
})

test('a list is marked as one with spiffs by its own tab, whatever columns the others have', async () => {
  const [marked, mistaken, unmarked, emptied, part] = await Promise.all([
    aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'Marked', oem: true }),
    aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'Mistaken', oem: true }),
    aList('Unmarked'),
    aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'Emptied', oem: true }),
    aProduct('P-1'),
  ])
  for (const list of [marked, emptied]) await aPrice(list, part, 9.5, { advisor_spiff: 2 })
  for (const list of [mistaken, unmarked]) await aPrice(list, part, 9.5)
  const plain: Cells = [
    ['Item', 'Price'],
    ['P-1', 9.5],
  ]
  const withSpiff = (spiff: number | null): Cells => [
    ['Item', 'Advisor', 'Tech'],
    ['P-1', spiff, null],
  ]
  await open()
  await read({
    Marked: plain,
    Mistaken: plain,
    Unmarked: plain,
    New: plain,
    Emptied: withSpiff(null),
    Paid: withSpiff(2),
  })
  await applied()
  const lists = await sql('select name, oem from rn_price_lists where distributor_id = $1')
  expect(Object.fromEntries(lists.map(({ name, oem }) => [name, oem]))).toEqual({
    Marked: true,
    Mistaken: false,
    Unmarked: false,
    New: false,
    Emptied: false,
    Paid: true,
  })
})

test('prices on file that can’t be read are no new ones: the preview says so, until they are read', async () => {
  await aPrice(await aList('West'), await aProduct('P-1'), 9.5)
  await open()
  site.line.by(refusing('rn_price_list_items'))
  const tabs = {
    West: [
      ['Item', 'Price'],
      ['P-1', null],
    ] satisfies Cells,
  }
  await read(tabs, { pricing: true })
  const unread = 'The prices on file could not be read, so parts may wrongly count as new'
  expect(await text('summary')).toContain(unread)
  site.line.by()
  await read(tabs)
  const summary = await text('summary')
  expect(summary).toContain('1 price ends, because the price column is blank: P-1 (West)')
  expect(summary).not.toContain(unread)
})

test('a part that the tab of corporate prices lacks stays the manufacturer’s, unless somebody says otherwise', async () => {
  await Promise.all([aProduct('115', { oem: 'Motorcraft' }), aProduct('203', { oem: 'Motorcraft' })])
  const tags = async () =>
    (await sql('select oem from rn_products where distributor_id = $1 order by part_no')).map(({ oem }) => oem)
  await open()
  await read({
    West: [
      ['Item', 'Description'],
      ['115', 'Motorcraft oil'],
      ['203', 'Motorcraft wax'],
    ],
    'OEM Master': [
      ['Item', 'Dealer cost from 09/01'],
      ['115', 8],
    ],
  })
  expect(await text('tabs')).toContain('1 part that the manufacturer bills is not on OEM Master: 203')
  await applied()
  expect(await tags()).toEqual(['Motorcraft', 'Motorcraft'])
  await page.getByLabel('Bill the stores for it from now on').check()
  await previewed()
  expect(await page.locator('#untag').isChecked()).toBe(true)
  await applied()
  expect(await tags()).toEqual(['Motorcraft', null])
})

test('a list that lost its zeros on the way changes the parts on file, once somebody has said that it means them', async () => {
  const [list, ...parts] = await Promise.all([
    aList('West'),
    aProduct('0050', { description: 'Cleaner' }),
    aProduct('0060'),
    aProduct('310'),
    aProduct('K7-5', { part_short: 'K7' }),
    aProduct('M1', { part_short: 'S1' }),
    aProduct('M2', { part_short: 'S1' }),
  ])
  for (const part of parts) await aPrice(list, part, 9.5)
  const rows: Cells = [
    ['Item', 'Price'],
    ['50', 4],
    ['60'],
    ['70'],
    ['310', null],
    ['311', 5_555_444_433_332_222],
    ['K7', 5],
    ['S1', 6],
  ]
  const book = readWorkbook(workbook({ West: rows }))
  // Merged cells: one price for three parts.
  book.Sheets.West!['!merges'] = [{ s: { r: 1, c: 1 }, e: { r: 3, c: 1 } }]
  await open()
  await page.getByLabel('Include pricing').check()
  await choose(Buffer.from(writeWorkbook(book, { type: 'buffer', bookType: 'xlsx' }) as Uint8Array))
  await previewed()
  const button = page.getByRole('button', { name: 'Apply to database' })
  expect([await button.isDisabled(), await text('applyMsg')]).toEqual([
    true,
    'First say which parts the numbers above are.',
  ])
  expect(await text('summary')).toContain('1 price ends, because the price column is blank: 310 (West)')
  expect(await text('summary')).toContain("1 cell can't be read, West row 6: 5555444433332222")
  await page.getByRole('button', { name: 'All are on file' }).click()
  await page.locator('#apply:enabled').waitFor()
  expect(await page.getByLabel('What 50 is').locator('option:checked').innerText()).toBe('is 0050 — Cleaner')
  await page.getByLabel('What 60 is').selectOption('is a new part')
  await page.locator('#apply:enabled').waitFor()
  expect(await text('summary')).toContain('1 part(s) are NEW to the catalogue and will be created')
  expect(await sum('of those, actually changing')).toBe('3 changing · 4 new to a list · 0 unchanged')
  expect(await applied()).toContain('3 changed, 4 new to a list, 0 unchanged')
  expect((await pricesOnFile()).filter(({ day }) => day === today).map(({ part, price }) => [part, price])).toEqual([
    ['0050', 4],
    ['310', null],
    ['311', null],
    ['60', 4],
    ['70', 4],
    ['K7-5', 5],
    ['S1', 6],
  ])
})
