// Counting a van. It holds A 5 and B −3. C is on a store's shelf and has never moved. The distributor has called a count.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { copied, drop, quiet, settles, tablet } from './kit.ts'
import { gate, holding, late, refusing, writes } from './line.ts'

const { site, open } = frame()

let territory: Row
let van: Row
let admin: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend)
  territory = await aTerritory(backend, distributor_id, { name: '12' })
  van = await aVan(backend, territory)
  admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id: territory.id })
  const store = await aStore(backend, territory)
  for (const part_no of ['A', 'B', 'C', '0071', '71', 'D'])
    await aRow(backend, 'rn_products', { distributor_id, part_no, description: `Part ${part_no}` })
  await aRow(backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: 'c' })
  for (const [part_no, qty] of [
    ['A', 5],
    ['B', -3],
  ])
    await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty, reason: 'count' })
  await aRow(backend, 'rn_territory_counts', { distributor_id, territory_id: territory.id })
})

const words = (selector: string) => wordsOn(page, selector)
const row = (part: string) =>
  page.locator('#countRows tr', { has: page.locator('td:first-child', { hasText: new RegExp(`^${part}$`) }) })
const shows = (view: string) => page.locator(`#v-${view}.on`).waitFor()

async function startCount(figures: Record<string, string> = {}): Promise<void> {
  if (!page || page.isClosed())
    page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#countBtn').click()
  await shows('count')
  for (const [part, figure] of Object.entries(figures)) await row(part).locator('input').fill(figure)
}

async function post(): Promise<void> {
  await page.locator('#countPost').click()
  await page.locator('#rnConfYes').click()
}

const counts = () =>
  site.backend
    .sql('select notes from rn_stock_docs where location_id = $1', [van.id])
    .then(docs => docs.map(({ notes }) => notes))
const onHand = () =>
  site.backend
    .sql('select part_no, sum(qty)::float as n from rn_stock_moves where location_id = $1 group by 1', [van.id])
    .then(parts => Object.fromEntries(parts.map(({ part_no, n }) => [part_no, n])))
const moves = () =>
  site.backend.sql(
    `select part_no, qty::float, counted::float, expected::float from rn_stock_moves
  where location_id = $1 and stock_doc_id is not null order by part_no, created_at`,
    [van.id],
  )

/** The signal is lost while the count is posted. `arrives`: whether the count reaches the database before that. */
function goneWithSheet(arrives: boolean): void {
  let isGone = false
  site.line.by(async ({ method, path }, pass) => {
    const isSheet = method === 'POST' && path.endsWith('_post')
    if (!isGone && !isSheet) return pass()
    isGone = true
    if (isSheet && arrives) await pass()
    return undefined
  })
}

test('a count, and the way out through a tab that asks for it to be posted', async () => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await settles(() => words('#handHead')).toMatch(/Count called .* — count the van and post it$/)
  await startCount({ A: '0', B: '2' })
  expect(
    await page
      .locator('#countRows tr')
      .evaluateAll(rows => rows.map(row => (row as HTMLElement).innerText.trim().split(/\s+/).at(-1))),
  ).toEqual(['-5', '+5', '0'])
  expect(await words('#v-count .figures')).toBe('2 counted 2 lines differ 0 net units')
  await page.locator('nav a', { hasText: 'Visits' }).click()
  expect(await words('#countAsk')).toBe(
    'Post this count before you leave? 2 lines have a number typed and nothing is posted yet. ' +
      'Leaving this sheet loses what you typed — it is not kept anywhere. Keep counting Leave without posting Post the count',
  )
  await page.locator('#countAsk [value=post]').click()
  expect(await words('#rnConfirm')).toMatch(
    /^Post this count\? 2 lines counted, 2 differ from what the ledger expected\. Lines you left blank are untouched\./,
  )
  // Answering No leaves the count open, with its figures.
  await page.locator('#rnConfNo').click()
  expect(await row('B').locator('input').inputValue()).toBe('2')
  await page.locator('nav a', { hasText: 'Visits' }).click()
  await page.locator('#countAsk [value=post]').click()
  await page.locator('#rnConfYes').click()
  await page.waitForURL(/visit\.html/)
  expect(await counts()).toEqual(['2 counted, 2 adjusted'])
  await page.goto(`stock.html?t=${territory.id}`)
  await settles(() => words('#handHead')).toMatch(
    /^On hand · 1 part on hand Count called [\d/]+ — 2 parts counted since$/,
  )
  expect(await moves()).toEqual([
    { part_no: 'A', qty: -5, counted: 0, expected: 5 },
    { part_no: 'B', qty: 5, counted: 2, expected: -3 },
  ])
})

test('the answer to a count is lost: nothing moves twice', async () => {
  await startCount({ A: '0', B: '2' })
  goneWithSheet(true)
  await post()
  await settles(() => words('#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  site.line.by()
  // Somebody corrects a figure before posting once more.
  await row('B').locator('input').fill('1')
  await post()
  await shows('hand')
  expect(await counts()).toHaveLength(1)
  expect(await onHand()).toEqual({ A: 0, B: 1 })
  await startCount()
  expect(await words('#countMsg')).toBe('')
})

test('wherever stock has moved under the sheet, posting stops and says so', async () => {
  await startCount({ A: '4', B: '2' })
  const { distributor_id, id: location_id } = van
  const moves = (part_no: string, qty: number, reason: string) =>
    aRow(site.backend, 'rn_stock_moves', { distributor_id, location_id, part_no, qty, reason })
  await moves('A', 12, 'load')
  await moves('B', -1, 'sale')
  await post()
  await settles(() => words('#countMsg')).toBe(
    'Not posted yet — stock has moved since this sheet was opened: A +12, B -1. Check those counts, then post again.',
  )
  expect([
    await counts(),
    await row('A')
      .innerText()
      .then(text => text.split(/\s+/)),
  ]).toEqual([[], ['A', 'Part', 'A', '17', '-13']])
  await row('A').locator('input').fill('16')
  await moves('B', -1, 'sale')
  await post()
  await settles(() => words('#countMsg')).toContain('stock has moved since this sheet was opened: B -1.')
  await post()
  await shows('hand')
  expect([await counts(), await onHand()]).toEqual([['2 counted, 2 adjusted'], { A: 16, B: 2 }])
  expect(await page.locator('#handRows tr td:nth-child(4)').allTextContents()).toEqual(['16', '2'])
})

test('what is perhaps on board is named before anybody counts, and before it is posted', async () => {
  const { distributor_id, id: location_id } = van
  const aLoad = async (part_no: string) => {
    const load = { distributor_id, location_id, kind: 'load', status: 'draft', pulled_by: admin.id }
    const { id } = await aRow(site.backend, 'rn_stock_docs', load)
    await aRow(site.backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: id, part_no, qty_requested: 12 })
  }
  await aLoad('A')
  await startCount({ A: '5', B: '2' })
  const about = (goods: string) =>
    `Not received yet: ${goods}. If it is already here, receive it first, or it will be counted twice.`
  expect(await words('#countSub .gold')).toBe(about('A 12'))
  await aLoad('B')
  await aLoad('C')
  await page.locator('#countPost').click()
  expect(await words('#rnConfirm')).toContain(about('A 12, B 12'))
})

const isBack = 'What you typed here before is back. It isn’t saved yet. Drop it'
const sold = (part_no: string, qty: number) =>
  aRow(site.backend, 'rn_stock_moves', {
    distributor_id: van.distributor_id,
    location_id: van.id,
    part_no,
    qty,
    reason: 'sale',
  })
const typed = () =>
  page.locator('#countRows input').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value))

test('a count comes back when an iPad has dropped the page, but for parts whose stock has moved since', async () => {
  await startCount({ A: '4', B: '2' })
  await page.locator('#addPart').fill('d')
  await page.locator('#addPart').press('Enter')
  await row('D').locator('input').fill('9')
  await sold('B', -1)
  await sold('71', 1)
  // What has to be counted again is named until it is counted.
  for (let times = 0; times < 2; times++) {
    await drop(page)
    await settles(() => words('#countMsg')).toBe(`${isBack} Stock has moved since you counted. Count these again: B.`)
    expect(await page.locator('#countRows td:first-child').allInnerTexts()).toEqual(['71', 'A', 'B', 'C', 'D'])
    expect(await typed()).toEqual(['', '4', '', '', '9'])
  }
  await row('B').locator('input').fill('1')
  await drop(page)
  await settles(() => words('#countMsg')).toBe(isBack)
  await post()
  await shows('hand')
  expect(await onHand()).toEqual({ 71: 1, A: 4, B: 1, D: 9 })
  await drop(page)
  await settles(() => words('#handSub')).toMatch(/^What the ledger says/)
  await page.locator('#countBtn').click()
  await shows('count')
  expect([await typed(), await words('#countMsg')]).toEqual([['', '', '', '', ''], ''])
})

test('a count whose posting the dropped page didn’t hear of is not posted twice', async () => {
  await startCount({ A: '0', B: '2' })
  const heard = gate()
  const posted = gate()
  site.line.by(async (call, pass) => {
    const reply = await pass()
    if (call.method !== 'POST' || !call.path.endsWith('rn_count_post')) return reply
    posted.open()
    await heard.opened
    return undefined
  })
  await post()
  await posted.opened
  await drop(page)
  heard.open()
  await settles(() => words('#stockMsg')).toBe('Your earlier try went through after all: 2 counted, 2 adjusted.')
  await shows('hand')

  // Once more, and a figure is corrected before the page goes.
  site.line.by()
  await startCount({ A: '3', B: '4' })
  goneWithSheet(true)
  await post()
  await settles(() => words('#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  await row('B').locator('input').fill('1')
  site.line.by()
  await drop(page)
  await settles(() => words('#countMsg')).toBe(isBack)
  expect(await typed()).toEqual(['3', '1', ''])
  await post()
  await shows('hand')
  expect([await onHand(), await counts()]).toEqual([{ A: 3, B: 1 }, ['2 counted, 2 adjusted', '2 counted, 2 adjusted']])
})

test('without signal, too, a count comes back and goes on', async () => {
  await startCount({ A: '4', B: '2' })
  await copied(page)
  await site.line.cut()
  await drop(page)
  await settles(() => words('#countMsg')).toBe(isBack)
  await row('C').locator('input').fill('7')
  await sold('B', -1)
  await site.line.mend()
  await page.locator('#rnOffline').waitFor({ state: 'hidden' })
  await post()
  await settles(() => words('#countMsg')).toContain('stock has moved since this sheet was opened: B -1.')
  expect(await typed()).toEqual(['4', '2', '7'])
})

test('a receipt stands as it was sent first, and says so', async () => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#receiveBtn').evaluate(button => button.removeAttribute('hidden'))
  await page.locator('#receiveBtn').click()
  await shows('count')
  await row('A').locator('input').fill('4')
  goneWithSheet(true)
  await post()
  await settles(() => words('#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  site.line.by()
  await row('A').locator('input').fill('5')
  await post()
  await shows('hand')
  expect(await words('#stockMsg')).toBe(
    'Received 1 line, 4 units. It was already received earlier. What you changed after that was not saved.',
  )
  expect([await onHand(), await counts()]).toEqual([{ A: 9, B: -3 }, ['1 line, 4 units received']])
})

test('a sheet left after a lost answer says, when it opens again, what became of the count', async () => {
  await startCount({ A: '0' })
  goneWithSheet(true)
  await post()
  await settles(() => words('#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  await page.locator('#countCancel').click()
  await page.locator('#countAsk [value=leave]').click()
  await shows('hand')
  await page.locator('#countBtn').click()
  await settles(() => words('#stockMsg')).toMatch(/^Could not read the stock: /)
  site.line.by()
  await page.locator('#rnOffline').waitFor({ state: 'hidden' })
  await startCount()
  expect(await words('#countMsg')).toBe('Your earlier try went through after all: 1 counted, 1 adjusted.')
  expect(await row('A').locator('td').nth(3).innerText()).toBe('0')
})

test('a count that has not arrived did not go through', async () => {
  await startCount({ A: '0' })
  goneWithSheet(false)
  await post()
  await settles(() => words('#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  await page.locator('#countCancel').click()
  await page.locator('#countAsk [value=leave]').click()
  await shows('hand')
  site.line.by()
  await page.locator('#rnOffline').waitFor({ state: 'hidden' })
  await startCount()
  expect([await words('#countMsg'), await row('A').locator('td').nth(3).innerText(), await counts()]).toEqual([
    '',
    '5',
    [],
  ])
})

test('the sheet waits for the newest reading of the ledger, whoever has asked for it', async () => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#handHead').click()
  await page.locator('#setLevels').waitFor()
  await aRow(site.backend, 'rn_stock_moves', {
    distributor_id: van.distributor_id,
    location_id: van.id,
    part_no: 'A',
    qty: -2,
    reason: 'sale',
  })
  const gates = [gate(), gate()]
  let asked = 0
  site.line.by(async ({ path }, pass) => {
    if (path.startsWith('/rest/v1/rn_stock_on_hand')) await gates[asked++]?.opened
    return pass()
  })
  await page.locator('#countBtn').click()
  await page.locator('#setLevels').click()
  const older = page.waitForResponse(/rn_stock_on_hand/)
  gates[0]!.open()
  await settles(() => asked).toBe(2)
  // A sheet that didn't wait for the newer reading would be drawn by now.
  await older
  await quiet(page, () => 1)
  await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
  gates[1]!.open()
  await page.locator('#rnConfNo').click()
  await shows('count')
  expect(await row('A').locator('td').nth(3).innerText()).toBe('3')
})

test('what is no number is not taken for a line that nobody counted', async () => {
  await startCount({ B: '2' })
  await row('A').locator('input').pressSequentially('12+3')
  await page.locator('#countPost').click()
  await settles(() => words('#countMsg')).toBe('The quantity of A can’t be read. Type it again, or empty its box.')
  // The message goes with the mistake, and stays while a search hides that.
  await page.locator('#q').fill('part b')
  await row('B').locator('input').fill('3')
  expect(await words('#countMsg')).toContain('The quantity of A')
  await page.locator('#q').fill('')
  await row('A').locator('input').fill('15')
  await settles(() => words('#countMsg')).toBe('')
  await post()
  await shows('hand')
  expect(await counts()).toEqual(['2 counted, 2 adjusted'])
})

test('a stock level that was on its way while the list was drawn anew stands in it', async () => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#handHead').click()
  const level = page.locator('#handRows [data-part=A] [data-level]')
  const writes = gate()
  site.line.by(holding(writes))
  await level.fill('12')
  await page.locator('#handQ').fill('a')
  writes.open()
  await settles(() => words('#levelMsg')).toContain('Stock level for A is 12.')
  await settles(() => level.inputValue()).toBe('12')
})

test('a stock level stands, though a reading from before it was saved arrives later', async () => {
  site.line.by(refusing('rn_van_par'))
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#handHead').click()
  const level = page.locator('#handRows [data-part=A] [data-level]')
  await level.waitFor()
  const older = late(site.line, '/rn_van_par')
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await older.asked
  await level.fill('12')
  await level.press('Tab')
  await page.locator('#handQ').click()
  await settles(() => words('#levelMsg')).toContain('Stock level for A is 12.')
  older.land()
  await settles(() => words('#handSub')).toMatch(/^What the ledger says/)
  expect(await level.inputValue()).toBe('12')
})

test('what arrives while a stock level is typed shows once the boxes are left, and leaves what was typed', async () => {
  const inStock = async (part_no: string, qty: number) =>
    aRow(site.backend, 'rn_stock_moves', {
      distributor_id: van.distributor_id,
      location_id: van.id,
      part_no,
      qty,
      reason: 'sale',
    })
  site.line.by(refusing('rn_van_par'))
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#handHead').click()
  const level = (part: string) => page.locator(`#handRows [data-part=${part}] [data-level]`)
  const onBoard = () => page.locator('#handRows tr td:nth-child(4)').allTextContents()
  await level('A').pressSequentially('12')
  await inStock('A', -2)
  await inStock('B', 3)
  const { distributor_id, id: location_id } = van
  await aRow(site.backend, 'rn_van_par', { distributor_id, location_id, part_no: 'D', par: 7 })
  await inStock('D', 4)
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await quiet(page)
  await level('A').press('Enter')
  await level('B').pressSequentially('6')
  expect([await level('A').inputValue(), await level('B').inputValue(), await onBoard()]).toEqual([
    '12',
    '6',
    ['5', '-3'],
  ])
  const held = gate()
  site.line.by(holding(held))
  await page.locator('#handQ').click()
  await settles(onBoard).toEqual(['3', '4'])
  expect([await level('A').inputValue(), await level('D').inputValue()]).toEqual(['12', '7'])
  held.open()
  await settles(() => words('#levelMsg')).toMatch(/Stock level for B is 6\.$/)
})

const stockLevel = (part: string) => page.locator(`#handRows [data-part=${part}] [data-level]`)
const levelsOnFile = () =>
  site.backend
    .sql('select part_no, par::float from rn_van_par where location_id = $1 order by 1', [van.id])
    .then(levels => levels.map(({ part_no, par }) => `${part_no} ${par}`))

/** Opens the list while the stock levels can't be read. `readAgain` has the page read them: A has 5, and B has 2. */
async function openWithoutLevels(device = {}): Promise<void> {
  const { distributor_id, id: location_id } = van
  for (const [part_no, par] of [
    ['A', 5],
    ['B', 2],
  ])
    await aRow(site.backend, 'rn_van_par', { distributor_id, location_id, part_no, par })
  site.line.by(refusing('rn_van_par'))
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00', ...device })
  await page.locator('#handHead').click()
  await stockLevel('A').waitFor()
  site.line.by()
}
const readAgain = () => page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))

test('on a tablet, too, a sum that is typed as a stock level leaves the one on file, and that is said in sight of its box', async () => {
  await openWithoutLevels(tablet)
  await stockLevel('A').fill('')
  await stockLevel('A').pressSequentially('1+2')
  await stockLevel('A').press('Enter')
  await settles(() => words('#levelMsg')).toContain('A stock level is a number, 0 or more.')
  expect(await levelsOnFile()).toEqual(['A 5', 'B 2'])
  // Also where the list is longer than the screen
  await page.locator(':focus').blur()
  await page.setViewportSize({ width: 820, height: 260 })
  await settles(() => page.locator('#levelMsg').evaluate(line => line.getBoundingClientRect().bottom)).toBeLessThan(260)
})

test.each([
  ['beside its box', '#handRows [data-part=A] td:nth-child(2)', false],
  ['beside its box, while the stock is read', '#handRows [data-part=A] td:nth-child(2)', true],
  ['on another row, while the stock is read', '#handRows [data-part=B] td:nth-child(2)', true],
  ['on a button that needs it', '#setLevels', false],
])('a stock level typed before the stock was read again is saved by a press %s', async (_, place, isDuring) => {
  await openWithoutLevels()
  await stockLevel('A').pressSequentially('12')
  const reading = late(site.line, '/rn_van_par')
  await readAgain()
  await reading.asked
  const land = async () => {
    reading.land()
    await quiet(page)
  }
  if (!isDuring) await land()
  await page.locator(place).hover()
  await page.mouse.down()
  if (isDuring) await land()
  await page.mouse.up()
  await settles(levelsOnFile).toEqual(['A 12', 'B 2'])
  await settles(() => stockLevel('B').inputValue()).toBe('2')
  expect(await stockLevel('A').inputValue()).toBe('12')
  if (place === '#setLevels') expect(await words('#rnConfirm')).toContain('replacing the 1 stock level already set')
})

test.each([
  ['is no number', '1+2', 'A stock level is a number, 0 or more.', ['A 5', 'B 2']],
  ['was refused', '12', 'Could not save the stock level: out of order', ['A 5', 'B 2']],
  ['was saved', '12', 'Stock level for A is 12.', ['A 12', 'B 2']],
])('that a stock level %s is still said when the stock has been read again', async (what, typed, says, onFile) => {
  await openWithoutLevels()
  if (what === 'was saved') await site.backend.sql(`delete from rn_van_par where part_no = 'A'`)
  else site.line.by(refusing('rn_van_par', 'POST', 400))
  await stockLevel('A').pressSequentially(typed)
  await stockLevel('A').press('Enter')
  await settles(() => words('#levelMsg')).toContain(says)
  await readAgain()
  await quiet(page)
  await page.locator('#handTitle').click()
  await quiet(page)
  await settles(() => stockLevel('B').inputValue()).toBe('2')
  expect([await words('#levelMsg'), await levelsOnFile()]).toEqual([expect.stringContaining(says), onFile])
})

test('a stock level whose save got no answer is not said to have failed, and the next reading shows it', async () => {
  await openWithoutLevels()
  await stockLevel('A').pressSequentially('12')
  await readAgain()
  await quiet(page)
  site.line.by(async (call, pass) => {
    if (call.method === 'OPTIONS') return pass()
    if (writes(call, 'rn_van_par')) await pass()
    return undefined
  })
  await stockLevel('A').press('Enter')
  const says = 'No answer, so it may or may not have gone through.'
  await settles(() => words('#levelMsg')).toContain(says)
  await page.locator('#handTitle').click()
  await settles(() => stockLevel('B').inputValue()).toBe('2')
  expect(await words('#levelMsg')).toContain(says)
  site.line.by()
  await settles(() => words('#levelMsg')).not.toContain(says)
  expect([await stockLevel('A').inputValue(), await levelsOnFile()]).toEqual(['12', ['A 12', 'B 2']])
})

test('stock levels typed without signal are named, with their figures, until they are saved', async () => {
  await openWithoutLevels()
  await readAgain()
  await settles(() => stockLevel('A').inputValue()).toBe('5')
  await site.line.cut()
  for (const [part, typed] of [
    ['A', '12'],
    ['B', ''],
  ] as const) {
    await stockLevel(part).fill(typed)
    await stockLevel(part).press('Enter')
    await settles(() => words('#levelMsg')).toContain('No answer, so it may or may not have gone through.')
  }
  await page.locator('#handTitle').click()
  await site.line.mend()
  const named = () => words('#unsavedLevels')
  await settles(named).toBe('Not saved, because there was no signal: A (12), B (none).')
  expect([await stockLevel('A').inputValue(), await levelsOnFile()]).toEqual(['5', ['A 5', 'B 2']])

  await stockLevel('A').fill('13')
  await stockLevel('A').press('Enter')
  await settles(() => words('#levelMsg')).toContain('Stock level for A is 13.')
  await page.locator('#handQ').fill('b')
  await readAgain()
  await quiet(page)
  expect(await named()).toBe('Not saved, because there was no signal: B (none).')
  await stockLevel('B').fill('')
  await stockLevel('B').press('Enter')
  await settles(named).toBe('')
  expect([await page.locator('#unsavedLevels').isVisible(), await levelsOnFile()]).toEqual([false, ['A 13']])
})

test.each([
  ['another one', '15', ['15.000']],
  ['none', '', []],
])('of two stock levels the one typed last is kept, whichever is quicker: %s', async (_, last, stored) => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await page.locator('#handHead').click()
  const level = page.locator('#handRows [data-part=A] [data-level]')
  const overtaken = gate()
  let sent = 0
  site.line.by(async (call, pass) => {
    if (!writes(call, 'rn_van_par')) return pass()
    if (!sent++) await Promise.race([overtaken.opened, new Promise(done => setTimeout(done, 1000))])
    return pass().finally(overtaken.open)
  })
  for (const typed of ['12', last]) {
    await level.fill(typed)
    await level.press('Tab')
  }
  await settles(() => words('#levelMsg')).toMatch(last ? /level for A is 15/ : /No stock level on A/)
  await settles(async () =>
    (await site.backend.sql('select par from rn_van_par where location_id = $1', [van.id])).map(({ par }) => par),
  ).toEqual(stored)
})

test('a refused count leaves no document, and without the ledger there is no sheet', async () => {
  await startCount({ A: '0' })
  site.line.by(refusing('rpc/rn_count_post', 'POST'))
  await post()
  await settles(() => words('#countMsg')).toBe('Failed: out of order')
  expect([await counts(), await row('A').locator('input').inputValue()]).toEqual([[], '0'])
  site.line.by()
  await page.locator('#countCancel').click()
  await page.locator('#countAsk [value=leave]').click()
  await shows('hand')

  site.line.by(refusing('rn_stock_on_hand'))
  await page.locator('#countBtn').click()
  await settles(() => words('#stockMsg')).toBe('Could not read the stock: out of order')
  await shows('hand')
  expect(await page.locator('#handRows tr td:nth-child(4)').allTextContents()).toEqual(['5', '-3'])
})

test('the doors of the sheet: Cancel, Back and links', async () => {
  await startCount()
  await page.locator('#countCancel').click()
  await shows('hand')
  await startCount()
  await page.goBack()
  await shows('hand')
  expect(page.url()).toContain('stock.html')

  await startCount({ A: '1' })
  const question = page.locator('#countAsk')
  await page.goBack()
  await question.waitFor()
  expect(await words('#countAskText')).toContain('1 line has a number typed')
  await page.keyboard.press('Escape')
  expect(await question.isVisible()).toBe(true)
  await page.goBack()
  await question.waitFor({ state: 'hidden' })
  expect(await row('A').locator('input').inputValue()).toBe('1')
  // Back closes the question about posting first, and asks nothing about leaving.
  await page.locator('#countPost').click()
  await page.locator('#rnConfirm').waitFor()
  await page.goBack()
  await page.locator('#rnConfirm').waitFor({ state: 'hidden' })
  expect(await question.isVisible()).toBe(false)
  await page.goBack()
  await page.locator('#countAsk [value=leave]').click()
  await shows('hand')
  expect(await counts()).toEqual([])

  await startCount({ A: '1' })
  const tab = page.context().waitForEvent('page')
  await page.locator('nav a', { hasText: 'Visits' }).click({ modifiers: ['Control'] })
  // The tab stays open: Playwright sometimes waits forever when it closes one whose page is just arriving.
  await tab
  expect(await question.isVisible()).toBe(false)
  await page.locator('nav a', { hasText: 'Visits' }).click()
  await page.locator('#countAsk [value=leave]').click()
  await page.waitForURL(/visit\.html/)
})

test('lines are added, found, and walked by keys and wheel', async () => {
  await startCount()
  const add = async (part: string) => {
    await page.locator('#addPart').fill(part)
    await page.locator('#addPart').press('Enter')
    return words('#addMsg')
  }
  expect(await add('nix')).toBe('No product called “nix”. Check the number, or add it in the catalogue first.')
  expect(await add('00071')).toBe('More than one product answers to “00071”. Type the full part number.')
  expect(await add('c')).toBe('C is already on this sheet — change its count instead.')
  await page.locator('#q').fill('part b')
  expect(await page.locator('#countRows tr').count()).toBe(1)
  expect(await add('d')).toBe('Added D.')
  expect(await page.locator('#countRows td:first-child').allInnerTexts()).toEqual(['A', 'B', 'C', 'D'])

  const box = row('D').locator('input')
  const has = (part: string) =>
    row(part)
      .locator('input')
      .evaluate(input => input === document.activeElement)
  expect(await has('D')).toBe(true)
  await box.hover()
  await page.mouse.wheel(0, -100)
  await settles(() => box.inputValue()).toBe('1')
  for (const value of ['0', '0']) {
    await page.mouse.wheel(0, 100)
    await settles(() => box.inputValue()).toBe(value)
  }
  // What is typed then replaces the figure.
  await page.keyboard.type('24')
  // Zooming the page and swiping on a trackpad send wheel events, too. Neither changes the figure.
  await page.setViewportSize({ width: 1280, height: 400 })
  await box.hover()
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, -100)
  await page.keyboard.up('Control')
  await page.waitForTimeout(300)
  const top = await page.evaluate(() => scrollY)
  // The events of one swipe follow each other at once, however busy the machine is.
  await box.evaluate(target => {
    for (const px of [2, 30, 120])
      target.dispatchEvent(new WheelEvent('wheel', { deltaY: -px, bubbles: true, cancelable: true }))
  })
  await settles(() => page.evaluate(() => scrollY)).toBeLessThan(top)
  expect(await box.inputValue()).toBe('24')
  await box.fill('0')
  await page.keyboard.press('Enter')
  expect(await has('D')).toBe(true)
  await page.keyboard.press('ArrowUp')
  expect([await has('C'), await box.inputValue()]).toEqual([true, '0'])
  expect(await words('#v-count .figures')).toBe('1 counted 0 lines differ 0 net units')
  await post()
  await shows('hand')
  expect([await counts(), await moves()]).toEqual([
    ['1 counted, 0 adjusted'],
    [{ part_no: 'D', qty: 0, counted: 0, expected: 0 }],
  ])
})

test('what is typed after a press on an arrow replaces the figure beside it', async () => {
  await startCount()
  const box = row('B').locator('input')
  const { width, height } = (await box.boundingBox())!
  await box.click({ position: { x: width - 18, y: height / 2 - 5 } })
  expect(await box.inputValue()).toBe('1')
  await page.keyboard.type('20')
  expect(await box.inputValue()).toBe('20')
})

test('the warehouse manager’s first sheet lists the parts of every shelf', async () => {
  const { distributor_id } = territory
  const warehouse = await aWarehouse(site.backend, distributor_id as string)
  const who = await site.backend.login({ role: 'warehouse_manager', distributor_id: distributor_id as string })
  page = await open(`stock.html?w=${warehouse.id}`, { who })
  await page.locator('#countBtn').click()
  await shows('count')
  expect(await page.locator('#countRows td:first-child').allInnerTexts()).toEqual(['C'])
})
