// The distributor's stock order: what every territory lacks, what somebody makes of it, and what is placed. Weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { rnAddDays, rnMidday } from '../../public/session/dates/dates.ts'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'
import { frame, type Device, words as wordsOn } from './frame.ts'
import { drop, quiet, settles, tablet } from './kit.ts'
import { gate, refusing, type Gate } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let territory: Row
let warehouse: Row
let keeper: Login
let rep: Login
let page: Page

/** The van has 7 units of P. One store has ordered 4, the call ahead usually takes 6, and 10 more are waited for as a special order. */
beforeEach(async () => {
  const { backend } = site
  distributor_id = String((await aDistributor(backend)).id)
  await aGrant(backend, distributor_id, 'warehouse_manager', 'build_stock_order')
  territory = await aTerritory(backend, distributor_id, { name: '12' })
  await aTerritory(backend, distributor_id, { name: '14' })
  const van = await aVan(backend, territory)
  warehouse = await aWarehouse(backend, distributor_id)
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Kim Keeper' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  for (const [part_no, case_qty] of [
    ['P', 12],
    ['Q9', null],
    ['Q10', 6],
  ] as const) {
    await aRow(backend, 'rn_products', { distributor_id, part_no, case_qty, description: `Part ${part_no}` })
  }
  await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no: 'P', qty: 7, reason: 'count' })
  const [waiting, regular] = [
    await aStore(backend, territory, { name: 'Ridge Auto' }),
    await aStore(backend, territory),
  ]
  await orders(await aCall(backend, waiting, { status: 'open' }), 'P', 4)
  await aRow(backend, 'rn_account_products', { distributor_id, account_id: regular.id, part_no: 'P' })
  await orders(await aCall(backend, regular, { status: 'complete' }), 'P', 6)
  await aRow(backend, 'rn_planned_calls', {
    distributor_id,
    territory_id: territory.id,
    account_id: regular.id,
    planned_on: '2026-10-08',
  })
  await wish(waiting, { qty: 10, approved_at: '2026-09-20' })
})

const orders = (call: Row, part_no: string, ordered: number) =>
  aRow(site.backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered })
const wish = ({ id: account_id }: Row, values: Row) =>
  aRow(site.backend, 'rn_special_orders', { distributor_id, account_id, part_no: 'P', requested_by: rep.id, ...values })

const words = (selector: string) => wordsOn(page, selector)
const row = (part: string) => page.locator(`#orderRows [data-id="${part}"]`)
const box = (part: string) => row(part).locator('input')
const figures = async (part: string) =>
  (await row(part).locator('td.n').allInnerTexts())
    .map(text => text.trim())
    .slice(0, 6)
    .join('|')
const says = (text: string | RegExp) =>
  settles(() => words('#orderMsg')).toEqual(typeof text === 'string' ? text : expect.stringMatching(text))
const placed = () =>
  site.backend.sql(
    `select d.notes, d.location_id, array_agg(l.part_no || ' ' || l.qty_requested::float order by l.sort) as lines,
  (select count(*)::int from rn_special_orders where stock_order_id = d.id) as specials
  from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id where d.distributor_id = $1 group by d.id order by specials`,
    [distributor_id],
  )

const built =
  /^1 line at normal across 2 territories, plus 1 approved special order, for the calls through Fri, 10\/16\.$/
async function enter(options: Device = {}): Promise<void> {
  page = await open('order.html', { who: keeper, now: '2026-09-28T09:00', ...options })
  await says(built)
}

async function slide(steps: number): Promise<void> {
  for (let i = 0; i < Math.abs(steps); i++) await page.locator('#oPct').press(steps > 0 ? 'ArrowRight' : 'ArrowLeft')
}

async function press(isSure = true): Promise<void> {
  await page.locator('#orderPlace').click()
  await page.locator(isSure ? '#rnConfYes' : '#rnConfNo').click()
}

test('the plan is written ahead for whoever buys by it, and an empty order tells what still waits', async () => {
  const { backend } = site
  const [{ account_id }] = (await backend.sql(
    'delete from rn_planned_calls where distributor_id = $1 returning account_id',
    [distributor_id],
  )) as [Row]
  // The database plans by its own clock, so this is about the weeks ahead of today.
  const tomorrow = rnAddDays(new Date().toLocaleDateString('en-CA', { timeZone: 'America/Denver' }), 1)
  const weekly = { call_frequency_weeks: 1, call_dow: rnMidday(tomorrow).getDay(), call_anchor: tomorrow }
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id, ...weekly })
  await wish({ id: account_id }, { qty: 1 })
  page = await open('order.html', { who: keeper })
  await says(
    /^1 line .* 1 request is still waiting for approval and is not in these figures — your distributor admin approves it and it joins the next Suggest\.$/,
  )
  // Of the 7 units on the van, 4 go to the store that has ordered them. The other 3 help the first of three calls, which take 6 each.
  expect((await figures('P')).split('|').slice(0, 3)).toEqual(['3', '6', '6'])

  await backend.sql('delete from rn_visits where distributor_id = $1', [distributor_id])
  await aRow(backend, 'rn_stock_moves', {
    distributor_id,
    location_id: warehouse.id,
    part_no: 'P',
    qty: 10,
    reason: 'count',
  })
  await page.locator('#orderSuggest').click()
  await settles(() => words('#orderEmpty')).toBe(
    'Nothing to order: no territory load needs more than it has for the next three weeks, and the warehouse already has what 1 approved special order needs. If it was pulled for somebody else, press Suggest again once it has left.',
  )
})

test('typed figures stay, and a line at nothing goes until the next suggestion', async () => {
  await enter({ permissions: ['clipboard-read', 'clipboard-write'] })
  expect(await page.locator('th.week').allInnerTexts()).toEqual(['Wk 10/02', 'Wk 10/09', 'Wk 10/16'])
  expect(await figures('P')).toBe('|3||10|—|13')
  expect([await box('P').inputValue(), await words('[data-id=P] .note')]).toEqual(['24', '2 cases exactly'])
  await row('P').locator('.why').click()
  expect(await row('P').locator('li').allInnerTexts()).toEqual(['Wk 10/09 · 12 3', 'special Ridge Auto 10'])

  await box('P').fill('30')
  expect([await words('[data-id=P] .note'), await words('.figures')]).toEqual([
    '2.5 of 12/case',
    '1 line 30 units 2 full cases 10 special-order units',
  ])
  await slide(2)
  await says(/at heavy/)
  expect([await figures('P'), await box('P').inputValue(), await row('P').locator('.own').count()]).toEqual([
    '|6||10|—|16',
    '30',
    1,
  ])
  await row('P').locator('li').first().waitFor()
  await page.locator('#orderPlace').click()
  expect(await words('#rnConfirm')).toContain('1 line, 30 units, buying for 1 special order, at Heavy padding?')
  await page.locator('#rnConfNo').click()

  await page.locator('#oq').fill('nothing like it')
  await page.locator('#orderCopy').click()
  await says('Copied 1 line. Once you have sent it, place it here, too.')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(
    'Part\tDescription\tOrder\tCases\nP\tPart P\t30\t2.5',
  )
  // The copied table marks part numbers as text. Otherwise a spreadsheet would drop their leading zeros, and another part would be ordered.
  const table = () => navigator.clipboard.read().then(async ([item]) => (await item!.getType('text/html')).text())
  expect(await page.evaluate(table)).toMatch(/mso-number-format:'\\@'">P<\/td>.*<td>30<\/td>/)
  // Safari doesn't copy such marks.
  await page.evaluate(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }))
  await page.locator('#orderCopy').click()
  await says(/^Copied 1 line as plain text — format Part as text before pasting\./)
  // The Android app prints without telling the page. All lines are printed, because the totals count them.
  await page.evaluate(() => {
    window.RNPrintBridge = { print() {} }
  })
  await page.locator('#orderPrint').click()
  expect(await row('P').count()).toBe(1)
  await page.locator('#oq').fill('part p')

  await box('P').fill('12+3')
  await box('P').press('Tab')
  for (const button of ['#orderCopy', '#orderPlace']) {
    await page.locator('#orderMsg').evaluate(line => line.replaceChildren())
    await page.locator(button).click()
    await says('The quantity of P can’t be read. Type it again, or empty its box.')
  }
  expect(await box('P').inputValue()).toBe('12+3')
  await box('P').fill('0')
  await box('P').press('Tab')
  await settles(() => words('#orderEmpty')).toMatch(/^Nothing to order:/)
  expect(await page.locator('#orderPlace').isDisabled()).toBe(true)
  await slide(-2)
  await page.locator('#orderSuggest').click()
  await says(built)
  expect([await box('P').inputValue(), await row('P').locator('.own').count()]).toEqual(['24', 0])

  await page.reload()
  await says(built)
  expect(await words('#oPctName')).toBe('Normal · ×1.0')
})

test('typed figures come back when an iPad has dropped the page, unless an order was placed since', async () => {
  await enter()
  // An iPad asks nothing before a page goes.
  await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  await page.reload()
  await says(built)
  await box('P').fill('36')
  await page.reload()
  await says(/What you typed here before is back\. It isn’t saved yet\. Drop it$/)
  expect(await box('P').inputValue()).toBe('36')
  site.line.by(refusing('rpc/rn_stock_order_suggest', 'POST'))
  await page.reload()
  await says(/^Could not ask 12, 14: out of order What you typed here before is back/)
  expect(await box('P').inputValue()).toBe('36')
  site.line.by()

  const { error } = await keeper.client.rpc('rn_stock_order_place', {
    p_id: crypto.randomUUID(),
    p_lines: [{ part_no: 'P', product_id: null, qty: 12 }],
    p_specials: [],
    p_notes: 'By phone',
  })
  expect(error).toBe(null)
  await page.reload()
  await says(/A stock order was placed since you typed here, so your quantities are not back\.$/)
  expect(await box('P').inputValue()).toBe('24')
  await page.reload()
  await says(built)
})

test('what was ordered by then does not come back with the page, nor a part that nobody needs any more', async () => {
  const { backend } = site
  const store = await aStore(backend, territory)
  await orders(await aCall(backend, store, { status: 'open' }), 'Q9', 4)
  const call = await aCall(backend, store, { status: 'open' })
  await orders(call, 'Q10', 6)
  page = await open('order.html', { who: keeper, now: '2026-09-28T09:00' })
  await says(/^3 lines/)
  await box('P').fill('36')
  await press()
  await says(/^Placed/)
  await box('Q9').fill('5')
  await box('Q10').fill('12')
  await backend.sql('delete from rn_visit_lines where visit_id = $1', [call.id])
  await drop(page)
  await says(/What you typed here before is back, except for Q10\. It isn’t saved yet\. Drop it$/)
  expect([await box('P').inputValue(), await box('Q9').inputValue()]).toEqual(['12', '5'])

  // A line that was taken off stays off, until somebody drops what was typed.
  const parts = () => page.locator('#orderRows .mono').allInnerTexts()
  await box('Q9').fill('0')
  await box('Q9').press('Tab')
  await settles(parts).toEqual(['P'])
  await drop(page)
  await says(/What you typed here before is back\. It isn’t saved yet\. Drop it$/)
  expect(await parts()).toEqual(['P'])
  await page.locator('#orderMsg a').click()
  await page.locator('#rnConfYes').click()
  await settles(parts).toEqual(['P', 'Q9'])
  // It also does if the order that was placed before was without it.
  const takeOff = async () => {
    await box('Q9').fill('0')
    await box('Q9').press('Tab')
    await settles(parts).toEqual(['P'])
  }
  await takeOff()
  await press()
  await says(/^Placed/)
  await page.locator('#orderSuggest').click()
  await settles(parts).toEqual(['P', 'Q9'])
  await takeOff()
  await drop(page)
  await says(/What you typed here before is back\. It isn’t saved yet\. Drop it$/)
  expect(await parts()).toEqual(['P'])
})

test('a double press takes one line off, and leaves the one that moves up under it', async () => {
  const { backend } = site
  await wish(await aStore(backend, territory), { part_no: 'Q10', qty: 6, approved_at: '2026-09-20' })
  page = await open('order.html', { who: keeper, now: '2026-09-28T09:00' })
  await says(/^2 lines /)
  await box('P').fill('12')
  await row('P').locator('[data-rn-case="0"]').click()
  await settles(() => row('P').count()).toBe(0)
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  expect(await box('Q10').inputValue()).toBe('6')
})

test('an order is placed with its special order, and waits to arrive', async () => {
  await enter({ permissions: ['clipboard-read', 'clipboard-write'] })
  await page.locator('#orderPlace').click()
  expect(await words('#rnConfirm')).toBe(
    'Place a stock order of 1 line, 24 units, buying for 1 special order? It is then waiting to arrive at the ' +
      "warehouse; receive it on the warehouse's Inventory tab when it does. Cancel Place order",
  )
  await page.locator('#rnConfYes').click()
  await says(
    'Placed — 1 line, 24 units, 1 special order riding on it. Receive it at the warehouse when it arrives. ' +
      'Not sent to your supplier yet? Copy it now.',
  )
  // The order is placed, so nobody is told to place it again.
  await page.locator('#orderCopy').click()
  await says('Copied 1 line.')
  await settles(() => words('#openRows')).toMatch(
    /^\d\d\/\d\d\/\d{4}, \d+:\d\d [AP]M Kim Keeper 1 24 1 Placed 9\/28\/2026 at Normal padding$/,
  )
  expect(await page.locator('#receiveLink').getAttribute('href')).toBe(`stock.html?w=${warehouse.id}`)

  await page.locator('#orderSuggest').click()
  await says(/plus 0 approved special orders/)
  expect([await figures('P'), await box('P').inputValue()]).toEqual(['|3|||—|3', '12'])
  await press(false)
  expect(await placed()).toEqual([
    { notes: 'Placed 9/28/2026 at Normal padding', location_id: warehouse.id, lines: ['P 24'], specials: 1 },
  ])

  await site.backend.sql('update rn_special_orders set revoked_at = now() where distributor_id = $1', [distributor_id])
  await page.reload()
  await settles(() => words('#openRows')).toMatch(/Kim Keeper 1 24 Placed 9\/28\/2026/)
})

const unanswered = /^No answer, so it may or may not have gone through/

/** The signal is lost while the order is placed. `lands`: whether the order reaches the database before that. */
function goneWithPlacing(lands: boolean): void {
  let isGone = false
  site.line.by(async (call, pass) => {
    if (isGone) return undefined
    if (call.method !== 'POST' || !call.path.includes('rn_stock_order_place')) return pass()
    isGone = true
    if (lands) await pass()
    return undefined
  })
}

test.each([
  ['landed', true],
  ['was lost', false],
])('an order whose press got no answer and %s is placed once', async (_, lands) => {
  // An earlier order of the same login with the same line. It must not be taken for the answer to this press.
  await keeper.client.rpc('rn_stock_order_place', {
    p_notes: 'Earlier',
    p_lines: [{ part_no: 'P', qty: 24 }],
    p_specials: [],
  })
  await enter()
  goneWithPlacing(lands)
  await press()
  await says(unanswered)
  // The page can't read which orders are waiting. It knows those that it has placed itself.
  site.line.by(refusing('rn_stock_docs'))
  await page.locator('#orderPlace').click()
  if (!lands) await page.locator('#rnConfYes').click()
  await says(/^Placed — 1 line, 24 units, 1 special order riding on it/)
  expect((await placed()).map(({ specials }) => specials as number)).toEqual([0, 1])
  // A second order can be placed from the same table. The special order is not on it, because it was bought with the first one.
  await press()
  await says(/^Placed — 1 line, 24 units\./)
})

test('a press that got no answer is settled after a reload: one order, as it was placed, and then another one', async () => {
  await enter()
  goneWithPlacing(true)
  await press()
  await says(unanswered)
  site.line.by()
  page.on('dialog', dialog => void dialog.accept())
  await page.reload()
  // The earlier order was placed after all, so less is suggested now.
  await says(/plus 0 approved special orders/)
  await page.locator('#orderPlace').click()
  await says(
    'Your earlier order was placed after all — 1 line, 24 units, 1 special order riding on it. ' +
      'Receive it at the warehouse when it arrives. What you changed after that is not on it.',
  )
  await press()
  await says(/^Placed — 1 line, 12 units\./)
  expect((await placed()).map(({ lines }) => lines as string[])).toEqual([['P 12'], ['P 24']])
})

test('whoever looks at the same needs as a colleague hears that these are ordered already', async () => {
  await site.backend.sql('delete from rn_special_orders where distributor_id = $1', [distributor_id])
  page = await open('order.html', { who: keeper, now: '2026-09-28T09:00' })
  await says(/^1 line /)
  const other = await open('order.html', page.context())
  await settles(() => wordsOn(other, '#orderMsg')).toMatch(/^1 line /)
  await press()
  await says(/^Placed/)
  page = other
  await press()
  await says(
    'Not placed: Another stock order was placed meanwhile. Look at what is waiting to arrive, then press again.',
  )
  await settles(() => words('#openRows')).toMatch(/Kim Keeper 1 12/)
  expect(await placed()).toHaveLength(1)
  await press()
  await says(/^Placed/)
})

const holdingBack = (what: string, { opened }: Gate) =>
  site.line.by(async (call, pass) => {
    if (call.method === 'POST' && call.path.includes(what)) await opened
    return pass()
  })

test('a suggestion that comes late leaves what was typed and taken off meanwhile, and the one asked for last counts', async () => {
  const store = await aStore(site.backend, territory)
  const call = await aCall(site.backend, store, { status: 'open' })
  await orders(call, 'Q9', 5.5)
  await orders(call, 'Q10', 7)
  page = await open('order.html', { who: keeper, now: '2026-10-02T09:00' })
  await says(/^3 lines at normal/)
  expect(await page.locator('th.week').first().innerText()).toBe('Wk 10/09')
  expect(await page.locator('#orderRows .mono').allInnerTexts()).toEqual(['P', 'Q9', 'Q10'])
  expect([await box('Q9').inputValue(), await words('[data-id=Q9] .case')]).toEqual(['6', 'case size unknown'])

  const late = gate()
  holdingBack('rn_stock_order_suggest', late)
  await page.locator('#orderSuggest').click()
  await slide(3)
  await row('Q9').locator('input').fill('0')
  await box('P').fill('')
  await box('P').pressSequentially('3.')
  late.open()
  await says(/^2 lines at loaded/)
  await box('P').pressSequentially('5')
  expect([await box('P').inputValue(), await words('#oUnits')]).toEqual(['3.5', '15.5'])

  // A line whose quantity is 0 goes only after the next press. Otherwise that press would hit the line that moves up.
  await box('P').fill('0')
  await row('P').locator('[data-rn-case="12"]').click()
  expect(await box('P').inputValue()).toBe('12')
  await box('P').fill('0')
  await row('Q10').locator('.why').click()
  await row('Q10').locator('.reason').waitFor()
  await settles(() => page.locator('#orderRows .mono').allInnerTexts()).toEqual(['Q10'])
})

test('what could not be read is said, and never counts as nothing', async () => {
  await aRow(site.backend, 'rn_stock_moves', {
    distributor_id,
    location_id: warehouse.id,
    part_no: 'P',
    qty: 5,
    reason: 'count',
  })
  await enter()
  expect([await figures('P'), await box('P').inputValue()]).toEqual(['|3||10|5|8', '12'])
  await box('P').fill('30')
  site.line.by(refusing('rpc/rn_stock_order_shelf'))
  await page.locator('#orderSuggest').click()
  await says(/^1 line at normal.* Could not read what the warehouse holds: out of order$/)
  expect(await figures('P')).toBe('|3||10|—|13')
  await site.line.cut()
  await page.locator('#orderSuggest').click()
  await says(
    'Could not ask 12, 14: No signal Could not read the special orders: No signal Could not read what the warehouse holds: No signal',
  )
  expect(await box('P').inputValue()).toBe('30')
  await press()
  await says(unanswered)
  await site.line.mend()
  await settles(() => page.evaluate(() => window.RN_DATA!.wasOffline)).toBe(false)
  await page.locator('nav a').first().click()
  expect(await words('#rnConfirm')).toMatch(/^Leave this stock order without placing it\?/)
  await page.locator('#rnConfNo').click()
  await press()
  await says(/^Placed — 1 line, 30 units/)
  await page.locator('nav a').first().click()
  await page.waitForURL(url => !url.pathname.includes('order'))
})

test('who may not build it is told so; on a tablet the keypad types', async () => {
  page = await open('order.html', { who: rep })
  await settles(() => words('#noAccess')).toBe(
    "Not this login The stock order is the distributor's, built across every territory, for a role ticked " +
      'Build the stock order on the Users matrix. Your login is Fieldhand. Back',
  )
  await enter(tablet)
  await box('P').tap()
  for (const key of ['3', '6', 'Done']) await page.locator(`.rn-keypad [data-key="${key}"]`).tap()
  expect([await box('P').inputValue(), await words('#oCases')]).toEqual(['36', '3'])
  await row('P').locator('[data-rn-case="24"]').tap()
  expect([await box('P').inputValue(), await words('#oUnits')]).toEqual(['24', '24'])
})

test.each([
  ['is back', false],
  ['is back and lost again', true],
])(
  'the page opens by itself, also where the signal %s before all of its first answers have come',
  async (_, isLost) => {
    const [asked, rest] = [gate(), gate()]
    let reads = 0
    site.line.by(async (call, pass) => {
      if (call.path.includes('/rn_stock_locations?')) {
        asked.open()
        await rest.opened
      }
      if (call.method === 'GET' && call.path.includes('/territories?')) reads += 1
      return reads === 1 ? refusing('territories')(call, pass) : pass()
    })
    page = await open('order.html', { who: keeper, now: '2026-09-28T09:00' })
    await asked.opened
    await quiet(page, () => 1)
    await page.evaluate(() => {
      addEventListener('rn-data-again', () => document.body.classList.add('again'))
    })
    await page.clock.runFor(6000)
    await page.locator('body.again').waitFor()
    let reloads = 0
    page.on('request', request => {
      if (request.isNavigationRequest()) reloads += 1
    })
    if (isLost) {
      await site.line.cut()
      await page.locator('#noAccess').waitFor()
      // A reload would have been asked for before this file.
      await page.evaluate(() => fetch('order.html').then(() => {}))
      expect(reloads).toBe(0)
      await site.line.mend()
    }
    rest.open()
    await says(built)
    expect(reloads).toBe(1)
  },
)
