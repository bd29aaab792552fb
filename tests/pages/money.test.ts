// Money that was taken on paper that is void by now: asked about where the paper is voided and on the check-in, and never asked for twice.
import type { BrowserContext, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { aDocument, aRow, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { settles } from './kit.ts'
import { openInvoice, paperCall, THE_DAY, type PaperCall } from './paper-call.ts'

const { site, device: aDevice } = frame()
let call: PaperCall
let device: BrowserContext
let page: Page

beforeEach(async () => {
  call = await paperCall(site, { account: { terms: 'Net 30' } })
  device = await aDevice({ who: call.rep, now: THE_DAY })
})

const words = (selector: string) => wordsOn(page, selector)
const question = () => words('#rnConfirm')
const said = () => settles(() => words('#docMsg'))
const sql = (text: string, ...values: unknown[]) => site.backend.sql(text, values)
const payments = async () =>
  (
    await sql(
      `select concat_ws(' ', p.reference, p.amount::float, i.document_no, i.status) as paid
       from rn_payments p left join rn_invoices i on i.id = p.invoice_id where p.account_id = $1 order by p.created_at`,
      call.store.id,
    )
  ).map(({ paid }) => paid)

async function paid({ id }: Row, amount: number, reference: string, week_ending = '2026-10-16'): Promise<void> {
  const { distributor_id, store, territory } = call
  const money = { method: 'check', amount, reference, received_on: '2026-10-14', week_ending }
  const whose = { distributor_id, account_id: store.id, territory_id: territory.id, invoice_id: id }
  await aRow(site.backend, 'rn_payments', { ...whose, ...money })
}
const signed = ({ id }: Row, status: string) =>
  sql(
    `update rn_invoices set signed_on_paper = true, received_by = 'Pat', status = $2::text,
       delivered_at = case when $2 = 'signed' then timestamptz '2026-10-14T16:00Z' end where id = $1`,
    id,
    status,
  )
/** Another invoice of the store, for 85 dollars. */
async function another(values: Row = {}): Promise<Row> {
  const { distributor_id, store } = call
  const week = { doc_date: '2026-10-14', week_ending: '2026-10-16' }
  const doc = await aDocument(site.backend, store, { ...week, ...values })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id: doc.id,
    part_no: '002310',
    qty: 4,
    unit_price: 21.25,
  })
  return doc
}
async function open({ id }: Row): Promise<void> {
  page = await openInvoice(device, `?t=${call.territory.id}&i=${id}`)
}
async function voidIt(): Promise<void> {
  await page.locator('#docMore').click()
  await page.locator('#voidDoc').click()
}
async function draw(): Promise<void> {
  await page.locator('#signPad').scrollIntoViewIfNeeded()
  const { x, y } = (await page.locator('#signPad').boundingBox())!
  await page.mouse.move(x + 60, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 200, y + 90, { steps: 5 })
  await page.mouse.up()
}
const payment = async () => [
  await words('#payHow'),
  await page.locator('#payAmount').inputValue(),
  await words('#payNote'),
]

test('a void names what goes with it, signed and paid, and asks whether its money was kept; the next invoice asks for the rest', async () => {
  await signed(call.invoice, 'signed')
  await paid(call.invoice, 40, '77')
  const draft = await another({ visit_id: call.call.id })
  await signed(draft, 'draft')
  await paid(draft, 10, '78')
  await open(call.invoice)
  await voidIt()
  await settles(question).toContain(
    `The invoice ${draft.document_no} (draft) is signed and paid with the check for $10.00 (78).`,
  )
  await page.locator('#rnConfYes').click()
  await settles(question).toContain(
    'Was the $50.00 kept? Taken on VOD-000001, now void: $40.00 (check 77), $10.00 (check 78).',
  )
  // An Enter that was still pressed down gives the answer that loses nothing: the money was kept.
  await page.keyboard.press('Enter')
  await said().toContain("$50.00 counts for this store's next invoice. The call is open again: back to the visit")
  expect(await payments()).toEqual(['77 40 VOD-000001 void', '78 10 VOD-000001 void'])

  // The next invoice names this money. A store that is billed pays nothing now, one that pays by check pays the rest, and an independent shop
  // chooses.
  const line = 'The document totals $85.00. Taken before: $40.00 (check 77), $10.00 (check 78).'
  const next = await another()
  await open(next)
  await page.locator('#signDoc').click()
  await settles(payment).toEqual([
    'Billed — this account is Net 30. Nothing is collected at signature. Paid now instead…',
    '',
    line,
  ])
  await sql(`update rn_account_settings set terms = 'Check' where account_id = $1`, call.store.id)
  await open(next)
  await page.locator('#signDoc').click()
  await settles(payment).toEqual([expect.stringMatching(/^This account pays by check\./), '35.00', line])
  const { id: account_type_id } = await aRow(site.backend, 'rn_account_types', {
    distributor_id: call.distributor_id,
    name: 'Independent shop',
  })
  await sql('update rn_account_settings set account_type_id = $2 where account_id = $1', call.store.id, account_type_id)
  await open(next)
  await page.locator('#signDoc').click()
  await page.locator('[data-pay=charge]').click()
  expect(await payment()).toEqual(['Charged to the account — nothing is collected at signature.', '', line])
  await page.locator('[data-pay=cash]').click()
  expect(await page.locator('#payAmount').inputValue()).toBe('35.00')
  await page.locator('[data-pay=charge]').click()
  await draw()
  await page.locator('#signSave').click()
  await said().toBe('Signed. Submit commits it.')
  expect(await payments()).toEqual([`77 40 ${next.document_no} draft`, `78 10 ${next.document_no} draft`])
})

test('what was not kept comes off the check-in, there as well as where the paper is voided', async () => {
  await signed(call.invoice, 'signed')
  await paid(call.invoice, 40, '77')
  await open(call.invoice)
  await voidIt()
  await page.locator('#rnConfYes').click()
  await settles(question).toContain('Was the $40.00 kept?')
  await page.locator('#rnConfYes').click()
  await said().toContain('$40.00 is off the check-in.')
  expect(await payments()).toEqual([])

  const [lost, live] = [await another({ status: 'void' }), await another()]
  await paid(lost, 60, '79', '2026-10-09')
  await signed(live, 'signed')
  await paid(live, 80, '80', '2026-10-09')
  page = await device.newPage()
  await page.goto(`checkin.html?t=${call.territory.id}`)
  await settles(() => words('#coverSales')).toContain('Cash / check $80.00 Charge $5.00 Total invoiced $85.00')
  expect(await words('#coverSales')).toContain('$80.00 of the cash and checks came in with an earlier week.')
  expect(await words('#salesCard')).toContain('check · 80')
  expect(await words('#coverSales [data-kept] >> xpath=..')).toBe(
    `From a void document, for the next invoice: Main St. Motors · ${lost.document_no} · check 79 $60.00 Kept?`,
  )
  await page.locator('[data-kept]').click()
  await settles(question).toContain('Was the $60.00 kept?')
  await page.locator('#rnConfYes').click()
  await settles(() => words('#roaMsg')).toBe('$60.00 is off the check-in.')
  expect([await page.locator('[data-kept]').count(), await payments()]).toEqual([
    0,
    [`80 80 ${live.document_no} signed`],
  ])
})

test('money that waits goes whole onto one invoice: what is over stays there, and the next one is paid in full', async () => {
  await signed(call.invoice, 'void')
  await paid(call.invoice, 100, '77')
  await sql(`update rn_account_settings set terms = 'Check' where account_id = $1`, call.store.id)
  const [first, next] = [await another({ visit_id: call.call.id }), await another({ visit_id: call.call.id })]
  await open(first)
  await page.locator('#signDoc').click()
  const due = async () => (await payment()).slice(1)
  await settles(due).toEqual([
    '85.00',
    `The invoices total $170.00. Taken before: $100.00 (check 77). $15.00 of it stays as a credit on invoice ${first.document_no}.`,
  ])
  await page.locator(`[data-paper="${next.id}"] [type=checkbox]`).uncheck()
  await settles(due).toEqual([
    '',
    'The document totals $85.00. Taken before: $100.00 (check 77). $15.00 of it stays as a credit on this invoice.',
  ])
  await draw()
  await page.locator('#signSave').click()
  await said().toBe('Signed. Submit commits it.')
  await open(next)
  await page.locator('#signDoc').click()
  await settles(due).toEqual(['85.00', 'The document totals $85.00.'])
})

test('whoever corrects money of a turned-in week is told how: a rep reopens it first, an admin reads where that shows', async () => {
  const { distributor_id, territory, invoice } = call
  await signed(invoice, 'signed')
  await paid(invoice, 40, '77', '2026-10-09')
  const sheet = { distributor_id, territory_id: territory.id, week_ending: '2026-10-09' }
  await aRow(site.backend, 'rn_week_checkins', { ...sheet, submitted_at: '2026-10-10T15:00:00Z' })
  const clear = async () => {
    await open(invoice)
    await page.locator('#docMore').click()
    await page.locator('#signClear').click()
    await settles(question).toContain('Clear')
    return question()
  }
  const remedy = 'To correct it, first reopen that week under Check-in.'
  expect(await clear()).toContain(remedy)
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id })
  device = await aDevice({ who: admin, now: THE_DAY })
  expect(await clear()).not.toContain(remedy)
  await page.locator('#rnConfYes').click()
  await page.locator('#signDoc').click()
  await settles(() => words('#payNote')).toContain(
    'It is turned in with the week ending 10/09/2026: that sheet shows a correction once it is reopened.',
  )
})
