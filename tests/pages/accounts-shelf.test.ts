import { readFileSync } from 'node:fs'
import { read, utils } from '@e965/xlsx'
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { cases, terms } from '../pricing.ts'
import { besideScreen, frame, words as wordsOn } from './frame.ts'
import { copied, phone, settles, sheetsOf, tablet } from './kit.ts'
import { gate, losing, refusing, writes, type Gate } from './line.ts'

const { site, device: aDevice } = frame()
let territory: Row
let store: Row
let list: Row
let admin: Login
let rep: Login

beforeEach(async () => {
  const { backend } = site
  const distributor_id = String((await aDistributor(backend)).id)
  territory = await aTerritory(backend, distributor_id, { name: 'North' })
  store = await aStore(backend, territory, { name: 'Main St. Motors' })
  list = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' })
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, price_list_id: list.id, ...terms })
  admin = await backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
})

/** A line of the shelf; with a price its product is on the store's list. */
async function aLine(part_no: string, values: Row = {}, price: number | null = null): Promise<Row> {
  const { distributor_id } = territory
  const known = price === null ? null : await aRow(site.backend, 'rn_products', { distributor_id, part_no })
  if (known)
    await aRow(site.backend, 'rn_price_list_items', {
      price_list_id: list.id,
      product_id: known.id,
      price,
      effective_from: '2020-01-01',
    })
  return aRow(site.backend, 'rn_account_products', {
    distributor_id,
    account_id: store.id,
    part_no,
    product_id: known?.id ?? null,
    ...values,
  })
}

/** The store's record, its shelf unfolded. */
async function open(who: Login, { day = '2026-09-25', face = 'Stock', account = store, on = {} } = {}): Promise<Page> {
  const device = await aDevice({ who, ...on })
  // An iPad asks nothing before a page goes.
  await device.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  await device.clock.setFixedTime(`${day}T10:00:00-06:00`)
  const page = await device.newPage()
  await page.goto(`accounts.html?t=${territory.id}&a=${account.id}`)
  await page.locator('#v-detail.on').waitFor()
  if (account === store) await page.locator('#cardShelf h2').click()
  if (face === 'Pricing') await page.locator('[data-sview=pricing]').click()
  return page
}

const box = (page: Page, key: string, i = 0) => page.locator(`#shelfList [data-s="${i}"][data-k=${key}]`)
const words = (page: Page, selector: string) => wordsOn(page, `${selector} >> nth=0`)
const grey = (page: Page, key: string) => box(page, key).getAttribute('placeholder')
async function save(page: Page): Promise<string | null> {
  const said = () => page.locator('#cardShelf .saveMsg').textContent()
  await page.locator('#cardShelf .saveDetail').click()
  await settles(said).not.toMatch(/^(Saving…|Unsaved changes)$/)
  return said()
}
const stored = (columns: string) =>
  site.backend
    .sql(`select ${columns} from rn_account_products where account_id = $1 order by sort, part_no`, [store.id])
    .then(rows => rows.map(row => Object.values(row)))

/** Loads the page again, with what was typed on the shelf. */
async function comesBack(page: Page): Promise<void> {
  await page.reload()
  await settles(() => page.locator('#cardShelf .saveMsg').textContent()).toMatch(
    /^What you typed here before is back\. It isn’t saved yet\.\s+Drop it$/,
  )
  await page.locator('#cardShelf.shut h2').click()
}

const drum = {
  size_gallons: 16,
  qts_per_service: 2,
  advisor_incentive: 2.5,
  tech_incentive: 2.5,
  labor_time: 0.5,
  additional_parts: 3,
}

test('a drum is priced while it is typed, and the documents are billed the same', async () => {
  await aLine('D16', drum, 640)
  const page = await open(admin, { face: 'Pricing' })
  const figures = async () => [
    await words(page, '.c-cost'),
    await words(page, '.c-basis'),
    await grey(page, 'retail_price'),
    await grey(page, 'container_incentive'),
    await words(page, '.c-allin'),
    await grey(page, 'labor_price'),
    await words(page, '.c-total'),
  ]
  expect(await figures()).toEqual(['$640.00 16 gal', '$25.00', '41.75', '160.00', '$800.00', '60.00', '$104.75'])
  await box(page, 'container_incentive').fill('150')
  expect((await figures()).slice(1, 5)).toEqual(['$24.69', '41.23', '160.00', '$790.00'])
  expect(await page.locator('.c-gap span').getAttribute('title')).toBe(
    'Billing 150.00 a unit but paying 160.00 — costs you 10.00 each',
  )
  await box(page, 'container_incentive').fill('')
  // A price below cost comes to a markup below 0.
  await box(page, 'retail_price').fill('20')
  expect([await box(page, 'markup').inputValue(), await save(page)]).toEqual(['-20', 'Saved.'])
  await box(page, 'retail_price').fill('50')
  expect([
    await box(page, 'markup').inputValue(),
    await box(page, 'markup').isEditable(),
    await words(page, '.c-total'),
  ]).toEqual(['100', false, '$113.00'])
  expect(await save(page)).toBe('Saved.')
  const { data } = await rep.client
    .from('rn_account_pricing')
    .select('container_cost, incentive_per_container, retail_parts, total_service')
    .eq('account_id', store.id)
  expect(data).toEqual([{ container_cost: 640, incentive_per_container: 160, retail_parts: 50, total_service: 113 }])
})

test('the printed shelf and its workbook show what every line comes to', async () => {
  for (const [sort, [part_no, price, holds]] of cases.entries()) await aLine(part_no, { sort, ...holds }, price)
  const page = await open(admin, { day: '2026-10-01', face: 'Pricing' })
  await page.evaluate(() => {
    window.print = () => {
      document.title = 'printed'
    }
  })
  await page.locator('#shPrint').click()
  expect(await page.title()).toBe('printed')
  const printed = () =>
    page
      .locator('#shelfPrint tbody tr')
      .evaluateAll(rows =>
        rows.map(row => [...(row as HTMLTableRowElement).cells].map(cell => cell.textContent.trim())),
      )
  const paper = await printed()
  const money = (figure: number | null, none = '—') =>
    figure === null ? none : figure === 0 ? '' : `$${figure.toFixed(2)}`
  const typed = (figure: number | undefined, comes: number | null) => (figure === 0 ? '$0.00' : money(comes, ''))
  expect(paper.map(cells => [0, 3, 5, 10, 11, 14, 15].map(i => cells[i]))).toEqual(
    cases.map(([part_no, , holds, comes]) => [
      part_no,
      money(comes.basis),
      comes.retail === null && holds.retail_price ? money(holds.retail_price) : typed(holds.retail_price, comes.retail),
      typed(holds.container_incentive, comes.incentive),
      money(comes.unit),
      typed(holds.labor_price, comes.labor),
      money(comes.total),
    ]),
  )
  expect(await page.locator('#shelfPrint .ph').textContent()).toBe(
    `Main St. Motors — products & pricing${cases.length} lines · labor 120/hr · markup 67% · 10/1/2026`,
  )

  await page.evaluate(() => document.getElementById('shelfPrint')!.replaceChildren())
  const pdf = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  expect(pdf).toMatch(/\/MediaBox \[0 0 (792 612|842 595)/)
  expect(await printed()).toEqual(paper)
  // A landscape letter sheet is 1056 pixels wide, and 11 mm stay free on either side.
  await page.setViewportSize({ width: 1056, height: 816 })
  await page.emulateMedia({ media: 'print' })
  const edges = await page
    .locator('#shelfPrint table')
    .evaluate(table =>
      [table.getBoundingClientRect().left, innerWidth - table.getBoundingClientRect().right].map(Math.round),
    )
  expect(edges).toEqual([42, 42])
  await page.emulateMedia({ media: null })
  // Every sheet also has a margin at its bottom: the foot of the table, marked by a link here.
  await page.addStyleTag({ content: '@media print { #shelfPrint tbody tr { height: 60mm } }' })
  await page.evaluate(() => {
    const mark = () => {
      document.querySelector('#shelfPrint tfoot td')!.innerHTML = '<a href="https://mark-0.example/">margin</a>'
    }
    addEventListener('beforeprint', mark, { once: true })
  })
  const { sheets, on } = await sheetsOf(page, '#shelfPrint tfoot td')
  expect(on[0]).toHaveLength(sheets)
  await page.setViewportSize({ width: 1280, height: 800 })

  const [download] = await Promise.all([page.waitForEvent('download'), page.locator('#shExport').click()])
  expect(download.suggestedFilename()).toBe('main-st-motors-pricing-2026-10-01.xlsx')
  const book = read(readFileSync(await download.path()), { cellNF: true })
  const rows = utils.sheet_to_json<Row>(book.Sheets['Main St. Motors']!, { defval: null })
  expect([book.SheetNames, Object.keys(rows[0]!).length]).toEqual([['Main St. Motors'], 28])
  // The cells have no format with two decimal places, because prices may have four.
  expect(book.Sheets['Main St. Motors']!.I2).toMatchObject({ v: 41.75, z: 'General' })
  expect(rows[0]).toMatchObject({ 'Part #': 'DRUM', Retail: 41.75, 'Retail set by hand': '', 'Cost + inc': 25 })
  for (const [i, [part_no, , , comes]] of cases.entries()) {
    const cents = (figure: number | null) =>
      figure === null ? null : Math.round(Number((figure * 100).toFixed(4))) / 100
    expect
      .soft([rows[i]!.Retail, rows[i]!['Inc/unit'], rows[i]!['Total service']].map(cents), part_no)
      .toEqual([comes.retail, comes.incentive, comes.total])
  }

  // Typing the markup into the account's settings also changes it on the shelf, with every price that follows from it.
  await page.locator('#f_markup').evaluate((box: HTMLInputElement) => {
    box.value = '100%'
    box.dispatchEvent(new Event('input', { bubbles: true }))
  })
  expect(await page.locator('#sh_markup').inputValue()).toBe('100%')
  expect(await grey(page, 'retail_price')).toBe('50.00')
  await page.locator('#shPrint').click()
  expect(await page.locator('#shelfPrint .ph').textContent()).toContain('markup 100% ·')
  expect((await printed())[0]![5]).toBe('$50.00')
  await page.locator('#f_markup').evaluate((box: HTMLInputElement) => {
    box.value = '67'
    box.dispatchEvent(new Event('input', { bubbles: true }))
  })

  // Once the store is left, printing the page doesn't print its shelf.
  await page.locator('#backBtn').click()
  await page.locator('#v-list.on').waitFor()
  await page.pdf()
  expect(await printed()).toEqual([])
})

test('every line shows how it is taken off, also when the window has been wider', async () => {
  for (let i = 0; i < 40; i++) await aLine(`X-${i}`, { service_label: 'Our own words', sort: i }, 1)
  await site.backend.sql(`update rn_products set description = 'Cleaner' where distributor_id = $1`, [
    territory.distributor_id,
  ])
  const page = await open(admin)
  const hidden = () =>
    page.locator('#shelfList').evaluate(list => {
      const remove = list.querySelector('[data-remove]')!.getBoundingClientRect()
      return Math.max(0, remove.right - list.getBoundingClientRect().right)
    })
  await page.locator('[data-restore]').first().waitFor()
  expect(await hidden()).toBe(0)
  await page.setViewportSize({ width: 1000, height: 800 })
  await settles(hidden).toBe(0)

  // The prices need a wider page than the list of accounts.
  await page.getByRole('button', { name: 'Pricing', exact: true }).click()
  await page.locator('body.wideGrid').waitFor()
  await page.locator('.toList').click()
  await page.locator('#v-list.on').waitFor()
  expect(await page.locator('body.wideGrid').count()).toBe(0)
})

test('a changed incentive waits for approval, is corrected, and is withdrawn', async () => {
  await aRow(site.backend, 'rn_distributor_settings', {
    distributor_id: territory.distributor_id,
    spiff_approval: true,
  })
  await aGrant(site.backend, territory.distributor_id, 'distributor_admin', 'approve_spiff_change')
  await aLine('A1', { advisor_incentive: 5, tech_incentive: 2 })
  const asked = () =>
    site.backend.sql('select new_advisor::float, status from rn_spiff_changes where account_id = $1', [store.id])
  const shows = async (page: Page) => [
    await box(page, 'advisor_incentive').inputValue(),
    await box(page, 'advisor_incentive').getAttribute('title'),
  ]
  const page = await open(rep, { face: 'Pricing' })
  await box(page, 'advisor_incentive').fill('6')
  expect(await save(page)).toBe(
    'Saved. 1 incentive change sent for approval — invoicing keeps the current spiff until it is approved.',
  )
  expect(await stored('advisor_incentive::float')).toEqual([[5]])
  expect(await shows(page)).toEqual(['6', 'Waiting for approval — invoicing still uses $5.00 until it is approved'])
  const approver = await open(admin, { face: 'Pricing' })
  await settles(() => shows(approver)).toEqual(['5', 'A change to $6.00 is waiting for approval on the Requests card'])
  await box(page, 'advisor_incentive').fill('7')
  await save(page)
  expect(await asked()).toEqual([{ new_advisor: 7, status: 'requested' }])
  // Saving something else doesn't request the waiting incentive again: it may just have been approved.
  await box(page, 'labor_time').fill('0.7')
  expect(await save(page)).toBe('Saved.')
  await box(page, 'advisor_incentive').fill('5')
  // An iPad drops the page. When the page is back, the incentive that waits for approval is read late.
  const requests = gate()
  late('rn_spiff_changes', requests)
  await comesBack(page)
  requests.open()
  await page.locator('[data-sview=pricing]').click()
  expect(await save(page)).toBe('Saved. 1 request withdrawn (typed back to the value in force).')
  await page.locator('[data-sadd]').click()
  await box(page, 'part_no', 1).fill('NEW')
  await box(page, 'advisor_incentive', 1).fill('9')
  expect(await save(page)).toBe('Saved.')
  expect([await stored('part_no, advisor_incentive::float'), await asked()]).toEqual([
    [
      ['A1', 5],
      ['NEW', 9],
    ],
    [],
  ])
})

test('an incentive that was asked for leaves the shares that the office sets meanwhile', async () => {
  const { distributor_id } = territory
  await aRow(site.backend, 'rn_distributor_settings', { distributor_id, spiff_approval: true })
  await aGrant(site.backend, distributor_id, 'distributor_admin', 'approve_spiff_change')
  await aLine('A1', { advisor_incentive: 5, tech_incentive: 2 })
  const page = await open(rep, { face: 'Pricing' })
  await box(page, 'advisor_incentive').fill('6')
  await save(page)
  const office = await open(admin, { face: 'Pricing' })
  await box(office, 'advisor_incentive').fill('7')
  await box(office, 'tech_incentive').fill('3')
  expect(await save(office)).toBe('Saved.')

  await page.reload()
  await page.locator('#cardShelf h2').click()
  await page.locator('[data-sview=pricing]').click()
  const shown = ['advisor_incentive', 'tech_incentive'].map(key => box(page, key).inputValue())
  expect([...(await Promise.all(shown)), await box(page, 'advisor_incentive').getAttribute('title')]).toEqual([
    '6',
    '3',
    'Waiting for approval — invoicing still uses $7.00 until it is approved',
  ])
  await office.goto('app.html?v=orgreq')
  const asked = office.locator('#reqWaiting tbody tr')
  await settles(() => asked.locator('.what').innerText()).toBe(
    'A1 · advisor $7.00 → $6.00\nadvisor $5.00 when this was asked',
  )
  await asked.getByRole('button', { name: 'Approve' }).click()
  await office.locator('#rnConfYes').click()
  await settles(() => words(office, '#reqMsg')).toContain('now approved')
  expect(await stored('advisor_incentive::float, tech_incentive::float')).toEqual([[6, 3]])
})

test('an incentive change that was declined meanwhile shows no longer, and goes out with no other', async () => {
  await aRow(site.backend, 'rn_distributor_settings', {
    distributor_id: territory.distributor_id,
    spiff_approval: true,
  })
  await aGrant(site.backend, territory.distributor_id, 'distributor_admin', 'approve_spiff_change')
  await aLine('A1', { advisor_incentive: 5, tech_incentive: 2 })
  const requests = () =>
    site.backend.sql(
      'select new_advisor::float as advisor, new_tech::float as tech from rn_spiff_changes where status = $1',
      ['requested'],
    )
  const decline = () => site.backend.sql('update rn_spiff_changes set declined_at = now()')
  const advisor = (page: Page) => async () => [
    await box(page, 'advisor_incentive').inputValue(),
    await box(page, 'advisor_incentive').getAttribute('title'),
  ]
  const page = await open(rep, { face: 'Pricing' })
  await box(page, 'advisor_incentive').fill('6')
  await save(page)
  const approver = await open(admin, { face: 'Pricing' })
  await settles(advisor(approver)).toEqual(['5', 'A change to $6.00 is waiting for approval on the Requests card'])
  await decline()
  for (const one of [page, approver]) {
    // The labor rate and the markup are settings, so this save doesn't write the shelf.
    await one.locator(one === page ? '#sh_rate' : '#sh_markup').fill('50')
    await save(one)
    await settles(advisor(one)).toEqual(['5', ''])
  }

  await box(page, 'advisor_incentive').fill('6')
  await save(page)
  await decline()
  await box(page, 'tech_incentive').fill('3')
  await save(page)
  expect(await requests()).toEqual([{ advisor: 5, tech: 3 }])
})

test('a product that stands twice is red on both lines, and keeps the shelf from being saved', async () => {
  const page = await open(rep)
  for (const [i, part] of ['12', '0012'].entries()) {
    await page.locator('[data-sadd]').click()
    await box(page, 'part_no', i).fill(part)
  }
  const red = () => page.locator('#shelfList .dupe').count()
  expect([await red(), await words(page, '#shelfSub .msg')]).toEqual([
    2,
    '12 listed more than once — this list cannot save until that is fixed.',
  ])
  expect(await save(page)).toBe(
    'The shelf failed: this account lists "12" more than once. A part can only appear once — merge the lines or remove one.',
  )
  await box(page, 'part_no', 1).fill('0013')
  expect(await red()).toBe(0)
  // Wait until the short message has replaced the long refusal, because that moves the Save button.
  await settles(() => words(page, '#cardShelf .saveMsg')).toBe('Unsaved changes')
  expect([await save(page), await stored('part_no')]).toEqual(['Saved.', [['12'], ['0013']]])
})

test('lines exchange their part numbers, and hand them on', async () => {
  for (const [sort, part_no] of ['115', '0211', 'K12'].entries()) await aLine(part_no, { sort, par: sort + 1 })
  const page = await open(admin)
  const type = async (...parts: string[]) => {
    for (const [i, part] of parts.entries()) await box(page, 'part_no', i).fill(part)
    return save(page)
  }
  expect(await type('0211', '115', 'K12')).toBe('Saved.')
  expect(await stored('part_no, par::float')).toEqual([
    ['0211', 1],
    ['115', 2],
    ['K12', 3],
  ])
  // The first line takes the second one's part number, the second line the third one's, and the third line a new one.
  expect(await type('115', 'K12', '411')).toBe('Saved.')
  expect(await stored('part_no, par::float')).toEqual([
    ['115', 1],
    ['K12', 2],
    ['411', 3],
  ])
})

test('a part keeps the incentives in force on whatever line it is typed, however it is spelled', async () => {
  const { distributor_id } = territory
  await aRow(site.backend, 'rn_distributor_settings', { distributor_id, spiff_approval: true })
  for (const [i, part_short] of ['115', '211'].entries()) {
    await aRow(site.backend, 'rn_products', { distributor_id, part_no: `00${part_short}`, part_short })
    await aLine(part_short, { sort: i, advisor_incentive: i + 1 })
  }
  const page = await open(rep)
  for (const [i, part] of ['00211', '00115'].entries()) await box(page, 'part_no', i).fill(part)
  expect(await save(page)).toMatch(/^Saved\. 2 incentive changes sent for approval/)
  expect(await stored('part_no, advisor_incentive::float')).toEqual([
    ['00211', 2],
    ['00115', 1],
  ])
  // A part that is removed and added anew keeps them, too, and what is typed for it has to be approved.
  await page.locator('[data-remove="0"]').click()
  await page.locator('#mRemove.on').getByRole('button', { name: 'Remove', exact: true }).click()
  await page.locator('[data-sadd]').click()
  await page.getByRole('button', { name: 'Pricing', exact: true }).click()
  await box(page, 'part_no', 1).fill('00211')
  await box(page, 'advisor_incentive', 1).fill('9')
  expect(await save(page)).toMatch(/^Saved\. 1 incentive change sent for approval/)
  expect(await stored('part_no, advisor_incentive::float')).toEqual([
    ['00115', 1],
    ['00211', 2],
  ])
})

test('lines come back as they were typed when an iPad has dropped the page, and are saved once', async () => {
  for (const [sort, part_no] of ['A', 'B', 'C', 'D'].entries()) await aLine(part_no, { sort, par: 1, source: 'card' })
  const page = await open(admin)
  const before = await stored('part_no, id')
  await box(page, 'par', 0).fill('7')
  await page.locator('[data-remove="1"]').click()
  await page.locator('#removeOk').click()
  await page.locator('[data-sadd]').click()
  await page.keyboard.type('N')
  await page.locator('[data-sview=pricing]').click()
  await box(page, 'retail_price', 1).fill('19.5')
  // Meanwhile somebody else changes stock levels, and adds a line.
  await site.backend.sql(`update rn_account_products set par = 4 where part_no in ('A', 'C') and account_id = $1`, [
    store.id,
  ])
  await aLine('X', { sort: 4, par: 2, source: 'card' })
  await comesBack(page)
  expect(await save(page)).toMatch(/A: Stock level is 4 now\. Save again/)
  expect(await save(page)).toBe('Saved.')
  await box(page, 'par', 4).fill('3')
  expect(await save(page)).toBe('Saved.')
  expect(await stored('part_no, par::int, retail_price::float, source')).toEqual([
    ['A', 7, null, 'card'],
    ['C', 4, 19.5, 'manual'],
    ['D', 1, null, 'card'],
    ['X', 2, null, 'card'],
    ['N', 3, null, 'manual'],
  ])
  const ids = new Map((await stored('part_no, id')) as [string, string][])
  expect(before.map(([part_no, id]) => ids.get(part_no as string) === id)).toEqual([true, false, true, true])
})

test('a line without a description that somebody else takes off while the page is away stays off, and a changed one stays without', async () => {
  for (const [sort, part_no] of ['A', 'B', 'C'].entries()) await aLine(part_no, { sort }, 10)
  const { distributor_id } = territory
  await site.backend.sql(`update rn_products set description = 'Oil' where distributor_id = $1`, [distributor_id])
  const page = await open(admin)
  await box(page, 'par', 0).fill('7')
  await site.backend.sql(`delete from rn_account_products where part_no = 'B' and account_id = $1`, [store.id])
  await site.backend.sql(`update rn_account_products set part_no = 'X' where part_no = 'C' and account_id = $1`, [
    store.id,
  ])
  await comesBack(page)
  expect(await save(page)).toBe('Saved.')
  expect(await stored('part_no, par::int, service_label')).toEqual([
    ['A', 7, null],
    ['X', null, null],
  ])
})

test('a line is added or taken off, and the others keep the order that somebody else has given them', async () => {
  for (const [sort, part_no] of ['A', 'B', 'C', 'D'].entries()) await aLine(part_no, { sort })
  const page = await open(admin)
  const turn = () =>
    site.backend.sql('update rn_account_products set sort = 9 - sort where account_id = $1', [store.id])
  await turn()
  await page.locator('[data-sadd]').click()
  await box(page, 'part_no', 4).fill('E')
  expect([await save(page), await stored('part_no')]).toEqual(['Saved.', [['D'], ['C'], ['B'], ['A'], ['E']]])
  await turn()
  await page.locator('[data-remove="4"]').click()
  await page.locator('#mRemove.on').getByRole('button', { name: 'Remove', exact: true }).click()
  expect([await save(page), await stored('part_no')]).toEqual(['Saved.', [['A'], ['B'], ['C'], ['D']]])
})

test('an order of the lines that was sent in vain goes out with the next save', async () => {
  for (const [sort, part_no] of ['B', 'A'].entries()) await aLine(part_no, { sort })
  const page = await open(admin)
  await page.locator('[data-ssort=part_no]').click()
  site.line.by(async (call, pass) => (writes(call, 'rn_account_products') ? undefined : pass()))
  expect([await save(page), await stored('part_no')]).toEqual([
    expect.stringMatching(/^No answer, so it may or may not /),
    [['B'], ['A']],
  ])
  site.line.by()
  expect([await save(page), await stored('part_no')]).toEqual(['Saved.', [['A'], ['B']]])
})

test('a save leaves what a call has made of the shelf meanwhile, and says when a line could not be taken off', async () => {
  for (const [sort, part] of ['115', '203'].entries()) await aLine(part, { sort, par: 6 })
  const page = await open(rep)
  await aLine('310', { sort: 2, source: 'visit' })
  await site.backend.sql(`update rn_account_products set par = 8 where account_id = $1 and part_no = '115'`, [store.id])
  await box(page, 'service_label', 1).fill('Flush')
  expect(await save(page)).toBe('Saved.')
  const shelf = [
    ['115', 8, null],
    ['203', 6, 'Flush'],
    ['310', null, null],
  ]
  expect(await stored('part_no, par::float, service_label')).toEqual(shelf)
  site.line.by(refusing('rn_account_products', 'POST'))
  await page.locator('[data-remove="1"]').click()
  await page.locator('.modal.on').getByRole('button', { name: 'Remove', exact: true }).click()
  expect(await save(page)).toBe('The shelf failed: out of order')
  expect(await stored('part_no, par::float, service_label')).toEqual(shelf)
})

/** Reads of `table` wait until the gate opens. */
const late = (table: string, { opened }: Gate) =>
  site.line.by(async (call, pass) => {
    if (call.path.startsWith(`/rest/v1/${table}?`)) await opened
    return pass()
  })
const isClean = async (page: Page) =>
  (await page.locator('#cardShelf .saveDetail').isHidden()) &&
  !(await page.locator('#cardShelf .saveMsg').textContent())

test('what is read late changes no line, and what it says reaches a box in use', async () => {
  const pays = { advisor_incentive: 4, tech_incentive: 2 }
  await aLine('D16', pays, 640)
  await site.backend.sql(`update rn_products set description = 'Drum oil'`)
  for (const name of ['East St.', 'West St.']) {
    const { id: account_id, distributor_id } = await aStore(site.backend, territory, { name })
    await aRow(site.backend, 'rn_account_products', {
      distributor_id,
      account_id,
      part_no: 'D16',
      ...pays,
      advisor_incentive: 5,
    })
  }
  const [catalogue, others] = [gate(), gate()]
  late('rn_products', catalogue)
  const page = await open(admin)
  expect(await page.locator('#shelfList .want').count()).toBe(0)
  catalogue.open()
  await settles(() => grey(page, 'service_label')).toBe('Drum oil')
  await page.locator('[data-sview=stock]').click()
  expect([await box(page, 'service_label').inputValue(), await isClean(page)]).toEqual(['', true])
  late('rn_account_products', others)
  await page.locator('[data-sview=pricing]').click()
  await box(page, 'advisor_incentive').click()
  others.open()
  await settles(() => box(page, 'advisor_incentive').getAttribute('title')).toBe('2 other accounts pay 5/2 here')
  expect(await box(page, 'advisor_incentive').evaluate(one => one === document.activeElement)).toBe(true)
})

test('a line goes that was asked about while the card was filled anew', async () => {
  for (const [sort, part] of ['A', 'B'].entries()) await aLine(part, { sort })
  const requests = gate()
  late('rn_spiff_changes', requests)
  const page = await open(rep)
  const row = await page.locator('[data-srow="0"]').elementHandle()
  await page.locator('[data-remove="0"]').click()
  requests.open()
  await settles(() => row.evaluate(one => one.isConnected)).toBe(false)
  await page.locator('.modal.on').getByRole('button', { name: 'Remove', exact: true }).click()
  await settles(() => box(page, 'part_no').inputValue()).toBe('B')
})

test('a sum is no figure, on a tablet either: it is named, and the figure on file stays', async () => {
  await aLine('A', { par: 6 })
  const page = await open(admin, { on: tablet })
  await box(page, 'par').fill('')
  await box(page, 'par').pressSequentially('12+3')
  for (const redraw of ['[data-sadd]', '[data-sview=pricing]', '[data-sview=stock]']) {
    expect(await save(page)).toContain('Stock level of A can’t be read. Type it again, or empty its box.')
    await page.locator(redraw).click()
  }
  await comesBack(page)
  expect(await box(page, 'par').first().inputValue()).toBe('12+3')
  await box(page, 'par').first().fill('7')
  await box(page, 'size_gallons').first().fill('-5')
  await page.locator('[data-sadd]').click()
  expect(await save(page)).toContain('Gallons of A has to be 0 or more.')
  expect(await stored('par::int')).toEqual([[6]])
})

test('a long message leaves the Save button where it was pressed', async () => {
  await aLine('A', { par: 6 })
  const page = await open(admin)
  const top = async () => (await page.locator('#cardShelf .saveDetail').boundingBox())!.y
  await box(page, 'par').fill('12+3')
  await page.locator('#cardShelf .saveDetail').waitFor()
  const before = await top()
  expect(await save(page)).toContain('Stock level of A can’t be read. Type it again, or empty its box.')
  expect(Math.abs((await top()) - before)).toBeLessThan(10)
})

test('a box that was emptied shows what applies, and one that only tells a figure takes none', async () => {
  await aLine('D16', { ...drum, markup: 0.5, labor_rate: 90 }, 640)
  const page = await open(admin, { face: 'Pricing', on: tablet })
  for (const key of ['markup', 'labor_rate']) await box(page, key).fill('')
  await box(page, 'labor_time').focus()
  expect([await grey(page, 'markup'), await grey(page, 'labor_rate')]).toEqual(['67', '120.00'])
  await page.locator('#sh_rate').fill('130')
  await page.evaluate(() => dispatchEvent(new Event('beforeprint')))
  expect(await page.locator('#shelfPrint .ph').textContent()).toContain('labor 130/hr')
  // As long as the line's own markup can't be read, its box stays open.
  await box(page, 'markup').fill('60+5')
  await box(page, 'retail_price').fill('50')
  await box(page, 'markup').fill('')
  await box(page, 'labor_time').focus()
  await box(page, 'markup').tap()
  await page.locator('.rn-keypad [data-key="7"]').tap()
  expect(await box(page, 'markup').inputValue()).toBe('100')
})

test('a markup of more places than its box shows counts whole', async () => {
  await site.backend.sql('update rn_account_settings set markup = 0.66667 where account_id = $1', [store.id])
  await aLine('A', {}, 1000)
  const page = await open(admin, { face: 'Pricing' })
  expect([await page.locator('#sh_markup').inputValue(), await grey(page, 'retail_price')]).toEqual([
    '66.67',
    '1666.67',
  ])
  await page.locator('#sh_markup').fill('66.6')
  expect(await grey(page, 'retail_price')).toBe('1666.00')
})

test.each(Object.entries({ laptop: {}, tablet }))(
  'on a %s, a markup or a labor rate that can’t be read changes nothing until it is typed again',
  async (_, on) => {
    await aLine('A', { labor_time: 1 }, 100)
    const page = await open(admin, { face: 'Pricing', on })
    const type = async (id: string, text: string) => {
      await page.locator(id).fill('')
      await page.locator(id).pressSequentially(text)
    }
    const prices = async () => [await grey(page, 'retail_price'), await grey(page, 'labor_price')]
    const onFile = () =>
      site.backend.sql('select markup::float, labor_rate::float from rn_account_settings where account_id = $1', [
        store.id,
      ])
    await type('#sh_markup', '60+5')
    await type('#sh_rate', '100/2')
    expect(await prices()).toEqual(['167.00', '120.00'])
    expect(await save(page)).toBe('Labor rate can’t be read. Type it again, or empty its box.')
    // The other view has no boxes for them.
    await page.locator('[data-sview=stock]').click()
    await page.locator('[data-sview=pricing]').click()
    await type('#sh_rate', '')
    expect(await save(page)).toBe('Parts markup % can’t be read. Type it again, or empty its box.')
    expect(await onFile()).toEqual([{ markup: 0.67, labor_rate: 120 }])

    // Each of them has a second box, in the settings.
    await page.locator('#f_markup').evaluate((box: HTMLInputElement) => {
      box.value = '70'
      box.dispatchEvent(new Event('input', { bubbles: true }))
    })
    expect([await page.locator('#sh_markup').inputValue(), ...(await prices())]).toEqual(['70', '170.00', ''])
    expect(await save(page)).toBe('Saved.')
    expect(await onFile()).toEqual([{ markup: 0.7, labor_rate: null }])
  },
)

test('another price list has other costs, or none', async () => {
  await aLine('A', {}, 640)
  await aLine('B', { sort: 1 }, 10)
  const { distributor_id } = territory
  const east = await aRow(site.backend, 'rn_price_lists', { distributor_id, name: 'East' })
  const [{ id: product_id }] = (await site.backend.sql(
    `select id from rn_products where distributor_id = $1 and part_no = 'B'`,
    [distributor_id],
  )) as [Row]
  await aRow(site.backend, 'rn_price_list_items', {
    price_list_id: east.id,
    product_id,
    price: 12,
    effective_from: '2020-01-01',
  })
  const page = await open(admin, { face: 'Pricing' })
  const costs = () => page.locator('.c-cost').allInnerTexts()
  await settles(costs).toEqual(['$640.00', '$10.00'])
  await page.locator('#cardSettings h2').click()
  await page.locator('#f_price_list_id').selectOption('East')
  const aside = () => page.locator('#shelfList .scroll').evaluate(({ scrollLeft }) => scrollLeft)
  await page.locator('#shelfList .scroll').evaluate(grid => {
    grid.scrollLeft = 100
  })
  expect(await save(page)).toBe('Saved.')
  await settles(costs).toEqual(['—', '$12.00'])
  // The save has redrawn the grid, which is still scrolled to the same columns.
  await settles(aside).toBe(100)
})

test('a line that is saved, or only moves up, keeps the stock level and the incentives that it was given meanwhile', async () => {
  for (const [sort, part] of ['115', '203', '310'].entries()) await aLine(part, { sort, par: 6, advisor_incentive: 5 })
  const page = await open(admin)
  await site.backend.sql('update rn_account_products set par = 8, advisor_incentive = 6 where account_id = $1', [
    store.id,
  ])
  await box(page, 'service_label', 1).fill('Flush')
  await page.locator('[data-remove="0"]').click()
  await page.locator('.modal.on').getByRole('button', { name: 'Remove', exact: true }).click()
  expect(await save(page)).toBe('Saved.')
  expect(await stored('part_no, service_label, par::float, advisor_incentive::float')).toEqual([
    ['203', 'Flush', 8, 6],
    ['310', null, 8, 6],
  ])
  expect(await box(page, 'par').inputValue()).toBe('8')
})

test('a product that a call has put on the shelf meanwhile shows beside the line that was typed for it', async () => {
  const page = await open(rep)
  await aLine('310', { source: 'visit', par: 4 })
  await page.locator('[data-sadd]').click()
  await box(page, 'part_no').fill('0310')
  expect(await save(page)).toBe(
    'The shelf failed: this account lists "0310" more than once. A part can only appear once — merge the lines or remove one.',
  )
  expect([await box(page, 'part_no', 1).inputValue(), await page.locator('#shelfList .dupe').count()]).toEqual([
    '310',
    2,
  ])
  await page.locator('[data-remove="0"]').click()
  await page.locator('.modal.on').getByRole('button', { name: 'Remove', exact: true }).click()
  await settles(() => isClean(page)).toBe(true)
  expect(await stored('part_no, par::float')).toEqual([['310', 4]])
})

test('a part that somebody else puts on at the same moment shows as theirs', async () => {
  const page = await open(rep)
  await page.locator('[data-sadd]').click()
  await box(page, 'part_no').fill('310')
  site.line.by(async (call, pass) => {
    if (!call.path.includes('rn_rows_save')) return pass()
    site.line.by()
    await aLine('310', { par: 4 })
    return pass()
  })
  expect(await save(page)).toMatch(/^The shelf failed: this account lists "310" more than once\./)
  expect(await page.locator('#shelfList .dupe').count()).toBe(2)
})

test('a part is put on again whose line was taken off before its save was answered', async () => {
  const page = await open(rep)
  const add = async () => {
    await page.locator('[data-sadd]').click()
    await box(page, 'part_no').fill('310')
  }
  await add()
  site.line.by(losing('rn_account_products'))
  expect(await save(page)).toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  site.line.by()
  // The line was saved, though its answer was lost. A call has set its stock level since.
  await site.backend.sql('update rn_account_products set par = 8, updated_at = now() where account_id = $1', [store.id])
  await page.locator('[data-remove="0"]').click()
  await page.locator('.modal.on').getByRole('button', { name: 'Remove', exact: true }).click()
  await add()
  await box(page, 'par').fill('4')
  expect([await save(page), await stored('part_no, par::float')]).toEqual(['Saved.', [['310', 4]]])
})

test.each(['answered', 'lost'])(
  'incentives that wait for approval since the page was opened are asked for after a save that was %s',
  async became => {
    await aRow(site.backend, 'rn_distributor_settings', {
      distributor_id: territory.distributor_id,
      spiff_approval: false,
    })
    await aLine('A1', { advisor_incentive: 5 })
    const page = await open(rep, { face: 'Pricing' })
    await site.backend.sql('update rn_distributor_settings set spiff_approval = true where distributor_id = $1', [
      territory.distributor_id,
    ])
    await box(page, 'advisor_incentive').fill('6')
    if (became === 'lost') {
      site.line.by(losing('rn_account_products'))
      expect(await save(page)).toBe(
        'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
      )
      site.line.by()
    }
    expect(await save(page)).toBe(
      'Saved. 1 incentive change sent for approval — invoicing keeps the current spiff until it is approved.',
    )
    expect([await box(page, 'advisor_incentive').inputValue(), await stored('advisor_incentive::float')]).toEqual([
      '6',
      [[5]],
    ])
  },
)

test('a request that got no answer is withdrawn with its figure, and one that can not be read back shows all the same', async () => {
  await aRow(site.backend, 'rn_distributor_settings', {
    distributor_id: territory.distributor_id,
    spiff_approval: true,
  })
  await aLine('A1', { advisor_incentive: 5, source: 'manual' })
  const page = await open(rep, { face: 'Pricing' })
  site.line.by(losing('rn_spiff_changes'))
  await box(page, 'advisor_incentive').fill('7')
  expect(await save(page)).toBe(
    'The shelf saved. No answer, so the rest may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  site.line.by()
  await box(page, 'advisor_incentive').fill('5')
  expect(await save(page)).toBe('Saved. 1 request withdrawn (typed back to the value in force).')
  expect(await site.backend.sql('select 1 from rn_spiff_changes where account_id = $1', [store.id])).toEqual([])

  const refuse = refusing('rn_spiff_changes')
  site.line.by(async (call, pass) => {
    if (call.method === 'POST' && call.path.includes('rn_spiff_changes')) site.line.by(refuse)
    return pass()
  })
  await box(page, 'advisor_incentive').fill('6')
  expect(await save(page)).toMatch(/^Saved\. 1 incentive change sent for approval/)
  expect([
    await box(page, 'advisor_incentive').inputValue(),
    await box(page, 'advisor_incentive').getAttribute('title'),
  ]).toEqual(['6', 'Waiting for approval — invoicing still uses $5.00 until it is approved'])
})

test('typing the same figure over one that the store has changed takes its mark off', async () => {
  const mark = { retail_price: { name: 'Max', at: '2026-09-01T10:00:00Z', from: 45 } }
  await aLine('A1', { source: 'manual', retail_price: 50, shop_edits: JSON.stringify(mark) })
  const page = await open(rep, { face: 'Pricing' })
  expect(await box(page, 'retail_price').getAttribute('title')).toBe(
    'Changed by Max on 9/1/2026 — was 45. Typing here takes it back.',
  )
  await box(page, 'retail_price').fill('5')
  await box(page, 'retail_price').fill('50')
  expect([await save(page), await stored('retail_price::float, shop_edits')]).toEqual(['Saved.', [[50, null]]])
})

describe('the calls on a store', () => {
  const opened = (page: Page) => page.locator('#v-detail.on').waitFor()
  /** How many calls are listed, and how many of them show a dash in place of what was counted. */
  const shown = (page: Page) =>
    page
      .locator('#visitList tr.vh')
      .evaluateAll(rows => [
        rows.length,
        rows.filter(row => (row as HTMLTableRowElement).cells[3]!.textContent === '—').length,
      ])

  test('have their lines, however often they are asked for at once', async () => {
    for (let day = 1; day <= 28; day++) {
      for (const month of ['01', '02']) {
        const visit = await aCall(site.backend, store, {
          visit_date: `2026-${month}-${String(day).padStart(2, '0')}`,
          status: 'complete',
        })
        await aRow(site.backend, 'rn_visit_lines', {
          distributor_id: territory.distributor_id,
          visit_id: visit.id,
          part_no: 'A',
          counted: 2,
        })
      }
    }
    const page = await (await aDevice({ who: rep })).newPage()
    const slow = async (what: string) => {
      const late = gate()
      site.line.by(async ({ path }, pass) => {
        if (path.includes(what)) await late.opened
        return pass()
      })
      return late
    }
    await page.goto(`accounts.html?t=${territory.id}`)
    const visits = await slow('rn_visits?select=id%2Cvisit_date%2Cweek_ending')
    for (const again of [true, false]) {
      await page.getByRole('link', { name: 'Main St. Motors' }).click()
      await opened(page)
      if (again) await page.locator('#backBtn').click()
    }
    visits.open()
    await settles(() => shown(page)).toEqual([20, 0])

    await page.locator('#cardHistory h2').click()
    const lines = await slow('rn_visit_lines')
    await page.locator('#vhMore').click()
    // Opening a call redraws the list while the earlier calls are still being read.
    await page.locator('tr.vh td').last().click()
    await page.locator('#vhMore').click()
    lines.open()
    await settles(() => shown(page)).toEqual([40, 0])
    await page.locator('#vhMore').click()
    await settles(() => shown(page)).toEqual([56, 0])
  })

  test('show what was ordered within the screen of a phone', async () => {
    const { distributor_id } = territory
    const part_no = '5068-12-A'
    await aRow(site.backend, 'rn_products', {
      distributor_id,
      part_no,
      description: 'Fuel injection cleaner, concentrate',
    })
    const { id: visit_id } = await aCall(site.backend, store, { status: 'complete' })
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id,
      visit_id,
      part_no,
      par_at_visit: 12,
      counted: 2,
      ordered: -2,
    })
    const page = await (await aDevice({ who: rep, ...phone })).newPage()
    await page.goto(`accounts.html?t=${territory.id}&a=${store.id}`)
    await page.locator('#cardHistory h2').click()
    await page.locator('#visitList tr.vh button').click()
    expect(await words(page, '.vhMore tbody')).toBe('5068-12-A Fuel injection cleaner, concentrate 12 2 -2')
    expect(await besideScreen(page, '.vhMore :is(th, td)')).toEqual([])
  })

  test('are read as soon as there is signal', async () => {
    await aCall(site.backend, store, { status: 'open' })
    await aLine('A')
    const page = await (await aDevice({ who: rep })).newPage()
    await page.goto(`accounts.html?t=${territory.id}`)
    await page.getByRole('link', { name: 'Main St. Motors' }).waitFor()
    await page.locator('#sweeping').waitFor({ state: 'hidden' })
    await copied(page)
    await site.line.cut()
    await page.getByRole('link', { name: 'Main St. Motors' }).click()
    await opened(page)
    await settles(() => page.locator('#visitList').textContent()).toBe('Could not read the visits: No signal')
    await site.line.mend()
    await settles(() => shown(page)).toEqual([1, 1])
    expect(await words(page, '#start')).toBe('Resume the visit')
  })
})

test('the promo budget runs from month to month, and a credit takes from the sales', async () => {
  const { backend } = site
  const own = await aStore(backend, territory, { name: 'North Throw-away' })
  await aRow(backend, 'rn_account_settings', {
    distributor_id: territory.distributor_id,
    account_id: own.id,
    internal_kind: 'writeoff',
  })
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id: territory.distributor_id,
    fiscal_year_start: '11-01',
    promo_budget_pct: 0.04,
  })
  const paper = async (account: Row, doc_date: string, amount: number, values: Row = {}) => {
    const delivered_at = `${doc_date}T12:00:00Z`
    const doc = await aDocument(backend, account, {
      doc_date,
      status: 'signed',
      signed_on_paper: true,
      delivered_at,
      ...values,
    })
    await aRow(backend, 'rn_invoice_lines', {
      distributor_id: territory.distributor_id,
      invoice_id: doc.id,
      account_id: account.id,
      part_no: 'A',
      qty: amount < 0 ? -1 : 1,
      unit_price: Math.abs(amount),
      unit_incentive: 9,
    })
  }
  await paper(store, '2025-11-10', 2000)
  await paper(store, '2026-03-02', -500, { kind: 'credit' })
  await paper(own, '2025-12-05', 25)
  await paper(own, '2026-01-05', 10, { product_kind: 'promo' })
  await paper(own, '2026-02-05', 99, { status: 'draft', signed_on_paper: false, delivered_at: null })
  const page = await open(admin, { day: '2026-03-15', account: own })
  await settles(() => page.locator('#promoCnt').textContent()).toBe('· $35.00 of $60.00 used')
  expect(
    await page.locator('#promoBody tbody tr').evaluateAll(rows =>
      rows.map(row => {
        const cells = [...(row as HTMLTableRowElement).cells]
        return `${cells[0]!.textContent} ${cells.at(-1)!.textContent}`
      }),
    ),
  ).toEqual(['Nov 2025 $80.00', 'Dec 2025 $55.00', 'Jan 2026 $45.00', 'Feb 2026 $45.00', 'Mar 2026 $25.00'])
  expect(await words(page, '#promoBody p')).toBe('1 draft is on this account and not counted until issued.')
})

test('a line is carried to its place on the shelf', async () => {
  for (const [sort, part] of ['A', 'B', 'C', 'D'].entries()) await aLine(part, { sort })
  const page = await open(rep)
  const pointOn = async (i: number) => {
    const { x, y, width, height } = (await page.locator('#shelfList [data-grip]').nth(i).boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  const carry = async (from: number, to: number) => {
    await page.mouse.move(...(await pointOn(from)))
    await page.mouse.down()
    await page.mouse.move(...(await pointOn(to)), { steps: 3 })
    await page.mouse.up()
  }
  await page.locator('#shelfList [data-grip]').last().scrollIntoViewIfNeeded()
  await carry(0, 2)
  await carry(3, 0)
  // A line that is dropped outside the shelf stays where it was.
  await page.mouse.move(...(await pointOn(0)))
  await page.mouse.down()
  await page.mouse.move(...(await pointOn(1)), { steps: 3 })
  await page.mouse.move(2, 400, { steps: 3 })
  await page.mouse.up()
  await save(page)
  expect(await stored('part_no')).toEqual([['D'], ['B'], ['C'], ['A']])
})
