// The warehouse's sheet of a load: pulled, added to, and verified by a second person. It is Monday 2026-09-28, and weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import {
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  type Row,
} from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { gate, refusing, writes, type Way } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let territory: Row
let van: Row
let warehouse: Row
let admin: Login
let pia: Login
let vic: Login
const products = new Map<string, Row>()

beforeEach(async () => {
  const { backend } = site
  distributor_id = String((await aDistributor(backend)).id)
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id,
    load_posts_on_verify: false,
    document_prefix: 'VOD',
  })
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify')
  territory = await aTerritory(backend, distributor_id, { name: 'North' })
  van = await aVan(backend, territory)
  warehouse = await aWarehouse(backend, distributor_id)
  admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id: territory.id, name: 'Ann' })
  pia = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Pia' })
  vic = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Vic' })
  for (const [part_no, case_qty] of [
    ['A', 12],
    ['B', null],
    ['K-100', null],
  ] as const) {
    products.set(
      part_no,
      await aRow(backend, 'rn_products', { distributor_id, part_no, case_qty, description: `Part ${part_no}` }),
    )
  }
})

/** Makes a load ticket that asks for these quantities, written on the day of the tests. `values` are further columns. */
async function aLoad(quantities: Record<string, number>, values: Row = {}): Promise<string> {
  const doc = await aRow(site.backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    counterparty_location_id: warehouse.id,
    kind: 'load',
    status: 'draft',
    doc_date: '2026-09-28',
    created_by: admin.id,
    notes: `${Object.keys(quantities).length} lines requested`,
    ...values,
  })
  for (const [sort, [part_no, qty_requested]] of Object.entries(quantities).entries()) {
    await aRow(site.backend, 'rn_stock_doc_lines', {
      distributor_id,
      stock_doc_id: doc.id,
      part_no,
      product_id: products.get(part_no)?.id ?? null,
      qty_requested,
      sort,
    })
  }
  return String(doc.id)
}

const says = (page: Page, text: string, line = '#sheetMsg') => settles(() => words(page, line)).toBe(text)
const rows = (page: Page, part: string) =>
  page.locator('#pullSheet tbody tr', { has: page.locator('td:first-child', { hasText: new RegExp(`^${part}$`) }) })
const box = (page: Page, part: string, nth = 0) => rows(page, part).nth(nth).locator('input')
const yes = (page: Page) => page.locator('#rnConfYes').click()

const openLoad = async (page: Page, nth = 0) => {
  await page.locator('#pullRows [data-load]').nth(nth).click()
  await page.locator('#v-sheet.on').waitFor()
}

async function enter(who: Login): Promise<Page> {
  const page = await open('warehouse.html', { who, now: '2026-09-28T09:00' })
  await page.locator('#v-queue.on').waitFor()
  return page
}

async function atSheet(who: Login): Promise<Page> {
  const page = await enter(who)
  await openLoad(page)
  return page
}

async function addPart(page: Page, part: string, qty: string): Promise<void> {
  await page.locator('#extraPart').fill(part)
  await page.locator('#extraQty').fill(qty)
  await page.locator('#extraQty').press('Enter')
}

/** What is on file of each line: asked, pulled, and whether it is an addition that was fetched. */
const lines = () =>
  site.backend
    .sql(
      `select part_no, qty_requested::float as asked, qty_received::float as pulled, pulled_by
  from rn_stock_doc_lines where distributor_id = $1 order by sort, created_at`,
      [distributor_id],
    )
    .then(all =>
      all.map(({ part_no, asked, pulled, pulled_by }) => `${part_no} ${asked} ${pulled}${pulled_by ? ' fetched' : ''}`),
    )
const docOf = async (id: string) =>
  (await site.backend.sql('select status, pulled_by, verified_by from rn_stock_docs where id = $1', [id]))[0]
const moved = (place: Row) =>
  site.backend
    .sql('select part_no, qty::float from rn_stock_moves where location_id = $1 order by part_no', [place.id])
    .then(all => all.map(({ part_no, qty }) => `${part_no} ${qty}`).join(', '))

/**
 * A way on which requests with this method, for this table, get no answer. `arrives`: whether they reach the backend. Browsers may send them once
 * more by themselves.
 */
const unanswered =
  (method: string, table: string, arrives = true): Way =>
  async (call, pass) => {
    if (call.method !== method || !call.path.startsWith(`/rest/v1/${table}?`)) return pass()
    if (arrives) await pass()
    return undefined
  }

test('one pulls, another verifies, takes it back for ten seconds, and then puts it on the van', async () => {
  const id = await aLoad({ A: 48, B: 10 })
  const first = await enter(pia)
  await settles(() => words(first, '#pullCount')).toBe('1 waiting')
  await openLoad(first)
  await box(first, 'A').fill('36')
  expect(await words(first, '#sheetRows tr >> nth=0')).toContain('3 of 12/case')
  expect(await rows(first, 'A').locator('.short').count()).toBe(1)
  expect(await words(first, '.figures:visible')).toBe('2 lines 46 units pulled 1 short')
  await first.locator('#sheetPull').click()
  await says(first, 'Pulled — somebody else verifies it.')
  expect(await lines()).toEqual(['A 48 36', 'B 10 10'])
  const verify = first.locator('#sheetVerify')
  expect([
    await verify.isDisabled(),
    await verify.getAttribute('title'),
    await first.locator('#sheetPull').isVisible(),
  ]).toEqual([true, 'You pulled this load, so somebody else verifies it.', false])

  const second = await atSheet(vic)
  await second.locator('#sheetVerify').click()
  await says(second, 'Verified — the rep receives it from Inventory.')
  expect(await words(second, '#sheetSub')).toBe('Verified. The rep receives it onto the van from Inventory.')
  expect(await second.locator('#pullSheet input').count()).toBe(0)
  await second.locator('#rnUndo a').click()
  await says(second, 'Undone — it is pulled, not verified.')
  expect(new URL(second.url()).search).toBe('')
  expect(await docOf(id)).toEqual({ status: 'draft', pulled_by: pia.id, verified_by: null })

  await second.locator('#sheetVerify').click()
  const undo = await second.locator('#rnUndo a').getAttribute('href')
  await second.clock.fastForward(11_000)
  await second.goto(undo!)
  await second.locator('#v-queue.on').waitFor()
  expect([new URL(second.url()).search, (await docOf(id))!.verified_by]).toEqual(['', vic.id])

  await site.backend.sql('update rn_stock_docs set verified_by = null, verified_at = null where id = $1', [id])
  await site.backend.sql('update rn_distributor_settings set load_posts_on_verify = true where distributor_id = $1', [
    distributor_id,
  ])
  await aRow(site.backend, 'rn_stock_doc_lines', {
    distributor_id,
    stock_doc_id: id,
    part_no: 'K-100',
    product_id: products.get('K-100')!.id,
    qty_requested: 2,
    added_at: '2026-09-28T14:00Z',
    sort: 9,
  })
  await second.reload()
  await openLoad(second)
  await second.locator('#sheetVerify').click()
  expect(await words(second, '#rnConfirm')).toBe(
    'Verify this load? The stock goes onto the rep’s van now. That includes what is still to fetch: K-100 — 2. Cancel Verify',
  )
  await yes(second)
  await says(second, 'Verified — it is on the van.')
  // A part that was added and verified is no longer listed for fetching.
  expect([await second.locator('#addedCard').isVisible(), await rows(second, 'K-100').count()]).toEqual([false, 1])
  expect(await words(second, '#sheetSub')).toBe('Posted — this load is on the van.')
  expect([await moved(van), await moved(warehouse)]).toEqual(['A 36, B 10, K-100 2', 'A -36, B -10, K-100 -2'])
  await second.locator('#sheetBack').click()
  await settles(() => words(second, '#pullCount')).toBe('nothing waiting')
  expect(await words(second, '#pullRows [data-group]')).toMatch(/^▸ .+ · 1$/)
})

test('a verify whose Undo is pressed in time is taken back, however slowly the page comes', async () => {
  const id = await aLoad({ A: 12 }, { pulled_by: pia.id, pulled_at: '2026-09-28T14:00Z' })
  const page = await atSheet(vic)
  await page.locator('#sheetVerify').click()
  await says(page, 'Verified — the rep receives it from Inventory.')
  const slow = gate()
  site.line.by(async (_, pass) => {
    await slow.opened
    return pass()
  })
  await page.locator('#rnUndo a').click()
  await settles(() => new URL(page.url()).search).toBe('')
  await page.clock.fastForward(11_000)
  slow.open()
  await says(page, 'Undone — it is pulled, not verified.')
  expect((await docOf(id))!.verified_by).toBeNull()
})

test('the rep rings: what is added stands apart until it is fetched, and what is typed stays', async () => {
  await aLoad({ 'K-100': 48, A: 12 }, { pulled_by: vic.id, pulled_at: '2026-09-28T14:00Z' })
  await aLoad({ 'K-100': 1 }, { doc_date: '2026-09-27' })
  const page = await atSheet(pia)
  await box(page, 'K-100').fill('40')
  await page.locator('#extraPart').fill('k- 100')
  await page.locator('#extraQty').fill('12')
  await page.locator('#extraAdd').click()
  const isAdded = () => says(page, 'K-100 added as a second line — 48 was already on this load.', '#extraMsg')
  await isAdded()
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  await isAdded()
  expect(await page.locator('small', { hasText: 'K-100 totals 60 on this load' }).count()).toBe(2)
  expect([await box(page, 'K-100').inputValue(), await box(page, 'K-100', 1).inputValue()]).toEqual(['40', '12'])
  expect(await words(page, '#addedCard .head')).toBe(
    'Added since this load was pulled 1 line to fetch. Marking them pulled moves them up into the sheet above.',
  )

  await box(page, 'K-100', 1).fill('')
  await page.locator('#addedPull').click()
  await says(page, 'Type what you pulled for K-100 first — 0 is fine if none of it was there.', '#addedMsg')
  await box(page, 'K-100', 1).fill('8')
  await page.locator('#addedPull').click()
  expect(await words(page, '#rnConfirm')).toBe(
    'Mark 1 addition pulled? K-100 — 8 of 12 1 short of what was asked. They move up into the sheet above. Cancel Mark pulled',
  )
  await yes(page)
  await says(page, '1 addition pulled and folded into the sheet.')
  expect(await words(page, '#sheetRows tr >> nth=2')).toContain('added later, pulled by Pia')
  expect((await lines()).sort()).toEqual(['A 12 null', 'K-100 1 null', 'K-100 12 8 fetched', 'K-100 48 null'])

  // Another load is opened in between, and the box still has what was typed.
  for (const [nth, typed] of ['40', '1', '40'].entries()) {
    await page.locator('#sheetBack').click()
    await openLoad(page, nth % 2)
    await settles(() => box(page, 'K-100').inputValue()).toBe(typed)
  }
  await page.locator('#sheetSave').click()
  await says(page, 'Saved.')
  expect(await lines()).toEqual(expect.arrayContaining(['K-100 48 40', 'A 12 12']))
})

test('parts that can’t be added are refused, and a lost answer adds nothing twice', async () => {
  await aLoad({ A: 12 })
  await aRow(site.backend, 'rn_products', { distributor_id, part_no: '0077' })
  await aRow(site.backend, 'rn_products', { distributor_id, part_no: '077' })
  const page = await atSheet(pia)
  for (const [part, qty, why] of [
    ['', '3', 'Which part?'],
    ['B', '', 'How many?'],
    ['B', '0', 'How many?'],
    ['77', '1', 'Two products answer to "77" — type the full number.'],
    ['nope', '1', 'Nothing in the catalogue answers to "nope".'],
  ] as const) {
    await addPart(page, part, qty)
    await says(page, why, '#extraMsg')
    expect([await page.locator('#extraPart').inputValue(), await page.locator('#extraQty').inputValue()]).toEqual([
      part,
      qty,
    ])
  }
  site.line.by(refusing('rn_part_canon'))
  await addPart(page, 'B', '3')
  await says(page, 'Could not look it up: out of order', '#extraMsg')

  // From the save on, nothing answers: neither the save itself nor the read that would show what has become of it.
  let isDead = false
  site.line.by(async (call, pass) => {
    if (isDead) return undefined
    const reply = await pass()
    isDead = call.method === 'POST' && call.path.startsWith('/rest/v1/rn_stock_doc_lines')
    return isDead ? undefined : reply
  })
  await addPart(page, 'B', '3')
  await says(
    page,
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    '#extraMsg',
  )
  // The load is read again as soon as something answers, without another press.
  site.line.by()
  await says(page, 'B added.', '#extraMsg')
  expect(await lines()).toEqual(['A 12 null', 'B 3 null'])

  site.line.by(unanswered('POST', 'rn_stock_doc_lines'))
  await addPart(page, 'K-100', '5')
  await says(page, 'K-100 added.', '#extraMsg')
  expect(await lines()).toEqual(['A 12 null', 'B 3 null', 'K-100 5 null'])
})

test('parts that are typed one after the other are added with their own quantities, and none is missed in silence', async () => {
  await aLoad({ A: 12 })
  const page = await atSheet(pia)
  const held = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_part_canon')) await held.opened
    return pass()
  })
  await page.locator('#extraPart').focus()
  for (const key of [
    'nope',
    'Tab',
    '2',
    'Enter',
    'B',
    'Tab',
    '3',
    'Enter',
    'Tab',
    'Enter',
    'K-100',
    'Tab',
    '4',
    'Enter',
  ])
    await (['Tab', 'Enter'].includes(key) ? page.keyboard.press(key) : page.keyboard.type(key))
  held.open()
  await says(page, 'K-100 added.', '#extraMsg')
  expect(await lines()).toEqual(['A 12 null', 'B 3 null', 'K-100 4 null'])
  expect(await words(page, '#extraMissed')).toBe('Not added: 2 × nope ✕')
  await page.locator('#extraMissed button').click()
  expect(await page.locator('#extraMissed').isVisible()).toBe(false)
})

describe('a stamp whose answer was lost', () => {
  test.each([
    ['pulled', true, 'Pulled — somebody else verifies it.'],
    [
      'pulled',
      false,
      'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    ],
    ['verified', true, 'Verified — it is on the van.'],
    [
      'verified',
      false,
      'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    ],
  ] as const)('%s, landed: %s', async (what, arrives, said) => {
    await site.backend.sql('update rn_distributor_settings set load_posts_on_verify = true where distributor_id = $1', [
      distributor_id,
    ])
    const id = await aLoad({ A: 12 }, what === 'verified' ? { pulled_by: pia.id, pulled_at: '2026-09-28T14:00Z' } : {})
    const page = await atSheet(vic)
    const press = async () => {
      await page.locator(what === 'pulled' ? '#sheetPull' : '#sheetVerify').click()
      if (what === 'verified') await yes(page)
    }
    site.line.by(unanswered('PATCH', 'rn_stock_docs', arrives))
    await press()
    await says(page, said)
    expect((await docOf(id))![`${what}_by`]).toBe(arrives ? vic.id : null)
    if (arrives) return
    site.line.by()
    await page.locator('#rnOffline').waitFor({ state: 'hidden' })
    await press()
    await settles(async () => (await docOf(id))![`${what}_by`]).toBe(vic.id)
    expect(await lines()).toEqual(['A 12 12'])
  })
})

test('whoever signs has seen what somebody else has changed meanwhile', async () => {
  const id = await aLoad({ A: 12, B: 10 }, { pulled_by: pia.id, pulled_at: '2026-09-28T14:00Z' })
  const [first, second] = [await atSheet(pia), await atSheet(vic)]
  await box(first, 'A').fill('7')
  await first.locator('#sheetSave').click()
  await says(first, 'Saved.')
  await addPart(first, 'K-100', '2')
  await says(first, 'K-100 added.', '#extraMsg')
  await box(second, 'B').fill('9')
  await second.locator('#sheetVerify').click()
  await says(second, 'This load changed under you — reloading it.')
  expect((await docOf(id))!.verified_by).toBeNull()
  expect([
    await box(second, 'A').inputValue(),
    await box(second, 'B').inputValue(),
    await box(second, 'K-100').inputValue(),
  ]).toEqual(['7', '9', '2'])
  await second.locator('#sheetVerify').click()
  await says(second, 'Verified — the rep receives it from Inventory.')
  expect(await lines()).toEqual(['A 12 7', 'B 10 9', 'K-100 2 2'])

  // The first person's sheet still takes figures. The database refuses them, because the load is verified, and the sheet says so.
  await box(first, 'A').fill('12')
  await first.locator('#sheetSave').click()
  await says(first, 'Could not save: This load is verified, so nothing can be added to it.')
  expect(await words(first, '#sheetRows tr >> nth=0')).toBe('A Part A 12 7 0.58 of 12/case')

  await site.backend.sql('delete from rn_stock_docs where id = $1', [id])
  await first.locator('#sheetBack').click()
  await first.locator('#pullRows [data-group]').click()
  await first.locator('#pullRows [data-load]').click()
  await says(first, 'This load changed under you — reloading it.', '#pullMsg')
  expect(await first.locator('#pullRows tr').count()).toBe(0)
})

test('what the rep takes off a ticket keeps the rest of it from nobody', async () => {
  const id = await aLoad({ A: 12, B: 10, C: 5 })
  const takeOff = (part: string) =>
    site.backend.sql('delete from rn_stock_doc_lines where stock_doc_id = $1 and part_no = $2', [id, part])
  const page = await atSheet(pia)
  await box(page, 'B').fill('4')
  await takeOff('B')
  await box(page, 'A').fill('7')
  await page.locator('#sheetSave').click()
  await says(page, 'B is not on this load any more. The rest is saved.')
  expect(await lines()).toEqual(['A 12 7', 'C 5 5'])
  await takeOff('C')
  await page.locator('#sheetPull').click()
  await says(page, 'This load changed under you — reloading it.')
  expect([(await docOf(id))!.pulled_by, await lines()]).toEqual([null, ['A 12 7']])
  // Nothing is left that could be saved, so nobody is asked about it.
  await page.locator('nav a', { hasText: 'Help' }).click()
  await page.waitForURL(/help\.html/)
})

test('nothing is signed that was added while the signature was on its way', async () => {
  const id = await aLoad({ A: 12 })
  const page = await atSheet(pia)
  site.line.by(async (call, pass) => {
    if (call.method === 'PATCH' && call.path.includes('/rn_stock_docs')) {
      site.line.by()
      await site.backend.sql('update rn_stock_doc_lines set qty_requested = 15 where stock_doc_id = $1', [id])
    }
    return pass()
  })
  await page.locator('#sheetPull').click()
  await says(page, 'This load changed under you — reloading it.')
  expect((await docOf(id))!.pulled_by).toBeNull()
  expect(await words(page, '#sheetRows tr >> nth=0')).toMatch('A Part A 15')
})

test('figures typed while a save runs are not saved yet, and none is lost', async () => {
  await aLoad({ A: 12, B: 10 })
  const page = await atSheet(pia)
  const held = gate()
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_stock_doc_lines')) await held.opened
    return pass()
  })
  await box(page, 'A').fill('5')
  await page.locator('#sheetSave').click()
  await box(page, 'A').focus()
  await page.keyboard.type('6')
  await page.keyboard.press('Enter')
  await page.mouse.move(0, 0)
  await box(page, 'B').hover()
  await page.mouse.wheel(0, -100)
  await page.mouse.wheel(0, -100)
  held.open()
  await says(page, 'Saved.')
  expect([await box(page, 'A').inputValue(), await box(page, 'B').inputValue()]).toEqual(['6', '12'])
  expect(await lines()).toEqual(['A 12 5', 'B 10 10'])
  await page.locator('#sheetSave').click()
  await settles(lines).toEqual(['A 12 6', 'B 10 12'])

  // This save is refused after the person has left the sheet. A message has to tell them, or they would take their figures for saved.
  const late = gate()
  const refuse = refusing('rn_stock_doc_lines', 'POST')
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_stock_doc_lines')) await late.opened
    return refuse(call, pass)
  })
  await box(page, 'A').fill('7')
  await page.locator('#sheetSave').click()
  await page.locator('#sheetBack').click()
  await page.locator('#v-queue.on').waitFor()
  late.open()
  await settles(() => words(page, '#rnSay')).toBe('North — 2026-09-28 Could not save: out of order OK')
  await page.locator('#rnSayOk').click()
  await openLoad(page)
  expect(await box(page, 'A').inputValue()).toBe('7')
})

test('less than nothing can’t be pulled, and what is not said is asked for', async () => {
  await aLoad({ A: 12 })
  const page = await atSheet(pia)
  await box(page, 'A').fill('')
  await page.locator('#sheetPull').click()
  await says(page, 'Type what you pulled for A first — 0 is fine if none of it was there.')
  for (const [typed, why] of [
    ['-5', 'The quantity of A has to be 0 or more.'],
    ['1+4', 'The quantity of A can’t be read. Type it again, or empty its box.'],
  ] as const) {
    await box(page, 'A').fill(typed)
    await page.locator('#sheetSave').click()
    await says(page, why)
  }
  await box(page, 'A').fill('5')
  await page.locator('#sheetPull').click()
  await says(page, 'Pulled — somebody else verifies it.')
  expect(await lines()).toEqual(['A 12 5'])
})

test('figures come back when an iPad has dropped the page, and don’t replace what somebody else has saved', async () => {
  const load = await aLoad({ A: 12, B: 3 })
  const page = await atSheet(pia)
  // An iPad asks nothing before a page goes.
  await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  await page.reload()
  await openLoad(page)
  await box(page, 'A').fill('7')
  await site.backend.sql('update rn_stock_doc_lines set qty_received = 9 where part_no = $1 and distributor_id = $2', [
    'A',
    distributor_id,
  ])
  await page.reload()
  await openLoad(page)
  await says(page, 'What you typed here before is back. It isn’t saved yet. Drop it')
  expect([await box(page, 'A').inputValue(), await box(page, 'B').inputValue()]).toEqual(['7', '3'])
  await page.locator('#sheetSave').click()
  await says(
    page,
    'Could not save: This has changed since you opened it: pulled of A is 9 now. Save again to put yours in its place.',
  )
  await page.locator('#sheetSave').click()
  await says(page, 'Saved.')
  await page.reload()
  await openLoad(page)
  expect([await box(page, 'A').inputValue(), await words(page, '#sheetMsg')]).toEqual(['7', ''])

  // The load is discarded meanwhile. What was typed on it can't be saved any more, so nobody is asked about it.
  await box(page, 'A').fill('8')
  await site.backend.sql('delete from rn_stock_docs where id = $1', [load])
  await aLoad({ B: 5 })
  await page.reload()
  await openLoad(page)
  await page.locator('nav a', { hasText: 'Help' }).click()
  await page.waitForURL(/help\.html/)
})

test('nobody leaves the page without a word while figures are not saved', async () => {
  await aLoad({ A: 12 })
  const page = await atSheet(pia)
  const asked: string[] = []
  page.on('dialog', dialog => {
    asked.push(dialog.type())
    void dialog.dismiss()
  })
  await box(page, 'A').click()
  await page.keyboard.type('7')
  const reloads = page.evaluate(() => location.reload())
  await settles(() => asked).toEqual(['beforeunload'])
  await reloads
  // An iPad doesn't ask by itself before a page goes, so the page asks before it follows a link.
  await page.locator('nav a', { hasText: 'Help' }).click()
  await page.getByText('Leave this page?').waitFor()
  await page.locator('#rnConfNo').click()
  await page.locator('#sheetSave').click()
  await says(page, 'Saved.')
  await page.locator('nav a', { hasText: 'Help' }).click()
  await page.waitForURL(/help\.html/)
  expect([asked.length, await lines()]).toEqual([1, ['A 12 7']])

  // Signing out asks about unsaved figures while they can still be saved.
  await page.goto('warehouse.html')
  await openLoad(page)
  await box(page, 'A').click()
  await page.keyboard.type('8')
  await page.locator('#signout').click()
  await page.getByText('Sign out without saving?').waitFor()
  await page.locator('#rnConfNo').click()
  await page.locator('#sheetSave').click()
  await says(page, 'Saved.')
  await box(page, 'A').click()
  await page.keyboard.type('9')
  await page.locator('#signout').click()
  await page.locator('#rnConfYes').click()
  await page.waitForURL(/app\.html/)
  expect([asked.length, await lines()]).toEqual([1, ['A 12 8']])
})

describe('deliveries that ride along', () => {
  let load: string
  beforeEach(async () => {
    load = await aLoad({ A: 12 })
    for (const [n, name] of [
      [1, 'Main St.'],
      [2, 'Far Out'],
    ] as const) {
      const doc = await aDocument(site.backend, await aStore(site.backend, territory, { name }), {
        status: 'ordered',
        ordered_at: '2026-09-27T15:00Z',
        doc_date: `2026-09-2${n}`,
        rides_on: load,
        ship_to_name: name,
        kind: n > 1 ? 'oem' : 'product',
      })
      for (const [sort, part_no] of ['B10', 'b9'].slice(0, n).entries()) {
        await aRow(site.backend, 'rn_invoice_lines', { distributor_id, invoice_id: doc.id, part_no, qty: n, sort })
      }
    }
  })
  const pulled = async () =>
    (await site.backend.sql('select pulled_by from rn_invoices where rides_on = $1 order by doc_date', [load])).map(
      row => row.pulled_by,
    )

  test('are pulled with it, and the next press does what was left', async () => {
    await aGrant(site.backend, distributor_id, 'warehouse_manager', 'pull_orders', 'deliver')
    const page = await atSheet(pia)
    expect(await words(page, '#riderRows')).toBe(
      'Invoice VOD-000001 Main St. 1 to pull B10 × 1 OEM slip VOD-000002 Far Out 2 to pull B10 × 2 · b9 × 2',
    )
    expect(await words(page, '#riderPartRows')).toBe('b9 2 VOD-000002 2 B10 3 VOD-000001 1 · VOD-000002 2')
    site.line.by(refusing('rn_delivery_queue', 'PATCH'))
    await page.locator('#sheetPull').click()
    await says(page, 'Pulled — somebody else verifies it. 0 of 2 deliveries riding along marked pulled — out of order')
    site.line.by(unanswered('PATCH', 'rn_delivery_queue'))
    // A delivery that was voided meanwhile is no longer pulled along with the load.
    await site.backend.sql(`update rn_invoices set status = 'void' where rides_on = $1 and kind = 'product'`, [load])
    await page.locator('#sheetPull').click()
    await says(page, 'Pulled — somebody else verifies it. 1 delivery riding along marked pulled too.')
    expect([await pulled(), await page.locator('#sheetPull').isVisible()]).toEqual([[null, pia.id], false])
    // The parts of the deliveries were fetched, so they are no longer listed.
    expect(await page.locator('#riderParts').isVisible()).toBe(false)
    await page.locator('#riderRows button').first().click()
    await page.locator('#v-drop.on').waitFor()
  })

  test('are pulled for the figures that show', async () => {
    await aGrant(site.backend, distributor_id, 'warehouse_manager', 'pull_orders', 'deliver')
    const page = await atSheet(pia)
    await site.backend.sql(
      `update rn_invoice_lines set qty = 7 where invoice_id in (select id from rn_invoices where rides_on = $1 and kind = 'product')`,
      [load],
    )
    await page.locator('#sheetPull').click()
    await says(
      page,
      'Pulled — somebody else verifies it. 1 of 2 deliveries riding along marked pulled — the others have changed. ' +
        'Check them, and mark them pulled again.',
    )
    expect([await pulled(), await words(page, '#riderRows')]).toEqual([
      [null, pia.id],
      expect.stringContaining('B10 × 7'),
    ])
    await page.locator('#sheetPull').click()
    await says(page, 'Pulled — somebody else verifies it. 1 delivery riding along marked pulled too.')
  })

  test('stay as they are where the role may not record it, and the load is pulled all the same', async () => {
    const page = await atSheet(pia)
    await page.locator('#sheetPull').click()
    await says(
      page,
      'Pulled — somebody else verifies it. 0 of 2 deliveries riding along marked pulled — the rest could not be; ' +
        'your role may not record a pull on a delivery.',
    )
    expect([await pulled(), (await docOf(load))!.pulled_by, await page.locator('#sheetPull').isVisible()]).toEqual([
      [null, null],
      pia.id,
      false,
    ])
    expect(await page.locator('#riderRows button').count()).toBe(0)
  })

  test('say so when the store has signed for one that was never pulled', async () => {
    await site.backend.sql(`update rn_invoices set signed_on_paper = true where rides_on = $1 and kind = 'oem'`, [load])
    expect(await words(await atSheet(pia), '#riderRows')).toBe(
      'Invoice VOD-000001 Main St. 1 to pull B10 × 1 OEM slip VOD-000002 Far Out 2 to pull signed, not completed B10 × 2 · b9 × 2',
    )
  })

  test('say so when one of them has been taken back', async () => {
    await aGrant(site.backend, distributor_id, 'warehouse_manager', 'deliver')
    const page = await atSheet(pia)
    await site.backend.sql(`update rn_invoices set status = 'void' where rides_on = $1 and kind = 'oem'`, [load])
    await page.locator('#riderRows button').last().click()
    await says(page, 'This delivery was voided.')
    await settles(() => words(page, '#riderRows')).toBe('Invoice VOD-000001 Main St. 1 to pull B10 × 1')
  })

  test.each(['here', 'elsewhere'])('are to be pulled by themselves once the load is discarded %s', async where => {
    await aGrant(site.backend, distributor_id, 'warehouse_manager', 'deliver')
    await site.backend.sql(
      `update rn_stock_docs set discard_requested_by = $2, discard_requested_at = now() where id = $1`,
      [load, admin.id],
    )
    const page = await atSheet(pia)
    if (where === 'here') {
      await page.locator('#sheetDiscard').click()
      await yes(page)
    } else {
      await site.backend.sql('delete from rn_stock_docs where id = $1', [load])
      await page.locator('#sheetSave').click()
    }
    await page.locator('#v-queue.on').waitFor()
    await settles(() => page.locator('#roundRows .pill').allInnerTexts()).toEqual(['to pull', 'to pull'])
  })

  test('are never called none when they could not be read', async () => {
    site.line.by(refusing('rn_delivery_queue'))
    const page = await atSheet(pia)
    await says(page, 'Could not read all that goes out with this load: out of order', '#ridersMsg')
    await page.locator('#sheetPull').click()
    await says(
      page,
      'Pulled — somebody else verifies it. The deliveries riding along could not be read, so they are not marked pulled: out of order',
    )
    expect(await page.locator('#sheetPull').isVisible()).toBe(true)
  })
})

test('a load that its rep does not want is discarded, once, and only while that is still so', async () => {
  const asked = {
    discard_requested_by: admin.id,
    discard_requested_at: '2026-09-28T14:05Z',
    discard_requested_by_name: 'Ann',
  }
  const [unwanted, wanted] = [
    await aLoad({ A: 12 }, { ...asked, pulled_by: pia.id, pulled_at: '2026-09-28T14:00Z' }),
    await aLoad({ B: 1 }, { ...asked, doc_date: '2026-09-27' }),
  ]
  const page = await enter(pia)
  await openLoad(page, 1)
  expect(await words(page, '#sheetSub b')).toBe('Ann asked to discard this load on 9/28, 8:05 AM.')
  await site.backend.sql(
    'update rn_stock_docs set discard_requested_by = null, discard_requested_at = null where id = $1',
    [wanted],
  )
  await page.locator('#sheetDiscard').click()
  await yes(page)
  await says(page, 'Not discarded — it may have been received or discarded already.')
  expect(await docOf(wanted)).toBeDefined()
  await page.locator('#sheetBack').click()
  await openLoad(page)
  await page.locator('#sheetDiscard').click()
  expect(await words(page, '#rnConfirm')).toBe(
    'Discard this load? Ann asked for it. It has been pulled, so put what was pulled back on the shelf. ' +
      'Nothing has moved in the app, so no stock changes here. Cancel Discard',
  )
  site.line.by(unanswered('DELETE', 'rn_stock_docs'))
  await yes(page)
  await page.locator('#v-queue.on').waitFor()
  expect([await docOf(unwanted), await page.locator('#pullRows [data-load]').count()]).toEqual([undefined, 1])
})

test('a ticket whose lines were never written is not taken for a load of nothing', async () => {
  await aLoad({}, { notes: '4 lines requested' })
  const page = await atSheet(pia)
  expect(await words(page, '#sheetSub')).toBe(
    'This ticket was saved as 4 lines and holds NONE — its lines were never written. There is nothing to pull; ' +
      'the rep has to open it on the Inventory tab, add the parts again and save (or discard it and build the load again).',
  )
})

test('a load is worth what most stores of its territory pay, and what their list lacks is counted', async () => {
  const { backend } = site
  const list = async (name: string, prices: Record<string, number>) => {
    const { id: price_list_id } = await aRow(backend, 'rn_price_lists', { distributor_id, name })
    for (const [part, price] of Object.entries(prices)) {
      await aRow(backend, 'rn_price_list_items', {
        distributor_id,
        price_list_id,
        product_id: products.get(part)!.id,
        price,
        effective_from: '2026-01-01',
      })
    }
    return price_list_id
  }
  const [usual, other] = [await list('Usual', { A: 2.5 }), await list('Other', { A: 100, B: 100 })]
  for (const price_list_id of [other, usual, usual, null]) {
    await aRow(backend, 'rn_account_settings', {
      distributor_id,
      account_id: (await aStore(backend, territory)).id,
      price_list_id,
    })
  }
  await aLoad({ A: 12, B: 3, 'K-100': 1 })
  const page = await atSheet(pia)
  await says(page, '$30.00 at Usual · 2 lines not on that list', '#sheetValue')
  await box(page, 'A').fill('500')
  await box(page, 'B').fill('0')
  await says(page, '$1250.00 at Usual · 1 line not on that list', '#sheetValue')
})
