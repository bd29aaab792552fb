// A territory's year against its quotas. Weeks end on Friday; fiscal 2026 begins with the one that ends on 11/7/2025.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { phone, settles, sheetsOf } from './kit.ts'
import { gate, holding, losing, refusing } from './line.ts'
import { workbook, type Cells } from './workbook.ts'

const { site, open } = frame()

let north: Row
let rep: Login, admin: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend)
  await aGrant(backend, distributor_id, 'distributor_admin', 'set_quotas')
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  admin = await backend.login({ role: 'distributor_admin', distributor_id })
})

const aWeek = (week_ending: string, values: Row) =>
  aRow(site.backend, 'rn_sales_weeks', {
    distributor_id: north.distributor_id,
    territory_id: north.id,
    week_ending,
    source: 'typed',
    ...values,
  })
const aPlan = (values: Row = {}) =>
  aRow(site.backend, 'rn_sales_plans', {
    distributor_id: north.distributor_id,
    territory_id: north.id,
    fiscal_year: 2026,
    first_week_ending: '2025-11-07',
    quota: 520_000,
    ...values,
  })
const stored = () =>
  site.backend.sql(
    `select to_char(week_ending, 'MM-DD') as week, sales::float, oem_sales::float, source from rn_sales_weeks
     where territory_id = $1 order by week_ending`,
    [north.id],
  )

const openAs = async (who: Login, day = '2025-12-01') => {
  page = await open(`dashboard.html?t=${north.id}`, { who, now: `${day}T09:00` })
}
const box = (week: string, kind = 'sales') => page.locator(`[data-week="${week}"][data-kind=${kind}]`)
const counts = (week: string) => words(page, `[data-id="${week}"] td:nth-child(4)`)
const message = () => page.locator('#wkMsg').innerText()

test('a typed figure keeps its neighbour, whatever could be read, and how quickly both are typed', async () => {
  await aPlan()
  await aWeek('2025-11-14', { oem_sales: 300 })
  site.line.by(refusing('rn_sales_weeks'))
  await openAs(rep)
  await box('2025-11-14').fill('2500')
  expect(await words(page, '#quotaUnread')).toBe('Could not read the typed weeks, so these figures are short.')
  await page.keyboard.press('Enter')
  await settles(message).toBe('Saved $2,500.00 for the week ending 11/14/2025.')
  site.line.by()
  await page.reload()
  await settles(() => box('2025-11-14').inputValue()).toBe('2500.00')
  expect(await box('2025-11-14', 'oem_sales').inputValue()).toBe('300.00')

  // The first figure is still being saved when the second one is typed.
  const held = gate()
  site.line.by(holding(held))
  await box('2025-11-21').fill('1000')
  await box('2025-11-21', 'oem_sales').fill('40')
  await box('2025-11-28').focus()
  held.open()
  await settles(message).toBe('Saved $40.00 OEM for the week ending 11/21/2025.')
  expect(await words(page, '[data-id="2025-11-21"]')).toBe('11/21/2025 — $1,000.00 typed — $40.00 typed $3,500')

  // Somebody goes back to a box whose figure is still being saved, and types another one.
  const late = gate()
  site.line.by(holding(late))
  await box('2025-12-05').fill('1000')
  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowUp')
  late.open()
  await settles(message).toBe('Saved $1,000.00 for the week ending 12/05/2025.')
  await page.keyboard.type('25')
  await page.keyboard.press('Enter')
  await settles(message).toBe('Saved $25.00 for the week ending 12/05/2025.')

  await box('2025-11-28').focus()
  await page.keyboard.type('-50')
  await page.keyboard.press('Enter')
  await settles(() => words(page, '#rnConfirm h2')).toBe(
    '-$50.00 for the week ending 11/28/2025 is negative. Keep it? (A week of net credits can be.)',
  )
  await page.getByRole('button', { name: 'Cancel' }).click()
  await settles(() => box('2025-11-28').inputValue()).toBe('')

  // What is no figure stays in its box, too, and is named.
  await box('2025-11-28').fill('12+3')
  await page.keyboard.press('Enter')
  await settles(message).toBe(
    'The figure for the week ending 11/28/2025 can’t be read. Type it again, or empty its box.',
  )
  expect(await box('2025-11-28').inputValue()).toBe('12+3')

  // Without signal, the figure stays in its box. It is saved when the box is left again.
  await site.line.cut()
  await box('2025-11-28').fill('700')
  await page.keyboard.press('Enter')
  await settles(message).toMatch(/^No answer, .* in the box for the week ending 11\/28\/2025 again/)
  await site.line.mend()
  await box('2025-11-28').focus()
  await page.keyboard.press('Enter')
  await settles(message).toBe('Saved $700.00 for the week ending 11/28/2025.')
  await box('2025-11-21').fill('')
  await page.keyboard.press('Enter')
  await settles(message).toBe('Week ending 11/21/2025: figure cleared — it follows the app again.')
  await box('2025-11-28').fill('')
  await page.keyboard.press('Enter')
  await settles(message).toBe('Week ending 11/28/2025: figure cleared — it follows the app again.')
  expect(await stored()).toEqual([
    { week: '11-14', sales: 2500, oem_sales: 300, source: 'typed' },
    { week: '11-21', sales: null, oem_sales: 40, source: 'typed' },
    { week: '12-05', sales: 25, oem_sales: null, source: 'typed' },
  ])
})

test('choosing another territory asks about unsaved figures as a link does, and the list names the territory that stays', async () => {
  const south = await aTerritory(site.backend, north.distributor_id, { name: 'South' })
  await aPlan()
  await openAs(admin)
  await page.goto(`dashboard.html?t=${north.id}&y=2026`)
  await box('2025-11-14').waitFor()
  site.line.by(refusing('rn_sales_weeks', 'POST'))
  await box('2025-11-14').fill('2500')
  await page.keyboard.press('Enter')
  await settles(message).toContain('Could not save the week ending 11/14/2025: ')
  const showing = page.getByLabel('Showing')
  for (const [answer, id] of [
    ['Keep working', north.id],
    ['Leave without saving', south.id],
  ] as const) {
    await showing.selectOption('Territory South')
    await page.getByRole('button', { name: answer }).click()
    await page.waitForURL(`**/dashboard.html?t=${id}&y=2026`)
    await settles(() => showing.inputValue()).toBe(id)
  }
})

/** 52 weeks from 11/7/2025 with these sales; nobody has filled in the others. */
function trackingBook(sales: Record<number, number>): Buffer {
  const firstDay = 45_968
  const goals = [520_000, 114_400, 135_200, 135_200, 135_200]
  const blank = Array<null>(7).fill(null)
  const rows: Cells = Array.from({ length: 60 }, (_, i) => {
    const week = i - 7
    const line =
      week === -1 ? ['Date', 'Weekly Sales'] : week >= 0 && week < 52 ? [firstDay + 7 * week, sales[week] ?? 0] : []
    return [line[0] ?? null, ...blank.slice(1), line[1] ?? null, goals[i] ?? null]
  })
  return workbook({ Notes: [['Date']], Sales: rows })
}
const drop = (sales: Record<number, number>) =>
  page
    .locator('#bookFile')
    .setInputFiles({ name: 'North.xlsx', mimeType: 'application/octet-stream', buffer: trackingBook(sales) })

test('a tracking workbook sets up the year and speaks for its weeks, but not for those that somebody typed', async () => {
  const store = await aStore(site.backend, north)
  const at = '2025-11-05T16:00:00Z'
  const invoice = await aDocument(site.backend, store, {
    week_ending: '2025-11-07',
    status: 'signed',
    signed_at: at,
    signed_on_paper: true,
    delivered_at: at,
  })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id: north.distributor_id,
    invoice_id: invoice.id,
    part_no: 'A',
    qty: 1,
    unit_price: 900,
  })
  await openAs(admin)
  await settles(() => words(page, '#quotaNote h2')).toBe('No quotas entered yet')
  await drop({ 1: 20_000 })
  await settles(() => words(page, '#bookSays')).toContain(
    'the quotas are entered as fiscal 2026, starting the week ending 11/07/2025, with the usual bonus rates — check them under Quotas… afterwards; 1 week written.',
  )
  expect(await words(page, '#bookSays')).toContain(
    'Goals on the sheet: quota $520,000, bonus quota —, OEM —, split 22 / 26 / 26 / 26%.',
  )
  expect(await stored()).toEqual([])
  await page.getByRole('button', { name: 'Bring it in', exact: true }).click()
  await settles(() => words(page, '#topMsg')).toBe(
    'Brought in 1 week and the quotas for fiscal 2026. Weeks from the workbook say “workbook” under the figure they count as.',
  )
  expect(await Promise.all(['2025-11-07', '2025-11-14', '2025-11-21'].map(counts))).toEqual([
    '— in the workbook',
    '$20,000.00 workbook',
    '—',
  ])

  await box('2025-11-07').fill('3000')
  await page.keyboard.press('Enter')
  await settles(() => counts('2025-11-07')).toBe('$3,000.00 typed')
  await box('2025-11-07').fill('')
  await page.keyboard.press('Enter')
  await settles(() => counts('2025-11-07')).toBe('— in the workbook')

  await box('2025-11-14').fill('21000')
  await page.keyboard.press('Enter')
  await settles(() => counts('2025-11-14')).toBe('$21,000.00 typed')
  // The corrected figure of 11/14 still includes the week before, which so has none of its own.
  expect(await counts('2025-11-07')).toBe('— in the workbook')
  await drop({ 1: 20_000 })
  await settles(() => words(page, '#bookSays')).toContain('1 week you typed here is kept as typed: 11/14.')
  expect(await page.getByRole('button', { name: 'Bring it in', exact: true }).isDisabled()).toBe(true)
})

test('a figure on the workbook that nobody can read leaves the stored one', async () => {
  for (const [week_ending, sales] of [
    ['2025-11-07', 100],
    ['2025-11-14', 200],
    ['2025-11-21', 300],
  ])
    await aRow(site.backend, 'rn_sales_weeks', {
      distributor_id: north.distributor_id,
      territory_id: north.id,
      week_ending,
      sales,
      source: 'import',
    })
  await openAs(admin)
  const week = (day: number, sales: Cells[0][0], oem: Cells[0][0] = null): Cells[0] =>
    Object.assign(Array<Cells[0][0]>(16).fill(null), { 0: day, 7: sales, 15: oem })
  const heading = Object.assign(week(0, 'Weekly Sales'), { 0: 'Date' })
  const rows = [heading, week(45_968, '12,50'), week(45_975, '1.2.3', 40), week(45_982, 350)]
  // Before the area shows, nobody can hand over a workbook.
  await page.locator('#bookDrop').waitFor()
  await page.locator('#bookFile').setInputFiles({ name: 'North.xlsx', mimeType: '', buffer: workbook({ Sales: rows }) })
  await settles(() => words(page, '#bookSays')).toContain("2 cells can't be read, row 2: 12,50; row 3: 1.2.3")
  await page.getByRole('button', { name: 'Bring it in', exact: true }).click()
  await settles(() => words(page, '#topMsg')).toContain('Brought in 2 weeks')
  expect((await stored()).map(({ sales, oem_sales }) => [sales, oem_sales])).toEqual([
    [100, null],
    [200, 40],
    [350, null],
  ])
})

test('a year is set up once, however often it is sent, and a change leaves what another device has changed', async () => {
  await openAs(admin)
  await page.getByRole('button', { name: 'Set up fiscal 2026' }).click()
  const field = (name: string) => page.locator(`#plan [name=${name}]`)
  expect(await field('first_week_ending').inputValue()).toBe('2025-11-07')
  await field('first_week_ending').fill('2025-11-11')
  await field('quota').fill('400000')
  await field('quarter_4').fill('25')
  await page.getByRole('button', { name: 'Save' }).click()
  await settles(() => words(page, '#planMsg')).toBe('The four quarters come to 99%, not 100%.')
  await field('quarter_4').fill('26')
  site.line.by(losing('rn_sales_plans'))
  await page.getByRole('button', { name: 'Save' }).click()
  await settles(() => words(page, '#planMsg')).toContain('nothing is written twice')
  site.line.by()
  await page.getByRole('button', { name: 'Save' }).click()
  await settles(() => words(page, '#topMsg')).toBe(
    'Saved the quotas for fiscal 2026. The first week ending was moved to 11/14/2025, the day the week ends on here.',
  )

  await page.getByRole('button', { name: 'Quotas…' }).click()
  // A typing error leaves the stored goal and the stored rate as they are.
  for (const name of ['quota', 'q_bonus_rate']) {
    const was = await field(name).inputValue()
    await field(name).press('End')
    await page.keyboard.type('-')
    await page.getByRole('button', { name: 'Save' }).click()
    await settles(() => words(page, '#planMsg')).toMatch(/ can’t be read\. Type it again, or empty its box\.$/)
    await field(name).fill(was)
  }
  await site.backend.sql('update rn_sales_plans set bonus_quota = 450000 where territory_id = $1', [north.id])
  await field('quota').fill('410000')
  await page.getByRole('button', { name: 'Save' }).click()
  await settles(() => words(page, '#topMsg')).toBe('Saved the quotas for fiscal 2026.')
  await settles(() => words(page, '#standing')).toContain('Bonus quota $450,000')
  // The button proposes 2027. Somebody types 2028 there, and sets up 2027 after that.
  for (const [year, first] of [
    ['2028', '2027-11-12'],
    ['2027', '2026-11-13'],
  ] as const) {
    await page.getByRole('button', { name: 'Set up fiscal 2027' }).click()
    expect(await field('first_week_ending').inputValue()).toBe('2026-11-13')
    await field('fiscal_year').fill(year)
    await field('first_week_ending').fill(first)
    await page.getByRole('button', { name: 'Save' }).click()
    await settles(() => words(page, '#topMsg')).toContain(`Saved the quotas for fiscal ${year}.`)
  }
  const plans = await site.backend.sql(
    'select fiscal_year, quota::float from rn_sales_plans where territory_id = $1 order by 1',
    [north.id],
  )
  expect(plans).toEqual([
    { fiscal_year: 2026, quota: 410_000 },
    { fiscal_year: 2027, quota: null },
    { fiscal_year: 2028, quota: null },
  ])

  // Each week belongs to one year.
  const begins = () =>
    site.backend.sql('select first_week_ending::text as first from rn_sales_plans where territory_id = $1 order by 1', [
      north.id,
    ])
  await page.getByRole('button', { name: 'Quotas…' }).click()
  await field('weeks').fill('53')
  await page.getByRole('button', { name: 'Save' }).click()
  await settles(() => words(page, '#rnConfirm')).toBe(
    'Move the next year, too? Then it begins where this one ends: fiscal 2028 with the week ending 11/19/2027. Cancel Move it',
  )
  await page.locator('#rnConfNo').click()
  expect(await words(page, '#planMsg')).toBe('Each week belongs to one year, so nothing was saved.')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#topMsg')).toBe('Saved the quotas for fiscal 2027.')
  expect(await begins()).toEqual([{ first: '2025-11-14' }, { first: '2026-11-13' }, { first: '2027-11-19' }])
})

test.each([
  ['2025-10-31', true, 'pays when the goal is reached'],
  ['2025-11-01', false, 'pays when the goal is reached'],
  ['2026-10-30', false, 'pays when the goal is reached'],
  ['2026-10-31', false, 'missed'],
])('on %s a year says whether it has begun, and what its goal pays', async (day, isAhead, pays) => {
  await aPlan()
  await openAs(rep, day)
  await page.locator('#standing').waitFor()
  expect((await words(page, '#quotaSub')).includes('It has not begun')).toBe(isAhead)
  expect(await words(page, '#standing .below small')).toBe(`0.5% of the year: $0 so far — ${pays}`)
})

test('a phone has every figure of the quarters within its screen', async () => {
  await aPlan({ bonus_quota: 600_000, oem_quota: 50_000 })
  await aWeek('2025-11-14', { sales: 130_600, oem_sales: 900 })
  page = await open(`dashboard.html?t=${north.id}`, { who: rep, now: '2025-12-01T09:00', ...phone })
  await page.locator('#numbers .narrow').first().waitFor()
  const beyondEdge = await page
    .locator('#numbers .narrow .scroll')
    .evaluateAll(tables => tables.map(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth))
  expect(beyondEdge).toEqual([0, 0, 0])
})

test('on paper a year says whose it is, and its sum stands below the last quarter alone', async () => {
  await aPlan()
  await openAs(rep)
  await page.locator('#quarters').waitFor()
  await page.addStyleTag({ content: '@media print { #numbers tbody tr { height: 60mm } }' })
  await page.evaluate(() => {
    window.RNPrintBridge = { print() {} }
  })
  await page.locator('#printQuotas').click()
  await page.emulateMedia({ media: 'print' })
  expect(await words(page, 'main')).toMatch(/^Sales Tracker — territory North The year against quota Fiscal 2026/)
  await page.emulateMedia({ media: null })
  const { on } = await sheetsOf(page, '#numbers .narrow tfoot td')
  expect(on[0]).toHaveLength(1)
})
