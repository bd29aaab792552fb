import { expect, test } from 'vitest'
import { aCall, aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { late, refusing } from './line.ts'

const { site, open } = frame()

test('what is thrown away is valued at the price that most stores pay, and stays on the sheet with its note', async () => {
  const { backend } = site
  const distributor_id = String((await aDistributor(backend)).id)
  const territory = await aTerritory(backend, distributor_id, { name: 'North' })
  const { id: product_id } = await aRow(backend, 'rn_products', {
    distributor_id,
    part_no: '109',
    description: 'Cleaner',
  })
  const lists: Row = {}
  for (const [name, price] of [
    ['East', 30],
    ['West', 18],
  ] as const) {
    lists[name] = (await aRow(backend, 'rn_price_lists', { distributor_id, name })).id
    await aRow(backend, 'rn_price_list_items', {
      price_list_id: lists[name],
      product_id,
      price,
      effective_from: '2020-01-01',
    })
  }
  const stores: Row[] = []
  for (const name of ['East', 'West', 'West']) {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, price_list_id: lists[name] })
    stores.push(store)
  }
  const [elsewhere] = stores as [Row]
  const { id: visit_id } = await aCall(backend, elsewhere, { visit_date: '2026-10-13', week_ending: '2026-10-16' })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: '109', product_id, ordered: 1 })
  const own = await aStore(backend, territory, { name: 'North Throw-away' })
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: own.id, internal_kind: 'writeoff' })

  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  const page = await open('visit.html', { who: rep, now: '2026-10-13T10:00' })
  const words = (selector: string) =>
    page
      .locator(selector)
      .innerText()
      .then(text => text.replace(/\s+/g, ' ').trim())
  const qty = page.getByLabel('Qty of 109')
  const note = page.getByLabel('Note on 109')
  // Without prices, a write-off can't be put onto paper. When it is opened again, the prices are read once more.
  site.line.by(refusing('rn_current_prices'))
  await page.locator('#throwBtn').click()
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#addPart').fill('109')
  await page.locator('#addQty').fill('1')
  await page.locator('#addBtn').click()
  await page.locator('#toSummary').click()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toBe(
    'Could not read the prices and account details for the invoice: the price list did not answer',
  )
  site.line.by()
  await page.locator('#crumbSum .toPick').click()
  // The call before this one is at a store that pays another price, whose list is still on its way.
  const prices = late(site.line, '/rn_current_prices')
  await page.locator(`#openList [data-open="${elsewhere.id}"]`).click()
  await prices.asked
  await page.locator('#v-sheet.on .toPick').first().click()
  await page.locator('#throwBtn').click()
  await page.locator('#v-sheet.on', { hasText: 'North Throw-away' }).waitFor()
  prices.land()
  await quiet(page)
  await qty.fill('2.5')
  await qty.blur()
  expect([await qty.inputValue(), await words('#sheetRows .value'), await words('#historyControls')]).toEqual([
    '3',
    '$54.00 $18.00 each',
    'Valued at the West price, without spiff.',
  ])
  expect([await words('#totSale'), await page.locator('#noSaleBtn').isVisible()]).toEqual(['$54.00 written off', false])
  await note.fill('dropped in the van')
  page.on('dialog', dialog => void dialog.accept())
  // The price list is refused once, and comes only after the sheet has opened.
  let isRefused = false
  site.line.by((call, pass) => {
    if (isRefused || !call.path.includes('rn_current_prices')) return pass()
    isRefused = true
    return refusing('rn_current_prices')(call, pass)
  })
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  await settles(() => note.inputValue()).toBe('dropped in the van')
  await settles(() => words('#historyControls')).toBe('Valued at the West price, without spiff.')
  expect([isRefused, await qty.inputValue(), await words('#sheetRows .value')]).toEqual([
    true,
    '3',
    '$54.00 $18.00 each',
  ])
  expect(await words('#sheetRows .part')).toMatch(/^109 Cleaner/)

  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
  expect(
    await backend.sql(
      'select part_no, ordered::float, note from rn_visit_lines where distributor_id = $1 and visit_id <> $2',
      [distributor_id, visit_id],
    ),
  ).toEqual([{ part_no: '109', ordered: 3, note: 'dropped in the van' }])

  // The reason can be saved before anybody knows the quantity.
  await qty.fill('')
  await page.locator('#saveVisit').click()
  // Until then, the message is that of the save before.
  await page.locator('#saveVisit:enabled').waitFor()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
  expect(await qty.inputValue()).toBe('')
  expect(await note.inputValue()).toBe('dropped in the van')

  // An OEM part is ordered in cases, and thrown away as it comes. Though no van carries it, nothing is requested.
  await backend.sql(`update rn_products set oem = 'OEM', case_qty = 24, special_order = true where id = $1`, [
    product_id,
  ])
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  await qty.fill('5')
  await page.locator('#toSummary').click()
  await settles(() => words('#sumRows .cases')).toBe('—')
  expect(await page.locator('#sumRows [data-box]').inputValue()).toBe('5')
  expect(await words('#sumRows .request')).toBe('')
})
