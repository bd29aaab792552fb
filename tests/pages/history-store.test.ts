import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles, sheetsOf, tablet } from './kit.ts'
import { gate, holding, late, refusing } from './line.ts'

const { site, open } = frame()
const today = { now: '2025-10-15T09:00' }

let territory: Row
let store: Row
let manager: Login

/** A store that sells two services out of each container of 5068. */
beforeEach(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend)
  territory = await aTerritory(backend, distributor_id)
  store = await aStore(backend, territory, { name: 'Main St. Motors' })
  manager = await backend.login({ role: 'manager', distributor_id, dealer_id: store.id, name: 'Pat' })
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: '5068', description: 'Flush' })
  const list = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'List' })
  const price = { price_list_id: list.id, product_id: product.id, effective_from: '2024-01-01', price: 31 }
  await aRow(backend, 'rn_price_list_items', { distributor_id, ...price })
  const settings = { price_list_id: list.id, labor_rate: 90, markup: 0.6 }
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, ...settings })
  await aRow(backend, 'rn_account_products', {
    distributor_id,
    account_id: store.id,
    part_no: '5068',
    product_id: product.id,
    size_gallons: 1,
    qts_per_service: 2,
    advisor_incentive: 3,
    labor_time: 0.5,
    additional_parts: 5,
  })
})

const counted = async (visit_date: string, left: number) => {
  const { distributor_id, id: account_id } = store
  const call = { distributor_id, account_id, visit_date, week_ending: visit_date }
  const { id: visit_id } = await aRow(site.backend, 'rn_visits', call)
  await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: '5068', counted: left })
}

const says = (page: Page, line = '#cproMsg') => settles(() => words(page, line))
const rowOf = (page: Page, start: string) => words(page, `#rrTable tr:has-text("${start}")`)

test('what sold and what it made, by call and by month, against the repair orders that the store types', async () => {
  await site.backend.sql('update rn_account_products set retail_price = 30 where account_id = $1', [store.id])
  await counted('2025-08-25', 21)
  await counted('2025-09-08', 9)
  const { land } = late(site.line, 'rn_my_account_spans')
  const page = await open('history.html', { who: manager, ...today })
  await page.locator('#rrPrint:disabled').waitFor()
  land()
  await settles(() => words(page, '#rrTiles')).toContain('Services sold 24 off your shelf')
  expect(await page.locator('#rrPrint').isEnabled()).toBe(true)
  const tiles = await words(page, '#rrTiles')
  expect(tiles).toContain('Revenue $1,920 at your own prices Bought from V&O $444 $72 of it came back')
  expect(tiles).toContain('Gross $936')

  const labor = page.getByLabel('Labor cost $/hr')
  await labor.fill('45')
  await labor.press('Enter')
  await says(page).toBe('Labor cost saved: $45.00 an hour.')
  expect(await words(page, '#rrTiles')).toContain('Gross $816')
  await labor.fill('')
  await labor.press('Enter')
  await says(page).toBe('Labor cost back to the $35.00 default.')
  // Opening a product by key moves the focus into it, and closing it moves the focus back to the product's row.
  const focused = () => page.evaluate(() => document.activeElement!.textContent)
  await page.getByRole('button', { name: '5068' }).press('Enter')
  await says(page).toBe('')
  await settles(focused).toMatch(/^5068 /)
  await page.getByRole('button', { name: 'Back to the report' }).press('Enter')
  await settles(focused).toBe('5068')

  await page.getByRole('button', { name: 'By month' }).click()
  await page.getByRole('button', { name: 'Services', exact: true }).click()
  await settles(() => words(page, '#rrHead')).toMatch(/Oct prorated Nov not yet Dec not yet Total/)
  expect(await rowOf(page, 'Flush')).toMatch(/— 12 12 — — — 24$/)

  // The next box is typed into while the last one is being saved.
  const box = (days: string) => page.getByLabel(`Customer-pay ROs, ${days}`)
  const [august, september] = [box('8/1/2025 – 8/31/2025'), box('9/1/2025 – 9/30/2025')]
  await august.fill('100')
  await september.fill('3')
  await says(page).toBe('Saved 100 customer-pay ROs for 8/1/2025 – 8/31/2025.')
  await september.press('End')
  await page.keyboard.type('00')
  expect(await september.inputValue()).toBe('300')

  await page.getByRole('button', { name: 'By visit' }).click()
  await says(page).toContain('Saved 300')
  const period = box('8/25/2025 – 9/7/2025')
  await settles(() => words(page, '#rrTiles')).toContain('92.6 for the period KX penetration 25.9%')
  expect(await period.inputValue()).toBe('')
  expect(await period.getAttribute('title')).toContain(
    '92.6 CPROs for these days, spread from your count of 100 for 8/1/2025 – 8/31/2025; 300 for 9/1/2025 – 9/30/2025',
  )
  await site.line.cut()
  await period.fill('48')
  await period.press('Tab')
  await says(page).toContain('No answer')
  await site.line.mend()
  // Meanwhile the rep has counted again, and the report has a column more. Who goes on typing isn't interrupted.
  await counted('2025-09-20', 8)
  await page.evaluate(() => void dispatchEvent(new Event('online')))
  await period.press('End')
  await page.keyboard.type('1')
  await says(page).toBe(
    'Saved 48 customer-pay ROs for 8/25/2025 – 9/7/2025 — the 8/1/2025 – 8/31/2025 entry (100) kept only outside this period; the 9/1/2025 – 9/30/2025 entry (300) kept only outside this period.',
  )
  await settles(() => words(page, '#rrHead')).toContain('9/8 – 9/19')
  expect(await rowOf(page, 'KX penetration')).toContain('50%')
  await page.getByRole('link', { name: 'Help' }).click()
  await page.waitForURL(/help/)
  const [stored] = await site.backend.sql(`select ro_count from rn_shop_cpro where from_date = '2025-08-25'`)
  expect(stored).toEqual({ ro_count: 481 })
})

test('a price from an earlier day, and two changed one right after the other', async () => {
  await counted('2025-08-01', 9)
  await counted('2025-08-25', 8)
  await counted('2025-09-08', 7)
  const page = await open('history.html', { who: manager, ...today })
  await page.getByRole('button', { name: '5068' }).click()
  const visits = () => words(page, '#rrVisits tbody')
  await settles(visits).toMatch(/9\/7\/2025 2 \$59 .* 8\/24\/2025 2 \$59 /)
  await page.getByLabel('Applies from').fill('0225-09-01')
  await page.getByLabel('Retail $').fill('33')
  await page.getByLabel('Retail $').press('Enter')
  await says(page, '#rrMsg').toBe("Not saved: Applies from can't be right: 0225-09-01. Check it.")
  await page.getByLabel('Applies from').fill('2025-09-01')
  await says(page, '#rrMsg').toContain('Saved the retail on 5068, applying from 9/1/2025.')
  await page.getByLabel('Time (hrs)').fill('1')
  await page.getByLabel('Time (hrs)').press('Enter')
  await says(page, '#rrMsg').toBe(
    'Saved the time on 5068, applying from 9/1/2025. Your rep sees it marked on the account.',
  )
  expect(await visits()).toMatch(/9\/7\/2025 2 \$66 .* 8\/24\/2025 2 \$59 /)
  expect(await page.getByLabel('Retail $').inputValue()).toBe('33')
  expect(await words(page, '#rrService')).toContain('Per service $128.00')

  await page.getByLabel('Retail $').fill('')
  await page.getByLabel('Retail $').press('Enter')
  await says(page, '#rrMsg').toBe('Saved the retail on 5068 — back to what your rep had, so the mark is off.')

  // Half a cent is rounded alike in the box and beside it.
  await site.backend.sql('update rn_account_settings set markup = 0.67 where account_id = $1', [store.id])
  await page.reload()
  await settles(() => words(page, '#rrPart')).toBe('5068 Flush')
  await settles(() => words(page, '#rrService')).toContain('Retail $30.90')
  expect(await page.getByLabel('Retail $').getAttribute('placeholder')).toBe('30.90')
  await page.getByRole('button', { name: '‹ Back to the report' }).click()
  await settles(() => page.getByRole('button', { name: '5068' }).isVisible()).toBe(true)
  expect(new URL(page.url()).searchParams.has('sp')).toBe(false)
})

test('a price that was refused in one card does not come back over the one typed since in the other', async () => {
  await counted('2025-08-25', 8)
  await counted('2025-09-08', 7)
  const page = await open('history.html', { who: manager, ...today })
  await page.getByRole('button', { name: '5068' }).click()
  site.line.by(refusing('rpc/rn_my_account_line_set', 'POST'))
  const [report, list] = [page.locator('#rrPrices'), page.locator('#shopRows')]
  await report.getByLabel('Retail $').fill('33')
  await report.getByLabel('Retail $').press('Tab')
  await says(page, '#rrMsg').toBe('Not saved: out of order')
  const unsaved = report.locator('.unsaved')
  expect(await unsaved.getAttribute('aria-label')).toBe('Retail $, 5068')
  site.line.by()

  await page.getByRole('heading', { name: 'folded: Products', exact: true }).click()
  await page.getByRole('button', { name: 'Pricing' }).click()
  await list.getByLabel('Retail $').fill('34')
  await list.getByLabel('Retail $').press('Enter')
  await says(page, '#shopMsg').toContain('Saved the retail on 5068')

  // The backend can be reached again: the price that could not be saved is sent once more, before the time that is typed now.
  await page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))
  await list.getByLabel('Time').fill('1')
  await list.getByLabel('Time').press('Enter')
  await says(page, '#shopMsg').toContain('Saved the time on 5068')
  const [line] = await site.backend.sql(
    'select retail_price::float, labor_time::float from rn_account_products where account_id = $1',
    [store.id],
  )
  expect(line).toEqual({ retail_price: 34, labor_time: 1 })
  expect(await report.getByLabel('Retail $').inputValue()).toBe('34')
  expect(await unsaved.count()).toBe(0)
})

test('a price that somebody else of the store has set meanwhile shows in place of the one typed, and the others stay', async () => {
  await counted('2025-08-25', 8)
  await counted('2025-09-08', 7)
  const both = [
    await open('history.html', { who: manager, ...today }),
    await open('history.html', { who: manager, ...today }),
  ]
  for (const page of both) await page.getByRole('button', { name: '5068' }).click()
  const type = async (page: Page, label: string, figure: string) => {
    await page.getByLabel(label).fill(figure)
    await page.getByLabel(label).press('Enter')
  }
  const onFile = () =>
    site.backend.sql('select retail_price::float, labor_time::float from rn_account_products where account_id = $1', [
      store.id,
    ])
  const [first, second] = both as [Page, Page]
  await type(first, 'Retail $', '33')
  await says(first, '#rrMsg').toContain('Saved the retail on 5068')
  await type(second, 'Time (hrs)', '1')
  await says(second, '#rrMsg').toContain('Saved the time on 5068')
  await second.getByLabel('Retail $').focus()
  await type(first, 'Retail $', '34')
  await settles(onFile).toEqual([{ retail_price: 34, labor_time: 1 }])
  await type(second, 'Retail $', '40')
  await says(second, '#rrMsg').toBe(
    'This has changed since you opened it: the retail on 5068 is 34 now. Type yours again to put it in its place.',
  )
  expect(await second.getByLabel('Retail $').inputValue()).toBe('34')
  await type(second, 'Retail $', '40')
  await says(second, '#rrMsg').toContain('Saved the retail on 5068')
  await type(second, 'Retail $', '41')
  await settles(onFile).toEqual([{ retail_price: 41, labor_time: 1 }])
})

test('a count of repair orders that could be saved only later leaves the days of one that was typed after it', async () => {
  await counted('2025-08-25', 9)
  await counted('2025-09-08', 7)
  const page = await open('history.html', { who: manager, ...today })
  const type = async (days: string, orders: string) => {
    await page.getByLabel(`Customer-pay ROs, ${days}`).fill(orders)
    await page.keyboard.press('Tab')
  }
  site.line.by(refusing('rpc/rn_shop_cpro_set', 'POST'))
  await page.getByRole('button', { name: 'By month' }).click()
  await type('9/1/2025 – 9/30/2025', '300')
  await says(page).toBe('Not saved: out of order')
  site.line.by()
  await page.getByRole('button', { name: 'By visit' }).click()
  await type('8/25/2025 – 9/7/2025', '48')
  await says(page).toContain('Saved 48')
  await page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))
  await says(page).toMatch(/^Saved 48 .* the 9\/1\/2025 – 9\/30\/2025 entry \(300\) kept only outside this period\.$/)
  expect(
    await site.backend.sql('select from_date::text, ro_count from rn_shop_cpro where account_id = $1 order by 1', [
      store.id,
    ]),
  ).toEqual([
    { from_date: '2025-08-25', ro_count: 48 },
    { from_date: '2025-09-08', ro_count: 230 },
  ])
})

test('a count of repair orders that can’t be read leaves the one on file, also when the report gets a column more', async () => {
  for (const [i, day] of ['2025-08-11', '2025-08-25', '2025-09-08'].entries()) await counted(day, 30 - i)
  const page = await open('history.html', { who: manager, ...today })
  const box = (days: string) => page.getByLabel(`Customer-pay ROs, ${days}`)
  const [first, second] = [box('8/11/2025 – 8/24/2025'), box('8/25/2025 – 9/7/2025')]
  await second.fill('300')
  await second.press('Tab')
  await says(page).toContain('Saved 300')
  await counted('2025-09-20', 8)
  const answer = gate()
  site.line.by(holding(answer))
  await first.fill('48')
  await second.fill('')
  await second.pressSequentially('30+5')
  answer.open()
  await settles(() => words(page, '#rrHead')).toContain('9/8 – 9/19')
  await second.press('Tab')
  await says(page).toBe('How many customer-pay ROs in that period?')
  expect(
    await site.backend.sql('select ro_count from rn_shop_cpro where account_id = $1 order by 1', [store.id]),
  ).toEqual([{ ro_count: 48 }, { ro_count: 300 }])
})

test('the repair orders of several periods are typed one after the other, with Enter or the arrow keys', async () => {
  for (const [i, day] of ['2025-08-04', '2025-08-11', '2025-08-25', '2025-09-08'].entries()) await counted(day, 30 - i)
  const page = await open('history.html', { who: manager, ...today })
  await page
    .getByLabel(/^Customer-pay ROs/)
    .first()
    .focus()
  for (const key of ['5', '1', 'Enter', '5', '2', 'ArrowRight', '5', '3', 'Enter']) await page.keyboard.press(key)
  await settles(() =>
    site.backend.sql('select ro_count from rn_shop_cpro where account_id = $1 order by from_date', [store.id]),
  ).toEqual([{ ro_count: 51 }, { ro_count: 52 }, { ro_count: 53 }])
})

test('whoever goes back while the cursor is in a box keeps its figure, and is asked before leaving the page', async () => {
  await counted('2025-08-25', 8)
  await counted('2025-09-08', 7)
  const page = await open('history.html', { who: manager, ...today })
  await page.getByRole('button', { name: '5068' }).click()
  await page.getByLabel('Retail $').fill('33')
  await page.goBack()
  await says(page).toContain('Saved the retail on 5068')

  await page.getByLabel('Labor cost $/hr').fill('45')
  const asked = page.waitForEvent('dialog')
  const reloads = page.evaluate(() => location.reload())
  const dialog = await asked
  await dialog.dismiss()
  await reloads
  expect(dialog.type()).toBe('beforeunload')
  await page.getByLabel('Labor cost $/hr').press('Enter')
  await says(page).toBe('Labor cost saved: $45.00 an hour.')
})

test('whoever looks after the store reads what it reads, and changes nothing', async () => {
  await counted('2025-08-25', 9)
  await counted('2025-09-08', 7)
  const { distributor_id, id: territory_id } = territory
  const rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id })
  const page = await open(`history.html?a=${store.id}`, { who: rep, ...today, ...tablet })
  await settles(() => words(page, '#rrTiles')).toContain('Services sold 4')
  await page.getByRole('heading', { name: 'Products' }).click()
  await settles(() => words(page, '#shopRows')).toContain('5068 Flush $31.00')
  expect(await page.locator('#cproBody input:enabled, #shopBody input:enabled').count()).toBe(0)
  expect(await page.getByLabel('Retail $, 5068').getAttribute('title')).toContain(
    "Read-only here: set pricing on Main St. Motors's Products / Pricing card",
  )

  // If the rep's territory has another price list than the store, the report must not tell the store's cost.
  const other = await aRow(site.backend, 'rn_price_lists', { distributor_id, name: 'Other' })
  await aRow(site.backend, 'rn_territory_price_lists', { distributor_id, territory_id, price_list_id: other.id })
  await page.reload()
  await settles(() => words(page, '#rrTiles')).toContain('Revenue — its cost is not known here')
  expect(await words(page, '#rrSums [data-id=total]')).toMatch(/^Total( —)+$/)
})

test('no figure is cut off, however many periods there are and wherever they are scrolled to', async () => {
  const page = await open('history.html', { who: manager, ...today })
  /** The headings that show whole, and the figures and headings that are partly hidden: by a column that stays in place, or by the table's edge. */
  const shown = () =>
    page.locator('.periods').evaluate((table: HTMLTableElement) => {
      const [product, total] = [table.rows[0]!.cells[0]!, table.rows[0]!.cells[table.rows[0]!.cells.length - 1]!]
      const isFixed = (cell: Element) => getComputedStyle(cell).position === 'sticky'
      const from = product.getBoundingClientRect().right
      const to = isFixed(total)
        ? total.getBoundingClientRect().left
        : table.parentElement!.getBoundingClientRect().right
      const range = document.createRange()
      const cells = [...table.querySelectorAll('.n')].filter(cell => !isFixed(cell))
      const seen = cells.map(cell => {
        range.selectNodeContents(cell)
        const { left, right, width } = range.getBoundingClientRect()
        return { cell, part: (Math.min(right, to) - Math.max(left, from)) / width }
      })
      const words = (some: typeof seen) => some.map(({ cell }) => (cell as HTMLElement).innerText.replace(/\s+/g, ' '))
      return {
        heads: words(seen.filter(({ cell, part }) => part > 0.99 && cell.matches('thead *'))),
        inPart: words(seen.filter(({ part }) => part > 0.01 && part < 0.99)),
      }
    })
  const calls = Array.from({ length: 13 }, (_, i) => new Date(Date.UTC(2025, 4, 1 + 12 * i)).toISOString().slice(0, 10))
  for (const some of [calls.splice(0, 3), calls]) {
    for (const day of some) await counted(day, 5000 - 3 * Number(day.slice(5).replace('-', '')))
    for (const width of [390, 360, 820, 1280]) {
      await page.setViewportSize({ width, height: 900 })
      await page.reload()
      for (const [by, newest] of Object.entries({ 'By visit': 'Since count stocked', 'By month': 'Oct prorated' })) {
        await page.getByRole('button', { name: by }).click()
        await settles(shown).toEqual({ heads: expect.arrayContaining([newest]), inPart: [] })
        await page.locator('.scroll:has(> .periods)').evaluate(box => box.scrollBy(-150, 0))
        await settles(async () => (await shown()).inPart).toEqual([])
      }
    }
  }
})

test('on paper each sheet names the store, and what the figures mean stands with their sums', async () => {
  const { distributor_id, id: account_id } = store
  const parts = Array.from({ length: 36 }, (_, i) => `P${i}`)
  for (const [visit_date, left] of [
    ['2025-08-25', 21],
    ['2025-09-08', 9],
  ] as const) {
    const call = { distributor_id, account_id, visit_date, week_ending: visit_date }
    const { id: visit_id } = await aRow(site.backend, 'rn_visits', call)
    for (const part_no of parts)
      await aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id, part_no, counted: left })
  }
  const page = await open('history.html', { who: manager, ...today })
  await settles(() => page.locator('#rrRows tr').count()).toBe(parts.length)
  expect(await page.locator('#everySheet').textContent()).toBe('Main St. Motors — Your KX Program')
  // Removes two rows at a time, so that the table ends at another height of the sheet each time.
  for (let left = parts.length; left > 16; left -= 2) {
    const { sheets, on } = await sheetsOf(page, '#everySheet', '#rrSums [data-id=total] th', '#rrPaper td')
    expect(sheets).toBeGreaterThan(1)
    expect(on[0]).toEqual(Array.from({ length: sheets }, (_, i) => i + 1))
    expect(on[2]).toEqual(on[1])
    await page.locator('#rrRows tr').evaluateAll(rows => rows.slice(-2).forEach(row => row.remove()))
  }
})
