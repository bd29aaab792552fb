import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory } from '../backend/make.ts'
import { frame } from './frame.ts'
import { barePage, copied, inPage, quiet, settles, tablet } from './kit.ts'
import { gate, refusing, writes } from './line.ts'

const { site, device, open: openPage } = frame()
let distributor: string
let admin: Login

beforeEach(async () => {
  distributor = (await aDistributor(site.backend)).id
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: distributor, name: 'Ann' })
})

const aProduct = (part_no: string, values = {}) =>
  aRow(site.backend, 'rn_products', { distributor_id: distributor, part_no, ...values })
const aList = (name: string, values = {}) =>
  aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name, ...values })
const aPrice = (
  list: { id?: string },
  product: { id?: string },
  price: number,
  effective_from = '2026-01-01',
  values = {},
) =>
  aRow(site.backend, 'rn_price_list_items', {
    price_list_id: list.id,
    product_id: product.id,
    price,
    effective_from,
    price_source: 'master',
    ...values,
  })
const stored = (part_no: string) =>
  site.backend
    .sql('select * from rn_products where distributor_id = $1 and part_no = $2', [distributor, part_no])
    .then(([row]) => row!)

async function open(who = admin, options = {}): Promise<Page> {
  const on = await device({ who, now: '2026-09-25T10:00', ...options })
  // The message about a save soon disappears, so the page keeps its words for the test.
  await on.addInitScript(() =>
    new MutationObserver(() => {
      const words = document.getElementById('saveMsg')?.textContent
      if (words) document.documentElement.dataset.said = words
    }).observe(document, { childList: true, subtree: true }),
  )
  const page = await openPage('catalog.html', on)
  await settles(() => text(page, '#count')).toMatch(/kits/)
  return page
}
const pricesCame = (page: Page) => settles(() => text(page, '#count')).not.toMatch(/prices/)

const text = (page: Page, selector: string) =>
  page
    .locator(selector)
    .first()
    .innerText()
    .then(words => words.replace(/\s+/g, ' ').trim())
const texts = (page: Page, selector: string) =>
  page
    .locator(selector)
    .allInnerTexts()
    .then(all => all.map(words => words.replace(/\s+/g, ' ').trim()))
const said = (page: Page) => page.locator('html').getAttribute('data-said')
const row = (page: Page, part: string) =>
  page.locator('#rows tr').filter({ has: page.locator('b', { hasText: new RegExp(`^${part}$`) }) })
async function choose(page: Page, part: string): Promise<void> {
  await row(page, part).click()
  await settles(() => page.locator('#d_part').inputValue()).toBe(part)
  await page.locator('#kit', { hasNotText: 'opening' }).waitFor()
}
async function save(page: Page): Promise<string> {
  await page.locator('#save').click()
  await settles(() => said(page)).not.toBe('Saving…')
  return String(await said(page))
}

describe('a product', () => {
  test('becomes a kit of parts that are found by any spelling but an ambiguous one', async () => {
    for (const part of ['B5', '0B5', '12', 'KIT1']) await aProduct(part)
    await aProduct('K7-5', { part_short: 'K7' })
    const page = await open()
    await pricesCame(page)
    await choose(page, 'KIT1')
    for (const [i, part] of ['k7', '00b5', '012', ' '].entries()) {
      await page.locator('[data-add]').click()
      await page.locator('[data-part]').nth(i).fill(part)
    }
    await page.locator('[data-qty]').first().fill('')
    const unknown = () =>
      page.locator('[data-part].gold').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value))
    expect(await save(page)).toBe('Saved')
    expect([await unknown(), await text(page, '#kit h3')]).toEqual([['00b5', ' '], 'Kit contents'])
    const kit = await site.backend.sql(
      `select component_part_no, qty::integer, position, r.part_no from rn_product_components c
      left join rn_products r on r.id = resolved_id where c.distributor_id = $1 order by position`,
      [distributor],
    )
    expect(kit.map(line => Object.values(line))).toEqual([
      ['K7', 1, 0, 'K7-5'],
      ['00B5', 1, 1, null],
      ['012', 1, 2, '12'],
    ])
    expect(await text(page, '#count')).toBe('5 of 5 — 1 kits')
    expect(await row(page, 'KIT1').innerText()).toContain('KIT')

    await choose(page, '12')
    await choose(page, 'KIT1')
    expect(await unknown()).toEqual(['00B5'])
    while (await page.locator('[data-remove]').count()) await page.locator('[data-remove]').first().click()
    expect(await save(page)).toBe('Saved')
    expect([await text(page, '#count'), (await stored('KIT1')).is_kit]).toEqual(['5 of 5 — 0 kits', false])
  })

  test('saves figures as they can be, and a login that lost its right hears so', async () => {
    await aProduct('12', { case_qty: 24 })
    const page = await open()
    await choose(page, '12')
    for (const [typed, kept] of [
      ['2.5', 3],
      ['0.4', null],
      ['12', 12],
    ]) {
      await page.locator('#d_case_qty').fill(String(typed))
      expect(await save(page)).toBe('Saved')
      expect([(await stored('12')).case_qty, await page.locator('#d_case_qty').inputValue()]).toEqual([
        kept,
        String(kept ?? ''),
      ])
    }
    await page.locator('#d_case_qty').fill('-4')
    expect(await save(page)).toBe('Units per case has to be 0 or more.')
    await page.locator('#d_case_qty').fill('12')
    await site.backend.sql(`update profiles set role = 'sales_manager' where id = $1`, [admin.id])
    await page.locator('#d_description').fill('Grease')
    expect(await save(page)).toBe('Failed: this login may not change this')
    expect((await stored('12')).description).toBe(null)
  })

  test('is not left with unsaved work without a question', async () => {
    await aProduct('K7-5', { description: 'Cleaner' })
    await aPrice(await aList('Standard'), await aProduct('12'), 3)
    const page = await open()
    await choose(page, 'K7-5')
    await page.locator('#d_description').fill('Injector cleaner')
    await row(page, '12').click()
    expect(await text(page, '#rnConfirm h2')).toBe('K7-5 has unsaved changes.')
    await page.getByText('Stay on this part').click()
    expect(await page.locator('#d_description').inputValue()).toBe('Injector cleaner')
    await row(page, '12').click()
    await page.getByText('Save and carry on').click()
    await settles(() => page.locator('#d_part').inputValue()).toBe('12')
    expect((await stored('K7-5')).description).toBe('Injector cleaner')

    await page.locator('#prices [data-price]').fill('4')
    await choose(page, 'K7-5')
    await choose(page, '12')
    expect(await page.locator('#prices [data-price]').inputValue()).toBe('3.00')
  })

  test('has a price that a click selects, so that typing replaces it', async () => {
    await aPrice(await aList('East'), await aProduct('12'), 7.32)
    const page = await open()
    await pricesCame(page)
    await choose(page, '12')
    const price = page.getByLabel('Price on East')
    await price.click()
    await page.keyboard.type('9')
    expect(await price.inputValue()).toBe('9')
  })

  test('keeps what is typed while a save is under way as unsaved', async () => {
    await aProduct('13')
    const list = await aList('Standard')
    await aPrice(list, await aProduct('12'), 3)
    const page = await open()
    await pricesCame(page)
    await choose(page, '12')
    const price = page.getByLabel('Price on Standard')
    await page.locator('#d_description').fill('Grease')
    await price.fill('4')
    const answer = gate()
    site.line.by(async (call, pass) => {
      if (writes(call, 'rn_products')) await answer.opened
      return pass()
    })
    await page.locator('#save').click()
    await page.locator('#d_description').fill('Grease, red')
    await price.fill('5')
    answer.open()
    await settles(() => said(page)).toBe('Saved')
    const [onList] = await site.backend.sql(
      'select price::float, price_source from rn_price_list_items where price_list_id = $1',
      [list.id],
    )
    expect([(await stored('12')).description, onList]).toEqual(['Grease', { price: 4, price_source: 'manual' }])
    expect([await price.inputValue(), await text(page, '#prices .line')]).toEqual([
      '5',
      'Standard · since 2026-01-01 · manual',
    ])
    await row(page, '13').click()
    expect(await text(page, '#rnConfirm h2')).toBe('12 has unsaved changes.')
  })
})

test('Enter saves a figure and goes on to the same box of the next product, as the list stands', async () => {
  for (const [part, description] of [
    ['1', 'c'],
    ['2', 'a'],
    ['3', 'b'],
    ['4', null],
  ])
    await aProduct(part!, { description })
  const page = await open()
  const product = page.getByRole('heading').and(page.locator('[aria-live]'))
  // The first press on a column's heading sorts figures from the biggest down, and words from A.
  await page.getByText('Part', { exact: true }).click()
  expect(await texts(page, '#rows td:first-child')).toEqual(['4', '3', '2', '1'])
  await page.getByText('Description', { exact: true }).first().click()
  await choose(page, '2')
  await page.locator('#d_case_qty').click()
  // `heard`: what a screen reader says of the next product.
  for (const [figure, next, heard] of [
    ['6', '3', '3 b'],
    ['12', '1', '1 c'],
    ['24', '4', '4'],
  ]) {
    const pressedTwice = gate()
    site.line.by(async (call, pass) => {
      if (writes(call, 'rn_products')) await pressedTwice.opened
      return pass()
    })
    await page.keyboard.type(figure!)
    await page.keyboard.press('Enter')
    await page.keyboard.press('Enter')
    pressedTwice.open()
    await settles(() => page.locator('#d_part').inputValue()).toBe(next)
    expect((await product.innerText()).trim()).toBe(heard)
    await page.locator('#kit', { hasNotText: 'opening' }).waitFor()
  }
  // Sooner, this would be a double press.
  await page.clock.runFor(300)
  await page.keyboard.press('Enter')
  await settles(() => said(page)).toBe('Saved — that was the last one in this list.')
  expect(await Promise.all(['1', '2', '3', '4'].map(async part => (await stored(part)).case_qty))).toEqual([
    24,
    6,
    12,
    null,
  ])
})

test('a double press on Enter skips no product, also if the next one has opened in between', async () => {
  for (const part of ['1', '2', '3']) await aProduct(part)
  const page = await open()
  await choose(page, '1')
  await page.locator('#d_case_qty').click()
  await page.keyboard.type('6')
  await page.evaluate(async () => {
    for (let i = 0; i < 2; i++) {
      document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }),
      )
      await new Promise(done => setTimeout(done, 180))
    }
  })
  await quiet(page)
  expect(await page.locator('#d_part').inputValue()).toBe('2')
})

test('on a tablet the keypad types a column of figures', async () => {
  for (const part of ['1', '2', '3']) await aProduct(part, { case_qty: part === '2' ? null : 24 })
  const page = await open(admin, tablet)
  await choose(page, '1')
  await page.locator('#d_case_qty').tap()
  for (const [figure, next] of [
    ['6', '2'],
    ['8', '3'],
  ]) {
    for (const key of [figure, 'Enter']) await page.locator(`.rn-keypad [data-key="${key}"]`).tap()
    await settles(() => page.locator('#d_part').inputValue()).toBe(next)
    await page.locator('#kit', { hasNotText: 'opening' }).waitFor()
  }
  expect(await Promise.all(['1', '2', '3'].map(async part => (await stored(part)).case_qty))).toEqual([6, 8, 24])
  await page.locator('#d_case_qty').fill('1+2')
  expect(await save(page)).toBe('Units per case can’t be read. Type it again, or empty its box.')
})

describe('figures typed faster than the line answers', () => {
  const figures = ['12.5', '24', '6,75', '0.5', '30']
  const parts = ['1', '2', '3', '4', '5']
  const onFile = () => Promise.all(parts.map(async part => (await stored(part)).size_oz))
  const slow = (answer: { opened: Promise<void> }) =>
    site.line.by(async (_call, pass) => {
      await answer.opened
      return pass()
    })

  const typeKey = (page: Page, key: string) => page.keyboard.press(key)
  const tapKey = (page: Page, key: string) => page.locator(`.rn-keypad [data-key="${key.replace(',', '.')}"]`).tap()

  test.each([
    ['a keyboard', {}, typeKey],
    ['the keypad', tablet, tapKey],
  ])('on %s land each in its own product', async (_, options, press) => {
    for (const part of parts) await aProduct(part, { size_oz: 88 })
    const page = await open(admin, options)
    await pricesCame(page)
    const answer = gate()
    slow(answer)
    await row(page, '1').click()
    const box = page.locator('#d_size_oz')
    await (options === tablet ? box.tap() : box.click())
    if (options !== tablet) await box.selectText()
    for (const key of figures.flatMap(figure => [...figure.split(''), 'Enter'])) await press(page, key)
    answer.open()
    await settles(() => said(page)).toBe('Saved — that was the last one in this list.')
    await page.keyboard.type('7')
    expect([await onFile(), await box.inputValue()]).toEqual([figures.map(figure => figure.replace(',', '.')), '30'])
    await page.clock.runFor(3000)
    expect(await page.locator('#saveMsg').textContent()).toBe('')
  })

  test('go nowhere else when a box refuses one', async () => {
    for (const part of parts) await aProduct(part)
    const page = await open()
    await choose(page, '1')
    await page.locator('#d_size_oz').click()
    const answer = gate()
    slow(answer)
    for (const key of ['1', 'Enter', '6', '-', '3', 'Enter', '7', 'Enter']) await page.keyboard.press(key)
    answer.open()
    await settles(() => said(page)).toBe('Size (oz) can’t be read. Type it again, or empty its box.')
    await quiet(page)
    expect([await onFile(), await page.locator('#d_part').inputValue()]).toEqual([['1', null, null, null, null], '2'])
  })

  test('go nowhere else when one could not be saved', async () => {
    for (const part of parts) await aProduct(part)
    const page = await open()
    await choose(page, '1')
    await page.locator('#d_size_oz').click()
    site.line.by(refusing('rn_products', 'POST'))
    await page.keyboard.type('12')
    await page.keyboard.press('Enter')
    await settles(() => said(page)).toBe('Failed: out of order')
    site.line.by()
    await page.keyboard.type('24')
    await page.keyboard.press('Enter')
    await settles(() => said(page)).toBe('Saved')
    expect(await onFile()).toEqual(['12', null, null, null, null])
  })
})

describe('a product that another admin changes meanwhile', () => {
  const kitOf = async (part: string) =>
    (
      await site.backend.sql(
        `select component_part_no || ' ' || qty as line from rn_product_components c
    join rn_products p on p.id = parent_id where p.distributor_id = $1 and p.part_no = $2 order by position`,
        [distributor, part],
      )
    ).map(({ line }) => line)
  const change = (from: string, to: string) =>
    site.backend.sql(
      'update rn_product_components set component_part_no = $3 where distributor_id = $1 and component_part_no = $2',
      [distributor, from, to],
    )

  test('keeps what was not touched here, and its kit until the new one stands', async () => {
    const kit = await aProduct('KIT1', { is_kit: true, case_qty: 6 })
    for (const [position, component_part_no] of ['A1', 'B1', 'C1'].entries()) {
      await aRow(site.backend, 'rn_product_components', {
        distributor_id: distributor,
        parent_id: kit.id,
        component_part_no,
        position,
      })
    }
    const page = await open()
    await choose(page, 'KIT1')
    await change('A1', 'A2')
    await site.backend.sql('update rn_products set case_qty = 12 where id = $1', [kit.id])
    await page.locator('#d_description').fill('Winter kit')
    expect(await save(page)).toBe('Saved')
    expect([await kitOf('KIT1'), await stored('KIT1')]).toEqual([
      ['A2 1', 'B1 1', 'C1 1'],
      expect.objectContaining({ description: 'Winter kit', case_qty: 12 }),
    ])

    await page.locator('[data-part]').nth(1).fill('B2')
    await page.locator('[data-remove]').nth(2).click()
    site.line.by(refusing('rn_product_components', 'POST'))
    expect(await save(page)).toBe('Failed saving contents: out of order')
    expect(await kitOf('KIT1')).toEqual(['A2 1', 'B1 1', 'C1 1'])
    site.line.by()
    expect(await save(page)).toBe('Saved')
    expect(await kitOf('KIT1')).toEqual(['A2 1', 'B2 1'])
  })

  test('has its kit changed part by part: what one takes off is not what the other types over', async () => {
    const kit = await aProduct('K12', { is_kit: true })
    for (const [position, component_part_no] of ['K12-32', '205', '411'].entries())
      await aRow(site.backend, 'rn_product_components', {
        distributor_id: distributor,
        parent_id: kit.id,
        component_part_no,
        position,
      })
    const [one, other] = [await open(), await open()]
    for (const page of [one, other]) await choose(page, 'K12')
    await one.locator('[data-remove]').first().click()
    await one.locator('[data-add]').click()
    await one.locator('[data-part]').last().fill('900')
    expect(await save(one)).toBe('Saved')
    await other.locator('[data-qty]').nth(1).fill('5')
    await other.locator('[data-add]').click()
    await other.locator('[data-part]').last().fill('901')
    expect([await save(other), await kitOf('K12')]).toEqual(['Saved', ['205 5', '411 1', '900 1', '901 1']])
    // The other page now shows what both people have changed.
    const shown = () =>
      other.locator('[data-part]').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value))
    await settles(shown).toEqual(['205', '411', '900', '901'])

    await one.locator('[data-remove]').first().click()
    expect(await save(one)).toBe(
      'Failed saving contents: This has changed since you opened it: 205: Quantity is 5 now. Save again to put yours in its place.',
    )
    expect([await save(one), await kitOf('K12')]).toEqual(['Saved', ['411 1', '900 1', '901 1']])
    await other.locator('[data-qty]').first().fill('7')
    expect(await save(other)).toBe(
      'Failed saving contents: This has changed since you opened it: 205 is gone now. Save again to put yours in its place.',
    )
    expect([await save(other), await kitOf('K12')]).toEqual(['Saved', ['411 1', '900 1', '901 1', '205 7']])
  })

  test('keeps the parts that were added while somebody types on, and a quantity stays with its part', async () => {
    const parts = ['A1', 'B1']
    const kit = await aProduct('K13', { is_kit: true })
    const ofKit = { distributor_id: distributor, parent_id: kit.id }
    for (const [position, component_part_no] of parts.entries())
      await aRow(site.backend, 'rn_product_components', { ...ofKit, component_part_no, position })
    const page = await open()
    await choose(page, 'K13')
    await site.backend.sql('delete from rn_product_components where parent_id = $1', [kit.id])
    expect((await stored('K13')).is_kit).toBe(false)
    await aRow(site.backend, 'rn_product_components', { ...ofKit, component_part_no: 'C1', position: 0 })
    await page.locator('[data-add]').click()
    await page.locator('[data-part]').last().fill('D1')
    const answer = gate()
    site.line.by(async (call, pass) => {
      const answered = await pass()
      if (call.path.includes('rn_rows_save') && call.body.includes('rn_product_components')) await answer.opened
      return answered
    })
    await page.locator('#save').click()
    await settles(() => kitOf('K13')).toEqual(['C1 1', 'D1 1'])
    await page.locator('[data-qty]').last().fill('3')
    answer.open()
    site.line.by()
    await settles(() => text(page, '#saveMsg')).toBe('Saved')
    expect([await save(page), await kitOf('K13'), (await stored('K13')).is_kit]).toEqual([
      'Saved',
      ['C1 1', 'D1 3'],
      true,
    ])

    await settles(() => page.locator('[data-part]').count()).toBe(2)
    // An import of the master sheet renames parts in this way.
    await site.backend.sql(`update rn_product_components set component_part_no = 'E1' where component_part_no = 'D1'`)
    await page.locator('[data-qty]').last().fill('4')
    expect(await save(page)).toContain('D1: Part number is E1 now. Save again to put yours in its place.')
    expect([await save(page), await kitOf('K13')]).toEqual(['Saved', ['C1 1', 'D1 4']])
  })
})

describe('prices', () => {
  test('of a new product start on their day', async () => {
    for (const list of ['Standard', 'Fleet']) await aList(list)
    const page = await open()
    await pricesCame(page)
    await page.getByText('+ New product').click()
    await page.locator('#np_part_no').fill('N1')
    await page.locator('#np_from').fill('2026-09-26')
    await page.getByLabel('Price on Standard').fill('4.25')
    await page.getByText('Create product').click()
    await settles(() => page.locator('#d_part').inputValue()).toBe('N1')
    await page.locator('#listFilter').selectOption('Standard')
    expect(await row(page, 'N1').innerText()).toContain('no price')
    expect(await text(page, '#prices h3')).toBe('Price on 1 of 2 sheets')
    expect(await texts(page, '#prices .line')).toEqual([
      'Fleet · not on this sheet',
      'Standard · from 2026-09-26 · manual',
    ])

    await page.clock.setSystemTime('2026-09-26T10:00:00-06:00')
    await page.reload()
    await settles(() => text(page, '#count')).toBe('1 of 1 — 0 kits')
    await page.locator('#listFilter').selectOption('Standard')
    expect(await row(page, 'N1').innerText()).toContain('$4.25')
    await choose(page, 'N1')
    expect((await texts(page, '#prices .line'))[1]).toBe('Standard · since 2026-09-26 · manual')
  })

  test('are typed once they have come, and never over those that could not be read', async () => {
    const list = await aList('Standard')
    await aPrice(list, await aProduct('12'), 3.95)
    const answer = gate()
    site.line.by(async (call, pass) => {
      if (call.method === 'GET' && call.path.includes('rn_price_list_items')) await answer.opened
      return pass()
    })
    const page = await open()
    expect(await text(page, '#count')).toBe('1 of 1 — 0 kits · prices loading…')
    await choose(page, '12')
    await page.locator('#d_description').fill('Moly grease')
    expect([await text(page, '#prices'), await page.locator('#prices input').count()]).toEqual([
      'Prices prices loading…',
      0,
    ])
    answer.open()
    await pricesCame(page)
    expect([
      await page.locator('#prices input').inputValue(),
      await page.locator('#d_description').inputValue(),
    ]).toEqual(['3.95', 'Moly grease'])

    site.line.by(refusing('rn_price_list_items'))
    await page.reload()
    await settles(() => text(page, '#count')).toContain('could not be read')
    await choose(page, '12')
    expect([await text(page, '#prices'), await page.locator('#prices input').count()]).toEqual([
      'Prices The prices could not be read: out of order',
      0,
    ])
    await page.locator('#d_description').fill('Moly grease')
    expect(await save(page)).toBe('Saved')
    expect(
      await site.backend.sql(
        'select price::float, effective_from::text from rn_price_list_items where price_list_id = $1',
        [list.id],
      ),
    ).toEqual([{ price: 3.95, effective_from: '2026-01-01' }])
  })

  test('are changed, emptied and added, once however often the answer is lost', async () => {
    await aList('Fleet')
    await aList('Yard', { oem: true })
    const standard = await aList('Standard')
    const product = await aProduct('12')
    await aPrice(standard, product, 3, '1900-01-01')
    await aPrice(standard, product, 4, '2026-01-01', { advisor_spiff: 2 })
    await aPrice(standard, product, 5, '2026-10-01')
    const page = await open()
    await pricesCame(page)
    await choose(page, '12')
    expect(await texts(page, '#prices .line')).toEqual([
      'Fleet · not on this sheet',
      'Yard · not on this sheet',
      'Standard · master',
      'Standard · since 2026-01-01 · master · in force adv 2',
      'Standard · from 2026-10-01 · master',
    ])
    const price = (name: string, nth = 0) => page.getByLabel(`Price on ${name}`).nth(nth)
    await price('Fleet').fill('9.5')
    await page.getByLabel('Advisor spiff on Yard').fill('0.5')
    await price('Standard', 0).fill('')
    await price('Standard', 2).fill('5.125')
    let lost = true
    site.line.by(async (call, pass) => {
      const reply = await pass()
      return lost && writes(call, 'rn_price_list_items') ? undefined : reply
    })
    expect(await save(page)).toMatch(/^No answer, so it may or may not /)
    lost = false
    await price('Fleet').fill('9.75')
    expect(await save(page)).toBe('Saved — added to the sheet.')
    expect([await text(page, '#prices h3'), ...(await texts(page, '#prices .line'))]).toEqual([
      'Price on 3 of 3 sheets',
      'Fleet · since 2026-09-25 · manual',
      'Standard',
      'Standard · since 2026-01-01 · master · in force adv 2',
      'Standard · from 2026-10-01 · manual',
      'Yard · since 2026-09-25 adv 0.5',
    ])
    const rows = await site.backend.sql(
      `select name, effective_from::text, price::float, price_source, advisor_spiff::float from rn_price_list_items i
      join rn_price_lists l on l.id = price_list_id where product_id = $1 order by name, effective_from`,
      [product.id],
    )
    expect(rows.map(line => Object.values(line))).toEqual([
      ['Fleet', '2026-09-25', 9.75, 'manual', null],
      ['Standard', '1900-01-01', null, null, null],
      ['Standard', '2026-01-01', 4, 'master', 2],
      ['Standard', '2026-10-01', 5.13, 'manual', null],
      ['Yard', '2026-09-25', null, null, 0.5],
    ])
  })
})

test('without signal the copy on the device is shown, and what is missing comes by itself with the signal', async () => {
  await aPrice(await aList('Standard'), await aProduct('12'), 3)
  const page = await open()
  await pricesCame(page)
  await copied(page)
  await site.line.cut()
  await page.reload()
  await settles(() => text(page, '#count')).toBe('1 of 1 — 0 kits · the prices could not be read')
  await choose(page, '12')
  expect(await text(page, '#prices')).toBe('Prices The prices could not be read: No signal')
  await page.locator('#d_description').fill('Moly grease')
  expect(await save(page)).toMatch(/^No answer, so it may or may not have gone through/)
  await site.line.mend()
  await settles(() => text(page, '#count')).toBe('1 of 1 — 0 kits')
  expect([await page.locator('#prices input').inputValue(), await page.locator('#d_description').inputValue()]).toEqual(
    ['3.00', 'Moly grease'],
  )
})

describe('what is new', () => {
  test('is compared with everything on file, and waits until that was read', async () => {
    await aList('West Product List')
    await aProduct('B5')
    site.line.by(refusing('rn_price_lists'))
    const page = await open()
    await page.getByText('+ New price list').click()
    expect(await text(page, '#rnSay h2')).toBe('The catalogue could not be read')
    await page.locator('#rnSayOk').click()
    site.line.by()
    await page.getByText('+ New price list').click()
    for (const [name, answer] of [
      ['', 'It needs a name.'],
      [' WEST  product list', '“West Product List” already exists — that name is taken.'],
    ]) {
      await page.locator('#nl_name').fill(name!)
      await page.getByText('Create list').click()
      expect(await text(page, '#nlMsg')).toBe(answer)
    }
    await page.locator('#nl_name').fill('Fleet')
    await page.getByText('Create list').click()
    await settles(() => texts(page, '#listFilter option')).toEqual(['All price lists', 'Fleet', 'West Product List'])

    site.line.by(refusing('rn_price_lists'))
    await page.reload()
    const exported = async () => {
      await page.getByText('Export master price list').click()
      await page.locator('#exportBtn:enabled').waitFor()
      return text(page, '#exportMsg')
    }
    expect(await exported()).toBe('Could not export: out of order')
    site.line.by()
    expect(await exported()).toBe('Could not export: no price sheet you can see holds a price')
  })

  test('is typed with Enter from box to box, and found in the list as it stands by then', async () => {
    const page = await open()
    const focused = () => page.evaluate(() => document.activeElement!.id)
    await page.getByText('+ New price list').click()
    await page.keyboard.type('Fleet')
    const stops = []
    for (let i = 0; i < 2; i++) {
      await page.keyboard.press('Enter')
      stops.push(await focused())
    }
    expect([
      stops,
      await site.backend.sql('select name from rn_price_lists where distributor_id = $1', [distributor]),
    ]).toEqual([['nl_oem', 'nlCreate'], []])
    await page.keyboard.press('Enter')
    await settles(() => texts(page, '#listFilter option')).toEqual(['All price lists', 'Fleet'])

    await aProduct('ELSEWHERE')
    await page.getByText('+ New product').click()
    for (const typed of ['N1', 'N', 'Cleaner']) {
      await page.keyboard.type(typed)
      await page.keyboard.press('Enter')
    }
    expect([await focused(), await text(page, '#npMsg')]).toEqual(['np_category', ''])
    await page.getByText('Create product').click()
    await settles(() => page.locator('#d_part').inputValue()).toBe('N1')
    expect([await texts(page, '#rows td:first-child'), (await stored('N1')).description]).toEqual([
      ['ELSEWHERE', 'N1'],
      'Cleaner',
    ])
  })

  test('is left by Back or by Cancel tapped twice, and the catalogue stays', async () => {
    await aList('Standard')
    const page = await open()
    const opened = () => page.evaluate(() => [document.querySelectorAll('.modal.on').length, history.state?.rnLayer])
    for (const leave of [
      () => page.evaluate(() => history.back()),
      () => page.locator('#productDialog [data-back]').dblclick(),
    ]) {
      await page.getByText('+ New product').click()
      expect(await opened()).toEqual([1, 1])
      await leave()
      await settles(opened).toEqual([0, undefined])
      await page.waitForTimeout(100)
      expect(page.url()).toContain('catalog.html')
    }
  })

  test('is told what its number means, and finished by a second press when only half of it was written', async () => {
    await aList('Standard')
    for (const part of ['B5', '0B5']) await aProduct(part)
    for (const part of ['K9-1', 'K9-4']) await aProduct(part, { part_short: 'K9' })
    const page = await open()
    await page.getByText('+ New product').click()
    await page.locator('#np_part_short').fill('k9 -1')
    expect(await texts(page, '#npWarn p')).toEqual([expect.stringContaining('That is its own part number')])
    await page.locator('#np_part_no').fill('00b5')
    await page.locator('#np_part_short').fill('k9')
    expect(await texts(page, '#npWarn p')).toEqual([
      'Zero-stripped twin of 0B5, B5. That is allowed, and sometimes correct — 0B5 and B5 are two products — but part matching will only ever answer on the exact spelling.',
      'k9 already resolves to K9-1. Products can share it: it finds the first of them by part number. With other leading zeros it finds nothing.',
    ])
    await page.locator('#np_part_no').fill('b5')
    await page.getByText('Create product').click()
    expect([await texts(page, '#npWarn p'), await text(page, '#npMsg')]).toEqual([
      [expect.stringMatching(/^B5 already exists/), expect.anything()],
      'That exact part number already exists.',
    ])

    await page.locator('#np_part_no').fill('00b5')
    await page.getByLabel('Price on Standard').fill('7')
    let broken = true
    site.line.by(async (call, pass) => (broken && writes(call, 'rn_price_list_items') ? undefined : pass()))
    await page.getByText('Create product').click()
    await settles(() => text(page, '#npMsg')).toMatch(
      /^Product created, but the prices failed: .+ Add them from the detail panel\.$/,
    )
    expect(await text(page, '#count')).toContain('5 of 5')
    broken = false
    await page.getByText('Create product').click()
    await settles(() => page.locator('#d_part').inputValue()).toBe('00b5')
    expect(
      await site.backend.sql(
        'select part_no, price::float from rn_price_list_items i join rn_products p on p.id = product_id where p.distributor_id = $1',
        [distributor],
      ),
    ).toEqual([{ part_no: '00b5', price: 7 }])
  })
})

test('whoever is no admin reads everything and changes nothing', async () => {
  const territory = await aTerritory(site.backend, distributor)
  const [carried, other] = [await aList('Standard'), await aList('Fleet')]
  const product = await aProduct('<b>12</b>', { description: '<img src=x onerror=alert(1)>', contains_raw: '115/203' })
  for (const list of [carried, other]) await aPrice(list, product, 3)
  await aRow(site.backend, 'rn_territory_price_lists', {
    distributor_id: distributor,
    territory_id: territory.id,
    price_list_id: carried.id,
  })
  const rep = await site.backend.login({ role: 'fieldhand', distributor_id: distributor, territory_id: territory.id })
  const page = await open(rep)
  expect(await text(page, '#who')).toBe(`${rep.email} Fieldhand · read-only`)
  expect(await page.locator('#stockLink').getAttribute('href')).toBe(`stock.html?t=${territory.id}`)
  expect(await text(page, '#rows')).toBe('<b>12</b> <img src=x onerror=alert(1)> 115/203')
  await page.locator('#rows tr').click()
  await page.locator('#prices input').first().waitFor()
  expect((await texts(page, '#prices .line > span'))[0]).toBe('Fleet · not known here')
  await page.locator('#kit', { hasNotText: 'opening' }).waitFor()
  expect(await page.locator('#form :is(input, select):enabled').count()).toBe(0)
  expect(
    await page
      .locator('a, button')
      .filter({ hasText: /Save|Export|Import|New|Add/ })
      .filter({ visible: true })
      .count(),
  ).toBe(0)
})

test('thousands of products are listed, searched and walked like a few', async () => {
  await site.backend.sql(
    `insert into rn_products (distributor_id, part_no, description)
    select $1, 'P' || lpad(n::text, 4, '0'), repeat('Long words ', n % 30) || n from generate_series(1, 5200) n`,
    [distributor],
  )
  const page = await open(admin, tablet)
  await pricesCame(page)
  expect(await text(page, '#count')).toBe('5200 of 5200 — 0 kits · only the first 5000 are shown — narrow the search')
  const inView = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('#rows tr')]
        .filter(line => {
          const { top, bottom } = line.getBoundingClientRect()
          return bottom > 200 && top < innerHeight
        })
        .map(line => line.querySelector('b')!.textContent),
    )
  await settles(async () => {
    await page.evaluate(async () => {
      document.querySelector('#list .gap:last-child')!.scrollIntoView({ block: 'end' })
      await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
    })
    return (await inView()).at(-1)
  }).toBe('P5000')
  // Scrolling up over rows that were never drawn, so their heights are unknown: nothing may jump.
  const jumps: number[] = []
  for (let i = 0; i < 30; i++) {
    const jump = await page.evaluate(async () => {
      const line = [...document.querySelectorAll('#rows tr')].find(one => one.getBoundingClientRect().top > 150)!
      const { top } = line.getBoundingClientRect()
      scrollBy(0, -300)
      await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
      return line.getBoundingClientRect().top - top - 300
    })
    if (Math.abs(jump) > 1) jumps.push(jump)
  }
  expect(jumps).toEqual([])
  await page.locator('#search').fill('P2500')
  expect(await inView()).toEqual(['P2500'])
  await choose(page, 'P2500')
  await page.locator('#search').fill('')
  // Rows that are drawn late may still move the button, so it is clicked without a pointer.
  const back = page.getByText('Back to the list')
  await back.scrollIntoViewIfNeeded()
  await back.dispatchEvent('click')
  await settles(inView).toContain('P2500')
})

describe('a special order', () => {
  async function bare(): Promise<{ page: Page; store: string }> {
    const store = await aStore(site.backend, await aTerritory(site.backend, distributor), { name: 'Alder Ford' })
    const page = await barePage(site, await device({ who: admin }))
    return { page, store: String(store.id) }
  }
  const raise = (page: Page, store: string, part_no: string, rest = {}) =>
    inPage(
      page,
      async ({ client, session }, given) => {
        await session.rnLoadCanon(client)
        return session.rnRaiseSpecialOrder(client, given)
      },
      { distributor_id: distributor, account_id: store, part_no, qty: 2, requested_by: admin.id, ...rest },
    )

  test('is raised once for a part and a call, however the part is written', async () => {
    const product = await aProduct('K7-5', { part_short: 'K7', description: 'Cleaner' })
    const { page, store } = await bare()
    expect(await raise(page, store, ' 0K7 ', { qty: '0.5', note: '  ' })).toMatchObject({
      ok: true,
      product: { id: product.id },
      row: {
        part_no: '0K7',
        product_id: product.id,
        description: 'Cleaner',
        qty: 0.5,
        note: null,
        status: 'requested',
      },
    })
    expect(await raise(page, store, 'k7-5')).toMatchObject({ ok: false, dup: { part_no: '0K7', status: 'requested' } })
    expect(await raise(page, store, 'Z9')).toMatchObject({
      ok: true,
      product: null,
      row: { part_no: 'Z9', product_id: null, description: null },
    })
    await site.backend.sql(
      `update rn_special_orders set approved_at = now(), fulfilled_at = now() where part_no = '0K7'`,
    )
    expect(await raise(page, store, 'K7')).toMatchObject({ ok: true })
    await site.line.cut()
    expect(await raise(page, store, 'K11')).toEqual({ ok: false, offline: true })
    await site.line.mend()
  })

  test('is changed or withdrawn while it waits', async () => {
    const { page, store } = await bare()
    const order = (await raise(page, store, 'K7', { needed_by: '2026-10-01' })).row!
    const edit = () => inPage(page, ({ client, session }, given) => session.rnEditSpecialOrder(client, given), order)
    const [many, needed, note] = ['qty', 'needed', 'note'].map(name => page.locator(`#rnSoEdit [name=${name}]`))
    const message = () => text(page, '#rnSoEdit .msg')
    const saving = edit()
    await many!.fill('0')
    await page.getByText('Save', { exact: true }).click()
    expect(await message()).toBe('How many has to be more than none. To take the request back, withdraw it.')
    await many!.fill('5012345678900')
    await page.getByText('Save', { exact: true }).click()
    expect(await message()).toBe('5012345678900 on one order? Check the quantity.')
    await many!.fill('3')
    await needed!.fill('')
    await note!.fill(' blue one ')
    await page.getByText('Save', { exact: true }).click()
    expect(await saving).toMatchObject({ saved: { qty: 3, needed_by: null, note: 'blue one' } })

    const leaving = edit()
    await page.getByText('Withdraw request').click()
    await page.keyboard.press('Escape')
    expect(await leaving).toBe(null)

    const late = edit()
    await site.backend.sql('update rn_special_orders set approved_at = now() where id = $1', [order.id])
    await many!.fill('9')
    await page.getByText('Save', { exact: true }).click()
    await settles(message).toBe(
      'It could not be changed — it may have been decided meanwhile. Reload to see where it stands.',
    )
    await page.getByText('Withdraw request').click()
    await page.getByText('Tap again to withdraw').click()
    await settles(message).toBe(
      'It could not be withdrawn — it may have been decided meanwhile. Reload to see where it stands.',
    )
    await site.backend.sql('update rn_special_orders set approved_at = null where id = $1', [order.id])
    let lost = true
    site.line.by(async (call, pass) => {
      const reply = await pass()
      return lost && call.method === 'DELETE' ? undefined : reply
    })
    await page.getByText('Tap again to withdraw').click()
    await settles(message).toBe(
      'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    )
    lost = false
    await page.getByText('Tap again to withdraw').click()
    expect(await late).toEqual({ withdrawn: true })
    expect(await site.backend.sql('select id from rn_special_orders where id = $1', [order.id])).toEqual([])
  })
})

test('a product that was just made shows, though the list could not be read again', async () => {
  await aList('Standard')
  await aProduct('A1')
  const page = await open()
  await pricesCame(page)
  await copied(page)
  await page.getByText('+ New product').click()
  await page.locator('#np_part_no').fill('N1')
  site.line.by(async (call, pass) => (call.method === 'GET' ? undefined : pass()))
  await page.getByText('Create product').click()
  await settles(() => page.locator('#d_part').inputValue()).toBe('N1')
  expect(await texts(page, '#rows td:first-child')).toEqual(['A1', 'N1'])
})
