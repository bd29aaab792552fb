// What the two buttons that end a call do when it already has paper. The day is Tuesday 2026-10-13, weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aGrant, aRow, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { settles } from './kit.ts'
import { aRoute } from './route.ts'

const { site, open } = frame()

let distributor_id: string
let territory: Row
let van: Row
let store: Row
let rep: Login
let products: Record<string, Row>
let call: Row

beforeEach(async () => {
  const { backend } = site
  const goods = [
    { part_no: 'A', price: 20 },
    { part_no: 'B', price: 10 },
    { part_no: 'S', price: 5, special_order: true },
    { part_no: 'T', price: 5, special_order: true },
    { part_no: 'Q', case_qty: 24 },
  ]
  ;({ distributor_id, territory, van, rep, store, products } = await aRoute(backend, goods))
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  call = await aCall(backend, store, { visit_date: '2026-10-13', week_ending: '2026-10-16', visited_by: rep.id })
})

/** Puts a line on the call, and on a document where one is named. */
async function ordered(part_no: string, qty: number, doc?: Row): Promise<void> {
  const line = { distributor_id, part_no, product_id: products[part_no]!.id }
  const { id } = await aRow(site.backend, 'rn_visit_lines', { ...line, visit_id: call.id, ordered: qty })
  if (doc)
    await aRow(site.backend, 'rn_invoice_lines', {
      ...line,
      invoice_id: doc.id,
      visit_line_id: id,
      qty,
      oem: part_no === 'Q',
      unit_price: part_no === 'Q' ? null : 20,
    })
}
const aPaper = (values: Row) => aDocument(site.backend, store, { visit_id: call.id, raised_by: rep.id, ...values })
const signed = async ({ id }: Row) => {
  for (const change of [
    'signed_on_paper = true, signed_at = now()',
    `status = 'issued'`,
    `status = 'signed', delivered_at = now()`,
  ])
    await site.backend.sql(`update rn_invoices set ${change} where id = $1`, [id])
}

let page: Page
const words = (selector: string) => wordsOn(page, selector)

async function onSummary(): Promise<void> {
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00' })
  await toSummary()
}

async function toSummary(): Promise<void> {
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
}

/** Where a press led, and what stands there: a document with its message, a question, or a line on the summary. */
async function pressed(button: string): Promise<string> {
  await page.locator('#sumMsg').evaluate(line => line.replaceChildren())
  await page.locator(button).click()
  const led = ['#v-doc.on #arrive', '#rnConfirm', '#sumMsg:not(.busy)']
  const place = page.locator(led.join(', '), { hasText: /\S/ }).first()
  await place.waitFor()
  const title = await page.locator('#v-doc.on #docTitle').allInnerTexts()
  return [...title, await place.innerText()].join(': ').replace(/\s+/g, ' ')
}

const papers = async () =>
  (
    await site.backend.sql(
      `select document_no || ' ' || status || ' ' || string_agg(part_no || '×' || trim_scale(qty), ', ' order by part_no) as words
       from rn_invoices i left join rn_invoice_lines l on l.invoice_id = i.id where visit_id = $1 group by i.id order by document_no`,
      [call.id],
    )
  ).map(({ words }) => words)
const requests = () =>
  site.backend.sql('select part_no, status from rn_special_orders where account_id = $1 order by part_no', [store.id])

test('with one document signed and the other a draft, either button leads to the draft, and to nothing else', async () => {
  const { backend } = site
  const asked = { distributor_id, account_id: store.id, visit_id: call.id, requested_by: rep.id, qty: 12 }
  const invoice = await aPaper({ kind: 'product' })
  const slip = await aPaper({ kind: 'oem' })
  await aRow(backend, 'rn_special_orders', {
    ...asked,
    part_no: 'S',
    product_id: products.S!.id,
    status: 'fulfilled',
    fulfilled_at: '2026-10-12T12:00:00Z',
  })
  await aRow(backend, 'rn_special_orders', {
    ...asked,
    part_no: 'T',
    product_id: products.T!.id,
    status: 'declined',
  })
  await ordered('A', 6, invoice)
  await ordered('S', 12, invoice)
  await ordered('T', 12)
  await ordered('Q', 24, slip)
  await signed(invoice)
  const before = [await papers(), await requests()]
  await onSummary()
  await backend.sql('update rn_price_list_items set price = price + 5 where product_id = $1', [products.A!.id])
  await settles(() => page.locator('#sumInvoice').innerText()).toBe('Sign OEM slip VOD-000002')
  expect(await pressed('#sumInvoice')).toBe(
    'OEM slip VOD-000002: The paper already raised on this call now says what the sheet says. Nothing on it needed changing.',
  )
  expect([await papers(), await requests()]).toEqual(before)

  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await onSummary()
  expect(await pressed('#sumDeliver')).toMatch(/^Send the paper already raised on this call to the warehouse\?/)
  await page.locator('#rnConfYes').click()
  await page.locator('#v-doc.on #arrive', { hasText: /\S/ }).waitFor()
  expect(await words('#arrive')).toBe(
    'Submitted for delivery — OEM slip VOD-000002 is with the warehouse now, and says what the sheet says.',
  )
  expect(await papers()).toEqual(['VOD-000001 signed A×6, S×12', 'VOD-000002 ordered Q×24'])
  expect(await requests()).toEqual(before[1])
})

/** What became of the call's paper since it was raised, what its sheet says now, and where the main button leads. */
interface Road {
  docs: { kind: string; lines: [part: string, qty: number][]; signed?: true }[]
  button: string
  leads: string | RegExp
  paper: string[]
}

test.each<[name: string, road: Road]>([
  [
    'of a credit memo and a slip the older one is named and opened',
    {
      docs: [
        { kind: 'oem', lines: [['Q', 24]] },
        { kind: 'credit', lines: [['A', -2]] },
      ],
      button: 'Sign OEM slip VOD-000001 · then 1 more',
      leads:
        'OEM slip VOD-000001: The paper already raised on this call now says what the sheet says. Nothing on it needed changing.',
      paper: ['VOD-000001 draft Q×24', 'VOD-000002 draft A×-2'],
    },
  ],
  [
    'of two drafts of a kind neither is written, which is said, and the first is opened',
    {
      docs: [
        { kind: 'product', lines: [['A', 6]] },
        { kind: 'product', lines: [['B', 3]] },
      ],
      button: 'Sign invoice VOD-000001 · then 1 more',
      leads:
        /^Invoice VOD-000001: Saved\. This call has more than one invoice still open, so those were left as they are/,
      paper: ['VOD-000001 draft A×6', 'VOD-000002 draft B×3'],
    },
  ],
])('%s', async (_, { docs, button, leads, paper }) => {
  for (const { kind, lines } of docs) {
    const doc = await aPaper({ kind })
    for (const [part, qty] of lines) await ordered(part, qty, doc)
  }
  await onSummary()
  await settles(() => page.locator('#sumInvoice').innerText()).toBe(button)
  expect(await pressed('#sumInvoice')).toEqual(typeof leads === 'string' ? leads : expect.stringMatching(leads))
  expect(await papers()).toEqual(paper)
})

test('a special order that was never asked for stays above the signed invoice with its button, and is asked for once', async () => {
  const invoice = await aPaper({ kind: 'product' })
  await ordered('A', 6, invoice)
  await ordered('S', 12)
  await ordered('Q', 24)
  await signed(invoice)
  // With its only document signed, the call is complete, so it is opened from the store's past visits.
  page = await open(`visit.html?t=${territory.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.locator('#pickRows [data-past]').first().click()
  await page.locator('#histRows [data-visit]').first().click()
  await toSummary()
  expect(await words('#sumOnPaper')).toMatch(/1 line, 6 units — already billed, not part of the order above A × 6$/)
  expect(await words('#sumRows [data-id*=" S"] .request')).toBe('Request 12 as a special order')
  await settles(() => page.locator('#sumInvoice').innerText()).toBe('Generate OEM slip (1 line)')
  // The paper is refused, but the request stands: its button is gone.
  const prefix = (to: string | null) =>
    site.backend.sql('update rn_distributor_settings set document_prefix = $2 where distributor_id = $1', [
      distributor_id,
      to,
    ])
  await prefix(null)
  expect(await pressed('#sumInvoice')).toMatch(/^Could not raise: .* a request: 12 × S requested\.$/)
  await settles(() => words('#sumRows [data-id*=" S"] .request')).toMatch(/^Requested .* — 12 — waiting for approval/)
  await prefix('VOD')
  expect(await pressed('#sumInvoice')).toMatch(
    /^OEM slip VOD-000002: Generated — OEM slip, 1 line\. .* 12 × S already requested\.$/,
  )
  expect(await requests()).toEqual([{ part_no: 'S', status: 'requested' }])
})

test('a special order that the store has signed for is no request any more, and only what is ordered beyond it becomes one', async () => {
  const { backend } = site
  await aRow(backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    requested_by: rep.id,
    part_no: 'S',
    product_id: products.S!.id,
    qty: 2,
    fulfilled_at: '2026-10-12T12:00:00Z',
    van_id: van.id,
  })
  const invoice = await aPaper({ kind: 'product' })
  await ordered('S', 2, invoice)
  await signed(invoice)
  await ordered('Q', 24)
  await backend.sql(`update rn_visits set status = 'open' where id = $1`, [call.id])
  await onSummary()
  expect(await pressed('#sumInvoice')).toBe(
    'OEM slip VOD-000002: Generated — OEM slip, 1 line. The invoice VOD-000001 already stands for this call (signed), so its 1 line was not raised again.',
  )

  await backend.sql(`update rn_visit_lines set ordered = 5 where visit_id = $1 and part_no = 'S'`, [call.id])
  await onSummary()
  await page.getByRole('button', { name: 'Request 3 as a special order' }).click()
  await settles(() => words('#sumMsg:not(.busy)')).toMatch(/^Special order requested: 3 × S for/)
})

test('Cancel names what keeps a call in progress whose documents are all signed', async () => {
  const invoice = await aPaper({ kind: 'product' })
  await ordered('A', 6, invoice)
  await ordered('B', 14)
  await signed(invoice)
  await site.backend.sql(`update rn_visits set status = 'open' where id = $1`, [call.id])
  page = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#cancelVisit').click()
  await settles(() => words('#askBody')).toMatch(/B × 14 is on no document yet: the visit stays in progress until/)
})

test('an order that may be with the warehouse is not invoiced a second time without signal', async () => {
  await site.backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await ordered('A', 6)
  await onSummary()
  // The documents are made, and from then on nothing answers.
  let isGone = false
  site.line.by(async ({ method, path }, pass) => {
    if (isGone) return undefined
    isGone = method === 'POST' && path.includes('rpc/rn_paper_raise')
    const reply = await pass()
    return isGone ? undefined : reply
  })
  await page.locator('#sumDeliver').click()
  await page.locator('#rnConfYes').click()
  const unheard =
    /^No signal, and an earlier try on this call got no answer: its documents may exist already, and the warehouse may have them\./
  await settles(() => words('#sumMsg:not(.busy)')).toMatch(unheard)
  expect(await pressed('#sumInvoice')).toMatch(unheard)
  site.line.by()
  expect(await pressed('#sumInvoice')).toMatch(/^Invoice VOD-000001: The paper already raised on this call now says/)
  expect(await papers()).toEqual(['VOD-000001 ordered A×6'])
})

test('what is ordered beyond a draft goes onto it, and the van is checked when that is signed', async () => {
  await aRow(site.backend, 'rn_stock_moves', {
    distributor_id,
    location_id: van.id,
    part_no: 'A',
    qty: 3,
    reason: 'count',
  })
  await ordered('A', 3, await aPaper({ kind: 'product' }))
  await onSummary()
  await page.locator('#sumRows [data-box]').fill('8')
  const shown = async () => [
    await words('#sumRows .van'),
    await words('#sumBlock'),
    await page.locator('#sumInvoice:enabled').allInnerTexts(),
  ]
  await settles(shown).toEqual(['van 3', '', ['Sign invoice VOD-000001']])
})

test('without signal a press names the draft that its call has, and what that needs', async () => {
  await ordered('A', 6, await aPaper({ kind: 'product' }))
  await onSummary()
  await site.line.cut()
  expect(await pressed('#sumInvoice')).toBe(
    'No signal. What was already raised on this call can only be signed or changed with signal: invoice VOD-000001 (draft). The count is saved here.',
  )
})

test('what a line stands on is written under it from the first drawing, so that no box moves under the hand', async () => {
  const invoice = await aPaper({ kind: 'product' })
  await ordered('A', 6, invoice)
  await ordered('B', 3, invoice)
  await onSummary()
  const last = page.locator('#sumRows [data-box]').last()
  const before = await last.boundingBox()
  expect(await page.locator('#sumRows .paper').allInnerTexts()).toEqual(Array(2).fill('on invoice VOD-000001 — draft'))
  const read = page.waitForResponse(/rn_invoice_lines/)
  await last.fill('4')
  await read
  await settles(() => words('#sumDocs')).toContain('already raised on this call')
  expect(await last.boundingBox()).toEqual(before)
})

test('what is signed already does not go to the warehouse, and the press says why', async () => {
  const doc = await aPaper({ kind: 'product' })
  await ordered('A', 2, doc)
  await site.backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [doc.id])
  await site.backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await onSummary()
  expect(await pressed('#sumDeliver')).toMatch(
    /^Invoice VOD-000001 is signed already, so nothing goes to the warehouse\./,
  )
  expect(await papers()).toEqual(['VOD-000001 draft A×2'])
})

test('what was ordered after the store has signed goes to the warehouse on its own draft', async () => {
  const doc = await aPaper({ kind: 'product' })
  await ordered('A', 2, doc)
  await site.backend.sql('update rn_invoices set signed_on_paper = true, signed_at = now() where id = $1', [doc.id])
  await ordered('B', 3, await aPaper({ kind: 'product' }))
  await site.backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await onSummary()
  expect(await pressed('#sumDeliver')).toMatch(/^Send the paper .* to the warehouse\? Invoice VOD-000002 — draft /)
  await page.locator('#rnConfYes').click()
  await page.locator('#v-doc.on #arrive', { hasText: /\S/ }).waitFor()
  expect(await words('#arrive')).toMatch(/^Submitted for delivery — Invoice VOD-000002 is with the warehouse now/)
  expect(await papers()).toEqual(['VOD-000001 draft A×2', 'VOD-000002 ordered B×3'])
})

test('a second set that somebody has agreed to goes to the warehouse, though the first one bills all that is ordered', async () => {
  const doc = await aPaper({ kind: 'product' })
  await ordered('A', 2, doc)
  await signed(doc)
  const { id: invoice_id } = await aPaper({ kind: 'product', again: true })
  await aRow(site.backend, 'rn_invoice_lines', { distributor_id, invoice_id, part_no: 'A', qty: 2, unit_price: 20 })
  await site.backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await onSummary()
  await page.locator('#sumDeliver').click()
  await page.locator('#rnConfYes').click()
  await settles(papers).toEqual(['VOD-000001 signed A×2', 'VOD-000002 ordered A×2'])
})

test('what the warehouse had too little of is named as its paper opens', async () => {
  const { backend } = site
  const doc = await aPaper({ kind: 'product' })
  await ordered('A', 6, doc)
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await backend.sql(`update rn_invoices set status = 'ordered' where id = $1`, [doc.id])
  await backend.sql(`update rn_invoice_lines set qty = 0, qty_asked = 6 where invoice_id = $1`, [doc.id])
  await onSummary()
  await page.locator('#sumDeliver').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#arrive')).toBe('Saved. The warehouse had 0 of 6 × A.')
  expect(await papers()).toEqual(['VOD-000001 ordered A×0'])
})

test('of two arrivals the one that is still to be billed counts, and a van that is too short names the ways out that there are', async () => {
  const { backend } = site
  const arrival = {
    distributor_id,
    account_id: store.id,
    requested_by: rep.id,
    part_no: 'S',
    product_id: products.S!.id,
  }
  const arrives = (qty: number, on: string) =>
    aRow(backend, 'rn_special_orders', {
      ...arrival,
      qty,
      status: 'fulfilled',
      fulfilled_at: `2026-10-${on}T12:00:00Z`,
    })
  await arrives(12, '10')
  await ordered('S', 12, await aPaper({ kind: 'product' }))
  await arrives(5, '12')
  await ordered('B', 24)
  await backend.sql('update rn_account_settings set is_delivery = true where account_id = $1', [store.id])
  await aRow(backend, 'rn_territory_counts', { distributor_id, territory_id: territory.id })
  await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no: 'B', qty: 1, reason: 'count' })
  await onSummary()
  expect(await words('#sumRows [data-id*=" S"] .van')).toMatch(/^special order arrived — 5 filled 10\/12/)
  await settles(() => words('#sumBlock')).toBe(
    "Van is short by more than the 0 allowed on B (short 23) — Invoice is refused until less is ordered or the van's count is corrected. " +
      'Submit for delivery still works: the warehouse pulls it.',
  )
})
