import type { BrowserContext, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { aDocument, aRow, aTerritory, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { drop, putAway, quiet, settles, tablet } from './kit.ts'
import { gate, late, losing, refusing, type Call } from './line.ts'
import { openInvoice, paperCall, THE_DAY, type PaperCall } from './paper-call.ts'

const { site, device: aDevice } = frame()
let call: PaperCall
let device: BrowserContext
let page: Page

/** A call of its own for the test, and the rep's device. */
async function begin(given: Parameters<typeof paperCall>[1] = {}): Promise<void> {
  call = await paperCall(site, given)
  device = await aDevice({ who: call.rep, now: THE_DAY })
}

/** Opens a document in a new tab of that device. */
async function open({ id }: Row, more = ''): Promise<Page> {
  page = await openInvoice(device, `?t=${call.territory.id}&i=${id}${more}`)
  return page
}

const words = (selector: string, on = page) => wordsOn(on, selector)
const said = (on = page) => words('#docMsg', on)
const value = (box: string) => page.locator(box).inputValue()
const sql = (text: string, ...values: unknown[]) => site.backend.sql(text, values)
const stands = async ({ id }: Row) =>
  (
    await sql(
      'select status, received_by, paid_by, doc_date::text, week_ending::text, delivered_at, signature from rn_invoices where id = $1',
      id,
    )
  )[0]!
const statuses = async () =>
  (await sql('select status from rn_invoices where account_id = $1 order by document_no', call.store.id)).map(
    ({ status }) => status as string,
  )
const onVan = async () =>
  (await sql('select sum(qty)::float as n from rn_stock_moves where location_id = $1', call.van.id))[0]!.n
const payments = () =>
  sql('select invoice_id, method, amount::float, reference from rn_payments where account_id = $1', call.store.id)
const callStatus = async () => (await sql('select status from rn_visits where id = $1', call.call.id))[0]!.status

async function another(values: Row = {}, line: Row = {}): Promise<Row> {
  const doc = await aDocument(site.backend, call.store, {
    visit_id: call.call.id,
    doc_date: '2026-10-14',
    week_ending: '2026-10-16',
    ...values,
  })
  await aRow(site.backend, 'rn_invoice_lines', {
    distributor_id: call.distributor_id,
    invoice_id: doc.id,
    part_no: '002310',
    qty: 6,
    unit_price: 20,
    unit_incentive: 1.25,
    ...line,
  })
  return doc
}

async function openWindow(on = page): Promise<void> {
  await on.locator('#signDoc').click()
  await on.locator('#mSign.on').waitFor()
}

async function draw(on = page): Promise<void> {
  await on.locator('#signPad').scrollIntoViewIfNeeded()
  const { x, y } = (await on.locator('#signPad').boundingBox())!
  await on.mouse.move(x + 60, y + 40)
  await on.mouse.down()
  await on.mouse.move(x + 200, y + 90, { steps: 5 })
  await on.mouse.up()
}

/** Opens the signing window and draws a signature. If the call has another document, that one is unticked. */
async function drawn(): Promise<void> {
  await openWindow()
  await draw()
  const other = page.locator('#signDocs input[type=checkbox]:enabled')
  if (await other.count()) await other.uncheck()
}

async function clear(): Promise<void> {
  await page.locator('#docMore').click()
  await page.locator('#signClear').click()
  await page.locator('#rnConfYes').click()
  await settles(said).toBe('Signature cleared.')
}

async function sign(button = '#signSave'): Promise<void> {
  await drawn()
  await page.locator(button).click()
  await page.locator('#mSign.on').waitFor({ state: 'hidden' })
}

test('a store pays for what it signs for, whichever document the window was opened on, and each invoice gets its part', async () => {
  await begin({ account: { terms: 'COD' } })
  const second = await another({}, { qty: 2 })
  await open(call.slip)
  await openWindow()
  const shown = async () => [await words('#payNote'), await value('#payAmount')]
  expect(await shown()).toEqual(['The invoices total $170.00.', '170.00'])
  const ticks = page.locator('#signDocs input[type=checkbox]:enabled')
  await page.locator('#payRef').fill('77')
  await ticks.last().uncheck()
  expect([...(await shown()), await value('#payRef')]).toEqual(['The invoice totals $127.50.', '127.50', '77'])
  await ticks.first().uncheck()
  expect(await page.locator('#payWrap').isVisible()).toBe(false)
  for (const tick of await ticks.all()) await tick.check()
  await draw()
  for (const [typed, stays] of [
    ['100+50', '100+50'],
    ['$150', '150.00'],
  ] as const) {
    await page.locator('#payAmount').fill(typed)
    await ticks.last().uncheck()
    await ticks.last().check()
    expect(await value('#payAmount')).toBe(stays)
    await page.locator('#signSave').click()
    if (stays === typed) await settles(() => words('#signMsg')).toBe('How much was handed over?')
  }
  await settles(said).toBe('Signed. Submit commits it. $150.00 is noted as paid.')
  expect(await payments()).toMatchObject([
    { invoice_id: call.invoice.id, method: 'check', amount: 127.5 },
    { invoice_id: second.id, method: 'check', amount: 22.5 },
  ])
})

test('one signature covers the call, Undo takes it back, and its money moves to the paper raised anew', async () => {
  await begin({ account: { terms: 'COD' } })
  await open(
    call.invoice,
    `&from=${encodeURIComponent(`visit.html?t=${call.territory.id}`)}&v=${encodeURIComponent(`visit.html?a=${call.store.id}`)}`,
  )
  await openWindow()
  await settles(() => words('#signDocs')).toBe('Invoice VOD-000001 $127.50 OEM slip VOD-000002')
  expect(await page.locator('#signDocs input[type=checkbox]:disabled').count()).toBe(1)
  expect(await words('#payHow')).toBe(
    'This account is COD — collect at signature. Leave the amount blank if nothing was handed over.',
  )
  expect([await value('#payMethod'), await value('#payAmount')]).toEqual(['check', '127.50'])

  await page.locator('#signPad').click()
  await page.locator('#signSubmit').click()
  expect(await words('#signMsg')).toBe('Nothing signed yet.')
  await draw()
  await page.locator('#signBy').fill('Pat Lee')
  await page.locator('#payRef').fill('77')
  await page.locator('#signPaper').click()
  expect(await words('#signMsg')).toBe('There is a signature on the pad. Save it, or press “Start over” first.')
  await page.locator('#signSubmit').click()
  await page.waitForURL('**/visit.html*')
  await settles(() => words('#v-pick')).toContain(
    'Submitted and signed. All of this call’s paper is settled — the visit is complete.',
  )
  expect(await words('#rnUndo')).toBe(
    'Submitted 2 documents: VOD-000001, VOD-000002. Undo voids them, signature and all. Undo',
  )
  for (const doc of [call.invoice, call.slip])
    expect(await stands(doc)).toMatchObject({ status: 'signed', received_by: 'Pat Lee', doc_date: '2026-10-14' })
  expect([await onVan(), await callStatus()]).toEqual([4, 'complete'])
  expect(await payments()).toEqual([{ invoice_id: call.invoice.id, method: 'check', amount: 127.5, reference: '77' }])
  expect(await sql('select name, kind from rn_account_employees where account_id = $1', call.store.id)).toEqual([
    { name: 'Pat Lee', kind: 'parts' },
  ])

  await page.locator('#rnUndo a').click()
  await settles(() => words('#rnConfirm')).toContain(
    'Was the $127.50 kept? Taken on VOD-000001, now void: $127.50 (check 77).',
  )
  await page.keyboard.press('Escape')
  await settles(said).toBe(
    "Undone. Voided VOD-000001 and VOD-000002. $127.50 counts for this store's next invoice. The call is open again: back to the visit to correct it and raise the paper again.",
  )
  expect([await onVan(), await callStatus()]).toEqual([10, 'open'])

  const again = await another()
  await open(again)
  await openWindow()
  expect([await value('#payAmount'), await words('#payNote')]).toEqual([
    '',
    'The document totals $127.50. Taken before: $127.50 (check 77).',
  ])
  await draw()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  expect(await payments()).toEqual([{ invoice_id: again.id, method: 'check', amount: 127.5, reference: '77' }])
})

test('Submit leads on to the other invoice of the call, which the store has signed already, and Undo leaves that standing', async () => {
  await begin()
  await sql('delete from rn_invoices where id = $1', call.slip.id)
  const later = await another({}, { qty: 2 })
  await open(call.invoice)
  await sign()
  await settles(said).toBe('Signed. Submit commits it.')
  await open(later)
  await sign('#signSubmit')
  await settles(said).toBe(
    'Submitted. Signed and on file. Email a copy is on the document if the store wants one. Now the invoice from the same call.',
  )
  expect(await words('#docTitle')).toBe('Invoice VOD-000001')
  await page.locator('#rnUndo a').click()
  await settles(said).toBe(
    'Undone. Voided. The call is open again: back to the visit to correct it and raise the paper again. ' +
      'The invoice VOD-000001 (draft) stays — the goods were signed for.',
  )
  expect(await statuses()).toEqual(['draft', 'void'])
})

test('Undo of a Submit leaves with the warehouse what a driver is to deliver on the same call', async () => {
  await begin()
  await sql('delete from rn_invoices where id = $1', call.slip.id)
  await another({ status: 'ordered', ordered_at: '2026-10-14T08:00Z', pulled_at: '2026-10-14T09:00Z' }, { qty: 2 })
  await open(call.invoice)
  await sign('#signSubmit')
  await page.locator('#rnUndo a').click()
  await settles(said).toMatch(/^Undone\. Voided\. The call is open again/)
  expect(await statuses()).toEqual(['void', 'ordered'])
})

test('a signature lands once, however often its answer is lost', async () => {
  await begin({ account: { terms: 'COD' } })
  await open(call.invoice)
  await openWindow()
  await draw()
  site.line.by(losing('rpc/rn_sign'))
  for (const po of ['PO 7', 'PO 8']) {
    await page.locator('#signDocs .po').first().fill(po)
    await page.locator('#signSubmit').click()
    await settles(() => words('#signMsg')).toBe(
      'No answer, so it may or may not have gone through. Leave this open and press again when the signal is back.',
    )
    await page.locator('#signMsg').evaluate(line => line.replaceChildren())
  }
  // Both documents went out with the lost signature, so neither of them can be unticked any more.
  expect(await page.locator('#signDocs input[type=checkbox]:enabled').count()).toBe(0)
  site.line.by()
  await page.locator('#payAmount').fill('100')
  await page.locator('#signDocs .po').first().fill('')
  await page.locator('#signSubmit').click()
  await settles(() => words('#listSub')).toBe(
    'Submitted and signed. All of this call’s paper is settled — the visit is complete. $100.00 is noted as paid.',
  )
  expect([await statuses(), await onVan()]).toEqual([['signed', 'signed'], 4])
  expect(await payments()).toMatchObject([{ invoice_id: call.invoice.id, amount: 100 }])
  expect(await sql('select customer_po from rn_invoices where id = $1', call.invoice.id)).toEqual([
    { customer_po: null },
  ])
})

/** How many unsaved signatures the tab keeps. */
const kept = () => page.evaluate(() => Object.keys(sessionStorage).filter(key => key.startsWith('rn.unsaved ')).length)

test('a signature from a dead spot comes back with its documents and its money when the iPad has dropped the page, until it has landed', async () => {
  await begin({ account: { terms: 'COD' } })
  const later = await another()
  await open(call.invoice)
  await openWindow()
  const row = (doc: Row) => page.locator(`#signDocs [data-paper="${String(doc.id)}"]`)
  await row(later).locator('[type=checkbox]').uncheck()
  await row(call.slip).locator('.po').fill('PO 9')
  await page.locator('#payMethod').selectOption('cash')
  await page.locator('#payAmount').fill('$100')
  await page.locator('#payRef').fill('till 2')
  await page.locator('#signBy').fill('Pat Lee')
  await draw()
  /** The ink and the payments that were sent, each once: browsers send again by themselves what was cut off. */
  const sent = new Set<string>()
  const note = ({ method, path, body }: Call) => {
    if (method !== 'POST' || !path.includes('rn_sign')) return
    const { p_ink, p_payment } = JSON.parse(String(body)) as { p_ink: Row; p_payment: Row[] }
    sent.add(JSON.stringify([{ ...p_ink, signed_at: '' }, p_payment]))
  }
  site.line.by(async (request, pass) => {
    note(request)
    return /rn_sign|rn_paper/.test(request.path) && request.method !== 'OPTIONS' ? undefined : pass()
  })
  const noAnswer =
    'No answer, so it may or may not have gone through. Leave this open and press again when the signal is back.'
  await page.locator('#signSave').click()
  await settles(() => words('#signMsg')).toBe(noAnswer)
  await drop(page)
  await settles(() => words('#listSub')).toBe(
    'Could not open the document: No signal. The signature is kept, and comes back with the signal.',
  )

  const first = [...sent]
  sent.clear()
  // It lands now, but the answer is lost.
  site.line.by((request, pass) => {
    note(request)
    return losing('rpc/rn_sign')(request, pass)
  })
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => words('#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  await page.locator('#signSave').click()
  await settles(() => words('#signMsg')).toBe(noAnswer)
  expect([first.length, ...sent]).toEqual([1, ...first])

  site.line.by()
  await drop(page)
  await settles(() => words('#docNote')).toContain('Signed — Submit commits it.')
  expect([await page.locator('#mSign.on').count(), await kept()]).toEqual([0, 0])
  const signed = await sql(
    'select received_by, customer_po from rn_invoices where account_id = $1 order by document_no',
    call.store.id,
  )
  expect(signed).toEqual([
    { received_by: 'Pat Lee', customer_po: null },
    { received_by: 'Pat Lee', customer_po: 'PO 9' },
    { received_by: null, customer_po: null },
  ])
  expect(await payments()).toEqual([{ invoice_id: call.invoice.id, method: 'cash', amount: 100, reference: 'till 2' }])
})

test.each([
  [
    'the store has signed its document elsewhere',
    'update rn_invoices set signed_on_paper = true',
    'invoice',
    'Not saved The document has another signature by now. Check its purchase order and its payment.',
  ],
  [
    'its document goes to another address',
    "update rn_invoices set ship_to_city = 'Laramie'",
    'invoice',
    'Not signed The paper has changed since: have it signed again.',
  ],
  [
    'its document was voided',
    "update rn_invoices set status = 'void'",
    'invoice',
    'Not signed The document was voided. Nothing of this signature was kept.',
  ],
  [
    'its document was deleted',
    'delete from rn_invoices',
    'invoice',
    'Not signed The document was deleted. Nothing of this signature was kept.',
  ],
] as const)('a signature doesn’t come back if %s, which the rep is told once', async (_, change, doc, why) => {
  await begin()
  await open(call.invoice)
  await openWindow()
  await draw()
  await sql(`${change} where id = $1`, call[doc].id)
  await drop(page)
  await settles(() => words('#rnSay')).toBe(`${why} OK`)
  expect(await page.locator('#mSign.on').count()).toBe(0)
  await drop(page)
  await page.locator('.view.on').waitFor()
  expect([await page.locator('#rnSay[open]').count(), await kept()]).toEqual([0, 0])
})

test('a signature comes back on a weak line, too, and although the call’s slip has changed', async () => {
  await begin()
  await open(call.invoice)
  await openWindow()
  await draw()
  await sql('update rn_invoice_lines set qty = 24 where invoice_id = $1', call.slip.id)
  // The list is cut off, and read again while the document is still on its way.
  let cutOff = 0
  site.line.by(async ({ method, path }, pass) => {
    if (method !== 'OPTIONS' && path.includes('rn_invoice_summary') && cutOff++ < 3) return undefined
    await new Promise(done => setTimeout(done, path.includes('rn_paper') ? 1500 : 150))
    return pass()
  })
  await drop(page)
  await page.locator('#mSign.on, #rnSay[open]').first().waitFor()
  await settles(() => words('#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  site.line.by()
  await page.locator('#signSave').click()
  await settles(said).toContain('One of the other documents changed under you — open it and sign it there.')
})

test('a signature that comes back takes no key from somebody who types in the search', async () => {
  await begin()
  await open(call.invoice)
  await openWindow()
  await draw()
  /** The iPad drops the page, and its document can't be read. */
  const dropUnread = async () => {
    site.line.by(async ({ path }, pass) => (path.includes('rn_paper') ? undefined : pass()))
    await drop(page)
    await settles(() => words('#listSub')).toContain('The signature is kept')
  }
  const signalIsBack = () => page.evaluate(() => void dispatchEvent(new Event('rn-data-again')))
  await dropUnread()
  await page.locator('#q').pressSequentially('No')
  // The page notices the signal by itself here: it would do so once more after `signalIsBack`.
  const isNoticed = page.evaluate(() => new Promise(done => addEventListener('rn-data-again', done, { once: true })))
  site.line.by()
  await page.clock.fastForward(5000)
  await isNoticed
  await quiet(page)
  await page.keyboard.type('rth')
  expect([await value('#q'), await page.locator('#mSign.on').count()]).toEqual(['North', 0])
  // Once the search is left, the signature comes back.
  await page.locator('#listTitle').click()
  await settles(() => words('#signMsg')).toBe('The signature is back. It isn’t saved yet.')

  // The document is on its way already when the rep begins to type.
  await dropUnread()
  const { asked, land } = late(site.line, 'rn_paper')
  await signalIsBack()
  await asked
  await page.locator('#q').pressSequentially('No')
  land()
  await settles(() => words('#signMsg')).toBe('The signature is back. It isn’t saved yet.')
  await page.keyboard.type('rth')
  expect(
    await page.locator('#mSign input').evaluateAll(all => all.map(one => (one as HTMLInputElement).value)),
  ).not.toContain('rth')
})

test('a signature that is submitted in the background stays nowhere in the tab', async () => {
  await begin()
  await open(call.invoice)
  await drawn()
  const held = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rn_sign')) await held.opened
    return pass()
  })
  await page.locator('#signSubmit').click()
  await putAway(page)
  expect(await kept()).toBe(1)
  held.open()
  await settles(said).toContain('Now the OEM slip from the same call.')
  await settles(kept).toBe(0)
})

test('without its money there is no signature, and without its purchase order no money', async () => {
  await begin({ account: { terms: 'Check' } })
  await open(call.invoice)
  await drawn()
  await page.locator('#payAmount').fill('99999999999')
  await page.locator('#signDocs .po').first().fill('PO 7')
  await page.locator('#signSubmit').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#signMsg')).toMatch(/^Could not save: /)
  const { signature, status } = await stands(call.invoice)
  expect([signature, status, await payments(), await onVan()]).toEqual([null, 'draft', [], 10])
  await page.locator('#payAmount').fill('127.5')
  await page.locator('#signSubmit').click()
  await settles(said).toBe(
    'Submitted. Signed and on file. Email a copy is on the document if the store wants one. $127.50 is noted as paid. Now the OEM slip from the same call.',
  )
  expect(await payments()).toMatchObject([{ invoice_id: call.invoice.id, method: 'check', amount: 127.5 }])
  expect(await sql('select customer_po from rn_invoices where id = $1', call.invoice.id)).toEqual([
    { customer_po: 'PO 7' },
  ])
  expect(await statuses()).toEqual(['signed', 'draft'])
})

test('what is signed last stands, in ink and in money', async () => {
  await begin({ account: { terms: 'Check' } })
  await open(call.invoice)
  await sign()
  await settles(said).toBe('Signed. Submit commits it. $127.50 is noted as paid.')
  await clear()
  await drawn()
  expect(await Promise.all(['#payMethod', '#payAmount'].map(value))).toEqual(['check', '127.50'])
  await page.locator('#payMethod').selectOption('cash')
  await page.locator('#payAmount').fill('45')
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it. $45.00 is noted as paid.')
  expect(await payments()).toMatchObject([{ method: 'cash', amount: 45 }])
  await clear()
  await drawn()
  await page.locator('#payAmount').fill('')
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  expect(await payments()).toEqual([])
})

test('nobody signs paper that does not say whom it is from; money is booked in the distributor’s own week', async () => {
  await begin({ account: { terms: 'Check' }, settings: { week_ends_on: 0 } })
  site.line.by(refusing('rn_distributor_settings'))
  await open(call.invoice)
  expect(await words('#sheet .from')).toContain('[the letterhead could not be read]')
  for (const button of ['#signDoc', '#printDoc']) {
    await page.locator(button).click()
    await settles(said).toBe(
      'Could not read your letterhead, so this would not say who it is from. Try again when there is signal.',
    )
    expect(await page.locator('#mSign.on').count()).toBe(0)
  }
  site.line.by()
  await sign('#signSubmit')
  await settles(said).toContain('Now the OEM slip')
  expect(await sql('select week_ending::text from rn_payments where account_id = $1', call.store.id)).toEqual([
    { week_ending: '2026-10-18' },
  ])
  expect(await stands(call.invoice)).toMatchObject({ week_ending: '2026-10-18' })
})

test('a signature is not brushed away, and one that landed unheard is known', async () => {
  await begin({ account: { terms: 'Cash' } })
  await open(call.invoice)
  for (const leave of [() => page.keyboard.press('Escape'), () => page.evaluate(() => history.back())]) {
    await openWindow()
    await page.locator('#signBy').fill('Pat')
    await draw()
    await leave()
    expect(await words('#rnConfirm')).toMatch(/^Discard this signature\?/)
    await page.locator('#rnConfYes').click()
    await settles(() => page.locator('dialog[open]').count()).toBe(0)
  }
  await openWindow()
  await page.locator('#payRef').fill('till 2')
  await page.keyboard.press('Escape')
  await page.locator('#rnConfNo').click()
  await draw()
  await page.keyboard.press('Escape')
  await page.locator('#rnConfNo').click()
  const asked = page.waitForEvent('dialog')
  await page.close({ runBeforeUnload: true })
  await (await asked).dismiss()
  site.line.by(losing('rpc/rn_sign'))
  await page.locator('#signDocs input[type=checkbox]:enabled').uncheck()
  await page.locator('#signSave').click()
  await settles(() => words('#signMsg')).toBe(
    'No answer, so it may or may not have gone through. Leave this open and press again when the signal is back.',
  )
  site.line.by()
  await page.locator('#signCancel').click()
  expect(await words('#rnConfirmText')).toBe(
    'No answer came, so it may not have been saved. It would have to be drawn again.',
  )
  await page.locator('#rnConfYes').click()
  await settles(said).toBe('Signed. Submit commits it. $127.50 is noted as paid.')
  expect(await payments()).toEqual([
    { invoice_id: call.invoice.id, method: 'cash', amount: 127.5, reference: 'till 2' },
  ])
})

test('a purchase order that is saved and then emptied in the window is off the paper', async () => {
  await begin()
  const alone = await another({ visit_id: null })
  await open(alone)
  await page.locator('#poBox').fill('4711')
  await page.locator('#poSave').click()
  await settles(said).toBe('PO saved.')
  await openWindow()
  await page.locator('#signDocs .po').first().fill('')
  await draw()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  expect(await sql('select customer_po from rn_invoices where id = $1', alone.id)).toEqual([{ customer_po: null }])
})

test.each(['may', 'may not'])(
  'who %s make invoices, and signs a draft that is deleted meanwhile, is told until they have read it',
  async may => {
    await begin()
    if (may === 'may not') await sql('delete from rn_role_capabilities where distributor_id = $1', call.distributor_id)
    await open(call.invoice)
    await openWindow()
    await draw()
    await sql('delete from rn_invoices where id = $1', call.invoice.id)
    await page.locator('#signSave').click()
    await page.locator('#rnSay').waitFor()
    await page.locator('#v-list.on #listRows').waitFor()
    expect(await words('#rnSay')).toBe('Not signed The document was deleted. Nothing of this signature was kept. OK')
  },
)

test('whoever signs while the store is moved reads where it went, and who can have it signed', async () => {
  await begin()
  const { distributor_id, store, invoice } = call
  const south = await aTerritory(site.backend, distributor_id, { name: 'South' })
  await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id, name: 'Ned' })
  await open(invoice)
  await openWindow()
  await draw()
  await sql('update accounts set territory_id = $1 where id = $2', south.id, store.id)
  await page.locator('#signSave').click()
  await page.locator('#rnSay').waitFor()
  expect(await words('#rnSay')).toMatch(
    /^Not signed Its store has moved to another territory\. Ned.* can have it signed\. Nothing of this signature was kept\. OK$/,
  )
})

test('two tabs and hasty fingers sign and submit once', async () => {
  await begin({ account: { terms: 'COD' } })
  const first = await open(call.invoice)
  const second = await open(call.invoice)
  for (const tab of [first, second]) {
    await openWindow(tab)
    await draw(tab)
  }
  const twice = (tab: Page, button: string) =>
    tab.evaluate(id => {
      for (let i = 0; i < 2; i++) document.querySelector<HTMLElement>(id)!.click()
    }, button)
  await twice(first, '#signSave')
  await settles(() => said(first)).toBe('Signed. Submit commits it. $127.50 is noted as paid.')
  await second.locator('#signSave').click()
  await settles(() => said(second)).toBe('This document changed under you — reloading.')
  await twice(first, '#issueDoc')
  await settles(() => said(first)).toContain('Now the OEM slip from the same call.')
  // Two presses within the same second would count as one handover, so some time passes first.
  await second.clock.runFor(2000)
  await second.locator('#issueDoc').click()
  await settles(() => said(second)).toBe('This document is no longer a draft — reloading it.')
  expect([await onVan(), (await payments()).length]).toEqual([4, 1])
})

test('a double press on Submit doesn’t submit the call’s next document, too', async () => {
  await begin()
  await open(call.invoice)
  await openWindow()
  await draw()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  await page.locator('#issueDoc').click()
  await settles(said).toContain('Now the OEM slip from the same call.')
  for (const half of ['down', 'up'] as const) await page.mouse[half]({ clickCount: 2 })
  await quiet(page)
  expect(await statuses()).toEqual(['signed', 'draft'])
  await page.locator('#issueDoc').click()
  await settles(statuses).toEqual(['signed', 'signed'])
})

test('a short van asks or refuses, one without a count has no opinion, and one that was not read stops', async () => {
  await begin()
  const holds = async (n: number) => {
    await sql('delete from rn_stock_moves where location_id = $1', call.van.id)
    if (n)
      await aRow(site.backend, 'rn_stock_moves', {
        distributor_id: call.distributor_id,
        location_id: call.van.id,
        part_no: '2310',
        qty: n,
        reason: 'count',
      })
  }
  await holds(4)
  await open(call.invoice)
  await drawn()
  await page.locator('#signSubmit').click()
  await page.locator('#mSubmit.on').waitFor()
  expect(await page.locator('#submitAsk').textContent()).toBe(
    'This takes the inventory below zero on 1 line:\n\n  002310 — short 2\n\nSubmit it anyway?',
  )
  expect(await words('#submitFacts')).toBe(
    'Lines 1 line, 6 units Total $127.50 Customer PO none — you can still add one after submitting ' +
      'Signed by nobody named Date 10/14/2026 · week ending 10/16/2026',
  )
  // Going back leads to the signing window, which still has the drawn signature.
  await page.locator('#submitBack').click()
  expect((await stands(call.invoice)).signature).toBeNull()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  const submit = page.locator('#issueDoc')
  const tooLittle = 'Not enough on hand for 1 line: 002310 (short 3) — more than the 2 the distributor allows. '
  await holds(3)
  await submit.click()
  await page.locator('#submitGo').click()
  await settles(said).toBe(
    `${tooLittle}Clear the signature and order less on the visit, or count the van. No count is open? Ask your distributor for one.`,
  )
  expect([await statuses(), await onVan()]).toEqual([['draft', 'draft'], 3])
  // When Submit is refused on one day and goes through on the next, the goods are handed over on the next.
  await holds(0)
  await page.clock.setSystemTime(new Date('2026-10-15T10:00:00-06:00'))
  await submit.click()
  await settles(statuses).toEqual(['signed', 'draft'])
  const { delivered_at, doc_date } = await stands(call.invoice)
  expect([new Date(delivered_at as string).toISOString().slice(0, 10), doc_date]).toEqual(['2026-10-15', '2026-10-15'])

  // If the van holds too little, the message comes before anybody draws a signature.
  await holds(3)
  const next = await another({ visit_id: null })
  await sql(
    'update rn_distributor_settings set rep_po_after_close = false where distributor_id = $1',
    call.distributor_id,
  )
  await open(next)
  await page.locator('#signDoc').click()
  await settles(said).toBe(
    `${tooLittle}Order less on the visit, or count the van. No count is open? Ask your distributor for one.`,
  )
  const rep = page
  const { distributor_id, territory } = call
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id })
  page = await openInvoice(await aDevice({ who: admin, now: THE_DAY }), `?t=${territory.id}&i=${next.id}`)
  await page.locator('#signDoc').click()
  await settles(said).toBe(
    `${tooLittle}Order less on the visit, or count the van. No count is open? Open one under Home › Inventory.`,
  )
  page = rep
  await holds(6)
  await drawn()
  await holds(4)
  await page.locator('#signSubmit').click()
  await settles(() => words('#submitFacts')).toContain('none — only the office can add one after submitting')
})

test('cleared and signed again, a document keeps its first handover and moves nothing', async () => {
  await begin({ account: { terms: 'COD' } })
  await sql('delete from rn_invoices where id = $1', call.slip.id)
  await sql('update rn_visit_lines set ordered = null where visit_id = $1 and part_no = $2', call.call.id, '500')
  await open(call.invoice)
  await sign('#signSubmit')
  await settles(() => words('#listSub')).toBe(
    'Submitted and signed. All of this call’s paper is settled — the visit is complete. $127.50 is noted as paid.',
  )
  const before = await stands(call.invoice)
  await page.clock.setSystemTime(new Date('2026-10-20T10:00:00-06:00'))
  await page.locator('#listRows .doc').click()
  await page.locator('#docMore').click()
  await page.locator('#signClear').click()
  await page.locator('#rnConfYes').click()
  await settles(said).toBe('Signature cleared.')
  expect([await statuses(), await callStatus()]).toEqual([['issued'], 'open'])
  await sign('#signSubmit')
  // The money was taken the first time.
  await settles(() => words('#listSub')).toBe(
    'Submitted and signed. All of this call’s paper is settled — the visit is complete. ' +
      'A payment of $127.50 is already recorded against this document, so nothing was taken again.',
  )
  const { delivered_at, doc_date, week_ending } = before
  expect(await stands(call.invoice)).toMatchObject({ status: 'signed', delivered_at, doc_date, week_ending })
  expect([await onVan(), (await payments()).length]).toEqual([4, 1])

  // The check never came, and the rep leaves the amount blank.
  await open(call.invoice)
  await clear()
  await drawn()
  await page.locator('#payAmount').fill('')
  await page.locator('#signSubmit').click()
  await settles(() => words('#listSub')).toContain(
    'nothing was taken again. If it never came, void the invoice, press Not kept, and raise it again.',
  )
})

test('an amount beyond what is due is asked about once, and one that was mistyped all the same is corrected', async () => {
  await begin({ account: { terms: 'COD' } })
  await sql('delete from rn_invoices where id = $1', call.slip.id)
  await open(call.invoice)
  await drawn()
  await page.locator('#payAmount').fill('12750')
  await page.locator('#signSubmit').click()
  await settles(() => words('#rnConfirm')).toBe(
    'Was $12,750.00 handed over? That is more than the $127.50 that is due. Correct it Yes',
  )
  await page.locator('#rnConfNo').click()
  expect(await stands(call.invoice)).toMatchObject({ status: 'draft', signature: null })
  await page.locator('#signSubmit').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#listSub')).toContain('Submitted and signed.')
  expect(await payments()).toMatchObject([{ amount: 12750 }])

  await page.locator('#listRows .doc').click()
  await clear()
  await drawn()
  expect(await value('#payAmount')).toBe('12750.00')
  await page.locator('#payAmount').fill('127.5')
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it. $127.50 is noted as paid.')
  expect(await payments()).toMatchObject([{ amount: 127.5 }])
})

test('a delivery is signed by the rep without touching the van, and not once it was taken back', async () => {
  await begin()
  await sql(`update rn_invoices set status = 'ordered', ordered_at = now() where account_id = $1`, call.store.id)
  await open(call.slip)
  await sign('#signSubmit')
  await settles(statuses).toEqual(['ordered', 'signed'])
  expect(await onVan()).toBe(10)
  await open(call.invoice)
  await sign()
  await settles(said).toBe('Signed. Submit commits it.')
  await sql(`update rn_invoices set status = 'void' where id = $1`, call.invoice.id)
  await page.locator('#issueDoc').click()
  await settles(said).toBe('This document changed under you — reloading it.')
  expect([await words('#docStatus'), await page.locator('#rnUndo', { hasText: 'VOD-000001' }).count()]).toEqual([
    'void',
    0,
  ])
})

test('an independent shop says how it paid, and is offered the same answer next time', async () => {
  await begin()
  const type = await aRow(site.backend, 'rn_account_types', {
    distributor_id: call.distributor_id,
    name: 'Independent shop',
  })
  await sql('update rn_account_settings set account_type_id = $1 where account_id = $2', type.id, call.store.id)
  await open(call.invoice)
  await openWindow()
  await draw()
  await page.locator('#signSave').click()
  expect(await words('#signMsg')).toBe('How did they pay? Tap Charge to account, Check, Cash or Credit Card.')
  await page.locator('[data-pay=cash]').click()
  expect([await value('#payMethod'), await value('#payAmount')]).toEqual(['cash', '127.50'])
  await page.locator('#payAmount').fill('100,00')
  await page.locator('[data-pay=cash]').click()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it. $100.00 is noted as paid.')
  expect(await payments()).toEqual([{ invoice_id: call.invoice.id, method: 'cash', amount: 100, reference: null }])
  expect([(await stands(call.invoice)).paid_by, (await stands(call.slip)).paid_by]).toEqual(['cash', null])
  await open(await another({ visit_id: null }))
  await openWindow()
  expect(await words('[data-pay][aria-pressed=true]')).toBe('Cash · last time')
  await page.locator('[data-pay=charge]').click()
  await draw()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  expect((await payments()).length).toBe(1)

  await open(call.invoice)
  await clear()
  await drawn()
  await page.locator('[data-pay=charge]').click()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  expect(await payments()).toEqual([])
})

test('a billed store may pay now, and a credit memo collects nothing', async () => {
  await begin()
  await open(call.invoice)
  await openWindow()
  // A store without terms may be one that pays at once.
  expect(await words('#payHow')).toBe(
    'This account has no terms on file: it is billed, unless it pays now. Paid now instead…',
  )
  await site.backend.sql(
    `insert into rn_account_settings (distributor_id, account_id, terms) select distributor_id, account_id, 'Net 30' from rn_invoices where id = $1
     on conflict (account_id) do update set terms = excluded.terms`,
    [call.invoice.id],
  )
  await open(call.invoice)
  await openWindow()
  expect(await words('#payHow')).toBe(
    'Billed — this account is Net 30. Nothing is collected at signature. Paid now instead…',
  )
  await page.locator('#payHow button').click()
  await draw()
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it. $127.50 is noted as paid.')
  expect(await payments()).toMatchObject([{ method: 'card', amount: 127.5 }])
  await open(await another({ kind: 'credit', visit_id: null }, { qty: -3 }))
  await openWindow()
  expect(await words('#payWrap')).toBe('Payment Credit memo — nothing is collected. $63.75 is credited to the account.')
})

test('by keys alone: from the page to the window, back, and on to Submit', async () => {
  await begin()
  await open(await another({ visit_id: null }))
  const focused = () => page.evaluate(() => document.activeElement!.id)
  const onHeading = () => page.evaluate(() => document.activeElement!.matches('#v-doc h1'))
  await settles(onHeading).toBe(true)
  await page.locator('#signDoc').press('Enter')
  await page.locator('#mSign.on :focus').waitFor()
  await page.keyboard.press('Escape')
  await settles(focused).toBe('signDoc')
  await page.keyboard.press('Enter')
  await page.locator('#signBy').fill('Pat Lee')
  await page.locator('#signPaper').press('Enter')
  await settles(said).toMatch(/^Recorded/)
  // The button Submit has taken the place of Sign, and the focus has not moved to it.
  await settles(onHeading).toBe(true)
})

test('machines have their serial numbers read before the ink', async () => {
  await begin()
  const machine = await aRow(site.backend, 'rn_products', {
    distributor_id: call.distributor_id,
    part_no: 'FM-4',
    kind: 'equipment',
  })
  const sold = await another({ visit_id: null }, { part_no: 'FM-4', product_id: machine.id, qty: 2, unit_price: 900 })
  await open(sold)
  await page.locator('#mSerial.on input:focus').waitFor()
  await page.keyboard.type('A-1')
  await page.keyboard.press('Escape')
  await page.locator('#rnConfNo').click()
  await page.locator('#mSerial input').first().focus()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.locator('#mSerial.on').waitFor({ state: 'hidden' })
  expect(await sql('select serials from rn_invoice_lines where invoice_id = $1', sold.id)).toEqual([
    { serials: ['A-1', ''] },
  ])
  expect(await words('#serialsBtn')).toBe('Serial numbers needed')
  await page.locator('#signDoc').click()
  await page.locator('#serialSkip').click()
  await page.locator('#mSign.on').waitFor()
  await draw()
  await page.locator('#signSubmit').click()
  const owned = () =>
    sql('select serial_no from rn_account_equipment where invoice_id = $1 order by serial_no', sold.id)
  await settles(owned).toEqual([{ serial_no: 'A-1' }, { serial_no: null }])

  const line = { part_no: 'FM-4', product_id: machine.id, qty: 100_000, unit_price: 900 }
  await open(await another({ visit_id: null }, line))
  await page.locator('#signDoc').click()
  await settles(said).toBe('100000 machines on one line? Check the quantity.')
})

test('goods that are written off keep a note of what became of them', async () => {
  await begin({ account: { internal_kind: 'writeoff' } })
  await open(call.invoice)
  await drawn()
  await page.locator('#signSubmit').click()
  await page.locator('#submitNote').fill('Damaged in the van')
  await page.locator('#submitGo').click()
  await settles(statuses).toEqual(['signed', 'draft'])
  expect(await sql('select notes from rn_invoices where id = $1', call.invoice.id)).toEqual([
    { notes: 'Damaged in the van' },
  ])
})

test('a finger draws what a mouse draws: dark strokes on nothing', async () => {
  await begin()
  device = await aDevice({ ...tablet, who: call.rep })
  await open(call.invoice)
  await openWindow()
  await page.locator('#signPad').scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await page.locator('#signPad').boundingBox())!
  const touch = await device.newCDPSession(page)
  const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...places: [across: number, down: number][]) =>
    touch.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: places.map(([across, down], id) => ({ id, x: x + width * across, y: y + height * down })),
    })
  await finger('touchStart', [0.1, 0.5])
  // A hand comes to rest beside the finger.
  await finger('touchStart', [0.1, 0.5], [0.9, 0.9])
  for (const across of [0.2, 0.35, 0.5]) await finger('touchMove', [across, 0.5], [0.9, 0.9])
  await finger('touchEnd')
  await page.locator('#signSave').click()
  await settles(said).toBe('Signed. Submit commits it.')
  const { signature } = await stands(call.invoice)
  const seen = await page.evaluate(async source => {
    const image = Object.assign(new Image(), { src: source })
    await image.decode()
    const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
    const pen = canvas.getContext('2d')!
    pen.drawImage(image, 0, 0)
    const at = (across: number, down: number) => [
      ...pen.getImageData(image.width * across, image.height * down, 1, 1).data,
    ]
    return { size: [image.width, image.height], stroke: at(0.3, 0.5), beyond: at(0.7, 0.7), line: at(0.5, 0.76) }
  }, signature as string)
  expect(seen).toEqual({ size: [1040, 300], stroke: [17, 17, 17, 255], beyond: [0, 0, 0, 0], line: [0, 0, 0, 0] })
})

test.each([null, 0])(
  'goods at a price of %s are signed for only when somebody means to give them away',
  async price => {
    await begin()
    await sql('update rn_invoice_lines set unit_price = $2 where invoice_id = $1', call.invoice.id, price)
    await open(call.invoice)
    await page.locator('#signDoc').click()
    await settles(() => words('#rnConfirm')).toMatch(
      /^002310 has no price\. Signed like this, the store gets it for nothing\./,
    )
    await page.locator('#rnConfNo').click()
    expect(await page.locator('#mSign.on').count()).toBe(0)
    await page.locator('#signDoc').click()
    await page.getByRole('button', { name: 'Sign without a price' }).click()
    await page.locator('#mSign.on').waitFor()
  },
)
