// What a store has asked for, from the warehouse to its shelf: the rep, the warehouse and the driver each on a device of their own.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { rnAddDays, rnPayWeek } from '../../public/session/dates/dates.ts'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aGrant, aRow, aStore, aWarehouse, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { signOnPaper } from './held.ts'
import { settles, tablet } from './kit.ts'
import { gate, refusing } from './line.ts'
import { aRoute } from './route.ts'

const { site, open } = frame()
/** Last week: drivers no longer see what was delivered a year ago. */
const week = rnAddDays(rnPayWeek(), -7)
const day = rnAddDays(week, -3)
const came = { approved_at: rnAddDays(day, -12), fulfilled_at: rnAddDays(day, -1) }
const now = `${day}T10:00`

let distributor_id: string
let territory: Row
let van: Row
let warehouse: Row
let store: Row
let rep: Login
let keeper: Login
let driver: Login

/** Part S is carried by no van. 5 of it lie in the warehouse, for a store that drivers deliver to. */
beforeEach(async () => {
  const { backend } = site
  const goods = [
    { part_no: 'A', price: 20 },
    { part_no: 'S', price: 15, special_order: true },
  ]
  let products
  ;({ distributor_id, territory, van, rep, store, products } = await aRoute(backend, goods, { is_delivery: true }))
  warehouse = await aWarehouse(backend, distributor_id)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'pull_orders', 'deliver')
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Kim' })
  driver = await backend.login({ role: 'driver', distributor_id, name: 'Dee' })
  for (const [place, part_no, qty] of [
    [van, 'A', 20],
    [warehouse, 'A', 50],
    [warehouse, 'S', 5],
  ] as const)
    await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: place.id, part_no, qty, reason: 'count' })
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    product_id: products.S!.id,
    part_no: 'S',
    qty: 5,
    requested_by: rep.id,
    ...came,
  })
  const call = await aCall(backend, store, {
    status: 'open',
    visit_date: day,
    week_ending: week,
    visited_by: rep.id,
  })
  for (const [sort, [part_no, ordered]] of [['A', 6] as const, ['S', 5] as const].entries())
    await aRow(backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: call.id,
      part_no,
      product_id: products[part_no]!.id,
      ordered,
      sort,
    })
})

const moved = async () =>
  (
    await site.backend.sql(
      `select l.kind || ' ' || part_no || ' ' || trim_scale(sum(qty)) as line from rn_stock_moves m join rn_stock_locations l on l.id = location_id
       where m.distributor_id = $1 and reason <> 'count' group by l.kind, part_no having sum(qty) <> 0 order by 1`,
      [distributor_id],
    )
  ).map(({ line }) => line)
const call = async () =>
  (await site.backend.sql('select status, carried_by_rep from rn_visits where account_id = $1', [store.id]))[0]

async function atSummary(): Promise<Page> {
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  return page
}
async function raise(page: Page, button: string): Promise<string> {
  await page.locator(button).click()
  if (button === '#sumDeliver') await page.locator('#rnConfYes').click()
  await page.waitForURL(/\/invoice\.html/)
  await page.locator('#v-doc.on #arrive', { hasText: /\S/ }).waitFor()
  return words(page, '#arrive')
}
async function openDrop(who: Login): Promise<Page> {
  const page = await open('warehouse.html', { who, now })
  await page.locator('[data-drop]').first().click()
  await page.locator('#v-drop.on').waitFor()
  return page
}

/** The warehouse pulls the delivery, and the store signs for it on the driver's device. */
async function deliver(): Promise<void> {
  const shelf = await openDrop(keeper)
  await shelf.locator('#dropPull').click()
  await settles(() => words(shelf, '#dropMsg')).toBe('Marked pulled.')
  const road = await openDrop(driver)
  await road.locator('#dropSign').click()
  await road.locator('#signBy').fill('Pat')
  await road.locator('#signPaper').click()
  await road.locator('#dropDone').click()
  await road.locator('#dropAsk [name=complete]').click()
  await settles(() => words(road, '#dropMsg')).toBe('Delivered.')
}

test('the rep sells off his van, and the driver brings what lies in the building', async () => {
  const own = await atSummary()
  expect(await raise(own, '#sumInvoice')).toMatch(
    /^Generated — invoice, 1 line, .* 5 × S in the warehouse: Submit for delivery/,
  )
  await site.backend.sql(
    `update rn_invoices set signed_on_paper = true, signed_at = now(), received_by = 'Pat' where account_id = $1`,
    [store.id],
  )
  for (const status of ['issued', 'signed'])
    await site.backend.sql('update rn_invoices set status = $2 where account_id = $1', [store.id, status])
  expect([await moved(), await call()]).toEqual([['territory A -6'], { status: 'open', carried_by_rep: false }])

  expect(await raise(await atSummary(), '#sumDeliver')).toMatch(/^Sent to the warehouse — invoice, 1 line, .* 5 × S\.$/)
  const shelf = await openDrop(keeper)
  expect(await words(shelf, '#dropSheet .lines tbody')).toBe('S EACH 5 $15.00 $75.00')
  await deliver()
  expect([await moved(), await call()]).toEqual([
    ['territory A -6', 'warehouse S -5'],
    { status: 'complete', carried_by_rep: false },
  ])
})

test('whoever has just pressed Invoice is not told to press it for what a driver brings', async () => {
  await site.backend.sql(`update rn_visit_lines set ordered = -6 where part_no = 'A' and distributor_id = $1`, [
    distributor_id,
  ])
  expect(await raise(await atSummary(), '#sumInvoice')).toBe(
    'Generated — credit memo, 1 line, $120.00. 5 × S in the warehouse: Submit for delivery sends that.',
  )
})

test('what a store has turned down never went there, say its record and the sheet of its next call', async () => {
  const { backend } = site
  await backend.sql('update rn_visit_lines set counted = 1 where distributor_id = $1', [distributor_id])
  await raise(await atSummary(), '#sumInvoice')
  for (const change of [`signed_on_paper = true, status = 'issued'`, `status = 'signed'`])
    await backend.sql(`update rn_invoices set ${change} where account_id = $1`, [store.id])
  const [order] = await backend.sql('select id from rn_special_orders where account_id = $1', [store.id])
  const turnDown = { distributor_id, account_id: store.id, special_order_id: order!.id, requested_by: rep.id }
  await aRow(backend, 'rn_special_order_turndowns', turnDown)

  const record = await open(`accounts.html?t=${territory.id}&a=${store.id}`, { who: rep, now })
  await record.locator('#cardHistory h2').click()
  await record.locator('#visitList tr.vh button').click()
  const [on, ending] = [day, week].map(date => date.replace(/(\d+)-(\d+)-(\d+)/, '$2/$3/$1'))
  expect(await words(record, '#visitList tr.vh')).toContain(`${on} ${ending} complete 2 6 VOD-000001`)
  expect(await words(record, '#visitList tr.vhMore tbody')).toBe('A — 1 6 S — 1 — asked 5')

  const next = await open(`visit.html?t=${territory.id}&a=${store.id}&new=1`, { who: rep, now })
  await next.locator('#v-sheet.on').waitFor()
  await settles(() => next.locator('#sheetRows .hist').allInnerTexts()).toEqual(['1\n6', '1\n0'])
})

test('what is still to be asked for does not count among the lines that go to the warehouse', async () => {
  await site.backend.sql('delete from rn_special_orders where account_id = $1', [store.id])
  const page = await atSummary()
  await page.locator('#sumDeliver').click()
  await settles(() => words(page, '#rnConfirm')).toMatch(/^Submit 1 line for delivery\?/)
})

test('a rep who takes a delivery himself finds its special orders on the load of his van', async () => {
  const page = await atSummary()
  await raise(page, '#sumDeliver')
  await page.locator('#docMore').click()
  await page.getByRole('button', { name: 'Take this delivery myself' }).click()
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#docMsg')).toMatch(/The call is yours to carry/)
  expect(await words(page, '#arrive')).toBe('')
  const shelf = await open('warehouse.html', { who: keeper, now })
  await shelf.locator('[data-load]').click()
  await shelf.locator('#v-sheet.on').waitFor()
  await settles(() => words(shelf, '#pullSheet')).toMatch(/S .*Special order for Main St\. Motors/)
  await shelf.locator('#sheetPull').click()
  await settles(() => words(shelf, '#sheetMsg')).toBe('Pulled — somebody else verifies it.')
  const other = await site.backend.login({ role: 'warehouse_manager', distributor_id })
  await other.client.from('rn_stock_docs').update({ verified_by: other.id }).eq('location_id', van.id).throwOnError()
  expect(await moved()).toEqual(['territory S 5', 'warehouse S -5'])
  expect(await raise(await atSummary(), '#sumInvoice')).toMatch(/^Generated — invoice, 2 lines, .* 5 × S\.$/)
})

test('without signal, too, what lies in the building is left to the driver, and needs no request', async () => {
  const page = await atSummary()
  await site.line.cut()
  await page.locator('#sumInvoice').click()
  await settles(() => words(page, '#heldDocMsg')).toBe(
    'No signal — made 1 document on this device. Sign and submit them here. 5 × S in the warehouse: Submit for delivery sends that.',
  )
})

const papers = async () =>
  (
    await site.backend.sql(
      `select status || ' ' || string_agg(part_no || ' ' || trim_scale(qty), ', ' order by l.sort) as line
       from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id where i.account_id = $1 and status <> 'void' group by i.id order by created_at`,
      [store.id],
    )
  ).map(({ line }) => line)

test('beside a delivery that is still to be pulled the rep invoices what lies on his van', async () => {
  await site.backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await atSummary()
  expect(await words(page, '#sumRows [data-id*=" S"] .van')).toMatch(/on the van, goes on your own invoice/)
  expect(await raise(page, '#sumDeliver')).toBe(
    'Sent to the warehouse — invoice, 1 line, $120.00. 5 × S on your van: that goes on your own invoice.',
  )
  const own = await atSummary()
  expect(await words(own, '#sumInvoice')).toBe('Generate invoice (1 line)')
  expect(await raise(own, '#sumInvoice')).toBe(
    'Generated — invoice, 1 line, $75.00. Special order delivered off the request: 5 × S.',
  )
  // Sending the call to the warehouse once more leaves the rep's own draft as it is.
  expect(await raise(await atSummary(), '#sumDeliver')).toBe(
    'The paper already raised on this call now says what the sheet says. Nothing on it needed changing.',
  )
  expect(await papers()).toEqual(['ordered A 6', 'draft S 5'])
})

test('of goods that lie in both places the line says how many where, and each hand gets its own', async () => {
  const { backend } = site
  const more = { distributor_id, account_id: store.id, part_no: 'S', qty: 2, requested_by: rep.id, van_id: van.id }
  await aRow(backend, 'rn_special_orders', { ...more, ...came })
  await backend.sql(`update rn_visit_lines set ordered = 7 where part_no = 'S' and distributor_id = $1`, [
    distributor_id,
  ])
  const page = await atSummary()
  expect(await words(page, '#sumRows [data-id*=" S"] .van')).toMatch(
    /7 filled [\d/]+, 5 in the warehouse, 2 on the van/,
  )
  await raise(page, '#sumDeliver')
  await raise(await atSummary(), '#sumInvoice')
  expect(await papers()).toEqual(['ordered A 6, S 5', 'draft S 2'])
})

test('an invoice that goes to the warehouse after all leaves what lies on the van to its rep, and asks nobody for it', async () => {
  await site.backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  await raise(await atSummary(), '#sumInvoice')
  expect(await papers()).toEqual(['draft A 6, S 5'])
  expect(await raise(await atSummary(), '#sumDeliver')).toMatch(
    /^Submitted for delivery — Invoice VOD-000001 is with the warehouse now\. .* 5 × S on your van: that goes on your own invoice\.$/,
  )
  expect(await papers()).toEqual(['ordered A 6'])
})

test('an invoice for nothing but what lies on the van stays a draft, whoever sends it to the warehouse', async () => {
  const { backend } = site
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  await backend.sql(`delete from rn_visit_lines where part_no = 'A' and distributor_id = $1`, [distributor_id])
  await raise(await atSummary(), '#sumInvoice')
  const page = await atSummary()
  await page.locator('#sumDeliver').click()
  await settles(() => words(page, '#sumMsg')).toBe(
    'Invoice VOD-000001 bills parts that are on your van, so nothing goes to the warehouse. Have it signed here instead.',
  )
  expect(await papers()).toEqual(['draft S 5'])
  // Turning the special order down takes it off the draft, too.
  page.on('dialog', dialog => void dialog.accept())
  await page.getByRole('button', { name: 'Turn down…' }).first().click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/S is off this invoice/)
  await page.locator('#saveVisit').click()
  await settles(papers).toEqual([])
})

test.each([
  ['that never had a warehouse on the books', ['territory S -5']],
  // The goods that had arrived before lie in the warehouse. Since it is switched off, nobody keeps its stock.
  ['that has switched its warehouse off', []],
])('for a distributor %s a driver brings what has come in', async (_, gone) => {
  const { backend } = site
  await backend.sql('update rn_stock_locations set active = false where id = $1', [warehouse.id])
  if (gone.length) {
    await backend.sql('delete from rn_stock_moves where location_id = $1', [warehouse.id])
    await backend.sql('delete from rn_stock_locations where id = $1', [warehouse.id])
    await backend.sql('update rn_special_orders set fulfilled_at = now() where account_id = $1', [store.id])
  }
  const page = await atSummary()
  expect(await words(page, '#sumRows [data-id*=" S"] .van')).toMatch(/filled [\d/]+, goes on this invoice/)
  expect(await raise(page, '#sumDeliver')).toMatch(/^Sent to the warehouse — invoice, 2 lines, .* 5 × S\.$/)
  expect(await papers()).toEqual(['ordered A 6, S 5'])
  await deliver()
  expect([await moved(), await call()]).toEqual([gone, { status: 'complete', carried_by_rep: false }])
})

/** Without signal, opens a store from the list, invoices what has arrived for it, and has the invoice signed. */
async function sellInTheDark(page: Page, { id }: Row): Promise<void> {
  await page.locator(`[data-account="${id}"] [data-open]`).click()
  await page.locator('#v-sheet.on').waitFor()
  await settles(() => words(page, '#sheetRows [data-line]:has([aria-label="Order of S"]) .van')).toMatch(
    /special order arrived — 5/,
  )
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on #sumInvoice').click()
  await settles(() => words(page, '#heldDocMsg')).toMatch(/^No signal — made 1 document on this device\./)
  await signOnPaper(page)
}

test('without signal, too, the rep bills what the list had on his van', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, now, ...tablet })
  await settles(() => words(page, '#arrList')).toMatch(/5 × S .* on your van — start a visit, and it is on the order/)
  await settles(() => words(page, '#warmMsg')).toBe('1 of 1 ready for no signal')
  await line.cut()
  await sellInTheDark(page, store)
  await line.mend()
  await page.locator('#heldSendNow').click()
  await page.waitForURL('**/invoice.html*')
  expect(await papers()).toEqual(['draft S 5'])
  expect(
    await backend.sql('select from rn_special_orders where account_id = $1 and invoice_id is not null', [store.id]),
  ).toHaveLength(1)
})

test('without signal, too, each store gets what has come for it, though another one has the same part already', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const other = await aStore(backend, territory, { name: 'Oak Ave. Autos' })
  const [known] = await backend.sql(
    'select product_id, price_list_id from rn_special_orders join rn_account_settings using (account_id) where account_id = $1',
    [store.id],
  )
  const { product_id, price_list_id } = known!
  const part = { distributor_id, account_id: other.id, part_no: 'S', product_id }
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: other.id, price_list_id })
  await aRow(backend, 'rn_account_products', part)
  await aRow(backend, 'rn_special_orders', {
    ...part,
    qty: 5,
    requested_by: rep.id,
    fulfilled_at: came.fulfilled_at,
    van_id: van.id,
  })
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, now, ...tablet })
  await settles(() => words(page, '#warmMsg')).toBe('2 of 2 ready for no signal')
  await line.cut()
  for (const [i, one] of [store, other].entries()) {
    expect(await page.locator('#arrList li').count()).toBe(2 - i)
    await sellInTheDark(page, one)
    await page.locator('#heldDocs [data-act=submit]').click()
    await page.locator('#rnConfYes').click()
    await settles(() => words(page, '#heldDocMsg')).toMatch(/^Submitted/)
    await page.locator('#heldBack').click()
    await page.locator('#v-sheet.on .toPick').click()
    await page.locator('#v-pick.on').waitFor()
  }
})

test('what was sold without signal is ordered anew by whoever types it for the next time', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, ...tablet })
  await settles(() => words(page, '#warmMsg')).toBe('1 of 1 ready for no signal')
  await line.cut()
  await sellInTheDark(page, store)
  await page.locator('#heldDocs [data-act=submit]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#heldDocMsg')).toMatch(/^Submitted/)
  await page.locator('#heldBack').click()
  await page.locator('#v-sheet.on .toPick').click()
  await page.locator(`[data-account="${store.id}"] [data-open]`).click()
  await page.locator('#sheetRows [aria-label="Order of S"]').fill('4')
  await page.locator('#saveVisit').click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/^Saved on this device/)
  await line.mend()
  await page.locator('#crumbSheet .toPick').click()
  await settles(() =>
    backend.sql(
      `select part_no, qty::float, awaited from rn_visits v, private.owed(v.id) o join rn_visit_lines l on l.id = line
       where v.account_id = $1 and v.status = 'open' and qty <> 0`,
      [store.id],
    ),
  ).toEqual([{ part_no: 'S', qty: 4, awaited: true }])
})

test('what a store turns down is off its call at once, and the next save meets nobody else’s', async () => {
  const { backend } = site
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await atSummary()
  page.on('dialog', dialog => void dialog.accept())
  await page.locator('#sumRows [data-id*=" S"]').getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words(page, '#sumMsg')).toMatch(/S is off this invoice/)
  const orders = () =>
    backend.sql(
      `select part_no, ordered::float, unread from rn_visit_lines l join rn_visits v on v.id = visit_id where v.account_id = $1 order by 1`,
      [store.id],
    )
  await page.locator('#sumSave').click()
  await settles(() => words(page, '#sumMsg')).toBe('Saved — Submit for delivery sends it to the warehouse.')
  expect(await orders()).toEqual([
    { part_no: 'A', ordered: 6, unread: null },
    { part_no: 'S', ordered: 0, unread: null },
  ])
})

test('what is turned down beside an open sheet is on no invoice, and asked for by nobody, until that is declined', async () => {
  const { backend } = site
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const [special] = await backend.sql('select id from rn_special_orders where account_id = $1', [store.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  await page.locator('#v-sheet.on').waitFor()
  const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
  const { id } = await aRow(backend, 'rn_special_order_turndowns', own)
  await page.locator('#sheetRows [aria-label="Order of A"]').fill('7')
  await page.locator('#saveVisit').click()
  await settles(() => words(page, '#sheetRows [data-line]:has([aria-label="Order of S"]) .van')).toBe(
    'special order turned down — waiting for approval in Requests; off this invoice',
  )
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  expect([await words(page, '#sTotal'), await words(page, '#sumInvoice')]).toEqual([
    '$140.00',
    'Generate invoice (1 line)',
  ])
  await raise(page, '#sumInvoice')
  expect(await papers()).toEqual(['draft A 7'])
  await backend.sql(`update rn_special_order_turndowns set declined_at = now() where id = $1`, [id])
  const again = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  await again.getByRole('button', { name: 'Order 5' }).click()
  await again.locator('#saveVisit').click()
  await settles(papers).toEqual(['draft A 7, S 5'])
  expect(await backend.sql('select from rn_special_orders where account_id = $1', [store.id])).toHaveLength(1)
})

/** The store has no call yet. What has arrived for it is 5 of A, which vans carry, too, and of which its shelf should hold 10. Answers the special order. */
async function ordinaryArrives(): Promise<Row> {
  const { backend } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql(`update rn_account_products set par = 10 where account_id = $1 and part_no = 'A'`, [store.id])
  const [special] = await backend.sql(
    `update rn_special_orders o set van_id = $2, part_no = p.part_no, product_id = p.id from rn_products p
     where account_id = $1 and p.distributor_id = o.distributor_id and p.part_no = 'A' returning o.id`,
    [store.id, van.id],
  )
  return special!
}

test.each(['here', 'elsewhere'])(
  'of an ordinary part that is turned down %s the store gets what its shelf is found to want',
  async where => {
    const { backend } = site
    const special = await ordinaryArrives()
    const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
    page.on('dialog', dialog => void dialog.accept())
    const order = page.locator('#sheetRows [aria-label="Order of A"]')
    await settles(() => order.inputValue()).toBe('5')
    if (where === 'here') {
      await order.fill('2+3')
      await page.getByRole('button', { name: 'Turn down…' }).click()
      await settles(() => words(page, '#sheetMsg')).toMatch(/^Order of A can’t be read/)
      await order.fill('5')
      await page.getByRole('button', { name: 'Turn down…' }).click()
      await settles(() => words(page, '#sheetMsg')).toMatch(/A is off this invoice/)
    } else {
      const own = { distributor_id, account_id: store.id, special_order_id: special.id, requested_by: driver.id }
      await aRow(backend, 'rn_special_order_turndowns', own)
      await page.locator('#toSummary').click()
      await settles(() => words(page, '#sheetMsg')).toMatch(/^Nothing is ordered yet/)
      expect(await order.inputValue()).toBe('')
    }
    await page.locator('#sheetRows [aria-label="Count of A"]').fill('4')
    expect(await order.inputValue()).toBe('6')
  },
)

test.each([
  ['what the shelf lacks, where the page had filled it in', null, '6'],
  ['the same as before, where the rep had typed that over it', '5', '5'],
  ['what the rep had typed', '8', '8'],
])('an ordinary part is turned down, and then a draft comes back: it orders %s', async (_, typed, left) => {
  const special = await ordinaryArrives()
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  const order = page.getByLabel('Order of A')
  await settles(() => order.inputValue()).toBe('5')
  await page.getByLabel('Count of A').fill('4')
  if (typed) await order.fill(typed)
  expect(await order.inputValue()).toBe(typed ?? '5')
  const own = { distributor_id, account_id: store.id, special_order_id: special.id, requested_by: driver.id }
  await aRow(site.backend, 'rn_special_order_turndowns', own)
  await page.reload()
  await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
  expect(await order.inputValue()).toBe(left)
})

test('what arrives while a count can’t be read is on the order when the page was loaded again', async () => {
  await site.backend.sql('delete from rn_visits where account_id = $1', [store.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  const order = page.getByLabel('Order of A')
  await page.getByLabel('Count of A').fill('12+3')
  expect(await order.inputValue()).toBe('')
  await ordinaryArrives()
  await page.reload()
  await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
  expect(await order.inputValue()).toBe('5')
})

test('what is turned down elsewhere goes from a summary that is saved', async () => {
  const { backend } = site
  const [special] = await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1 returning id', [
    store.id,
    van.id,
  ])
  const page = await atSummary()
  const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
  await aRow(backend, 'rn_special_order_turndowns', own)
  await page.locator('#sumSave').click()
  await settles(() => words(page, '#sumMsg')).toMatch(/^Saved — /)
  expect([await words(page, '#sTotal'), await words(page, '#sumInvoice')]).toEqual([
    '$120.00',
    'Generate invoice (1 line)',
  ])
})

test.each(['approval', 'rep'])(
  'what was filled in for goods that are turned down meanwhile goes again, by %s',
  async how => {
    const { backend } = site
    await backend.sql('delete from rn_visits where account_id = $1', [store.id])
    await backend.sql('update rn_distributor_settings set special_order_turn_down = $2 where distributor_id = $1', [
      distributor_id,
      how,
    ])
    await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
    const [special] = await backend.sql('select id from rn_special_orders where account_id = $1', [store.id])
    const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
    await page.locator('#v-sheet.on').waitFor()
    expect(await page.locator('#sheetRows [aria-label="Order of S"]').inputValue()).toBe('5')
    await page.locator('#sheetRows [aria-label="Order of A"]').fill('6')
    const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
    await aRow(backend, 'rn_special_order_turndowns', own)
    await page.locator('#toSummary').click()
    await page.locator('#v-sum.on').waitFor()
    await raise(page, '#sumInvoice')
    expect(await papers()).toEqual(['draft A 6'])
    expect(await backend.sql('select from rn_special_orders where account_id = $1', [store.id])).toHaveLength(1)
  },
)

/** Another call of the store bills what has arrived for it. */
async function billElsewhere(): Promise<void> {
  const { backend } = site
  // The clocks of these devices are behind, so a save may count as made up to a second from now.
  await settles(() =>
    backend.sql('select from rn_visits where account_id = $1 and updated_at >= now()', [store.id]),
  ).toEqual([])
  const { id: visit_id } = await aCall(backend, store, { visit_date: day, week_ending: week })
  const { id: invoice_id } = await aDocument(backend, store, { visit_id })
  await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id, part_no: 'S', qty: 5 })
  await backend.sql(`update rn_invoices set status = 'signed' where id = $1`, [invoice_id])
  expect(await backend.sql('select from rn_special_orders where invoice_id = $1', [invoice_id])).toHaveLength(1)
}

test('a finished call that has billed a special order leaves another one of the same part, billed later, unmentioned', async () => {
  const { backend } = site
  const [special] = await backend.sql(
    'update rn_special_orders set van_id = $2 where account_id = $1 returning part_no, product_id, qty, requested_by, van_id',
    [store.id, van.id],
  )
  await raise(await atSummary(), '#sumInvoice')
  for (const change of [`signed_on_paper = true, status = 'issued'`, `status = 'signed'`])
    await backend.sql(`update rn_invoices set ${change} where account_id = $1`, [store.id])
  const [finished] = await backend.sql('select id from rn_visits where account_id = $1', [store.id])
  await aRow(backend, 'rn_special_orders', { ...special, ...came, distributor_id, account_id: store.id })
  await billElsewhere()
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, now, ...tablet })
  await page.locator('#pickRows [data-past]').first().click()
  await page.locator(`#histRows [data-visit="${finished!.id}"]`).click()
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await page.locator('#v-sum .toSheet').first().click()
  await settles(() => words(page, '#sheetRows [data-line]:has([aria-label="Order of S"]) .van')).toBe(
    'special order — not on the van',
  )
})

test.each([
  ['none of it is requested, where nobody has touched that', 1, () => billElsewhere()],
  [
    'none of it is requested, where that came back with a draft',
    1,
    async (page: Page) => {
      await billElsewhere()
      await page.reload()
      await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
    },
  ],
  [
    'it is requested, where the rep has typed the same number',
    2,
    async (page: Page) => {
      await page.getByLabel('Order of S').fill('5')
      await billElsewhere()
    },
  ],
  [
    'it is requested, where the rep has typed the same number, and that came back with a draft',
    2,
    async (page: Page) => {
      await page.getByLabel('Order of S').fill('5')
      await billElsewhere()
      await page.reload()
      await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
    },
  ],
  [
    'it is requested, where that was saved',
    2,
    async (page: Page) => {
      await page.locator('#toSummary').click()
      await page.locator('#sumSave').click()
      await settles(() => words(page, '#sumMsg')).toMatch(/^Saved/)
      await page.locator('#v-sum .toSheet').first().click()
      await billElsewhere()
    },
  ],
  [
    'it is requested, where that was saved, and the rep typed on and left before the answer came',
    2,
    async (page: Page) => {
      const answer = gate()
      site.line.by(async (call, pass) => {
        const reply = await pass()
        if (call.method === 'POST' && call.path.includes('rn_visit_save')) await answer.opened
        return reply
      })
      await page.locator('#toSummary').click()
      await page.locator('#sumSave').click()
      await settles(() => site.backend.sql('select from rn_visits where account_id = $1', [store.id])).toHaveLength(1)
      await page.locator('#v-sum .toSheet').first().click()
      await page.getByLabel('Count of A').fill('1')
      await billElsewhere()
      await page.reload()
      answer.open()
      site.line.by()
      await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
    },
  ],
] as const)('another call bills what a sheet has filled in: %s', async (_, requests, meanwhile) => {
  const { backend } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  await settles(() => page.getByLabel('Order of S').inputValue()).toBe('5')
  await page.getByLabel('Order of A').fill('6')
  await meanwhile(page)
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await raise(page, '#sumInvoice')
  expect(await papers()).toEqual(['signed S 5', 'draft A 6'])
  expect(await backend.sql('select from rn_special_orders where account_id = $1', [store.id])).toHaveLength(requests)
})

test('an order that was filled in comes back with its draft, and stays while the special orders can’t be read', async () => {
  const { backend } = site
  await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  const order = page.locator('#v-sheet').getByLabel('Order of S')
  await settles(() => order.inputValue()).toBe('5')
  await page.getByLabel('Order of A').fill('6')
  await billElsewhere()
  site.line.by(refusing('rn_special_orders'))
  await page.reload()
  await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
  expect(await order.inputValue()).toBe('5')
  const parts = () => page.locator('#sumRows [data-line]').count()
  await page.locator('#toSummary').click()
  await settles(parts).toBe(2)
  site.line.by()
  await page.locator('#v-sum .toSheet').first().click()
  await page.locator('#toSummary').click()
  await settles(parts).toBe(1)
})

test.each([
  ['before the next call has billed that requests none of it', '0 hours', 'Generate new invoice…'],
  ['after that has still to request it', '1 hour', 'Request 1 special order'],
])('a finished call that was saved with a special order %s', async (_, later, button) => {
  const { backend } = site
  await backend.sql('update rn_account_settings set is_delivery = false where account_id = $1', [store.id])
  await raise(await atSummary(), '#sumInvoice')
  for (const change of [`signed_on_paper = true, status = 'issued'`, `status = 'signed'`])
    await backend.sql(`update rn_invoices set ${change} where account_id = $1`, [store.id])
  expect([await papers(), await call()]).toEqual([['signed A 6'], { status: 'complete', carried_by_rep: false }])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const [finished] = await backend.sql('select id from rn_visits where account_id = $1', [store.id])
  await billElsewhere()
  await backend.sql('update rn_visits set updated_at = updated_at + $2::interval where id = $1', [finished!.id, later])
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, now, ...tablet })
  await page.locator('[data-past]').first().click()
  await page.locator(`#histRows [data-visit="${finished!.id}"]`).click()
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  expect(await words(page, '#sumInvoice')).toBe(button)
})

test.each(['10', '8'])('of %s that were just typed only what is turned down is off the call', async typed => {
  const { backend } = site
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  page.on('dialog', dialog => void dialog.accept())
  const row = page.locator('#sheetRows tr', { hasText: 'special order arrived' })
  await row.locator('[data-box=order]').fill(typed)
  await row.getByRole('button', { name: 'Turn down…' }).click()
  const left = Number(typed) - 5
  await settles(() => words(page, '#sheetMsg')).toContain(`S stays ordered, ${left} of it`)
  await page.locator('#saveVisit').click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/^Saved \d/)
  expect(
    await backend.sql(
      `select ordered::float from rn_visit_lines l join rn_visits v on v.id = visit_id where v.account_id = $1 and part_no = 'S'`,
      [store.id],
    ),
  ).toEqual([{ ordered: left }])
})

test.each([
  ['approval', ['draft A 6, S 5'], 1],
  ['rep', ['draft A 6'], 2],
])('a customer who wants it after all gets it, or has it asked for anew, by %s', async (how, billed, requests) => {
  const { backend } = site
  await backend.sql('update rn_distributor_settings set special_order_turn_down = $2 where distributor_id = $1', [
    distributor_id,
    how,
  ])
  await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  page.on('dialog', dialog => void dialog.accept())
  await page.getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/S is off this invoice/)
  await page.locator('#sheetRows [aria-label="Order of S"]').fill('5')
  expect(await words(page, '#sheetMsg')).toBe('')
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await raise(page, '#sumInvoice')
  expect(await papers()).toEqual(billed)
  expect(await backend.sql('select from rn_special_orders where account_id = $1', [store.id])).toHaveLength(requests)
})

test.each([
  ['with signal', 'a call that stands'],
  ['without signal', 'a call that stands'],
  ['with signal', 'a new one'],
  ['without signal', 'a new one'],
])('%s whoever has not heard of a turn-down orders none of it by saving %s', async (signal, call) => {
  const { backend, line } = site
  if (call === 'a new one') await backend.sql('delete from rn_visits where account_id = $1', [store.id])
  const [special] = await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1 returning id', [
    store.id,
    van.id,
  ])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  const order = (part: string) => page.locator(`#sheetRows [aria-label="Order of ${part}"]`)
  await settles(() => order('S').inputValue()).toBe('5')
  if (signal === 'without signal') await line.cut()
  const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
  await aRow(backend, 'rn_special_order_turndowns', own)
  await order('A').fill('7')
  await page.locator('#saveVisit').click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/^Saved (\d|on this device)/)
  await line.mend()
  await page.locator('#crumbSheet .toPick').click()
  const owes = () =>
    backend.sql(
      `select part_no, qty::float, awaited from rn_visits v, private.owed(v.id) o join rn_visit_lines l on l.id = line
       where v.account_id = $1 and qty <> 0`,
      [store.id],
    )
  await settles(owes).toEqual([{ part_no: 'A', qty: 7, awaited: false }])
  await page.locator('#openList [data-open]').click()
  await settles(() => order('S').inputValue()).toBe('0')
  expect(await order('A').inputValue()).toBe('7')
})

test('what is ordered anew after it was turned down comes back with the draft', async () => {
  await site.backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  page.on('dialog', dialog => void dialog.accept())
  await page.getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/S is off this invoice/)
  const order = page.locator('#sheetRows [aria-label="Order of S"]')
  await order.fill('5')
  await order.press('Tab')
  await page.reload()
  await settles(() => words(page, '#sheetMsg')).toMatch(/never saved/)
  expect(await order.inputValue()).toBe('5')
  await page.locator('#saveVisit').click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/^Saved \d/)
  await page.reload()
  await settles(() => order.inputValue()).toBe('5')
})

test('what was turned down since a call was saved is off its order when it is opened', async () => {
  const { backend } = site
  const [special] = await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1 returning id', [
    store.id,
    van.id,
  ])
  const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
  await aRow(backend, 'rn_special_order_turndowns', own)
  expect(await raise(await atSummary(), '#sumInvoice')).toBe('Generated — invoice, 1 line, $120.00.')
  expect(await papers()).toEqual(['draft A 6'])
})

test('what was turned down is off the order as soon as the special orders can be read', async () => {
  const { backend, line } = site
  const [special] = await backend.sql('update rn_special_orders set van_id = $2 where account_id = $1 returning id', [
    store.id,
    van.id,
  ])
  const own = { distributor_id, account_id: store.id, special_order_id: special!.id, requested_by: driver.id }
  await aRow(backend, 'rn_special_order_turndowns', own)
  line.by(refusing('rn_special_orders'))
  const page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now, ...tablet })
  const order = page.locator('#sheetRows [aria-label="Order of S"]')
  await settles(() => order.inputValue()).toBe('5')
  line.by()
  await settles(() => order.inputValue()).toBe('0')
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await raise(page, '#sumInvoice')
  expect(await papers()).toEqual(['draft A 6'])
})

test('what a store has turned down is no longer listed as arrived', async () => {
  await site.backend.sql('update rn_special_orders set van_id = $2 where account_id = $1', [store.id, van.id])
  const page = await open(`visit.html?t=${territory.id}`, { who: rep, now, ...tablet })
  page.on('dialog', dialog => void dialog.accept())
  await page.locator('#arrList [data-open]').click()
  await page.locator('#sheetRows').getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words(page, '#sheetMsg')).toMatch(/^Turn-down asked/)
  await settles(() => words(page, '#totItems')).toBe('6 items to order')
  await page.locator('#crumbSheet .toPick').click()
  await page.getByRole('button', { name: 'Leave without saving' }).click()
  await page.locator('#v-pick.on').waitFor()
  expect(await page.locator('#arrCard').isVisible()).toBe(false)
  await page.reload()
  await page.locator('#openList li').waitFor()
  expect(await page.locator('#arrCard').isVisible()).toBe(false)
})
