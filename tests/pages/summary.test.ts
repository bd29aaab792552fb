// From the order summary of a call to its paper. The day is Tuesday 2026-10-13, weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { figuresOf } from '../../public/data/line.ts'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'
import { besideScreen, frame, words as wordsOn } from './frame.ts'
import { loginOf, phone, quiet, settles, tablet } from './kit.ts'
import { gate, late, losing, refusing, type Call, type Reply } from './line.ts'
import { aRoute } from './route.ts'

const { site, device, open } = frame()

let distributor_id: string
let territory: Row
let van: Row
let store: Row
let rep: Login
let products: Record<string, Row>

beforeEach(async () => {
  const { backend } = site
  const goods = [
    { part_no: 'A', price: 20, incentive: 2.5 },
    { part_no: 'B', price: 10 },
    { part_no: 'R', price: 30, incentive: 2.15 },
    { part_no: 'S', price: 5, special_order: true },
    { part_no: 'Q', case_qty: 24 },
  ]
  ;({ distributor_id, territory, van, rep, store, products } = await aRoute(backend, goods, { account_no: '4410' }))
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id,
    document_prefix: 'VOD',
    short_van_allowance: 2,
    warehouse_email: 'a@x.com; b@y.com',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
})

const onVan = async (stock: Record<string, number>) => {
  for (const [part_no, qty] of Object.entries(stock))
    await aRow(site.backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty, reason: 'count' })
}

async function aSavedCall(orders: Record<string, number>): Promise<Row> {
  const visit = await aCall(site.backend, store, {
    visit_date: '2026-10-13',
    week_ending: '2026-10-16',
    visited_by: rep.id,
  })
  for (const [sort, [part_no, ordered]] of Object.entries(orders).entries()) {
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: visit.id,
      part_no,
      product_id: products[part_no]!.id,
      ordered,
      sort,
    })
  }
  return visit
}

let page: Page
const words = (selector: string) => wordsOn(page, selector)
const row = (part: string, table = '#sumRows') =>
  page.locator(`${table} tr`, { has: page.locator('.part b', { hasText: new RegExp(`^${part}$`) }) })
const button = () => page.locator('#sumInvoice').innerText()

/** The store's call on its sheet, with these orders typed. */
async function onSheet(orders: Record<string, number> = {}): Promise<void> {
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.locator('#v-sheet.on').waitFor()
  for (const [part, qty] of Object.entries(orders))
    await row(part, '#sheetRows').locator('[data-box=order]').fill(String(qty))
}

async function summary(): Promise<void> {
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
}

/** The first message on the invoice page, where the rep gets after paper was made. */
async function raised(): Promise<string> {
  await page.waitForURL(/\/invoice\.html/)
  await page.locator('#v-doc.on #arrive', { hasText: /\S/ }).waitFor()
  return words('#arrive')
}

const papers = () =>
  site.backend.sql(
    `select i.kind, i.status, i.document_no, l.part_no, l.qty::float, l.amount::float from rn_invoices i
  left join rn_invoice_lines l on l.invoice_id = i.id where i.account_id = $1 order by i.created_at, i.document_no, l.sort`,
    [store.id],
  )
const held = (part: string) =>
  site.backend.sql('select sum(qty)::float as n from rn_stock_moves where location_id = $1 and part_no = $2', [
    van.id,
    part,
  ])

async function onReadyList(screen = {}): Promise<void> {
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00', ...screen })
  await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
}

/** Opens the store's count sheet from the list, after the signal has gone. */
async function countInTheDark(screen = {}): Promise<void> {
  await onReadyList(screen)
  await site.line.cut()
  await page.locator('#pickRows tr.click').click()
  await page.locator('#v-sheet.on').waitFor()
}

test('an empty order has no summary, and the word about it goes with the first figure', async () => {
  await onSheet()
  await page.locator('#toSummary').click()
  await settles(() => words('#sheetMsg')).toBe('Nothing is ordered yet — the summary is the order.')
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  expect(await words('#sheetMsg')).toBe('')
})

test('parts that come off the store’s shelf are named at the press, by the save, and with new paper', async () => {
  await onVan({ A: 50 })
  await onSheet({ A: 2 })
  const drop = (part: string) => row(part, '#sheetRows').locator('[data-drop]').click()
  for (const part of ['B', 'Q']) await drop(part)
  expect(await words('#sheetMsg')).toBe(
    "2 parts will come off this account's shelf when you save: B, Q. The count itself is unaffected.",
  )
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d.*\. B and Q are off this account's shelf\.$/)
  await drop('R')
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toMatch(/^Generated .* R is off this account's shelf\.$/)
})

test('a phone has every figure and act of an order within its screen', async () => {
  await onVan({ A: 50 })
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, {
    who: rep,
    now: '2026-10-13T10:00',
    ...phone,
  })
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await summary()
  await page.locator('#sumMore').click()
  expect(await besideScreen(page, '#v-sum :is(td, button)')).toEqual([])
})

test('on a tablet a part that has to be ordered in leaves the arrows of the others in one row', async () => {
  await site.backend.sql('update rn_products set case_qty = 24 where id = $1', [products.A!.id])
  await onVan({ A: 50 })
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00', ...tablet })
  for (const part of ['A', 'S']) await row(part, '#sheetRows').locator('[data-box=order]').fill('2')
  await summary()
  await row('S').locator('[data-ask]').waitFor()
  const tops = await row('A')
    .locator('.chips .btn')
    .evaluateAll(all => all.map(one => one.getBoundingClientRect().top))
  expect([tops.length, new Set(tops).size]).toEqual([3, 1])
})

test('on a tablet the size of a case is on one line', async () => {
  await onVan({ Q: 50 })
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00', ...tablet })
  await row('Q', '#sheetRows').locator('[data-box=order]').fill('7')
  await summary()
  const lines = row('Q')
    .locator('.cases')
    .evaluate(cell => {
      const words = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
      // Here Firefox may begin a new line.
      while (words.nextNode()) words.currentNode.nodeValue = words.currentNode.nodeValue!.replace('/', '/\u200B')
      const text = document.createRange()
      text.selectNodeContents(cell)
      return new Set([...text.getClientRects()].map(({ top }) => Math.round(top))).size
    })
  expect(await lines).toBe(2)
})

test('Summary pressed twice raises no paper, though Generate may stand in its place', async () => {
  await onVan({ A: 50 })
  await onSheet({ A: 2 })
  await page.locator('#toSummary').click()
  await settles(button).toBe('Generate invoice (1 line)')
  const style = await page.addStyleTag({ content: '#sumInvoice { position: fixed; inset: 0; z-index: 99; }' })
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  await style.evaluate(tag => (tag as HTMLElement).remove())
  await page.locator('#sumBack').click()
  await page.locator('#v-sheet.on').waitFor()
  expect(await papers()).toEqual([])
})

test('a van on which nothing has ever moved is said to want a load or a count first', async () => {
  await onSheet({ A: 2 })
  await summary()
  await settles(() => words('#sumBlock')).toMatch(/^This van has never been loaded or counted\./)
  await onVan({ A: 50 })
  await onSheet({ A: 2 })
  await summary()
  expect(await words('#sumBlock')).toBe('')
})

test('a part whose order can’t be read is named, and stays on the summary: a second press makes no paper without it', async () => {
  await onVan({ A: 10, B: 10 })
  await onSheet({ A: 6, B: 3 })
  await summary()
  await row('B').locator('[data-box]').fill('1+1')
  await row('A').locator('[data-box]').focus()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await quiet(page)
  for (const _ of ['once', 'again']) {
    await page.locator('#sumInvoice').click()
    await quiet(page)
    expect(await words('#sumMsg')).toBe('Order of B can’t be read. Type it again, or empty its box.')
  }
  expect([await row('B').locator('[data-box]').inputValue(), await papers()]).toEqual(['1+1', []])
})

test('OEM parts go out in whole cases, on a slip of their own', async () => {
  await onVan({ A: 10, B: 10 })
  await aSavedCall({ A: 6, B: 3, Q: 17 })
  await onSheet()
  await summary()
  expect(await row('Q').locator('[data-box]').inputValue()).toBe('24')
  expect(await words('#v-sum .figures')).toBe(
    '33 items 3 lines $165.00 invoice total $150.00 without spiffs 1 OEM line → own OEM slip',
  )
  expect(await words('#sumBlock')).toBe('1 OEM line rounded to whole cases — OEM never goes out as individuals.')
  await settles(button).toBe('Generate invoice (2 lines) + OEM slip (1 line)')
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 2 lines, $165.00 · OEM slip, 1 line.')
  expect(await papers()).toEqual([
    { kind: 'product', status: 'draft', document_no: 'VOD-000001', part_no: 'A', qty: 6, amount: 135 },
    { kind: 'product', status: 'draft', document_no: 'VOD-000001', part_no: 'B', qty: 3, amount: 30 },
    { kind: 'oem', status: 'draft', document_no: 'VOD-000002', part_no: 'Q', qty: 24, amount: null },
  ])
  expect([await held('A'), await held('B')]).toEqual([[{ n: 10 }], [{ n: 10 }]])
})

test.each([null, 'writeoff'])(
  'paper says the same, whether a page or the database writes its lines: %s',
  async internal_kind => {
    const { backend } = site
    await backend.sql('update rn_account_settings set internal_kind = $2 where account_id = $1', [
      store.id,
      internal_kind,
    ])
    await backend.sql(`update rn_products set bill_no = 'A-9', description = 'Cleaner' where id = $1`, [products.A!.id])
    await backend.sql(`update rn_products set kind = 'equipment' where id = $1`, [products.B!.id])
    await onVan({ A: 10, B: 10, R: 10 })
    const call = await aSavedCall({ A: 6, B: 3, R: -1, Q: 24 })
    // Every figure has a value: one that the page or the database forgets would be missing on its documents.
    for (const figure of Object.keys(figuresOf({})))
      await backend.sql(`update rn_visit_lines set ${figure} = coalesce(${figure}, '7') where visit_id = $1`, [call.id])
    const lines = () =>
      backend.sql(
        `select kind, product_kind, l - '{id,created_at,sort}'::text[] as line from rn_invoices i
       cross join lateral (select to_jsonb(l) as l from rn_invoice_lines l where invoice_id = i.id) l
       where visit_id = $1 order by kind, product_kind, l ->> 'part_no'`,
        [call.id],
      )
    await onSheet()
    await summary()
    await page.locator('#sumInvoice').click()
    await raised()
    const made = await lines()
    expect(made).toHaveLength(4)
    await backend.sql(
      'delete from rn_invoice_lines where invoice_id in (select id from rn_invoices where visit_id = $1)',
      [call.id],
    )
    await onSheet()
    await page.locator('#saveVisit').click()
    await settles(lines).toEqual(made)
  },
)

test('what another device has ordered meanwhile is billed under its own number, with its description, and OEM parts on a slip', async () => {
  const { backend } = site
  await backend.sql(`update rn_products set bill_no = 'B-9', description = 'Brush' where id = $1`, [products.B!.id])
  await onVan({ A: 10, B: 10 })
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  const own = page
  await onSheet({ B: 3, Q: 24 })
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
  page = own
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 2 lines, $165.00 · OEM slip, 1 line.')
  expect(
    await backend.sql('select * from rn_invoice_lines where distributor_id = $1 order by part_no', [distributor_id]),
  ).toMatchObject([{ part_no: 'A' }, { part_no: 'B-9', description: 'Brush' }, { part_no: 'Q', oem: true }])
})

test('a part that is new to the store is billed at its price, though its call was never saved', async () => {
  const { backend } = site
  await backend.sql('delete from rn_account_products where part_no = $1 and account_id = $2', ['B', store.id])
  await onVan({ A: 10, B: 10 })
  await onSheet({ A: 1 })
  await page.locator('#addPart').fill('B')
  await page.locator('#addBtn').click()
  await row('B', '#sheetRows').locator('[data-box=order]').fill('2')
  await settles(() => words('#totSale')).toBe('$42.50 sale')
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 2 lines, $42.50.')
})

test.each([
  ['its price changes', 'update rn_price_list_items set price = 8 where product_id = $1'],
  [
    'its store pays by another list',
    `with list as (insert into rn_price_lists (distributor_id, name) select distributor_id, 'East' from rn_products where id = $1 returning *),
      priced as (insert into rn_price_list_items (distributor_id, price_list_id, product_id, price, effective_from)
        select distributor_id, id, $1, 8, '2026-01-01' from list)
    update rn_account_settings s set price_list_id = list.id from list where s.distributor_id = list.distributor_id`,
  ],
])('what has come for a store off its shelf is billed at no new price without a word: %s', async (_, change) => {
  const { backend } = site
  const { id: product_id } = products.S!
  await backend.sql('delete from rn_account_products where product_id = $1', [product_id])
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    product_id,
    part_no: 'S',
    qty: 5,
    requested_by: rep.id,
    fulfilled_at: '2026-10-12',
    van_id: van.id,
  })
  await onSheet()
  await settles(() => words('#totSale')).toBe('$25.00 sale')
  await backend.sql(change, [product_id])
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#rnConfirm')).toMatch(
    /^The price changed since this screen was loaded: S: \$5\.00 → \$8\.00 /,
  )
  await page.locator('#rnConfYes').click()
  expect(await raised()).toMatch(/^Generated — invoice, 1 line, \$40\.00\./)
})

test('without signal nobody gives away by mistake what only the price list of its store has a price for', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_account_products where part_no = $1 and account_id = $2', ['B', store.id])
  await onVan({ B: 10 })
  await countInTheDark()
  await page.locator('#addPart').fill('B')
  await page.locator('#addQty').fill('2')
  await page.locator('#addBtn').click()
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#heldDocMsg')).toContain(
    "1 line has no price on this device: the store's price list needs signal.",
  )
  await page.locator('#heldDocs [data-act=sign]').click()
  expect(await words('#rnConfirm')).toContain('They are added once the invoice is sent')
  expect(await page.locator('#rnConfirm .go').count()).toBe(0)
  await page.locator('#rnConfNo').click()
  await line.mend()
  await page.locator('#heldSendNow').click()
  await raised()
  expect(await papers()).toMatchObject([{ status: 'draft', part_no: 'B', amount: 20 }])
})

test('without signal, a store pays the prices that the office has changed since it was made ready', async () => {
  const { backend, line } = site
  const costs = async (total: string) => {
    await line.cut()
    await page.locator('#pickRows tr.click').click()
    await row('B', '#sheetRows').locator('[data-box=order]').fill('2')
    await settles(() => words('#totSale')).toBe(total)
    await page.locator('#cancelVisit').click()
    await page.locator('#rnConfYes').click()
    await page.locator('#v-pick.on').waitFor()
    await line.mend()
  }
  await onReadyList()
  for (const [price, total] of [
    [15, '$30.00 sale'],
    [10, '$20.00 sale'],
  ] as const) {
    await backend.sql('update rn_price_list_items set price = $2 where product_id = $1', [products.B!.id, price])
    await page.reload()
    await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
    await costs(total)
  }
})

test('a part off the shelf keeps the price that its sheet has shown when the signal goes', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_account_products where part_no = $1 and account_id = $2', ['B', store.id])
  await onVan({ A: 10, B: 10 })
  await aSavedCall({ A: 1, B: 2 })
  await onReadyList()
  await page.locator('#pickRows tr.click').click()
  await settles(() => words('#totSale')).toBe('$42.50 sale')
  await quiet(page)
  await line.cut()
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^No signal — made 1 document on this device\./)
  expect(await words('#heldDocs')).toContain('$42.50')
})

test('so does one that has joined the shelf with the save that the signal went with', async () => {
  const { backend, line } = site
  await backend.sql('delete from rn_account_products where part_no = $1 and account_id = $2', ['B', store.id])
  await onVan({ A: 10, B: 10 })
  await onSheet({ A: 1 })
  await page.locator('#addPart').fill('B')
  await page.locator('#addQty').fill('2')
  await page.locator('#addBtn').click()
  await settles(() => words('#totSale')).toBe('$42.50 sale')
  line.by(async ({ path }, pass) => (path.includes('rpc/rn_visit_save') ? pass() : undefined))
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved \d/)
  await line.cut()
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^No signal — made 1 document on this device\./)
  expect(await words('#heldDocs')).toContain('$42.50')
})

test('what a past call has sold is what its paper bills, whatever the prices are by now', async () => {
  const { backend } = site
  const { id: visit_id } = await aSavedCall({ A: 6, R: -1 })
  await onVan({ A: 6 })
  const seen = async () => {
    page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
    await page.locator('#pickRows [data-past]').first().click()
    await page.locator('#histRows [data-visit]').first().click()
    await page.locator('#v-sheet.on').waitFor()
    return Promise.all(['#totSale', '#totNet', '#totBack', '#sheetRows tr:has([aria-label$=" A"]) .van'].map(words))
  }
  for (const [kind, part_no, qty, unit_price, unit_incentive] of [
    ['product', 'A', 6, 15, 1],
    ['credit', 'R', -1, 30, null],
  ] as const) {
    const { id: invoice_id } = await aDocument(backend, store, { visit_id, kind })
    const line = { distributor_id, invoice_id, part_no, product_id: products[part_no]!.id }
    await aRow(backend, 'rn_invoice_lines', { ...line, qty, unit_price, unit_incentive })
    for (const change of ['signed_on_paper = true', `status = 'issued'`, `status = 'signed'`])
      await backend.sql(`update rn_invoices set ${change} where id = $1`, [invoice_id])
  }
  expect(await seen()).toEqual(['$96.00 sold', '$90.00 without spiffs', '1 returning · $30.00 credit', 'van 0'])
  await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [visit_id])
  await backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  expect((await seen()).slice(0, 3)).toEqual([
    '$135.00 at today’s prices',
    '$120.00 without spiffs',
    '1 returning · $32.15 credit',
  ])
})

test('a part that is new to the store has its price on the summary once the call is saved', async () => {
  const { backend } = site
  await backend.sql('delete from rn_account_products where part_no = $1 and account_id = $2', ['B', store.id])
  await onVan({ B: 10 })
  await onSheet()
  await page.locator('#addPart').fill('B')
  await page.locator('#addQty').fill('2')
  await page.locator('#addBtn').click()
  await summary()
  await page.locator('#sumSave').click()
  await settles(() => row('B').locator('.total').innerText()).toBe('$20.00')
})

test('what the van lacks is invoiced all the same or lost, and beyond the allowance refused', async () => {
  await onVan({ A: 4 })
  await onSheet({ A: 6, R: -2 })
  await summary()
  await settles(() => words('#sumBlock')).toBe(
    'Van is short 2 across 1 line (A) — within the 2 the distributor allows; you will be asked when you invoice.',
  )
  expect(await words('#sRetWrap')).toBe('2 returning · $64.30 credit memo')
  expect(await words('#sumRows tr:nth-child(2) .back')).toBe('coming back — goes on the credit memo')
  expect([await words('#sTotal'), await row('R').locator('.total').innerText()]).toEqual(['$135.00', '-$64.30'])
  await settles(button).toBe('Generate invoice (1 line) + credit memo (1 line)')
  await page.setViewportSize({ width: 390, height: 800 })
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390)
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort.on').waitFor()
  expect(await page.locator('#mShort [value=invoice]').isChecked()).toBe(true)
  await page.locator('#mShort label', { hasText: 'Lost sale — take 2 off and record it' }).click()
  await page.locator('#shortGo').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $90.00 · credit memo, 1 line, $64.30.')
  expect(
    await site.backend.sql(
      `select ordered::float, lost_qty::float, lost_unit_value::float from rn_visit_lines l
    join rn_visits v on v.id = visit_id where v.account_id = $1 and part_no = 'A'`,
      [store.id],
    ),
  ).toEqual([{ ordered: 4, lost_qty: 2, lost_unit_value: 22.5 }])
})

test('a rep who goes back at a short van reads that the special order is requested all the same', async () => {
  await onVan({ A: 4 })
  await onSheet({ A: 6, S: 12 })
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#shortCancel').click()
  await settles(() => words('#sumMsg')).toBe(
    'Not raised — no document was made. Special order — left off the invoice and sent to the distributor as a request: 12 × S requested.',
  )
})

test('a call that sells the last .3 of a part, and loses the rest, is complete once that is signed', async () => {
  const { backend } = site
  await onVan({ A: 0.3 })
  await onSheet({ A: 1 })
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort label', { hasText: 'Lost sale — take 0.7 off' }).click()
  await page.locator('#shortGo').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $6.75.')
  await backend.sql(
    `update rn_invoices set status = 'signed', signed_on_paper = true, signed_at = now() where account_id = $1`,
    [store.id],
  )
  expect(await backend.sql('select status from rn_visits where account_id = $1', [store.id])).toEqual([
    { status: 'complete' },
  ])
})

test('a van that is short by more than the distributor allows', async () => {
  await onVan({ A: 3 })
  await onSheet({ A: 6 })
  await summary()
  expect(await words('#sumBlock')).toBe(
    "Van is short by more than the 2 allowed on A (short 3) — Invoice is refused until less is ordered or the van's count is corrected. " +
      'Ask your distributor to open a count.',
  )
  expect(await page.locator('#sumInvoice').isDisabled()).toBe(true)
  await row('A').locator('[data-box]').fill('5')
  expect(await page.locator('#sumInvoice').isEnabled()).toBe(true)
  await row('A').locator('[data-box]').fill('0')
  await page.locator('#sumBack').focus()
  await settles(() => words('#sheetMsg')).toBe('Everything was zeroed — there is no order left to summarize.')

  site.line.by(refusing('rn_distributor_settings'))
  await onSheet({ A: 6 })
  await summary()
  expect(await words('#sumBlock')).toBe(
    'Van is short 3 across 1 line (A) — what the distributor allows could not be read; you will be asked when you invoice.',
  )
  expect(await page.locator('#sumInvoice').isEnabled()).toBe(true)
})

test('paper whose answer is lost is held as it was sent, and lands once', async () => {
  await aSavedCall({ A: 6, B: 3, Q: 24 })
  await onSheet()
  await summary()
  site.line.by(losing('rpc/rn_paper_raise'))
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
  await settles(() => words('#heldDocMsg')).toMatch(/^No signal — made 2 documents on this device\./)
  const sent = await papers()
  expect(sent.map(({ kind, part_no, qty }) => [kind, part_no, qty])).toEqual([
    ['product', 'A', 6],
    ['product', 'B', 3],
    ['oem', 'Q', 24],
  ])
  site.line.by()
  await page.locator('#heldSendNow').click()
  expect(await raised()).toBe('Sent — this is the document as the server holds it, with its number.')
  expect(await papers()).toEqual(sent)
})

test('paper whose answer is lost is held, and lands once, also if the rep has opened its call again meanwhile', async () => {
  await aSavedCall({ A: 6 })
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  const enter = async () => {
    await page.locator('#pickRows tr.click').click()
    await page.locator('#v-sheet.on').waitFor()
  }
  const answer = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rpc/rn_paper_raise')) await answer.opened
    return losing('rpc/rn_paper_raise')(call, pass)
  })
  await enter()
  await summary()
  const asked = page.waitForRequest(/rn_paper_raise/)
  await page.locator('#sumInvoice').click()
  await asked
  await page.goBack()
  await enter()
  answer.open()
  await settles(() => words('#heldDocMsg')).toMatch(/^No signal — made 1 document on this device\./)
  site.line.by()
  await page.locator('#heldSendNow').click()
  expect(await raised()).toBe('Sent — this is the document as the server holds it, with its number.')
  expect(await papers()).toHaveLength(1)
})

test('paper whose answer is lost is no longer held once the store has signed for some of it under Invoices', async () => {
  await aSavedCall({ A: 6, Q: 24 })
  await onSheet()
  await summary()
  site.line.by(losing('rpc/rn_paper_raise'))
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
  site.line.by()
  const [invoice] = await site.backend.sql(`select id from rn_invoices where account_id = $1 and kind = 'product'`, [
    store.id,
  ])
  await page.goto(`invoice.html?t=${territory.id}&i=${invoice!.id}`)
  await settles(heldHere).toEqual(['invoice'])
  await page.locator('#signDoc').click()
  await page.locator('#signDocs [type=checkbox]').last().uncheck()
  await page.locator('#signBy').fill('Pat')
  await page.locator('#signPaper').click()
  await settles(() => words('#docMsg')).toMatch(/Submit commits it\./)
  expect(await heldHere()).toEqual([])
})

test('a change that is saved later is written onto paper that is still the rep’s', async () => {
  await aSavedCall({ A: 6, B: 3 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await onSheet({ A: 4, B: 0, R: 2 })
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(
    /^Saved .*\. Delivery paper updated — Invoice VOD-000001: A 6 → 4, R added, 2, B taken off\.$/,
  )
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([
    ['A', 4],
    ['R', 2],
  ])
  await summary()
  for (const part of ['A', 'R']) await row(part).locator('[data-box]').fill('')
  await page.locator('#sumSave').click()
  await page.locator('#v-sheet.on').waitFor()
  expect(await words('#sheetMsg')).toBe(
    'Saved. Delivery paper updated — Invoice VOD-000001 is void, because nothing is left on it.',
  )
})

test('paper that was pulled while the sheet was open stays as it is, and says so', async () => {
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  const pull = `update rn_invoices set status = 'ordered', ordered_at = now()`
  await site.backend.sql(`${pull} where account_id = $1`, [store.id])
  await onSheet({ A: 8 })
  const warehouse = await site.backend.login({ role: 'warehouse_manager', distributor_id: store.distributor_id })
  await site.backend.sql(`${pull}, pulled_by = $2, pulled_at = now() where account_id = $1`, [store.id, warehouse.id])
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(
    /^Saved [^.]*\. 2 × A is on no document yet — press Invoice or Submit for delivery to raise it\.$/,
  )
  // The sheet counts as billed only what the paper says. Another invoice bills the rest.
  await summary()
  expect(await words('#sumOnPaper')).toMatch(
    /^Not on the documents below yet: A × 2\. A new invoice bills that\. On invoice VOD-000001 pulled .* 1 line, 6 units — already billed, .* A × 6$/,
  )
  expect([await row('A').locator('[data-box]').inputValue(), await words('#sItems'), await words('#sTotal')]).toEqual([
    '2',
    '2 items',
    '$45.00',
  ])
  await settles(() => page.locator('#sumInvoice').innerText()).toBe('Generate invoice (1 line)')
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $45.00.')
  expect((await papers()).map(({ document_no, qty }) => [document_no, qty])).toEqual([
    ['VOD-000001', 6],
    ['VOD-000002', 2],
  ])
  await onSheet()
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved [\d:]+ AM\.$/)
})

test('a call’s paper that the server refuses to show is not taken for none, though the refusal has no words', async () => {
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  const warehouse = await site.backend.login({ role: 'warehouse_manager', distributor_id })
  await site.backend.sql(
    `update rn_invoices set status = 'ordered', ordered_at = now(), pulled_by = $2, pulled_at = now() where account_id = $1`,
    [store.id, warehouse.id],
  )
  await onSheet()
  await summary()
  await settles(() => words('#sumOnPaper')).toMatch(/^On invoice VOD-000001 pulled/)
  for (const body of ['', '{}']) {
    site.line.by(async (call, pass) => {
      const reply = await refusing('rn_invoice_summary')(call, pass)
      return reply?.status === 500 ? { ...reply, body: Buffer.from(body) } : reply
    })
    await page.locator('#sumInvoice').click()
    await settles(() => words('#sumMsg')).toBe("Could not read this call's documents: the server refused")
    site.line.by()
    await page.locator('#sumInvoice').click()
    await settles(() => words('#rnConfirm')).toMatch(/^This call has already been invoiced/)
    await page.locator('#rnConfNo').click()
  }
})

test('who records no sale hears what paper that was signed meanwhile goes on saying', async () => {
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await onSheet({ A: 0 })
  await site.backend.sql(
    `update rn_invoices set status = 'signed', signed_on_paper = true, signed_at = now() where account_id = $1`,
    [store.id],
  )
  await page.locator('#noSaleBtn').click()
  await page.locator('#lostWhy').selectOption('Store closed')
  await page.locator('#saveLost').click()
  await settles(() => words('#pickMsg')).toBe(
    'Main St. Motors: saved, but not as No sale, because the customer has signed for something. The invoice VOD-000001 (signed) can no longer change and still says A × 6.',
  )
})

test('an order that was changed without signal reaches the paper that is free; of what was signed meanwhile the list tells until it is looked at', async () => {
  const { backend, line } = site
  await aSavedCall({ A: 6, Q: 24 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await onSheet()
  await line.cut()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('9')
  await row('Q', '#sheetRows').locator('[data-box=order]').fill('48')
  await row('R', '#sheetRows').locator('[data-box=order]').fill('2')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(
    /It sends by itself when the signal returns\. The delivery paper in the warehouse does not change until then\.$/,
  )
  await backend.sql(
    `update rn_invoices set signed_on_paper = true, signed_at = now() where account_id = $1 and kind = 'product'`,
    [store.id],
  )
  await page.locator('#crumbSheet .toPick').click()
  await line.mend()
  await settles(() => words('#fixedList')).toBe('Main St. Motors · 3 × A, 2 × R are on no document yet. Open the call')
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([
    ['A', 6],
    ['Q', 48],
  ])
  await page.reload()
  await page.locator('#fixedList button').click()
  await page.locator('#v-sheet.on').waitFor()
  await summary()
  expect(await words('#sumOnPaper')).toContain('Not on the documents below yet: A × 3. A new invoice bills that.')
  expect(await words('#sumRows')).toContain('R')
  await settles(() => page.locator('#sumInvoice').innerText()).toBe('Generate invoice (2 lines)')
})

test('a price that has moved since is not written onto paper, and whoever saves reads what that bills', async () => {
  const { backend } = site
  const price = (part: string, now: number) =>
    backend.sql('update rn_price_list_items set price = $2 where product_id = $1', [products[part]!.id, now])
  await aSavedCall({ A: 6, B: 3 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await backend.sql(`update rn_invoice_lines set unit_price = null where part_no = 'B' and account_id = $1`, [store.id])
  await price('A', 25)
  await onSheet()
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(
    /^Saved.*\. Delivery paper updated — Invoice VOD-000001: B priced at \$10\.00\. Invoice VOD-000001 still bills A at \$22\.50; the sheet now says \$27\.50\. To bill the new price, delete the draft and generate it again\.$/,
  )
  expect((await papers()).map(({ amount }) => amount)).toEqual([135, 30])
})

test('with the invoice pulled and the slip not, only the OEM lines are still the rep’s', async () => {
  const { backend } = site
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await aSavedCall({ A: 6, Q: 24 })
  await onSheet()
  await summary()
  await page.locator('#sumDeliver').click()
  await page.locator('#rnConfYes').click()
  await raised()
  const picker = await backend.login({ role: 'warehouse_manager', distributor_id })
  await backend.sql(
    `update rn_invoices set pulled_by = $2, pulled_at = now() where account_id = $1 and kind = 'product'`,
    [store.id, picker.id],
  )
  await onSheet({ Q: 48 })
  expect(await words('#sheetPaper')).toMatch(
    /\. The OEM lines are still yours to change — Save, Invoice or Submit writes/,
  )
  await summary()
  await page.locator('#sumDeliver').click()
  expect(await words('#rnConfirm')).toMatch(
    /^Update the paper already raised on this call\? OEM slip VOD-000002 — ordered .* The product lines are on a document that can no longer change, so they stay as they are\./,
  )
  await page.locator('#rnConfYes').click()
  await settles(async () => (await papers()).map(({ part_no, qty }) => `${part_no} ${qty}`)).toEqual(['A 6', 'Q 48'])
})

test('a part that stands under two spellings on the shelf is short by all that is ordered of it', async () => {
  await onVan({ A: 10 })
  await aRow(site.backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: '0A', sort: 9 })
  await onSheet({ A: 6, '0A': 6 })
  expect([
    await words('#sheetRows tr:has([aria-label$=" A"]) .van'),
    await words('#sheetRows tr:has([aria-label$=" 0A"]) .van'),
  ]).toEqual(['van 10', 'van 10 — short 2'])
  await summary()
  expect(await words('#sumBlock')).toMatch(/^Van is short 2 across 1 line \(0A\) — within the 2 the distributor allows/)
  await row('0A').locator('[data-box]').fill('7')
  expect(await words('#sumBlock')).toMatch(/^Van is short by more than the 2 allowed on 0A \(short 3\)/)
})

test('of a part that stands under two spellings the one line is invoiced all the same, and the other lost', async () => {
  await onVan({ A: 1 })
  await aRow(site.backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: '0A', sort: 9 })
  await onSheet({ A: 2, '0A': 1 })
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort fieldset', { hasText: /^0A / }).getByText('Lost sale — take 1 off').click()
  await page.locator('#shortGo').click()
  await raised()
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([['A', 2]])
  expect(
    await site.backend.sql(
      `select part_no, ordered::float, lost_qty::float from rn_visit_lines l join rn_visits v on v.id = visit_id
      where v.account_id = $1 order by l.sort`,
      [store.id],
    ),
  ).toEqual([
    { part_no: 'A', ordered: 2, lost_qty: null },
    { part_no: '0A', ordered: null, lost_qty: 1 },
  ])
})

/** Whether the distributor's documents can be numbered: without that none is raised. */
const numbering = (isSetUp: boolean) =>
  site.backend.sql('update rn_distributor_settings set document_prefix = $2 where distributor_id = $1', [
    distributor_id,
    isSetUp ? 'VOD' : null,
  ])
const unnumbered = 'Could not raise: This distributor is not set up yet, so its documents cannot be numbered.'

test('paper that is refused leaves the call saved, and what stands is brought up to date by the next press', async () => {
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await onSheet({ A: 4, Q: 24 })
  await summary()
  await numbering(false)
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toBe(unnumbered)
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([['A', 4]])
  await numbering(true)
  await onSheet({ A: 3, Q: 0 })
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe(
    'The paper already raised on this call now says what the sheet says. Delivery paper updated — Invoice VOD-000001: A 4 → 3.',
  )
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([['A', 3]])
})

test('a whole call without signal: made, signed, paid and submitted here, and sent once', async () => {
  const { backend, line } = site
  await backend.sql('update rn_account_settings set terms = $2 where account_id = $1', [store.id, 'Cash'])
  const { id: invoice_id } = await aDocument(backend, store, { status: 'void' })
  const taken = { method: 'check', amount: 20, reference: '77', received_on: '2026-10-12', week_ending: '2026-10-16' }
  await aRow(backend, 'rn_payments', { distributor_id, account_id: store.id, invoice_id, ...taken })
  await onVan({ A: 2 })
  await countInTheDark()
  for (const [part, qty] of [
    ['A', 3],
    ['Q', 24],
    ['R', -1],
  ] as const)
    await row(part, '#sheetRows').locator('[data-box=order]').fill(String(qty))
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort label', { hasText: 'Lost sale — take 1 off' }).click()
  await page.locator('#shortGo').click()
  await page.locator('#v-held.on').waitFor()
  await settles(() => words('#heldDocMsg')).toBe(
    'No signal — made 3 documents on this device. Sign and submit them here.',
  )
  expect(await page.locator('#heldDocs h2').allInnerTexts()).toEqual(['Invoice', 'OEM slip', 'Credit memo'])
  expect(
    (await page.locator('#heldDocs .paper').allInnerTexts()).every(paper => paper.includes('not yet assigned')),
  ).toBe(true)

  await page.locator('#heldDocs [data-act=sign]').first().click()
  await page.locator('#mHeldSign.on').waitFor()
  expect([await page.locator('#hsMethod').inputValue(), await page.locator('#hsAmount').inputValue()]).toEqual([
    'cash',
    '25.00',
  ])
  expect(await words('#hsBefore')).toBe('The document totals $45.00. Taken before: $20.00 (check 77).')
  await page.locator('#hsPad').click()
  await page.locator('#hsSave').click()
  await settles(() => words('#hsMsg')).toBe('Sign in the white box first.')
  const { x, y } = (await page.locator('#hsPad').boundingBox())!
  await page.mouse.move(x + 40, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 160, y + 70)
  await page.mouse.up()
  await page.keyboard.press('Escape')
  expect(await words('#rnConfirm')).toMatch(/^Discard this signature\?/)
  await page.locator('#rnConfNo').click()
  await page.locator('#hsPaper').click()
  await settles(() => words('#hsMsg')).toBe('There is a signature on the pad. Save it, or press “Clear” first.')
  await page.locator('#hsSave').click()
  await settles(() => words('#heldDocMsg')).toBe('Signed. Submit commits it. $25.00 is noted as paid.')
  await settles(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Held on this device')
  await page.locator('#heldDocs [data-act=submit]').click()
  expect(await words('#rnConfirm')).toMatch(/^Submit this invoice\? 1 line, \$45\.00, signed by the signer\./)
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocMsg')).toBe('Submitted on this device — it is committed once it is sent.')
  await page.locator('#heldDiscard').click()
  expect(await words('#rnConfirm')).toContain('The store has signed for 1 document and paid $25.00.')
  await page.locator('#rnConfNo').click()

  await page.locator('#heldBack').click()
  await settles(() => words('#heldDocsLine')).toBe(
    'held 3 documents for this call are on this device, not sent yet. Open them',
  )
  expect(await row('A', '#sheetRows').locator('[data-box=order]').inputValue()).toBe('2')
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#heldDocMsg')).toBe('This call already has documents held on this device.')
  await page.locator('#heldBack').click()
  await page.locator('#cancelVisit').click()
  await settles(() => words('#askBody')).toMatch(
    /^invoice \(signed\) is signed for or delivered — the goods changed hands, so this visit cannot be discarded/,
  )
  await page.locator('#mAsk [data-back]').click()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('3')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(
    /^This call's documents are held on this device, so its order is fixed until they send/,
  )
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await page.locator('#heldDocsLine a').click()
  await page.locator('#v-held.on').waitFor()

  await line.mend()
  await settles(() => words('#rnOffline')).toMatch(/not sent — .* It sends by itself once you leave this call\.$/)
  await page.locator('#heldSendNow').click()
  expect(await raised()).toBe('Sent — this is the document as the server holds it, with its number.')
  expect((await papers()).map(({ kind, status, qty }) => [kind, status, qty])).toEqual([
    ['product', 'void', null],
    ['product', 'signed', 2],
    ['oem', 'draft', 24],
    ['credit', 'draft', -1],
  ])
  // The signature is dated when it was given, not when it was sent: that decides whether a count of the van already knew of the sale.
  expect(
    await backend.sql(
      `select signed_at between '2026-10-13' and '2026-10-14' as held from rn_invoices where account_id = $1 and status = 'signed'`,
      [store.id],
    ),
  ).toEqual([{ held: true }])
  expect(
    await backend.sql('select reason, qty::float from rn_stock_moves where location_id = $1 and reason = $2', [
      van.id,
      'sale',
    ]),
  ).toEqual([{ reason: 'sale', qty: -2 }])
  expect(
    await backend.sql(
      `select amount::float, i.status from rn_payments p join rn_invoices i on i.id = p.invoice_id where p.account_id = $1 order by amount`,
      [store.id],
    ),
  ).toEqual([
    { amount: 20, status: 'signed' },
    { amount: 25, status: 'signed' },
  ])
})

test('without signal the store pays what its paper comes to, each line to the cent', async () => {
  await site.backend.sql('update rn_account_settings set terms = $2 where account_id = $1', [store.id, 'cod'])
  await onVan({ A: 0.15, R: 0.3 })
  await countInTheDark()
  for (const part of ['A', 'R']) await row(part, '#sheetRows').locator('[data-box=order]').fill('1')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort.on').waitFor()
  for (const lost of await page.locator('#mShort [value=lost]').all()) await lost.check()
  await page.locator('#shortGo').click()
  await page.locator('#heldDocs [data-act=sign]').click()
  // The lines come to $3.375 and $9.645, and each is rounded before they are added.
  expect(await words('#heldDocs .paper')).toContain('Invoice Total: $13.03')
  await settles(() => page.locator('#hsAmount').inputValue()).toBe('13.03')
})

/** Makes an invoice for two units of A without signal. */
async function invoiceInTheDark(screen = {}): Promise<void> {
  await onVan({ A: 10 })
  await site.backend.sql('update rn_account_settings set terms = $2 where account_id = $1', [store.id, 'cod'])
  await countInTheDark(screen)
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
}
const inkHeld = async () => {
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Recorded — signed on the printed copy\. Submit commits it\./)
}
const signHeld = async () => {
  await inkHeld()
  await page.locator('#heldDocs [data-act=submit]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Submitted on this device/)
}
const toList = async () => {
  await page.locator('#heldBack').click()
  await page.locator('#v-sheet.on .toPick').click()
  await page.locator('#v-pick.on').waitFor()
}
const heldHere = (on = page) =>
  on.evaluate(async () => (await window.rnOutbox!.all()).map(({ kind }) => kind).sort((a, b) => a.localeCompare(b)))
const signedAndPaid = () =>
  site.backend.sql(
    `select i.status, received_by, (select sum(qty)::float from rn_invoice_lines where invoice_id = i.id) as qty,
      array(select amount::float from rn_payments where invoice_id = i.id) as paid from rn_invoices i where account_id = $1`,
    [store.id],
  )

test('on a phone without signal, the store sees where to sign, and the pad stays there when the status bar grows', async () => {
  await invoiceInTheDark(phone)
  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#mHeldSign.on').waitFor()
  await quiet(page)
  /** Where the status bar ends, the window's heading begins, the pad begins and ends, and the buttons begin. */
  const edges = () =>
    page.evaluate(() => {
      const place = (id: string) => document.getElementById(id)!.getBoundingClientRect()
      const pad = place('hsPad')
      return [place('rnOffline').bottom, place('hsTitle').top, pad.top, pad.bottom, place('hsCancel').top]
    })
  const before = await edges()
  expect(before).toEqual([...before].sort((a, b) => a - b))
  await page.locator('#rnOffline').evaluate(bar => bar.append(' and more'.repeat(30)))
  const pageBegins = () => page.evaluate(() => parseFloat(getComputedStyle(document.body).paddingTop))
  await settles(pageBegins).toBeGreaterThan(100)
  expect((await edges()).slice(1)).toEqual(before.slice(1))
})

test.each([
  ['charge', []],
  ['cash', [30]],
])('without signal, too, an independent shop says how it pays: %s', async (paid_by, paid) => {
  const { id } = await aRow(site.backend, 'rn_account_types', { distributor_id, name: 'Independent shop' })
  await site.backend.sql('update rn_account_settings set account_type_id = $2 where account_id = $1', [store.id, id])
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await settles(() => words('#hsBefore')).toBe('The document totals $45.00.')
  const amount = page.locator('#hsAmount')
  expect(await amount.inputValue()).toBe('')
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await settles(() => words('#hsMsg')).toBe('How did they pay?')
  await page.locator('#hsMethod').selectOption('cash')
  expect(await amount.inputValue()).toBe('45.00')
  await amount.fill('20+25')
  await page.locator('#hsPaper').click()
  await settles(() => words('#hsMsg')).toBe('How much was handed over?')
  await amount.fill('3000')
  await page.locator('#hsPaper').click()
  expect(await words('#rnConfirm')).toMatch(
    /^Was \$3,000\.00 handed over\? That is more than the \$45\.00 that is due\./,
  )
  await page.locator('#rnConfNo').click()
  await page.keyboard.type('30')
  await page.locator('#hsMethod').selectOption(paid_by)
  await signHeld()
  await toList()
  await site.line.mend()
  await settles(heldHere).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'signed', received_by: 'Pat', qty: 2, paid }])
  expect(await site.backend.sql('select paid_by from rn_invoices where account_id = $1', [store.id])).toEqual([
    { paid_by },
  ])
})

test('without signal, who wants more than the held invoice bills gets it on a new visit, and keeps signature and payment', async () => {
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await inkHeld()
  await page.locator('#heldBack').click()
  const order = row('A', '#sheetRows').locator('[data-box=order]')
  await order.fill('5')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toBe(
    "This call's documents are held on this device, so its order is fixed until they send. " +
      'To order more, put it back as it was, have the documents signed and submitted, and start a new visit.',
  )
  await order.fill('2')
  await page.locator('#heldDocsLine a').click()
  await page.locator('#heldDocs [data-act=submit]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Submitted on this device/)
  await toList()
  await page.locator('#pickRows').getByRole('button', { name: 'Start a visit' }).click()
  await page.locator('#v-sheet.on').waitFor()
  expect(await order.inputValue()).toBe('')
  await order.fill('3')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
  await page.locator('#heldDocs [data-act=sign]').click()
  await signHeld()
  await toList()
  await site.line.mend()
  await settles(heldHere).toEqual([])
  expect((await signedAndPaid()).sort((a, b) => Number(a.qty) - Number(b.qty))).toEqual([
    { status: 'signed', received_by: 'Pat', qty: 2, paid: [45] },
    { status: 'signed', received_by: 'Pat', qty: 3, paid: [67.5] },
  ])
})

test('whoever counts on after all was handed over without signal stays on his call', async () => {
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await signHeld()
  await page.locator('#heldBack').click()
  await site.line.mend()
  const count = (part: string) => row(part, '#sheetRows').locator('[data-box=count]')
  const onFile = () =>
    site.backend.sql(
      `select visit_id, part_no, counted::float from rn_visit_lines where account_id = $1 and counted is not null order by part_no`,
      [store.id],
    )
  for (const [part_no, counted] of [
    ['A', 4],
    ['B', 7],
  ] as const) {
    await count(part_no).fill(String(counted))
    await page.locator('#saveVisit').click()
    await settles(onFile).toContainEqual(expect.objectContaining({ part_no, counted }))
    await quiet(page)
  }
  expect(await count('A').inputValue()).toBe('4')
  expect(new Set((await onFile()).map(({ visit_id }) => visit_id)).size).toBe(1)
})

test('an invoice that nobody has signed outlasts a short window of signal, and is changed and signed without', async () => {
  const { line } = site
  await invoiceInTheDark()
  await toList()
  await line.mend()
  await settles(heldHere).toEqual(['invoice'])
  await settles(() => words('#rnOffline')).toMatch(/^Documents are saved .* They wait here to be signed\.$/)
  expect(await words('#heldSub')).toBe('One document is on this device only. Resume the visit, and the store can sign.')
  expect(await words('#heldList')).toContain('Not signed yet: it stays here until tomorrow')
  await line.cut()
  await page.reload()
  await page.locator('#pickRows tr.click').click()
  await page.locator('#heldDocsLine a').click()
  await page.locator('#heldDiscard').click()
  await page.locator('#rnConfYes').click()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('3')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#heldDocs [data-act=sign]').click()
  await signHeld()
  await toList()
  await line.mend()
  await settles(heldHere).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'signed', received_by: 'Pat', qty: 3, paid: [67.5] }])
})

test('a count that a short window of signal has sent is invoiced and signed for without', async () => {
  const { line } = site
  await onVan({ A: 10 })
  await site.backend.sql(`update rn_account_settings set terms = 'COD' where account_id = $1`, [store.id])
  await countInTheDark()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved on this device/)
  await page.locator('#crumbSheet .toPick').click()
  await line.mend()
  await settles(heldHere).toEqual([])
  await line.cut()
  await page.reload()
  await page.locator('#pickRows tr.click').click()
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#heldDocs [data-act=sign]').click()
  await signHeld()
  await toList()
  await line.mend()
  await settles(heldHere).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'signed', received_by: 'Pat', qty: 2, paid: [45] }])
})

test('what is being signed is left alone by other tabs; sent by hand all the same, it takes the signature and its money after it', async () => {
  const { line } = site
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  const other = await open(`visit.html?t=${territory.id}`, page.context())
  await other.locator('#heldCard').waitFor()
  await line.mend()
  await other.locator('#sendHeld').click()
  await settles(() => wordsOn(other, '#heldMsg')).toBe('Main St. Motors is in use in another tab.')
  await other.evaluate(() => dispatchEvent(new Event('online')))
  await other.clock.runFor(3000)
  expect(await heldHere(other)).toEqual(['invoice', 'visit-save'])
  const sendPaper = async (answer: string) => {
    await other.locator('#heldList li', { hasText: 'document' }).locator('[data-send]').click()
    await settles(() => wordsOn(other, '#rnConfirmText')).toMatch(/^Main St\. Motors is in use in another tab\./)
    await other.locator(answer).click()
  }
  await sendPaper('#rnConfNo')
  expect(await heldHere(other)).toEqual(['invoice', 'visit-save'])
  await sendPaper('#rnConfYes')
  await settles(() => heldHere(other)).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'draft', received_by: null, qty: 2, paid: [] }])
  await line.cut()
  await signHeld()
  await toList()
  await line.mend()
  await settles(heldHere).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'signed', received_by: 'Pat', qty: 2, paid: [45] }])
})

test.each([
  ['and submitted', 'signed'],
  ['and not submitted', 'draft'],
])(
  'paper that is signed %s is sent, though another tab still has the call open with a count that was never saved',
  async (_, status) => {
    const { line } = site
    await invoiceInTheDark()
    const forgotten = await open(`visit.html?t=${territory.id}&a=${store.id}`, page.context())
    await forgotten.locator('#sheetRows [data-box=count]').first().fill('1')
    await forgotten.clock.runFor(1000)
    await page.locator('#heldDocs [data-act=sign]').click()
    await (status === 'signed' ? signHeld : inkHeld)()
    await toList()
    await line.mend()
    await settles(heldHere).toEqual([])
    expect(await signedAndPaid()).toEqual([{ status, received_by: 'Pat', qty: 2, paid: [45] }])
  },
)

test('signed paper that another tab has sent while the rep types on the call is not made again without signal', async () => {
  const { line } = site
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await inkHeld()
  await page.locator('#heldBack').click()
  await row('B', '#sheetRows').locator('[data-box=count]').fill('5')
  await open(`visit.html?t=${territory.id}`, page.context())
  await line.mend()
  await settles(heldHere).toEqual([])
  await settles(() => page.locator('#heldDocsLine').isVisible()).toBe(false)
  await line.cut()
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toMatch(
    /^No signal\. What was already raised on this call can only be signed or changed with signal: invoice VOD-000001/,
  )
  await page.locator('#v-sum .toPick').click()
  await line.mend()
  await settles(heldHere).toEqual([])
  expect(await signedAndPaid()).toEqual([{ status: 'draft', received_by: 'Pat', qty: 2, paid: [45] }])
})

test('once another tab has sent a call and its paper, the sheet names the paper, and no longer says “not sent”', async () => {
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await inkHeld()
  await toList()
  await page.locator('#pickRows tr.click').click()
  await settles(() => words('#sheetSub')).toBe('Resuming the visit started 10/13. open not sent')
  await open(`visit.html?t=${territory.id}`, page.context())
  await site.line.mend()
  await settles(() => words('#sheetPaper')).toMatch(/^Invoice VOD-000001 .* already raised on this call/)
  expect(await words('#sheetSub')).toBe('Resuming the visit started 10/13. open')
})

test('held documents that open slowly take nobody off the Visits list', async () => {
  await invoiceInTheDark()
  await page.locator('#heldBack').click()
  await site.line.mend()
  await settles(() => page.evaluate(() => window.RN_DATA!.wasOffline)).toBe(false)
  const money = late(site.line, 'rn_waiting_money')
  await page.locator('#heldDocsLine a').click()
  await money.asked
  await page.goBack()
  await page.locator('#v-pick.on').waitFor()
  money.land()
  await quiet(page)
  expect(await page.locator('.view.on').getAttribute('id')).toBe('v-pick')
})

test('where the signal is weak, the names to sign with are there at once, so they never move the pad', async () => {
  const person = { distributor_id, account_id: store.id, name: 'Pat', kind: 'parts' }
  await aRow(site.backend, 'rn_account_employees', person)
  await invoiceInTheDark()
  await site.line.mend()
  await settles(() => page.evaluate(() => window.RN_DATA!.wasOffline)).toBe(false)
  late(site.line, 'rn_account_employees')
  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#mHeldSign.on').waitFor()
  expect(await page.locator('#hsChips').allInnerTexts()).toEqual([expect.stringMatching(/^Tap a name:\s+Pat$/)])
})

test('an invoice that another tab has discarded is neither signed nor sent', async () => {
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  const other = await open(`visit.html?t=${territory.id}`, page.context())
  await other.locator('#heldList li', { hasText: 'document' }).locator('[data-discard]').click()
  await other.locator('#rnConfYes').click()
  await settles(() => heldHere(other)).toEqual(['visit-save'])
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await settles(() => words('#hsMsg')).toMatch(/^Another tab has discarded these documents\./)
  expect(await heldHere()).toEqual(['visit-save'])
})

test('without signal a call names the paper that waits for it', async () => {
  await aSavedCall({ A: 2 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  const [doc] = await papers()
  await site.line.cut()
  await page.goto(`visit.html?t=${territory.id}&a=${store.id}`)
  await settles(() => words('#sheetPaper')).toContain(`Invoice ${doc!.document_no} draft, 1 line`)
  await row('A', '#sheetRows').locator('[data-box=order]').fill('3')
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toBe(
    `No signal. What was already raised on this call can only be signed or changed with signal: invoice ${doc!.document_no} (draft). The count is saved here.`,
  )
})

test('what has arrived for the store is billed once, and comes back when its paper is voided', async () => {
  const { backend } = site
  await onVan({ A: 20 })
  await aSavedCall({ A: 6 })
  await onSheet()
  await summary()
  await page.locator('#sumInvoice').click()
  await raised()
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    territory_id: territory.id,
    account_id: store.id,
    product_id: products.S!.id,
    part_no: 'S',
    qty: 12,
    status: 'fulfilled',
    requested_by: rep.id,
    fulfilled_at: '2026-10-12T12:00:00Z',
  })
  await onSheet()
  const s = () => row('S', '#sheetRows').locator('[data-box=order]').inputValue()
  expect(await s()).toBe('12')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/Invoice VOD-000001: S added, 12\.$/)

  await backend.sql(`update rn_invoices set signed_on_paper = true, signed_at = now() where account_id = $1`, [
    store.id,
  ])
  await backend.sql(`update rn_invoices set status = 'issued' where account_id = $1`, [store.id])
  await backend.sql(`update rn_invoices set status = 'signed', delivered_at = now() where account_id = $1`, [store.id])
  await onSheet()
  expect(await s()).toBe('')

  await backend.sql(`update rn_invoices set status = 'void', voided_at = now() where account_id = $1`, [store.id])
  await onSheet()
  expect(await s()).toBe('12')
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 2 lines, $195.00. Special order delivered off the request: 12 × S.')
  expect(
    await backend.sql('select count(*)::int as n from rn_special_orders where account_id = $1', [store.id]),
  ).toEqual([{ n: 1 }])
})

test('what has arrived is taken along while only the OEM slip is being pulled, and turned down from the summary', async () => {
  const { backend } = site
  const { id: visit_id } = await aSavedCall({ A: 6, Q: 24, S: 0 })
  const slip = await aDocument(backend, store, { visit_id, kind: 'oem', ordered_at: '2026-10-13T12:00:00Z' })
  await backend.sql('update rn_invoices set warehouse_confirmed_at = now() where id = $1', [slip.id])
  const arrives = (qty: number) =>
    aRow(backend, 'rn_special_orders', {
      distributor_id,
      territory_id: territory.id,
      account_id: store.id,
      product_id: products.S!.id,
      part_no: 'S',
      qty,
      status: 'fulfilled',
      requested_by: rep.id,
      fulfilled_at: '2026-10-13T02:00:00Z',
    })
  const { id: special_order_id } = await arrives(12)
  await arrives(3)
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00', timezoneId: 'America/Denver' })
  await settles(() => words('#v-pick')).toMatch(/12 × S · filled 10\/12/)
  await page.locator(`[data-open="${store.id}"]`).first().click()
  await settles(() => row('S', '#sheetRows').innerText()).toMatch(/left at 0, it stays waiting for them/)
  await row('S', '#sheetRows').locator('[data-box=order]').fill('1+1')
  await row('S', '#sheetRows').getByRole('button', { name: 'Order 15' }).click()
  expect(await row('S', '#sheetRows').locator('[data-box=order]').inputValue()).toBe('15')
  expect(await words('#totItems')).toBe('45 items to order')

  await backend.sql('update rn_invoices set warehouse_confirmed_at = null where id = $1', [slip.id])
  await summary()
  // One of the two special orders is turned down on another device meanwhile.
  await aRow(backend, 'rn_special_order_turndowns', {
    distributor_id,
    account_id: store.id,
    special_order_id,
    requested_by: rep.id,
  })
  await row('A').locator('[data-box]').fill('1+1')
  await row('S').getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words('#sumMsg')).toMatch(/^Order of A can’t be read/)
  await row('A').locator('[data-box]').fill('6')
  page.once('dialog', dialog => void dialog.accept('Sold the car'))
  await row('S').getByRole('button', { name: 'Turn down…' }).click()
  await settles(() => words('#sumMsg')).toMatch(/^Turn(ed down|-down asked) — S is off this invoice/)
  expect([await row('S').count(), await row('A').count()]).toEqual([0, 1])
  const filed = 'select qty::int from rn_special_order_turndowns where account_id = $1 order by qty'
  expect(await backend.sql(filed, [store.id])).toEqual([{ qty: 3 }, { qty: 12 }])
})

test('an order that a driver delivers goes to the warehouse, and what comes back stays a draft', async () => {
  const { backend } = site
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await aSavedCall({ A: 6, Q: 24, R: -1 })
  await onSheet()
  await summary()
  await page.locator('#sumDeliver').click()
  expect(await words('#rnConfirm')).toMatch(
    /^Submit 2 lines for delivery\? This raises TWO documents — an invoice for 1 line and an OEM slip for 1 and hands them to the warehouse\./,
  )
  await page.locator('#rnConfYes').click()
  expect(await raised()).toMatch(
    /^Sent to the warehouse — invoice, 1 line, \$135\.00 · OEM slip, 1 line · credit memo, 1 line, \$32\.15\. The credit memo was NOT sent/,
  )
  expect((await papers()).map(({ kind, status }) => [kind, status])).toEqual([
    ['product', 'ordered'],
    ['oem', 'ordered'],
    ['credit', 'draft'],
  ])
})

test('a special order that is on its way is in no total, and on no paper that is fixed', async () => {
  const { backend } = site
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  const { id: visit_id } = await aSavedCall({ A: 6, S: 12 })
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    territory_id: territory.id,
    account_id: store.id,
    visit_id,
    part_no: 'S',
    qty: 12,
    requested_by: rep.id,
  })
  await onSheet()
  await summary()
  expect([await words('#sTotal'), await words('#sumNote')]).toEqual([
    '$135.00',
    '$60.00 of special orders not in the invoice total',
  ])
  await page.locator('#sumDeliver').click()
  expect(await words('#rnConfirm')).toMatch(
    /^Submit 1 line for delivery\? This raises a document and hands it to the warehouse\. The lines can/,
  )
})

test('an ordinary part that has arrived elsewhere can be turned down, and what the shelf wants of it stays ordered', async () => {
  const { backend } = site
  const { id: van_id } = await aVan(backend, await aTerritory(backend, distributor_id))
  await aSavedCall({ A: 6, B: 3 })
  for (const part_no of ['A', 'B'])
    await aRow(backend, 'rn_special_orders', {
      distributor_id,
      territory_id: territory.id,
      account_id: store.id,
      part_no,
      qty: 3,
      status: 'fulfilled',
      requested_by: rep.id,
      fulfilled_at: '2026-10-12T12:00:00Z',
      van_id,
    })
  await onSheet()
  page.on('dialog', dialog => void dialog.accept())
  for (const [part, left] of [
    ['A', '6'],
    ['B', '0'],
  ] as const) {
    await settles(() => row(part, '#sheetRows').innerText()).toMatch(/3 filled 10\/12, not on this van yet/)
    await row(part, '#sheetRows').getByRole('button', { name: 'Turn down…' }).click()
    await settles(() => row(part, '#sheetRows').innerText()).toMatch(/special order turned down/)
    expect(await row(part, '#sheetRows').locator('[data-box=order]').inputValue()).toBe(left)
  }
})

test('what lies in the warehouse for a store goes out with its delivery, and not on what its rep invoices himself', async () => {
  const { backend } = site
  await aWarehouse(backend, distributor_id)
  await onVan({ A: 20 })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  for (const [part_no, qty] of [
    ['S', 5],
    ['A', 2],
  ] as const)
    await aRow(backend, 'rn_special_orders', {
      distributor_id,
      territory_id: territory.id,
      account_id: store.id,
      product_id: products[part_no]!.id,
      part_no,
      qty,
      status: 'fulfilled',
      requested_by: rep.id,
      fulfilled_at: '2026-10-12T12:00:00Z',
    })
  await aSavedCall({ A: 6, S: 5 })
  await onSheet()
  await settles(() => row('S', '#sheetRows').innerText()).toMatch(
    /5 filled 10\/12, in the warehouse, goes out with the delivery/,
  )
  expect(await row('A', '#sheetRows').innerText()).toMatch(/van 20\s+special order arrived — 2 filled[^]*Turn down…/)
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe(
    'Generated — invoice, 1 line, $135.00. 5 × S in the warehouse: Submit for delivery sends that. Special order delivered off the request: 2 × A.',
  )
  await backend.sql(`update rn_invoices set signed_on_paper = true, signed_at = now() where account_id = $1`, [
    store.id,
  ])
  await backend.sql(`update rn_invoices set status = 'issued' where account_id = $1`, [store.id])
  await backend.sql(`update rn_invoices set status = 'signed' where account_id = $1`, [store.id])
  await onSheet()
  await summary()
  await page.locator('#sumDeliver').click()
  expect(await words('#rnConfirm')).toMatch(/^Submit 1 line for delivery\?/)
  await page.locator('#rnConfYes').click()
  expect(await raised()).toMatch(
    /^Sent to the warehouse — invoice, 1 line, .* Special order delivered off the request: 5 × S\.$/,
  )
})

test('the warehouse hears of an order for the next load, and the store of its call', async () => {
  await aSavedCall({ A: 6, B: 3, Q: 24 })
  const { distributor_id } = store
  const eva = { role: 'distributor_admin', distributor_id, email: 'eva@north.example' }
  const pad = await device({ who: await site.backend.login(eva), now: '2026-10-13T10:00', ...tablet })
  // Tablets can share files with other apps; the browser of the tests can't.
  await pad.addInitScript(() => Object.assign(navigator, { share: async () => {} }))
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, pad)
  await page.locator('#v-sheet.on').waitFor()
  const more = async (entry: string, opens = '#rnMail [name=subject]') => {
    await page.locator('#sumMore').click()
    await page.locator(entry).click()
    await page.locator(opens).waitFor()
  }
  // Without a date of call, the rep is led back to the sheet, and what can't be read goes along.
  const date = page.locator('#visitDate')
  await date.fill('')
  await summary()
  await row('A').locator('[data-box]').fill('3+3')
  await more('#sumWh', '#v-sheet.on')
  const order = row('A', '#sheetRows').locator('[data-box=order]')
  expect(await order.inputValue()).toBe('3+3')
  await date.fill('2026-10-13')
  await order.fill('6')
  await summary()
  const text = () => page.locator('#rnMail [name=text]').inputValue()
  await more('#sumWh')
  expect(
    await page
      .locator('#rnMail [name=to]:checked')
      .evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value)),
  ).toEqual(['a@x.com', 'b@y.com'])
  expect(await page.locator('#rnMail [name=subject]').inputValue()).toBe(
    'Order for a load — Main St. Motors — territory North',
  )
  expect(await text()).toMatch(
    /^Order for Main St\. Motors — saved for my next load, not a delivery\.\nTerritory North · from eva · 10\/13\/2026\n\nAttached: the order and the OEM order — 33 units on 3 lines\.\n/,
  )
  await settles(() => words('#rnMail')).toContain('Order for a load - Main St. Motors - 2026-10-13.pdf — ready')
  expect(await words('#sumMsg')).toBe('Saved — it will show up when you build a load.')
  await page.locator('#rnMail [name=cancel]').click()
  await more('#sumEmail')
  expect(await text()).toMatch(/^Hi there,[^]*the start of your KX program[^]*\nThanks,\neva, /)
  await page.locator('#rnMail [name=cancel]').click()
  await site.line.cut()
  await more('#sumEmail')
  expect(await words('#rnMail')).toContain(
    "Could not read the account's contacts: No signal Could not read your distributor’s text (No signal): this is the standard one.",
  )
})

test('a connection that breaks after each write bills no line twice, and asks for no part twice', async () => {
  await aSavedCall({ A: 6, B: 3, S: 12 })
  await onSheet()
  await summary()
  const lost = new Set<string>()
  const loseOnce = async ({ method, path }: Call, pass: () => Promise<Reply>) => {
    const what = `${method} ${path.split('?')[0]}`
    const reply = await pass()
    return ['GET', 'HEAD', 'OPTIONS'].includes(method) || lost.size === lost.add(what).size ? reply : undefined
  }
  site.line.by(loseOnce)
  // If the browser doesn't send the lost request again by itself, the rep presses again.
  await expect
    .poll(
      async () => {
        await page
          .locator('#v-sum:not([inert]) #sumInvoice:enabled')
          .click({ timeout: 5000 })
          .catch(() => {})
        return page.url()
      },
      { timeout: 60_000, interval: 1000 },
    )
    .toContain('/invoice.html')
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([
    ['A', 6],
    ['B', 3],
  ])
  expect(
    await site.backend.sql('select part_no, qty::float from rn_special_orders where account_id = $1', [store.id]),
  ).toEqual([{ part_no: 'S', qty: 12 }])

  site.line.by()
  await onSheet({ B: 0, R: 2 })
  lost.clear()
  site.line.by(loseOnce)
  await settles(async () => {
    await page
      .locator('#saveVisit:enabled')
      .click({ timeout: 5000 })
      .catch(() => {})
    return (await papers()).map(({ part_no, qty }) => [part_no, qty])
  }).toEqual([
    ['A', 6],
    ['R', 2],
  ])
  await settles(() => words('#sheetMsg')).toMatch(/^Saved (?!.*NOT)/)
}, 120_000)

test('what has arrived since the summary was opened is billed and not asked for again, and a new price is named first', async () => {
  const { backend } = site
  const [{ id: price_list_id }] = (await backend.sql('select id from rn_price_lists where distributor_id = $1', [
    distributor_id,
  ])) as [Row]
  await aRow(backend, 'rn_price_list_items', {
    distributor_id,
    price_list_id,
    product_id: products.Q!.id,
    price: 50,
    effective_from: '2026-01-01',
  })
  const { id: visit_id } = await aSavedCall({ A: 6, Q: 24, S: 12 })
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    product_id: products.S!.id,
    part_no: 'S',
    qty: 12,
    requested_by: rep.id,
    visit_id,
  })
  await onSheet()
  await summary()
  await backend.sql(`update rn_special_orders set status = 'fulfilled', fulfilled_at = now() where account_id = $1`, [
    store.id,
  ])
  await backend.sql('update rn_price_list_items set price = price + 5 where product_id = any($1)', [
    [products.A!.id, products.Q!.id],
  ])
  await page.locator('#sumInvoice').click()
  expect(await words('#rnConfirm')).toMatch(
    /^The price changed since this screen was loaded: A: \$22\.50 → \$27\.50 The invoice will use the NEW prices\./,
  )
  await page.locator('#rnConfNo').click()
  // A price that is gone is a change like any other.
  const part = [products.A!.id]
  await backend.sql('update rn_price_list_items set price = null where product_id = $1', part)
  await settles(() => words('#sumMsg.ok')).toMatch(/^Saved/)
  await page.locator('#sumInvoice').click()
  await settles(() => words('#rnConfirm')).toContain('A: $22.50 → no price, so it goes out free')
  await page.locator('#rnConfNo').click()
  await backend.sql('update rn_price_list_items set price = 25 where product_id = $1', part)
  // The call was saved all the same: nothing has gone wrong.
  await settles(() => words('#sumMsg.ok')).toMatch(/^Saved/)
  await page.locator('#sumInvoice').click()
  await page.locator('#rnConfYes').click()
  expect(await raised()).toBe(
    'Generated — invoice, 2 lines, $225.00 · OEM slip, 1 line. Special order delivered off the request: 12 × S.',
  )
  expect(
    await backend.sql('select count(*)::int as n from rn_special_orders where account_id = $1', [store.id]),
  ).toEqual([{ n: 1 }])
})

test('a signature that the office has cleared before the tablet heard of it stays off, and the rep reads so', async () => {
  const { backend, line } = site
  await onVan({ A: 10 })
  await countInTheDark()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Recorded — signed on the printed copy\. Submit commits it\./)
  await line.mend()
  line.by(losing('rpc/rn_paper_land'))
  await page.locator('#heldSendNow').click()
  await settles(() => words('#heldDocMsg')).toBe('Still no signal — they are safe here.')
  await backend.sql('update rn_invoices set signed_on_paper = false where account_id = $1', [store.id])
  line.by()
  await page.locator('#heldSendNow').click()
  await page.waitForURL('**/invoice.html*')
  await page.goto(`visit.html?t=${store.territory_id}`)
  await settles(() => words('#fixedList')).toMatch(
    /The signature on the invoice \S+ \(draft\) had already been sent when it was cleared, so it has to be signed again\./,
  )
  expect(await backend.sql('select signed_on_paper from rn_invoices where account_id = $1', [store.id])).toEqual([
    { signed_on_paper: false },
  ])
})

test('two reps on one tablet: what the one has sold without signal the other sends, and each van gives its own goods', async () => {
  const { backend, line } = site
  await onVan({ A: 10 })
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  const other = await aVan(backend, south)
  await aRow(backend, 'rn_stock_moves', {
    distributor_id,
    location_id: other.id,
    part_no: 'A',
    qty: 5,
    reason: 'count',
  })
  const ned = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id, name: 'Ned' })
  const { id: account_id } = await aStore(backend, south, { name: 'Elm' })
  await aRow(backend, 'rn_account_products', {
    distributor_id,
    account_id,
    part_no: 'A',
    product_id: products.A!.id,
  })

  await countInTheDark()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#heldDocs [data-act=sign]').click()
  await signHeld()
  await toList()
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  await line.mend()
  await settles(() => words('#heldList')).toContain(
    "That store isn't one of yours. Ned can send it, signed in on this device.",
  )

  const [isSent, isLeft] = [gate(), gate()]
  line.by(async (call, pass) => {
    const reply = await refusing('rpc/rn_paper_land', 'POST')(call, pass)
    if (call.method === 'POST' && call.path.includes('rpc/rn_paper_land')) {
      isSent.open()
      await isLeft.opened
    }
    return reply
  })
  await page.evaluate(login => {
    for (const [key, value] of Object.entries(login)) localStorage.setItem(key, value)
  }, loginOf(ned))
  await page.goto(`visit.html?t=${south.id}&a=${account_id}`)
  await settles(() => words('#sheetRows')).toContain('van 5')
  await settles(() => page.evaluate(async () => (await window.rnOutbox!.all()).map(({ kind }) => kind))).toEqual([
    'invoice',
  ])
  expect(await words('#sheetRows')).toContain('van 5')
  // The list sends what is held, although the page before it has not heard yet that its own try was refused.
  await isSent.opened
  line.by()
  await page.locator('#crumbSheet .toPick').click()
  isLeft.open()
  await settles(() => page.evaluate(() => window.rnOutbox!.count())).toBe(0)
  expect(
    await backend.sql(
      `select l.id, sum(m.qty)::int as left from rn_stock_locations l join rn_stock_moves m on m.location_id = l.id
      where l.distributor_id = $1 group by l.id order by 2`,
      [distributor_id],
    ),
  ).toEqual([
    { id: other.id, left: 5 },
    { id: van.id, left: 8 },
  ])
})

test('a signature that landed unheard and was cleared on the tablet comes off there, with its money', async () => {
  const { line } = site
  await invoiceInTheDark()
  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#hsBy').fill('Pat')
  await page.locator('#hsPaper').click()
  await page.locator('#heldDocs [data-act=clear]').waitFor()
  await line.mend()
  line.by(losing('rpc/rn_paper_land'))
  await page.locator('#heldSendNow').click()
  await settles(signedAndPaid).toEqual([{ status: 'draft', received_by: 'Pat', qty: 2, paid: [45] }])
  await line.cut()
  await settles(() => words('#heldDocMsg')).toMatch(/^Still no signal/)
  await page.locator('#heldDocs [data-act=clear]').click()
  expect(await words('#rnConfirm')).toContain('The payment of $45.00 goes, too')
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocs')).toContain('not signed')
  await toList()
  line.by()
  await line.mend()
  await settles(heldHere).toEqual([])
  expect(
    await site.backend.sql(
      `select signed_at, signed_on_paper, (select count(*)::int from rn_payments where account_id = $1) as paid from rn_invoices where account_id = $1`,
      [store.id],
    ),
  ).toEqual([{ signed_at: null, signed_on_paper: false, paid: 0 }])
})

test('paper that landed unheard is not made a second time without signal', async () => {
  const { line } = site
  await onVan({ A: 10 })
  await countInTheDark()
  for (const [part, qty] of [
    ['A', 2],
    ['Q', 24],
  ] as const)
    await row(part, '#sheetRows').locator('[data-box=order]').fill(String(qty))
  await summary()
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
  await line.mend()
  const answers = gate()
  let isGone = false
  line.by(async ({ method, path }, pass) => {
    const isRaising = method === 'POST' && path.includes('rpc/rn_paper_land')
    isGone ||= isRaising
    if (!isGone) return pass()
    if (isRaising) await pass()
    await answers.opened
  })
  await page.locator('#heldSendNow').click()
  await settles(() => isGone).toBe(true)
  // The page may go to the invoices at any moment, so no customer may begin to sign here.
  expect(
    await page
      .locator('#heldDocs [data-act=sign]')
      .first()
      .click({ timeout: 500 })
      .then(
        () => 'signing',
        () => 'out of reach',
      ),
  ).toBe('out of reach')
  answers.open()
  await settles(() => words('#heldDocMsg')).toBe('Still no signal — they are safe here.')
  await page.locator('#heldDiscard').click()
  expect(await words('#rnConfirm')).toContain(
    'They were sent, but no answer came, so they may exist anyway. If so, you find them',
  )
  await page.locator('#rnConfYes').click()
  await settles(() => words('#sheetMsg')).toBe('Held documents discarded.')
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toMatch(
    /^No signal, and an earlier try on this call got no answer: its documents may exist already, and the warehouse may have them\./,
  )
  line.by()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toMatch(/^The paper already raised on this call now says what the sheet says\./)
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([
    ['A', 2],
    ['Q', 24],
  ])
}, 60_000)

test('on a finished call a document whose lines never landed makes way for a whole one', async () => {
  const { backend } = site
  const { id: visit_id } = await aSavedCall({ A: 6, R: -1 })
  await backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.locator('#pickRows [data-past]').first().click()
  await page.locator('#histRows [data-visit]').first().click()
  await page.locator('#v-sheet.on').waitFor()
  await summary()
  // A document without lines, as a first press leaves it when the signal goes in the middle.
  await aDocument(backend, store, { visit_id, raised_by: rep.id })
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $135.00 · credit memo, 1 line, $32.15.')
  expect((await papers()).map(({ part_no, qty }) => [part_no, qty])).toEqual([
    ['A', 6],
    ['R', -1],
  ])
})

test('a sale that is lost on a finished call is on file, though the first press had no signal; who keeps its paper hears nothing in red', async () => {
  const { id: visit_id } = await aSavedCall({ A: 6 })
  await site.backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  await onVan({ A: 4 })
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  const toPast = async () => {
    await page.locator('#pickRows [data-past]').first().click()
    await page.locator('#histRows [data-visit]').first().click()
    await page.locator('#v-sheet.on').waitFor()
    await summary()
  }
  await toPast()
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort label', { hasText: 'Lost sale' }).click()
  await site.line.cut()
  await page.locator('#shortGo').click()
  await settles(() => words('#sumMsg')).toBe('Could not raise: no signal.')
  await site.line.mend()
  // Presses until the page has noticed that the signal is back.
  await settles(async () => {
    if (!page.url().includes('invoice.html'))
      await page
        .locator('#sumInvoice')
        .click({ timeout: 5000 })
        .catch(() => {})
    return page.url()
  }).toContain('invoice.html')
  expect(await raised()).toBe('Generated — invoice, 1 line, $90.00.')
  expect(
    await site.backend.sql('select ordered::float, lost_qty::float from rn_visit_lines where visit_id = $1', [
      visit_id,
    ]),
  ).toEqual([{ ordered: 4, lost_qty: 2 }])

  await site.backend.sql(
    `update rn_invoices set status = 'signed', signed_on_paper = true, signed_at = now(), delivered_at = now() where visit_id = $1`,
    [visit_id],
  )
  await page.goto(`visit.html?t=${territory.id}`)
  await toPast()
  await settles(button).toBe('Generate new invoice…')
  await page.locator('#sumInvoice').click()
  await page.locator('#rnConfNo').click()
  await settles(() => words('#sumMsg')).toBe('')
  expect(await papers()).toHaveLength(1)
})

test('a finished call on which a product stands under two spellings is billed for what its summary says', async () => {
  const { id: visit_id } = await aSavedCall({ A: 6 })
  const { id: product_id } = products.A!
  await aRow(site.backend, 'rn_visit_lines', {
    distributor_id,
    visit_id,
    part_no: '0A',
    product_id,
    ordered: 2,
    sort: 1,
  })
  await site.backend.sql(`update rn_visits set status = 'complete' where id = $1`, [visit_id])
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.locator('#pickRows [data-past]').first().click()
  await page.locator('#histRows [data-visit]').first().click()
  await page.locator('#v-sheet.on').waitFor()
  await summary()
  expect(await words('#sTotal')).toBe('$180.00')
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 2 lines, $180.00.')
})

test('a tap on the main button counts, though the box that it leaves has something to say', async () => {
  await aSavedCall({ A: 6, B: 3, Q: 24 })
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00', ...tablet })
  await page.locator('#v-sheet.on').waitFor()
  await summary()
  await row('B').locator('[data-box]').tap()
  for (const key of ['0', 'Enter']) await page.locator(`.rn-keypad [data-key="${key}"]`).tap()
  expect(await page.locator('#sumRows tr').count()).toBe(2)
  expect(await page.locator(':focus').getAttribute('aria-label')).toBe('Order of Q')
  await page.keyboard.type('30')
  await page.locator('#sumInvoice').tap()
  expect(await raised()).toBe('Generated — invoice, 1 line, $135.00 · OEM slip, 1 line.')
})

/** Holds back the store's special orders, which a summary reads last, until `answered` is called. During a save they get through. */
function holdBack() {
  const door = gate()
  let isAsked = false
  site.line.by(async ({ method, path }, pass) => {
    if (method !== 'GET' || !path.startsWith('/rest/v1/rn_special_orders')) return pass()
    if (await page.locator('#sumSave').isDisabled()) return pass()
    isAsked = true
    await door.opened
    return pass()
  })
  return {
    asked: () => settles(() => isAsked).toBe(true),
    async answered() {
      door.open()
      await page.locator('.rnBusy').waitFor({ state: 'detached' })
    },
  }
}

test('what is typed while the summary is read, or read again, stands on it and stays in its box', async () => {
  await aSavedCall({ A: 6, B: 3 })
  await onSheet()
  const first = holdBack()
  await page.locator('#toSummary').click()
  await first.asked()
  await row('R', '#sheetRows').locator('[data-box=order]').fill('2')
  await first.answered()
  await page.locator('#v-sum.on').waitFor()
  expect(await row('R').locator('[data-box]').inputValue()).toBe('2')

  const again = holdBack()
  await page.locator('#sumSave').click()
  await again.asked()
  await row('A').locator('[data-box]').click()
  await page.keyboard.type('12')
  await again.answered()
  await page.keyboard.type('34')
  expect(await row('A').locator('[data-box]').inputValue()).toBe('1234')

  // A rep who has gone back to the sheet is not taken to the summary again.
  const later = holdBack()
  await page.locator('#sumSave').click()
  await later.asked()
  await page.locator('#sumBack').click()
  await later.answered()
  expect(await page.locator('#v-sheet.on').count()).toBe(1)
})

test('a press that leaves a 0 behind counts: the row goes once it has landed', async () => {
  await onVan({ A: 10, B: 10 })
  await aSavedCall({ A: 6, B: 3 })
  await onSheet()
  await summary()
  await row('A').locator('[data-box]').click()
  await page.keyboard.type('0')
  await page.locator('#sumSave').click()
  await settles(() => words('#sumMsg')).toMatch(/^Saved/)
  expect(await page.locator('#sumRows tr').count()).toBe(1)
  // The row's own button turns the typed figure into a return, and back.
  await row('B').locator('[data-box]').click()
  await page.keyboard.type('7')
  await row('B').locator('[data-turn]').click()
  expect(await row('B').locator('[data-box]').inputValue()).toBe('-7')
  await row('B').locator('[data-turn]').click()
  await row('B').locator('[data-box]').click()
  await page.keyboard.type('4')
  await page.locator('#sumInvoice').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $40.00.')
})

test('a mistyped number of machines becomes no paper', async () => {
  await site.backend.sql(`update rn_products set kind = 'equipment' where id = $1`, [products.B!.id])
  await onSheet({ B: 600 })
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => words('#sumMsg')).toBe('600 machines on one line? Check the quantity.')
  expect(await papers()).toEqual([])
})

test('two tabs that raise the same call at once make its paper once', async () => {
  await aSavedCall({ A: 6 })
  await onSheet()
  const tabs = [page, await open(`visit.html?t=${territory.id}&a=${store.id}`, page.context())]
  for (const tab of tabs) {
    await tab.locator('#v-sheet.on').waitFor()
    await tab.locator('#toSummary').click()
    await tab.locator('#v-sum.on').waitFor()
  }
  const isDone = async (tab: Page) =>
    tab.url().includes('/invoice.html') ||
    tab.locator('#sumMsg', { hasText: 'already stands for this call' }).isVisible()
  await Promise.all(tabs.map(tab => tab.locator('#sumInvoice').click()))
  await settles(async () => (await Promise.all(tabs.map(isDone))).every(Boolean)).toBe(true)
  expect((await papers()).map(({ document_no, qty }) => [document_no, qty])).toEqual([['VOD-000001', 6]])
})

test('what is ordered again after a lost sale is what the invoice says', async () => {
  await onVan({ A: 4 })
  await countInTheDark()
  await row('A', '#sheetRows').locator('[data-box=order]').fill('6')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/not sent yet/)
  await site.line.mend()
  await summary()
  await numbering(false)
  await page.locator('#sumInvoice').click()
  await page.locator('#mShort label', { hasText: 'Lost sale' }).click()
  await page.locator('#shortGo').click()
  await settles(() => words('#sumMsg')).toBe(unnumbered)
  await numbering(true)
  expect(await row('A').locator('[data-box]').inputValue()).toBe('4')
  await row('A').locator('[data-box]').fill('6')
  await page.locator('#sumInvoice').click()
  await page.locator('#shortGo').click()
  expect(await raised()).toBe('Generated — invoice, 1 line, $135.00.')
})

test.each([
  ['is written', true],
  ['gets no answer', false],
])('who has gone on to another store while paper %s stays there', async (_, isAnswered) => {
  const other = await aStore(site.backend, territory, { name: 'Ridge Auto' })
  await aRow(site.backend, 'rn_account_products', { distributor_id, account_id: other.id, part_no: 'A' })
  await aSavedCall({ A: 6 })
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  const enter = async (name: string) => {
    await page.locator('#pickRows tr.click', { hasText: name }).click()
    await page.locator('#v-sheet.on #sheetTitle', { hasText: name }).waitFor()
  }
  const paper = gate()
  let isWriting = false
  site.line.by(async ({ path }, pass) => {
    if (path.startsWith('/rest/v1/rpc/rn_visit_save')) return undefined
    if (!path.startsWith('/rest/v1/rpc/rn_paper_raise')) return pass()
    isWriting = true
    await paper.opened
    return isAnswered ? pass() : undefined
  })
  // The other store has an order that is held on the device, so paper could be made of it without signal.
  await enter('Ridge Auto')
  await row('A', '#sheetRows').locator('[data-box=order]').fill('2')
  await page.locator('#saveVisit').click()
  await settles(() => words('#sheetMsg')).toMatch(/^Saved on this device/)
  await page.locator('#v-sheet .toPick').click()
  await enter('Main St. Motors')
  await summary()
  await page.locator('#sumInvoice').click()
  await settles(() => isWriting).toBe(true)
  await page.goBack()
  await enter('Ridge Auto')
  paper.open()
  const held = ['visit-save', ...(isAnswered ? [] : ['visit-save'])]
  await settles(heldHere).toEqual(held)
  await settles(async () => (await papers()).map(({ part_no }) => part_no)).toEqual(isAnswered ? ['A'] : [])
  expect(
    await page.waitForURL('**/invoice.html*', { timeout: 1500 }).then(
      () => 'taken away',
      () => words('#v-sheet.on #sheetTitle'),
    ),
  ).toBe('Ridge Auto')
  expect(await heldHere()).toEqual(held)
})

test('a part that only another store has a price for has none here, though that store’s list answers late', async () => {
  const { backend } = site
  const other = await aStore(backend, territory, { name: 'Oak Ave. Autos' })
  const east = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'East' })
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: other.id, price_list_id: east.id })
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: 'N' })
  const [west] = await backend.sql('select price_list_id from rn_account_settings where account_id = $1', [store.id])
  const price = { ...west, distributor_id, product_id: product.id, price: 25, effective_from: '2026-01-01' }
  await aRow(backend, 'rn_price_list_items', price)
  for (const { id: account_id } of [store, other]) {
    const call = { visit_date: '2026-10-13', week_ending: '2026-10-16', visited_by: rep.id }
    const { id: visit_id } = await aCall(backend, { ...store, id: account_id }, call)
    await aRow(backend, 'rn_visit_lines', {
      distributor_id,
      visit_id,
      part_no: 'N',
      product_id: product.id,
      ordered: 2,
    })
  }
  const [first, asked, second] = [gate(), gate(), gate()]
  site.line.by(async ({ path }, pass) => {
    const reply = await pass()
    if (!path.includes('rn_current_prices')) return reply
    if (path.includes(east.id)) asked.open()
    await (path.includes(east.id) ? second : first).opened
    return reply
  })
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  const resume = async (name: string) => {
    await page.locator('#openList li', { hasText: name }).getByText('Resume').click()
    await page.locator('#v-sheet.on #sheetTitle', { hasText: name }).waitFor()
  }
  const wanted = page.waitForRequest(/rn_current_prices/)
  await resume('Main St.')
  await wanted
  await page.goBack()
  await resume('Oak Ave.')
  await asked.opened
  const answered = page.waitForResponse(/rn_current_prices/)
  first.open()
  await answered
  await quiet(page, () => 1)
  second.open()
  await summary()
  await page.locator('#sumInvoice').click()
  expect(await raised()).toContain('1 with no price: N')
  expect(
    await backend.sql('select unit_price from rn_invoice_lines where distributor_id = $1', [distributor_id]),
  ).toEqual([{ unit_price: null }])
})
