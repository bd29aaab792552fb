// The Incentives card: a grid is built from the price list, typed into like a spreadsheet, and never shows what could not be read as nothing.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { pressAsInSafari, settles, tablet } from './kit.ts'
import { gate, holding, losing, refusing, writes } from './line.ts'

const { site, open: openPage } = frame()
const now = '2026-10-09T09:00'

let store: Row
let rep: Login

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: store.distributor_id, account_id: store.id, ...values })
const person = (name: string, kind = 'technician') => add('rn_account_employees', { name, kind })
const text = (page: Page, selector: string) => words(page, `#cardSpiff ${selector}`)

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, String(distributor_id))
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  store = await aStore(site.backend, territory, { name: 'Birch Auto' })
  for (const [part_no, oem] of [
    ['A', null],
    ['B', 'Motorcraft'],
  ]) {
    await aRow(site.backend, 'rn_products', { distributor_id, part_no, oem })
    await add('rn_account_products', { part_no, active: true, tech_incentive: 5, sort: oem ? 1 : 0 })
  }
  for (const [colour, unit_value, method, funded_by] of [
    ['black', 0.5, 'cash', 'account'],
    ['orange', 0.25, 'cash', 'account'],
    ['red', 1, 'card', 'oem'],
  ])
    await add('rn_spiff_rates', { account_id: null, colour, unit_value, method, funded_by })
})

async function open(): Promise<Page> {
  const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now })
  await page.locator('#cardSpiff h2').click()
  return page
}

test('on a slow line the card keeps its place, and nothing below it moves as it fills', async () => {
  const late = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rn_spiff_week')) await late.opened
    return pass()
  })
  const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now })
  await page.locator('#v-detail.on').waitFor()
  const top = () => page.locator('#cardEquip').evaluate(card => card.getBoundingClientRect().top)
  const before = await top()
  expect(await text(page, '#spiffSub')).toBe('Reading…')
  late.open()
  await settles(() => text(page, '#spiffSub')).toBe('Nothing billed or paid by bank through this system yet.')
  expect(await top()).toBe(before)
})

test('a grid is built once, and typed into by keys', async () => {
  for (const name of ['Al', 'Bo', 'Cy']) await person(name)
  const page = await open()
  await settles(() => text(page, '#spBuild')).toMatch(
    /Technicians By service — 2 columns A, B By spiff amount — 2 columns \$5\.00, \$5\.00 Ford Technicians also get BLK\/PLT, ORG\/GRN, Ford tok — this account carries Ford parts\. Build the grid$/,
  )
  // Without a grid, the counts of a report could be neither shown nor saved. So no report is taken yet.
  expect(await page.locator('#spiffDrop').isVisible()).toBe(false)
  expect(await page.locator('[name=shape_technician]:checked').getAttribute('value')).toBe('band')
  // The columns are saved, but the answer is lost.
  site.line.by(losing('rn_account_spiff_columns'))
  await page.locator('#spBuildGo').click()
  await page.locator('#spiffMsg.msg:not(.busy):not(:empty)').waitFor()
  site.line.by()
  await page.locator('#spBuildGo').click()
  const technicians = page.locator('#cardSpiff [data-group=technician]')
  await technicians.locator('h3 button').click()
  await settles(() => technicians.locator('.col .name').allInnerTexts()).toEqual([
    'BLK/PLT ·',
    'ORG/GRN ·',
    '$5.00',
    'Ford tok',
    '$5.00 Ford',
  ])
  expect(await technicians.locator('.sub').innerText()).toContain(
    'Tokens are cash at the shelf, except Ford tok: those go on the card.',
  )

  const boxes = technicians.locator('tbody input')
  /** The place of the focused box, as row and column. */
  const at = async () => {
    const place = await boxes.evaluateAll(all => all.indexOf(document.activeElement as HTMLInputElement))
    return [Math.floor(place / 5), place % 5]
  }
  const keys = async (...names: string[]) => {
    for (const name of names) await page.keyboard.press(name)
    return at()
  }
  await boxes.first().focus()
  // After some Tabs, Enter goes on in the next row, below the box where the Tabs began. An arrow key ends such a run, and never changes a figure.
  expect(await keys('4', 'Tab', 'Tab', '2', 'Enter')).toEqual([1, 0])
  expect(await keys('Enter', 'Enter', 'ArrowLeft', 'ArrowDown')).toEqual([2, 0])
  expect(await keys('Tab', 'Tab', 'ArrowUp', 'Enter')).toEqual([2, 2])
  expect(await keys('Tab', 'Enter')).toEqual([2, 2])
  // A run of Tabs that goes past the end of its row begins anew in the next row, and Enter goes on below its first box there.
  expect(await keys('ArrowUp', 'ArrowUp', 'ArrowRight', 'Tab', 'Tab', 'Tab', 'Enter')).toEqual([2, 0])
  // Tab leads from the end of a row to the next person, and Shift+Tab back: a number typed on a button between them would be lost.
  expect(await keys('Shift+Tab')).toEqual([1, 4])
  expect(await keys('Tab', 'Shift+Enter', 'Shift+Enter')).toEqual([0, 0])
  // A box that has the tablet's own keypad takes the same keys.
  await boxes.first().evaluate(box => (box.dataset.rnKeypad = ''))
  expect(await keys('ArrowUp', 'Shift+Enter')).toEqual([0, 0])
  expect(await keys('ArrowRight', 'ArrowRight', 'ArrowRight', '3')).toEqual([0, 3])
  await settles(() => text(page, '#spiffMsg')).toBe('this entry $15.00 · cash $2.00 · card $13.00')
  expect(await text(page, '#spPot_technician')).toBe('Spiff $10.00 OEM -$3.00')
  expect((await technicians.locator('tbody tr').first().locator('td.n').allInnerTexts()).join(' ')).toBe(
    '$2.00 — $10.00 $3.00 — $2.00 $13.00 $15.00',
  )

  await technicians.getByPlaceholder('Find a person').fill('b')
  await settles(() => text(page, '#spNote_technician')).toBe(
    '1 shown, 2 hidden — the totals below still count everybody.',
  )
  await technicians.locator('[data-pay]').selectOption('card')
  await settles(() => text(page, '#spiffMsg')).toBe('this entry $15.00 · cash $0.00 · card $15.00')
  // The grid was redrawn, and still shows only the person who was searched for.
  expect(await technicians.locator('tbody tr:visible').count()).toBe(1)
  expect(await technicians.locator('tfoot td').last().innerText()).toBe('$15.00')
  // Somebody else has changed how technicians are paid, and the second person to choose is told.
  await site.backend.sql(`update rn_account_settings set spiff_pay_technician = 'cash' where account_id = $1`, [
    store.id,
  ])
  await technicians.locator('[data-pay]').selectOption('')
  await settles(() => words(page, '#rnSayText')).toContain('It reads “Pay: cash only”')
  await page.locator('#rnSayOk').click()
  await technicians.locator('[data-pay]').selectOption('card')
  await settles(() => text(page, '#spiffMsg')).toBe('this entry $15.00 · cash $0.00 · card $15.00')
  // When the choice is made with keys, it is saved once, as the list is left.
  const written: string[] = []
  site.line.by((call, pass) => {
    if (writes(call, 'rn_account_settings')) written.push(call.path)
    return pass()
  })
  await technicians.locator('[data-pay]').focus()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Tab')
  await settles(() => text(page, '#spiffMsg')).toBe('this entry $15.00 · cash $15.00 · card $0.00')
  await technicians.locator('[data-pay]').focus()
  for (const key of ['ArrowUp', 'ArrowUp', 'Tab']) await page.keyboard.press(key)
  await settles(() => text(page, '#spiffMsg')).toBe('this entry $15.00 · cash $2.00 · card $13.00')
  expect(written).toHaveLength(2)
})

test('an amount as a heading follows its rate, and only headings that somebody has typed count in the question before a rebuild', async () => {
  await person('Bo')
  const page = await open()
  await page.locator('#spBuildGo').click()
  await page.locator('#cardSpiff [data-group=technician] h3 button').waitFor()
  // Up to version 1.3.1, the heading stayed behind when the rate was changed.
  await site.backend.sql(
    `update rn_account_spiff_columns set label = '$4.00 Ford' where label = '$5.00 Ford' and account_id = $1`,
    [store.id],
  )
  await page.reload()
  await page.locator('#cardSpiff h2').click()
  for (const group of ['advisor', 'technician'])
    await page.locator(`#cardSpiff [data-group=${group}] h3 button`).click()
  const question = async () => {
    await page.locator('#spRebuild').click()
    const asked = await words(page, '#rnConfirmText')
    await page.locator('#rnConfNo').click()
    return asked
  }
  const saved = 'Payouts already saved are NOT affected — a saved line carries its own rate.'
  const shape = 'Its 5 columns are replaced and you choose the shape again.'
  expect(await question()).toBe(`${shape} ${saved}`)

  const change = async (heading: string, box: string, value: string) => {
    await page.locator('#cardSpiff th.col button', { hasText: heading }).click()
    await page.locator(box).fill(value)
    await page.locator('#spopDone').click()
    await settles(() => page.locator('#spiffPop').isVisible()).toBe(false)
  }
  const headings = () => page.locator('#cardSpiff th.col .name').allInnerTexts()
  await change('$4.00 Ford', '#spopRate', '6')
  expect(await headings()).toContain('$6.00 Ford')
  expect(await question()).toBe(`${shape} ${saved}`)
  await change('$6.00 Ford', '#spopName', 'Brakes')
  await change('Brakes', '#spopRate', '7')
  expect(await headings()).toContain('Brakes')
  expect(await question()).toBe(`${shape} 1 heading you typed will be lost. ${saved}`)
})

test('a technician’s box stands below its own heading, and brings all of that into view', async () => {
  await person('Bo')
  for (const [ord, label] of [
    'Fuel service',
    'Coolant flush',
    'Brake fluid',
    'Power steering',
    'Trans service',
  ].entries())
    await add('rn_account_spiff_columns', { staff_group: 'technician', rate: 5 + ord, label, ord })
  const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now, ...tablet })
  await page.locator('#cardSpiff h2').click()
  await page.locator('#cardSpiff [data-group=technician] h3 button').click()
  await page.locator('#spGrid_technician input').first().focus()
  for (let nth = 0; nth < 5; nth++) {
    const seen = await page.evaluate(place => {
      const grid = document.getElementById('spGrid_technician')!
      const { left, right } = grid.querySelectorAll('.col')[place]!.getBoundingClientRect()
      const names = grid.querySelector('tbody th')!.getBoundingClientRect().right
      const word = document.createRange()
      word.selectNodeContents(grid.querySelectorAll('.col .name')[place]!)
      return {
        isIn: left >= names - 1 && right <= grid.getBoundingClientRect().right + 1,
        off: Math.round(word.getBoundingClientRect().left - document.activeElement!.getBoundingClientRect().left),
      }
    }, nth)
    expect(seen, `box ${nth}`).toEqual({ isIn: true, off: 0 })
    await page.keyboard.press('Tab')
  }
})

test('a week that could not be read takes no counts, and shows when it can be', async () => {
  const bo = await person('Bo')
  const column = await add('rn_account_spiff_columns', { staff_group: 'technician', rate: 5 })
  const run = await add('rn_spiff_runs', { run_date: '2026-10-09', week_ending: '2026-10-09' })
  await add('rn_spiff_lines', {
    run_id: run.id,
    employee_id: bo.id,
    payee_name: 'Bo',
    staff_group: 'technician',
    payout_type: 'Spiff',
    column_id: column.id,
    qty: 2,
    paid: 10,
  })
  const document = await aDocument(site.backend, store, { status: 'signed' })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id: store.distributor_id,
    invoice_id: document.id,
    part_no: 'A',
    qty: 1,
    unit_incentive: 25,
  })

  await site.backend.sql("update rn_invoices set document_no = 'N-1' where id = $1", [document.id])

  site.line.by(refusing('rpc/rn_spiff_week'))
  const page = await open()
  await settles(() => text(page, '#spiffWeekNote')).toBe("Could not read this week's counts: out of order")
  expect(await page.locator('#spiffBody input, #spiffSave:visible').count()).toBe(0)
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await page.locator('#cardSpiff [data-group=technician] h3 button').click()
  await settles(() => page.locator('#spiffBody td input').inputValue()).toBe('2')

  await settles(() => text(page, '#spiffSub')).toMatch(
    /^Spiff collected \$25\.00 · paid by bank \$10\.00 \$15\.00 in the pot — on 1 document submitted or signed · which documents · last paid 10\/09\/2026$/,
  )
  await page.getByRole('button', { name: 'which documents' }).click()
  const count = page.locator('#spiffBody td input')
  const saving = gate()
  site.line.by(holding(saving))
  await page.locator('#potDocList [data-outside]').check()
  await count.fill('1')
  await settles(() => text(page, '#spiffMsg')).toMatch(/^this entry \$5/)
  saving.open()
  await settles(() => text(page, '#spiffMsg')).toBe('N-1 is left out of the pot — its spiff was paid before Fieldhand.')
  // Whoever types a count meanwhile goes on in its box.
  await page.keyboard.type('0')
  expect(await count.inputValue()).toBe('10')
  await count.fill('2')
  expect(await text(page, '#spiffSub')).toMatch(
    /\$10\.00 paid beyond it · 1 paid out before Fieldhand \(\$25\.00\), left out/,
  )

  // A retired person stays on the grid with this week's counts.
  await pressAsInSafari(page)
  await page.locator('#cardSpiff [data-act=retire]').click()
  await page.locator('#removeOk').click()
  await page.locator('#cardSpiff tr.retired [data-act=back]').waitFor()
  expect(await page.locator('#spiffBody td input').inputValue()).toBe('2')
})
