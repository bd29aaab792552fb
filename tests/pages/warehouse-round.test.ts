import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { rnAddDays, rnMidday, rnPayWeek } from '../../public/session/dates/dates.ts'
import { usDate } from '../../public/session/figures.ts'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { drop, putAway, quiet, settles, tablet } from './kit.ts'
import { gate, holding, late, losing, refusing, type Call } from './line.ts'

const { site, open } = frame()
/** The latest Saturday. With a fixed date, the page would one day leave the deliveries out, because it drops them after a year. */
const SATURDAY = rnAddDays(rnPayWeek(), -6)
const day = (after: number) => rnAddDays(SATURDAY, after)
const [ORDERED, FRIDAY] = [day(-8), day(-1)]

let distributor_id: string
let territory: Row
let store: Row
let call: Row
let driver: Login

beforeEach(async () => {
  const { backend } = site
  distributor_id = String((await aDistributor(backend)).id)
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id,
    document_prefix: 'VOD',
    legal_name: 'Vale of Dee Supply',
    address: '1 Depot Road',
  })
  await aGrant(backend, distributor_id, 'driver', 'deliver', 'pull_orders')
  territory = await aTerritory(backend, distributor_id, { name: 'North' })
  store = await aStore(backend, territory)
  call = await aCall(backend, store, { visit_date: ORDERED, week_ending: ORDERED, status: 'open' })
  driver = await person('Dee')
})

const person = (name: string, role = 'driver') => site.backend.login({ role, distributor_id, name })
const sql = (text: string, ...values: unknown[]) => site.backend.sql(text, values)

/** Makes a delivery of six units for $120, pulled by the driver. */
async function order(values: Row = {}): Promise<Row> {
  const doc = await aDocument(site.backend, store, {
    status: 'ordered',
    ordered_at: `${ORDERED}T15:00:00Z`,
    doc_date: ORDERED,
    week_ending: ORDERED,
    visit_id: call.id,
    ship_to_name: 'Main St. Motors',
    ship_to_city: 'Laramie',
    pulled_by: driver.id,
    pulled_at: `${FRIDAY}T15:00:00Z`,
    ...values,
  })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id: doc.id,
    part_no: 'K7',
    qty: 6,
    unit_price: 20,
  })
  return doc
}

const stands = async ({ id }: Row) =>
  (
    await sql(
      `select status, doc_date::text, week_ending::text, customer_po, pulled_by, received_by, signed_on_paper,
  delivered_by, signature is not null as drawn from rn_invoices where id = $1`,
      id,
    )
  )[0]!

const said = (page: Page) => words(page, '#dropMsg')
const round = async (page: Page) =>
  (await page.locator('#roundRows tr:visible').allInnerTexts()).map(text => text.replace(/\s+/g, ' ').trim())
const enter = (who = driver, on = {}) => open('warehouse.html', { who, now: `${SATURDAY}T10:00`, ...on })

async function openOrder(page: Page, { id }: Row): Promise<void> {
  await page.locator(`[data-drop="${id}"]`).click()
  await page.locator('#v-drop.on').waitFor()
}

async function draw(page: Page): Promise<void> {
  const { x, y } = (await page.locator('#signPad').boundingBox())!
  await page.mouse.move(x + 60, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 200, y + 90, { steps: 5 })
  await page.mouse.up()
}

/** Opens the signature dialog, and signs without saving. */
async function drawAs(page: Page, name: string): Promise<void> {
  await page.locator('#dropSign').click()
  await page.locator('#mSign.on').waitFor()
  await page.locator('#signBy').fill(name)
  await draw(page)
}

async function sign(page: Page, name = 'Jo'): Promise<void> {
  await drawAs(page, name)
  await page.locator('#signSave').click()
}

async function complete(page: Page): Promise<void> {
  await page.locator('#dropDone').click()
  await page.locator('#dropAsk [name=complete]').click()
}

test('a delivery on a Saturday is signed, completed, and booked in the week that ended on Friday', async () => {
  const early = await order()
  const page = await enter()
  await openOrder(page, early)
  expect(await words(page, '#dropSub')).toBe('Hand it over, take a PO if they have one, then a signature.')
  await page.locator('#dropSign').click()
  await settles(() => words(page, '#signSub')).toBe('Main St. Motors — 1 line. Sign in the white box.')
  await page.locator('#signPad').click()
  await page.locator('#signSave').click()
  expect(await words(page, '#signMsg')).toBe('Nothing signed yet.')
  await draw(page)
  await page.locator('#signBy').fill('Jo')
  await page.locator('#signSave').click()
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  expect(await stands(early)).toMatchObject({ status: 'ordered', received_by: 'Jo', drawn: true, delivered_by: null })
  expect(await page.locator('#dropSheet .sigimg').count()).toBe(1)
  expect(await page.locator(`[data-drop="${early.id}"] td`).last().textContent()).toBe('pulled signed, not completed')

  await page.locator('#dropDone').click()
  expect(await words(page, '#dropAsk .facts')).toMatch(
    new RegExp(
      String.raw`^Lines 1 line, 6 units Total \$120\.00 Customer PO none — the office can still add one Signed by Jo — signed on the pad Pulled ${rnMidday(FRIDAY).toLocaleDateString('en-US')}, .* by Dee$`,
    ),
  )
  await page.locator('#dropAsk [name=complete]').click()
  await settles(() => said(page)).toBe('Delivered.')
  expect(await stands(early)).toMatchObject({
    status: 'signed',
    doc_date: SATURDAY,
    week_ending: FRIDAY,
    delivered_by: driver.id,
  })
  expect(await sql('select status from rn_visits where id = $1', call.id)).toEqual([{ status: 'complete' }])
  await page.locator('#dropBack').click()
  await settles(() => round(page)).toEqual([`▸ Sat, ${usDate(SATURDAY)} · 1`])

  // A delivery that is booked for a later week keeps that week. It was printed before, so nothing holds the driver up.
  const later = await order({ week_ending: day(6), printed_at: `${FRIDAY}T15:00:00Z` })
  await page.reload()
  await openOrder(page, later)
  await sign(page, '')
  await complete(page)
  await settles(() => words(page, '#roundMsg')).toBe(`Delivered — ${later.document_no} to Main St. Motors.`)
  expect(await stands(later)).toMatchObject({
    status: 'signed',
    doc_date: SATURDAY,
    week_ending: day(6),
    received_by: null,
  })
  await page.locator('[data-group]').click()
  await page.locator('[data-drop]:visible').first().click()
  await page.locator('#v-drop.on').waitFor()
  expect(await page.locator('#roundMsg').textContent()).toBe('')
})

test('of two drivers on one order the second is told, and sees what the first has done', async () => {
  const doc = await order()
  const [first, second] = [await enter(), await enter(await person('Ed'))]
  await openOrder(first, doc)
  await sign(first)
  await settles(() => said(first)).toContain('Signed.')
  await openOrder(second, doc)
  await complete(first)
  await settles(() => said(first)).toBe('Delivered.')
  await complete(second)
  await settles(() => said(second)).toBe('This order changed under you — reloading.')
  await settles(() => words(second, '#dropSub')).toBe('Delivered and signed for.')
  await settles(() => said(second)).toBe('')
  expect(await stands(doc)).toMatchObject({ status: 'signed', delivered_by: driver.id })
})

test('the round says what is to go, and a pull is taken back or told of by somebody else', async () => {
  const van = await aVan(site.backend, territory)
  const load = await aRow(site.backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    kind: 'load',
    status: 'draft',
  })
  const rider = await order({ pulled_by: null, pulled_at: null, rides_on: load.id })
  await order({ doc_date: day(-9), territory_id: null, customer_po: 'PO-7' })
  await order({ status: 'signed', signed_on_paper: true, delivered_at: `${day(-15)}T15:00:00Z` })
  // This card is all that a driver's page has, so it needn't be unfolded.
  const page = await enter(driver, tablet)
  await settles(() => words(page, '#roundSub')).toBe('2 to deliver, 1 still to pull. · $240.00 to go out.')
  const [first, ...others] = [
    `${ORDERED} Main St. Motors Laramie North 1 $120.00 — with a load`,
    `${day(-9)} Main St. Motors Laramie — 1 $120.00 PO-7 pulled`,
    `▸ Week ending ${usDate(day(-15))} · 1`,
  ]
  expect(await round(page)).toEqual([first, ...others])
  await page.locator('[data-group]').click()

  await openOrder(page, rider)
  expect(await words(page, '#dropSub')).toBe(
    'Going out with a load — the warehouse pulls it with the bulk load, then it can be signed for.',
  )
  expect(await page.locator('#dropSign').isDisabled()).toBe(true)
  const pull = page.locator('#dropPull')
  await pull.click()
  await settles(() => said(page)).toBe('Marked pulled.')
  expect([(await stands(rider)).pulled_by, await page.locator('#dropSign').isEnabled()]).toEqual([driver.id, true])
  expect(await words(page, '#dropSub')).toMatch(/^It goes out with the rep’s load\. Hand it over,/)
  expect(await page.locator(`[data-drop="${rider.id}"] .pill`).textContent()).toBe('pulled with a load')
  await pull.click()
  await settles(() => said(page)).toBe('Pull taken back.')
  expect((await stands(rider)).pulled_by).toBe(null)

  const other = await person('Ed')
  await sql('update rn_invoices set pulled_by = $2 where id = $1', rider.id, other.id)
  await pull.click()
  await settles(() => said(page)).toBe('This order changed under you — reloading it.')
  await settles(() => words(page, '#dropFacts')).toMatch(/^Pulled .* by Ed$/)
  expect((await stands(rider)).pulled_by).toBe(other.id)

  // The rep voids the delivery, so there is nothing to deliver any more. The older week is still unfolded.
  await sql(`update rn_invoices set status = 'void' where id = $1`, rider.id)
  await pull.click()
  await settles(() => words(page, '#roundMsg')).toBe('This delivery was voided. Its boxes go back to the warehouse.')
  await settles(() => round(page)).toEqual([
    others[0],
    `${ORDERED} Main St. Motors its boxes go back to the warehouse North voided`,
    `▾ Week ending ${usDate(day(-15))} · 1`,
    `${ORDERED} Main St. Motors Laramie North 1 $120.00 — delivered`,
  ])
})

test('a driver reads that the rep has taken a delivery over, also when the store has just signed', async () => {
  const doc = await order()
  const page = await enter()
  await openOrder(page, doc)
  const rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  await page.locator('#dropSign').click()
  await page.locator('#mSign.on').waitFor()
  await rep.client.from('rn_invoices').update({ status: 'void' }).eq('id', doc.id).throwOnError()
  await rep.client.rpc('rn_call_carry', { p_visit: call.id }).throwOnError()
  await draw(page)
  await page.locator('#signSave').click()
  const why = 'The rep has taken this delivery over. Its boxes go back to the warehouse.'
  await settles(() => words(page, '#roundMsg')).toBe(why)
  const stop = `${ORDERED} Main St. Motors its boxes go back to the warehouse North the rep brings it`
  await settles(() => round(page)).toEqual([stop])

  // A delivery that was voided before a long weekend is still listed after it. Those of the week before are gone.
  const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
  for (const hours of [15, 4 * 24, 7 * 24]) await order({ status: 'void', voided_at: ago(hours) })
  await page.reload()
  await settles(() => round(page)).toEqual([stop, stop, stop])
  // Once the driver has been on the road again, the boxes of that delivery are back. For people who hand nothing over, any driver's round counts.
  const handOver = (by: Row, hours: number) =>
    order({ status: 'signed', delivered_by: by.id, delivered_at: ago(hours), week_ending: rnPayWeek() })
  const office = await person('Ann', 'distributor_admin')
  const listed = async ({ client }: Login) =>
    ((await client.rpc('rn_deliveries_gone').throwOnError()).data as unknown[]).length
  await handOver(driver, 5 * 24)
  await handOver(await person('Ed'), 24)
  expect([await listed(driver), await listed(office)]).toEqual([3, 2])
  await handOver(driver, 24)
  expect(await listed(driver)).toBe(2)
})

test('a driver who has opened a delivery without signal reads that it was voided as soon as the signal is back', async () => {
  const doc = await order()
  const page = await enter()
  site.line.by(async ({ path }, pass) => (path.includes(`id=eq.${String(doc.id)}`) ? undefined : pass()))
  await openOrder(page, doc)
  await settles(() => said(page)).toBe('Could not read the delivery: No signal')
  await sql(`update rn_invoices set status = 'void', voided_at = now() where id = $1`, doc.id)
  site.line.by()
  await page.locator('#v-queue.on').waitFor()
  expect(await words(page, '#roundMsg')).toBe('This delivery was voided. Its boxes go back to the warehouse.')
  await settles(() => round(page)).toEqual([
    `${ORDERED} Main St. Motors its boxes go back to the warehouse North voided`,
  ])
})

test('a double press pulls a delivery once, however fast the first half was answered', async () => {
  const doc = await order({ pulled_by: null, pulled_at: null })
  const page = await enter()
  await openOrder(page, doc)
  await page.locator('#dropPull').click()
  await settles(() => said(page)).toBe('Marked pulled.')
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  await page.locator('#dropPo').fill('4711')
  await page.locator('#dropPo').press('Tab')
  await settles(async () => (await stands(doc)).customer_po).toBe('4711')
  expect((await stands(doc)).pulled_by).toBe(driver.id)
})

test('deliveries of one day keep their places, whichever was written to last', async () => {
  const [first, second] = [await order(), await order({ ship_to_name: 'Far Out' })]
  const page = await enter()
  const places = () =>
    page.locator('#roundRows [data-drop]').evaluateAll(all => all.map(row => (row as HTMLElement).dataset.drop))
  for (const one of [first, second]) {
    await openOrder(page, one)
    await page.locator('#dropPull').click()
    await settles(() => said(page)).toBe('Pull taken back.')
    await page.locator('#dropBack').click()
    expect(await places()).toEqual([first.id, second.id])
  }
})

test('who may not see prices gets none, and is offered nothing that needs them', async () => {
  await sql('update rn_distributor_settings set drivers_see_prices = false where distributor_id = $1', distributor_id)
  const doc = await order({ signed_on_paper: true })
  const slip = await order({ kind: 'oem', pulled_by: null, pulled_at: null })
  const page = await enter()
  await settles(() => words(page, '#roundSub')).toBe('2 to deliver, 1 still to pull.')
  expect(await page.locator('#thRoundValue').isVisible()).toBe(false)
  await openOrder(page, doc)
  expect(await words(page, '#dropSheet')).not.toMatch(/\$|Price/)
  expect(await page.locator('#dropPrint').isDisabled()).toBe(true)
  await page.locator('#dropDone').click()
  expect(await words(page, '#dropAsk .facts')).toMatch(
    /^Lines 1 line, 6 units Customer PO none .* Signed by signed on paper, no name recorded Pulled /,
  )
  await page.locator('#dropAsk [name=cancel]').click()
  await page.locator('#dropBack').click()
  await openOrder(page, slip)
  expect(await page.locator('#dropPrint').isEnabled()).toBe(true)
  expect(await page.locator('#dropShort').isVisible()).toBe(false)
})

test('a purchase order is on the printed sheet, outlives a redraw, and holds up the signature when it is refused', async () => {
  const doc = await order()
  const page = await enter()
  await page.evaluate(() => {
    window.print = () => {
      document.title = document.querySelector('#dropSheet .docfields')!.textContent
    }
  })
  await openOrder(page, doc)
  const po = page.locator('#dropPo')
  await po.fill(' 4711 ')
  await page.locator('#dropPrint').click()
  await settles(() => page.title()).toContain('Customer PO No:4711')
  expect(
    await sql('select customer_po, printed_at is not null as printed from rn_invoices where id = $1', doc.id),
  ).toEqual([{ customer_po: '4711', printed: true }])

  site.line.by(refusing('rn_delivery_queue', 'PATCH'))
  await po.fill('4712')
  await page.locator('#dropSign').click()
  await settles(() => said(page)).toBe('PO not saved: out of order')
  expect([await page.locator('#mSign.on').count(), await po.inputValue()]).toEqual([0, '4712'])
  site.line.by()
  await page.locator('#dropPull').click()
  await settles(() => said(page)).toBe('Pull taken back.')
  expect([await po.inputValue(), (await stands(doc)).customer_po]).toEqual(['4712', '4711'])
  await po.fill('')
  await page.locator('#dropBack').click()
  await settles(async () => (await stands(doc)).customer_po).toBe(null)
  await settles(() => round(page)).toEqual([`${ORDERED} Main St. Motors Laramie North 1 $120.00 — to pull`])
})

test('a purchase order that could not be saved waits in its own delivery, also while another one is open', async () => {
  const [first, second] = [await order(), await order({ customer_po: 'PO-7' })]
  const page = await enter()
  await openOrder(page, first)
  site.line.by(refusing('rn_delivery_queue', 'PATCH'))
  await page.locator('#dropPo').fill('4711')
  await page.locator('#dropBack').click()
  await settles(() => words(page, '#roundMsg')).toBe('PO not saved: out of order')
  site.line.by()
  await openOrder(page, second)
  expect(await page.locator('#dropPo').inputValue()).toBe('PO-7')
  await page.locator('#dropBack').click()
  await openOrder(page, first)
  expect(await page.locator('#dropPo').inputValue()).toBe('4711')
  await sign(page)
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  expect([(await stands(first)).customer_po, (await stands(second)).customer_po]).toEqual(['4711', 'PO-7'])
})

test('what is short is said before somebody signs, and the printed copy needs the name of whoever held the pen', async () => {
  const doc = await order({ pulled_by: null, pulled_at: null })
  const page = await enter()
  await openOrder(page, doc)
  // Somebody else has pulled the order since.
  await sql('update rn_invoices set pulled_by = $2, pulled_at = now() where id = $1', doc.id, driver.id)
  await page.locator('#dropShort').click()
  await page.locator('#rnShort .mini').fill('4')
  await page.locator('#rnShort [name=record]').click()
  await settles(() => words(page, '#rnShort .msg')).toBe(
    'Does what they don’t get come back, or was it never in the box?',
  )
  await page.getByLabel('comes back to the warehouse').check()
  await page.locator('#rnShort [name=record]').click()
  await settles(() => said(page)).toBe('Short pick recorded: K7 6 → 4.')
  const back = () => sql('select qty::float, qty_back::float from rn_invoice_lines where invoice_id = $1', doc.id)
  expect(await back()).toEqual([{ qty: 4, qty_back: 2 }])
  // The customer takes one unit more after all.
  await page.locator('#dropShort').click()
  await page.locator('#rnShort .mini').fill('5')
  const { land } = late(site.line, 'rn_deliveries_gone')
  await page.locator('#rnShort [name=record]').click()
  await settles(back).toEqual([{ qty: 5, qty_back: 1 }])
  expect(await words(page, '#dropSheet .lines tbody')).toContain('asked 6')
  await page.locator('#dropSign').click()
  await page.locator('#signBy').fill('  ')
  land()
  await page.locator('#signPaper').click()
  expect(await words(page, '#signMsg')).toBe(
    'Who signed it? The paper is the evidence — this records who held the pen.',
  )
  await page.locator('#signBy').fill('Jo')
  await page.locator('#signPaper').click()
  await settles(() => said(page)).toBe('Signed on the printed copy. Complete delivery records the handover.')
  expect(await stands(doc)).toMatchObject({ status: 'ordered', received_by: 'Jo', signed_on_paper: true, drawn: false })
  expect(await page.locator('#dropShort, #dropSign, #dropPull').filter({ visible: true }).count()).toBe(0)
})

test('what landed unheard is no failure', async () => {
  const doc = await order({ pulled_by: null, pulled_at: null })
  const page = await enter()
  await openOrder(page, doc)
  site.line.by(losing('rn_delivery_queue', 'PATCH'))
  await page.locator('#dropPull').click()
  await settles(() => said(page)).toBe('Marked pulled.')
  await page.locator('#dropPo').fill('4711')
  site.line.by(losing('rpc/rn_sign'))
  await sign(page)
  await settles(() => words(page, '#signMsg')).toBe(
    'No answer, so it may or may not have gone through. Leave this open and press again when the signal is back.',
  )
  site.line.by()
  await page.locator('#signSave').click()
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')

  site.line.by(losing('rpc/rn_sign'))
  await complete(page)
  await settles(() => said(page)).toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  site.line.by()
  await settles(() => words(page, '#dropSub')).toBe('Delivered and signed for.')
  await settles(() => said(page)).toBe('')
  expect(await stands(doc)).toMatchObject({
    status: 'signed',
    customer_po: '4711',
    received_by: 'Jo',
    week_ending: FRIDAY,
  })
})

/** How many signatures and purchase orders the tab keeps. */
const kept = (page: Page) =>
  page.evaluate(() => Object.keys(sessionStorage).filter(key => /^rn\.unsaved|^rn\.unsigned/.test(key)).length)

test('a signature from a dead spot comes back when the phone has dropped the page, until it has landed', async () => {
  const [doc, other] = [await order(), await order({ ship_to_name: 'Birch Auto' })]
  const page = await enter()
  const pad = page.locator('#mSign.on')
  /** The signatures that were sent, each once. */
  const sent = new Set<string>()
  const note = ({ path, body }: Call) => {
    if (!path.includes('rn_sign') || !body.length) return
    const { signature, ink_id, received_by } = (JSON.parse(String(body)) as { p_ink: Row }).p_ink
    sent.add([received_by, ink_id, signature].join())
  }
  await openOrder(page, doc)
  site.line.by(async (call, pass) => {
    note(call)
    return call.method === 'OPTIONS' ? pass() : undefined
  })
  await sign(page)
  await settles(() => words(page, '#signMsg')).toBe(
    'No answer, so it may or may not have gone through. Leave this open and press again when the signal is back.',
  )
  await drop(page)
  await settles(() => words(page, '#canMsg')).toMatch(/is kept, and comes back with the signal\.$/)
  const first = [...sent]
  sent.clear()
  // It lands now, but the answer is lost.
  site.line.by((call, pass) => {
    note(call)
    return losing('rpc/rn_sign')(call, pass)
  })
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await pad.waitFor()
  await settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  expect(await words(page, '#dropTitle')).toBe(`Delivery ${String(doc.document_no)}`)
  await page.locator('#signSave').click()
  await settles(() => words(page, '#signMsg')).toContain('No answer')
  expect([first.length, ...sent]).toEqual([1, ...first])

  site.line.by()
  await drop(page)
  await settles(() => words(page, '#dropSub')).toContain('Signed. Complete delivery')
  expect(await pad.count()).toBe(0)
  expect([await stands(doc), await stands(other)]).toMatchObject([{ drawn: true, received_by: 'Jo' }, { drawn: false }])
  await page.reload()
  await page.locator(`[data-drop="${String(other.id)}"]`).waitFor()
  expect(await page.locator('#v-drop.on').count()).toBe(0)
})

test('a signature that was drawn for other quantities doesn’t come back, a purchase order does', async () => {
  const doc = await order()
  const page = await enter()
  await openOrder(page, doc)
  await page.locator('#dropSign').click()
  await draw(page)
  await sql('update rn_invoice_lines set qty = 5 where invoice_id = $1', doc.id)
  await drop(page)
  await settles(() => said(page)).toBe('This order has changed since: have it signed again.')
  expect(await page.locator('#mSign.on').count()).toBe(0)

  site.line.by(refusing('rn_delivery_queue', 'PATCH'))
  await page.locator('#dropPo').fill('4711')
  await page.locator('#dropTitle').click()
  await settles(() => said(page)).toBe('PO not saved: out of order')
  await drop(page)
  await settles(() => said(page)).toBe('The PO that you typed is back. It isn’t saved yet.')
  expect(await page.locator('#dropPo').inputValue()).toBe('4711')
  site.line.by()
  await sign(page)
  await settles(async () => (await stands(doc)).customer_po).toBe('4711')
})

/** The phone drops the page. Then this delivery can't be read, and the driver goes back to the list. */
async function dropUnread(page: Page, { id }: Row): Promise<void> {
  site.line.by(async (call, pass) => (call.path.includes(`id=eq.${String(id)}`) ? undefined : pass()))
  await drop(page)
  await settles(() => said(page)).toBe('Could not read the delivery: No signal')
  await page.goBack()
}

test('of two signatures that aren’t saved yet, each comes back on its own delivery', async () => {
  const [doc, other] = [await order(), await order({ ship_to_name: 'Birch Auto' })]
  const page = await enter()
  /** Waits for a signature that comes back. Answers its delivery and its signer. */
  const comesBack = async () => {
    await settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
    return [await words(page, '#dropTitle'), await page.locator('#signBy').inputValue()]
  }
  const [first, second] = [
    [`Delivery ${String(doc.document_no)}`, 'Jo'],
    [`Delivery ${String(other.document_no)}`, 'Kim'],
  ]
  await openOrder(page, doc)
  await drawAs(page, 'Jo')
  await dropUnread(page, doc)
  await openOrder(page, other)
  await drawAs(page, 'Kim')
  await drop(page)
  expect(await comesBack()).toEqual(second)
  site.line.by()
  await page.locator('#signSave').click()
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  await page.locator('#dropBack').click()
  expect(await comesBack()).toEqual(first)

  // It also comes back if the driver opens the delivery himself.
  await dropUnread(page, doc)
  site.line.by()
  await openOrder(page, doc)
  expect(await comesBack()).toEqual(first)
  await page.locator('#signSave').click()
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  expect([await stands(doc), await stands(other)]).toMatchObject([{ received_by: 'Jo' }, { received_by: 'Kim' }])
  expect(await kept(page)).toBe(0)
})

test('a signature that waits outlives one that the driver gives up, and he is told if its delivery is gone', async () => {
  const [doc, other] = [await order(), await order({ ship_to_name: 'Birch Auto' })]
  const page = await enter()
  await openOrder(page, doc)
  await drawAs(page, 'Jo')
  await dropUnread(page, doc)
  await openOrder(page, other)
  await drawAs(page, 'Kim')
  await sql(`update rn_invoices set status = 'void' where id = $1`, doc.id)
  page.once('dialog', question => void question.accept())
  await page.reload()
  // The list is there, but the delivery can't be read yet: that doesn't mean that it is gone.
  await settles(() => words(page, '#roundMsg')).toBe('Could not read the delivery: No signal')
  expect([await page.locator('dialog[open]').count(), await kept(page)]).toEqual([0, 1])
  site.line.by()
  await settles(() => words(page, '#rnSay')).toBe(
    'Not signed The delivery to Main St. Motors is no longer on your round. Nothing of its signature was kept. OK',
  )
  await page.locator('#rnSay button').click()
  await openOrder(page, other)
  expect([await page.locator('dialog[open]').count(), await kept(page)]).toEqual([0, 0])
})

const signalIsBack = (page: Page) => page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))

test('a signature that comes back neither cuts off a purchase order nor gives way to an empty pad', async () => {
  const doc = await order()
  const page = await enter()
  const po = page.locator('#dropPo')
  const isBack = () => settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  await openOrder(page, doc)
  await drawAs(page, 'Jo')
  await dropUnread(page, doc)
  await openOrder(page, doc)
  await po.pressSequentially('47')
  site.line.by()
  await signalIsBack(page)
  await settles(() => said(page)).toBe('')
  await page.keyboard.type('11')
  expect(await po.inputValue()).toBe('4711')
  await page.locator('#dropSign').click()
  await isBack()

  // The driver asks for it before the delivery is read again, and that ends while his purchase order is being saved.
  await dropUnread(page, doc)
  await openOrder(page, doc)
  await po.fill('4712')
  const saving = gate()
  site.line.by(holding(saving))
  await page.locator('#dropSign').click()
  await signalIsBack(page)
  await settles(() => said(page)).toBe('')
  saving.open()
  await settles(async () => (await stands(doc)).customer_po).toBe('4712')
  await isBack()
  await page.locator('#signSave').click()
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  expect(await stands(doc)).toMatchObject({ received_by: 'Jo', drawn: true })
})

test('a signature that comes back leads nobody away from a message, a question or the list', async () => {
  const [doc, other] = [await order(), await order({ ship_to_name: 'Birch Auto' })]
  const page = await enter()
  const open = () => page.locator('.view.on, dialog[open]').evaluateAll(all => all.map(({ id }) => id))
  await openOrder(page, doc)
  await drawAs(page, 'Jo')
  await dropUnread(page, doc)
  await openOrder(page, other)
  await drawAs(page, 'Kim')
  // Neither can be read now. Back leads from one to the list, and not to the other.
  site.line.by(async (sent, pass) => (/rn_delivery_queue\?.*id=eq/.test(sent.path) ? undefined : pass()))
  await drop(page)
  await settles(() => said(page)).toBe('Could not read the delivery: No signal')
  await page.goBack()
  await quiet(page)
  expect([await open(), (await kept(page)) > 1]).toEqual([['v-queue'], true])

  await page.evaluate(() => addEventListener('beforeunload', event => event.preventDefault(), { once: true }))
  await page.locator('#signout').click()
  await page.locator('#rnConfirm[open]').waitFor()
  site.line.by()
  await signalIsBack(page)
  await quiet(page)
  expect(await open()).toEqual(['v-queue', 'rnConfirm'])
  await page.locator('#rnConfNo').click()

  await openOrder(page, other)
  await settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  await signalIsBack(page)
  await sql(`update rn_invoices set status = 'void' where id = $1`, other.id)
  await page.locator('#signSave').click()
  await settles(() => round(page)).toContainEqual(expect.stringMatching(/Birch Auto .* voided$/))
  await quiet(page)
  const why = 'This delivery was voided. Its boxes go back to the warehouse.'
  expect([await open(), await words(page, '#roundMsg')]).toEqual([['v-queue'], why])

  await openOrder(page, doc)
  await settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  expect(await page.locator('#signBy').inputValue()).toBe('Jo')
})

test('a signature outlives a page that is dropped again before the driver has looked at it', async () => {
  const [doc, other] = [await order(), await order({ ship_to_name: 'Birch Auto' })]
  const page = await enter()
  const isBack = () => settles(() => words(page, '#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  await openOrder(page, doc)
  await drawAs(page, 'Jo')
  await dropUnread(page, doc)
  // The other delivery is open when the page is dropped, and nothing is typed on it.
  await openOrder(page, other)
  await drop(page)
  await settles(() => words(page, '#dropTitle')).toBe(`Delivery ${String(other.document_no)}`)

  const { asked, land } = late(site.line, 'rn_delivery_queue')
  await page.reload()
  await asked
  await putAway(page)
  land()
  await page.locator(`[data-drop="${String(doc.id)}"]`).waitFor()
  await quiet(page)
  expect(await kept(page)).toBe(1)
  await putAway(page, false)
  await isBack()
  expect(await page.locator('#signBy').inputValue()).toBe('Jo')
})

test('what did not land is not called done', async () => {
  const doc = await order({ signed_on_paper: true, received_by: 'Jo' })
  const page = await enter()
  await openOrder(page, doc)
  site.line.by(async (sent, pass) => (sent.path.includes('rn_sign') ? undefined : pass()))
  await complete(page)
  await settles(() => said(page)).toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  expect(await words(page, '#dropSub')).toContain('Signed. Complete delivery')
  site.line.by()
  await complete(page)
  await settles(() => said(page)).toBe('Delivered.')
})

test('nobody pulls or signs for figures that have changed since', async () => {
  const doc = await order({ pulled_by: null, pulled_at: null })
  const page = await enter()
  await openOrder(page, doc)
  const become = (qty: number) => sql('update rn_invoice_lines set qty = $2 where invoice_id = $1', doc.id, qty)
  await become(9)
  await page.locator('#dropPull').click()
  await settles(() => said(page)).toBe('This order changed under you — reloading it.')
  await settles(() => words(page, '#dropSheet .lines tbody')).toContain('9')
  expect((await stands(doc)).pulled_by).toBeNull()
  await page.locator('#dropPull').click()
  await settles(() => said(page)).toBe('Marked pulled.')
  await become(8)
  await sign(page)
  await settles(() => said(page)).toBe('This order changed under you — reloading.')
  expect((await stands(doc)).drawn).toBe(false)
  // The customer's signature was not saved. The message that says so stays, while others fade after some seconds.
  await page.clock.runFor(10_000)
  expect(await said(page)).toBe('This order changed under you — reloading.')
  await sign(page)
  await settles(() => said(page)).toBe('Signed. Complete delivery records the handover.')
  // So does the message that the delivery was not completed.
  await sql('update rn_invoices set signature = null where id = $1', doc.id)
  await complete(page)
  await settles(() => said(page)).toBe('This order changed under you — reloading.')
  await settles(() => words(page, '#dropSub')).toContain('then a signature')
  await page.clock.runFor(10_000)
  expect(await said(page)).toBe('This order changed under you — reloading.')
})

describe('a short pick', () => {
  let doc: Row
  let lines: Row[]
  /** A delivery of two parts that the rep has counted at the store. */
  beforeEach(async () => {
    doc = await order({ pulled_by: null, pulled_at: null })
    await sql('delete from rn_invoice_lines where invoice_id = $1', doc.id)
    lines = []
    for (const [sort, [part_no, qty]] of [
      ['115', 6],
      ['2040', 12],
    ].entries()) {
      const counted = await aRow(site.backend, 'rn_visit_lines', {
        visit_id: call.id,
        distributor_id,
        part_no,
        ordered: qty,
      })
      const line = { invoice_id: doc.id, distributor_id, part_no, qty, sort, visit_line_id: counted.id }
      lines.push(await aRow(site.backend, 'rn_invoice_lines', line))
    }
  })

  async function openDelivery(who = driver): Promise<Page> {
    const page = await enter(who)
    await openOrder(page, doc)
    return page
  }
  const start = (page: Page) => page.locator('#dropShort').click()
  const press = (page: Page, name: string) => page.locator(`#rnShort [name=${name}]`).click()
  const pick = async (page: Page, going: string[], why?: string) => {
    for (const [i, qty] of going.entries()) await page.locator('#rnShort .mini').nth(i).fill(qty)
    if (why !== undefined) await page.fill('#rnShortWhy', why)
    await press(page, 'record')
  }
  /** Waits for a message in the dialog. */
  const refuses = (page: Page, text: string) => page.locator('#rnShort .acts > .msg', { hasText: text }).waitFor()
  /** Waits for a message on the page, below the dialog. */
  const tells = (page: Page, text: string) => settles(() => said(page)).toBe(text)
  const stored = () =>
    sql(
      `select l.part_no, l.qty::float, l.qty_asked::float asked, l.short_note note, v.delivered::float
    from rn_invoice_lines l join rn_visit_lines v on v.id = l.visit_line_id where l.invoice_id = $1 order by l.sort`,
      doc.id,
    )

  test('only goes down, and keeps what was asked', async () => {
    await sql('update rn_invoice_lines set qty = 12.5 where id = $1', lines[1]!.id)
    const page = await openDelivery()
    await start(page)
    await pick(page, ['7'])
    await refuses(
      page,
      '115: the order asked for 6 — a short pick only goes down. To send more, change the order on the visit.',
    )
    await pick(page, ['6', ''])
    await refuses(page, 'Nothing changed.')
    await pick(page, ['6', '12.5'])
    await refuses(page, 'Nothing changed.')
    await pick(page, ['5.4'], 'one kit short')
    await tells(page, 'Short pick recorded: 115 6 → 5.')
    // The office prints the paper meanwhile.
    await sql('update rn_invoices set printed_at = now() where id = $1', doc.id)
    await start(page)
    await pick(page, ['4', '0'])
    await tells(page, 'Short pick recorded: 115 6 → 4, 2040 12.5 → 0. Correct the printed copy, or print it again.')
    await start(page)
    await pick(page, [], 'two kits short')
    await tells(page, 'Note saved.')
    expect(await stored()).toEqual([
      { part_no: '115', qty: 4, asked: 6, note: 'two kits short', delivered: 4 },
      { part_no: '2040', qty: 0, asked: 12.5, note: 'two kits short', delivered: 0 },
    ])
  })

  /** Saves arrive, but their answers are lost, as when the signal goes at that moment. */
  const loseAnswers = () => site.line.by(losing('rn_invoice_lines'))
  const noSignal = 'No signal. Try again when you are back in signal.'

  test('goes on where an answer was lost, and leaves out what is emptied', async () => {
    const page = await openDelivery()
    await start(page)
    loseAnswers()
    await pick(page, ['5', ''], 'one kit short')
    await refuses(page, `115: ${noSignal}`)
    site.line.by()
    await press(page, 'record')
    await tells(page, 'Short pick recorded: 115 6 → 5.')
    await start(page)
    await pick(page, ['', '10'], 'two kits short')
    await tells(page, 'Short pick recorded: 2040 12 → 10.')
    expect(await stored()).toEqual([
      { part_no: '115', qty: 5, asked: 6, note: 'one kit short', delivered: 5 },
      { part_no: '2040', qty: 10, asked: 12, note: 'two kits short', delivered: 10 },
    ])
  })

  test('that somebody leaves after a lost answer is told as it is on file', async () => {
    const page = await openDelivery()
    for (const [going, isThere, text] of [
      ['5', true, 'Short pick recorded: 115 6 → 5.'],
      [
        '4',
        false,
        `${noSignal} The short pick may not be recorded in full: check the document before anybody signs it.`,
      ],
    ] as const) {
      await start(page)
      loseAnswers()
      await pick(page, [going])
      await refuses(page, `115: ${noSignal}`)
      site.line.by(isThere ? undefined : async () => undefined)
      await press(page, 'cancel')
      await tells(page, text)
      site.line.by()
    }
    expect(await stored()).toMatchObject([
      { qty: 4, delivered: 4 },
      { qty: 12, delivered: null },
    ])
  })

  test('leaves what somebody else has recorded meanwhile, or goes over it after a word', async () => {
    const [first, second] = [await openDelivery(), await openDelivery(await person('Ann', 'distributor_admin'))]
    for (const [theirs, typed, why, becomes] of [
      ['5', '4', 'bent', { qty: 4, note: 'bent' }],
      ['3', '6', '', { qty: 3, note: 'one kit short' }],
    ] as const) {
      for (const page of [first, second]) await start(page)
      await second.locator('#rnShort').waitFor()
      await pick(first, [theirs], 'one kit short')
      await tells(first, `Short pick recorded: 115 6 → ${theirs}.`)
      await pick(second, ['4'], 'bent')
      await refuses(
        second,
        `115: This has changed since you opened it: Going is ${theirs} now, the reason is one kit short now. Record it again to put yours in its place.`,
      )
      await pick(second, [typed], why)
      await tells(second, `Short pick recorded: 115 6 → ${becomes.qty}.`)
      expect(await stored()).toMatchObject([{ ...becomes, asked: 6, delivered: becomes.qty }, { qty: 12 }])
      await sql('update rn_invoice_lines set qty = 6, short_note = null where id = $1', lines[0]!.id)
    }
  })

  test('tells honestly what half of it came to', async () => {
    const page = await openDelivery()
    await start(page)
    site.line.by(async (call, pass) =>
      call.path.includes('rn_rows_save') && call.body.includes(lines[1]!.id as string) ? undefined : pass(),
    )
    await pick(page, ['5', '10'])
    await refuses(page, `2040: ${noSignal} (1 line already recorded)`)
    site.line.by()
    await press(page, 'cancel')
    await tells(page, 'Short pick recorded: 115 6 → 5.')
    await sql(`update rn_invoices set status = 'void', voided_at = now() where id = $1`, doc.id)
    await start(page)
    await pick(page, ['1'])
    await refuses(page, '115: ')
    await press(page, 'cancel')
    await page.locator('#rnShort').waitFor({ state: 'hidden' })
    expect([await said(page), (await stored())[0]!.qty]).toEqual(['Short pick recorded: 115 6 → 5.', 5])
  })
})
