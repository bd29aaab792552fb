/*
 * Drives the invoice page in a browser and compares what it shows with the rows in the database
 * behind it, from the folded list through signing, submitting, voiding and deleting to Undo and
 * e-mail. Before each test a call with an invoice and an OEM slip is put into the shared variable
 * call. A test mostly arranges its rows by SQL and then runs begin, which fills device and page,
 * the variables that the helpers read when they are called. Replies are held, lost or refused
 * through site.line.by, where a new handler takes the place of the one before. Rows changed after
 * begin play the part of another tab or person.
 */
import { readFile } from 'node:fs/promises'
import type { BrowserContext, Locator, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDocument, aRow, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { gate, holding, refusing } from './line.ts'
import { openInvoice, paperCall, THE_DAY, type PaperCall } from './paper-call.ts'

const { site, device: aDevice } = frame()
let call: PaperCall
let device: BrowserContext
let page: Page

beforeEach(async () => {
  call = await paperCall(site)
})

/**
 * The address is the query string of the page. The default login is looked up at each call, so it
 * is the rep of the current test. An earlier device is not closed here; a test that begins twice
 * closes it first.
 */
async function begin(address = '', login: Login = call.rep): Promise<void> {
  device = await aDevice({ who: login, now: THE_DAY })
  page = await openInvoice(device, address)
}

/**
 * The text is also placed between single quotes in the SQL of ink, so it must not contain one.
 */
const INK = 'data:image/png;base64,iVBORw0KGgo='
/**
 * Runs of white space become one space, so expected texts need not follow the line breaks of the
 * layout.
 */
const words = (of: Locator) => of.innerText().then(text => text.replace(/\s+/g, ' ').trim())
/**
 * The message is looked up in the view that is on at that moment, so the same helper serves the
 * document and the list, also after the page has switched between them.
 */
const said = () => words(page.locator('.view.on :is(#docMsg, #listSub)'))
const arrived = () => words(page.locator('#arrival'))
/**
 * The assignment goes into the statement as raw SQL, with its own quotes, so that a test can write
 * now() or null. Just the id is passed as a parameter.
 */
const change = (doc: Row, assignment: string) =>
  site.backend.sql(`update rn_invoices set ${assignment} where id = $1`, [doc.id])
const ordered = (...docs: Row[]) => Promise.all(docs.map(doc => change(doc, `status = 'ordered', ordered_at = now()`)))
const ink = (doc: Row) => change(doc, `signature = '${INK}', signed_at = now(), received_by = 'Pat'`)
/** Submits documents in the database as the button does, so the van's stock moves. */
async function submitted(...docs: Row[]): Promise<void> {
  // Documents go one after another, and each update waits for the one before, so a document is
  // signed for, then issued, then delivered, as separate changes of its row.
  for (const doc of docs) {
    await ink(doc)
    await change(doc, `status = 'issued'`)
    await change(doc, `status = 'signed', delivered_at = now()`)
  }
}
/**
 * The entries sit in a menu that must be opened before one of them can be clicked.
 */
const more = async (item: string) => {
  await page.locator('#docMore').click()
  await page.locator('#docMoreMenu').getByRole('button', { name: item }).click()
}
/**
 * Without exact, a name also matches any longer label that contains it.
 */
const answer = async (button: string) =>
  page.locator('#rnConfirm').getByRole('button', { name: button, exact: true }).click()
/**
 * Sorted by number, so the invoice VOD-000001 comes before the slip VOD-000002 in the expected
 * lists.
 */
const statuses = async () =>
  (
    await site.backend.sql('select document_no, status from rn_invoices where account_id = $1 order by document_no', [
      call.store.id,
    ])
  ).map(({ document_no, status }) => `${document_no} ${status}`)
/**
 * Stock is the sum of the moves at the van's location; there is no stored total to read here. The
 * cast makes it a number that can be compared with 10 or 4.
 */
const onVan = async () =>
  (await site.backend.sql('select sum(qty)::float as n from rn_stock_moves where location_id = $1', [call.van.id]))[0]!
    .n
const theCall = async () =>
  (await site.backend.sql('select status, carried_by_rep from rn_visits where id = $1', [call.call.id]))[0]

test('the list folds by booked week, month and year, and a filter finds what is folded away', async () => {
  // The call's two documents used up the numbers 1 and 2, so the paper below starts at VOD-000003.
  await site.backend.sql('delete from rn_invoices where account_id = $1', [call.store.id])
  // Each row becomes one document with a single line of quantity 1, so its price is its total.
  // Numbers follow the order of the rows: the first is VOD-000003, the void one at the end
  // VOD-000010.
  const paper: [day: string, week: string, price: number, kind?: string, status?: string][] = [
    ['2026-10-13', '2026-10-16', 1],
    ['2026-10-14', '2026-10-16', 2],
    ['2026-10-14', '2026-10-23', 3],
    ['2026-10-06', '2026-10-09', 100],
    ['2026-10-07', '2026-10-09', -100, 'credit'],
    ['2026-09-23', '2026-09-25', 5],
    ['2025-12-16', '2025-12-19', 6],
    ['2025-12-16', '2025-12-19', 50, 'product', 'void'],
  ]
  for (const [doc_date, week_ending, unit_price, kind = 'product', status = 'draft'] of paper) {
    const doc = await aDocument(site.backend, call.store, { doc_date, week_ending, kind, status })
    await aRow(site.backend, 'rn_invoice_lines', {
      distributor_id: call.distributor_id,
      invoice_id: doc.id,
      part_no: 'X',
      qty: 1,
      unit_price,
    })
  }
  await begin()
  const rows = async () =>
    (await page.locator('#listRows tr').allInnerTexts()).map(text => text.replace(/\s+/g, ' ').trim())
  // Groups go by week ending, not by document date: VOD-000005 is dated in this week but booked to
  // 10/23, and stands under the upcoming one. In the week of 10/09 the credit cancels the invoice,
  // 100 - 100, and no amount is shown. In 2025 the void document counts as a document, but neither
  // in the $6.00 nor as unsigned.
  const folded = [
    '▸ Week ending 10/23/2026 — upcoming · 1 document · $3.00 · 1 unsigned',
    'This week — ending 10/16/2026',
    'WEDNESDAY 10/14/2026',
    '10/14/2026 Main St. Motors Invoice VOD-000004 1 $2.00 draft',
    'TUESDAY 10/13/2026',
    '10/13/2026 Main St. Motors Invoice VOD-000003 1 $1.00 draft',
    '▸ Week ending 10/09/2026 · 2 documents · 2 unsigned',
    '▸ September 2026 · 1 document · $5.00 · 1 unsigned',
    '▸ 2025 · 2 documents · $6.00 · 1 unsigned',
  ]
  expect(await rows()).toEqual(folded)
  // From the outside in, since the month shows up once its year is open, and the week once its
  // month is.
  for (const group of ['2025', 'December 2025', 'Week ending 12/19/2025'])
    await page.locator('#listRows').getByRole('button', { name: group }).click()
  // Eight rows stand before 2025 in the folded list, so the slice begins at that group.
  expect((await rows()).slice(8)).toEqual([
    '▾ 2025 · 2 documents · $6.00 · 1 unsigned',
    '▾ December 2025 · 2 documents · $6.00 · 1 unsigned',
    '▾ Week ending 12/19/2025 · 2 documents · $6.00 · 1 unsigned',
    '12/16/2025 Main St. Motors Invoice VOD-000010 1 $50.00 void',
    '12/16/2025 Main St. Motors Invoice VOD-000009 1 $6.00 draft',
  ])
  // Typed in small letters, and September is still folded. The match comes without any group
  // heading around it.
  await page.locator('#q').fill('vod-000008')
  expect(await rows()).toEqual(['09/23/2026 Main St. Motors Invoice VOD-000008 1 $5.00 draft'])
  await page.locator('#q').fill('')
  // Just the eight rows before 2025 are compared, because that group was unfolded above.
  expect((await rows()).slice(0, 8)).toEqual(folded.slice(0, 8))
  await page.locator('#listRows').getByText('VOD-000004').click()
  await page.locator('#v-doc.on').waitFor()
  // Opening a document from the list has added an entry to the history, so Back shows the list and
  // Forward the same document again.
  await page.goBack()
  await page.locator('#v-list.on').waitFor()
  await page.goForward()
  await settles(() => words(page.locator('#crumbDoc'))).toBe('Home › Invoices › Invoice VOD-000004')
})

test('a filter with many matches shows the others as the list is scrolled', async () => {
  // 128 new documents and the two of the call make 130, all of the same store, so the filter
  // "main" matches every one of them.
  await site.backend.sql(
    `insert into rn_invoices (distributor_id, account_id, territory_id, kind, doc_date)
    select $1, $2, $3, 'product', '2026-10-12' from generate_series(1, 128)`,
    [call.distributor_id, call.store.id, call.territory.id],
  )
  await begin()
  await page.locator('#q').fill('main')
  const rows = () => page.locator('#listRows tr').count()
  expect(await rows()).toBeLessThan(130)
  await settles(async () => {
    // The wheel turns inside the polled function, so each attempt scrolls further until all rows
    // are there.
    await page.mouse.wheel(0, 2000)
    return rows()
  }).toBe(130)
})

test('a document that is too old for the list is found by its number, and the list sums up no month that it has only in part', async () => {
  // With the slip and the thousand documents inserted below, this one is the oldest of 1,002 and
  // falls outside the newest 1,000.
  await change(call.invoice, `doc_date = '2025-12-16', week_ending = '2025-12-19'`)
  await ordered(call.invoice)
  await site.backend.sql(
    `insert into rn_invoices (distributor_id, account_id, territory_id, kind, doc_date, week_ending)
    select $1, $2, $3, 'product', '2026-09-22', '2026-09-25' from generate_series(1, 1000)`,
    [call.distributor_id, call.store.id, call.territory.id],
  )
  await begin()
  // The slip takes one of the 1,000 places, which leaves 999 of the 1,000 September documents. An
  // amount would be the sum of a part, so the heading gives none and says "newest".
  expect(await words(page.locator('#listRows .group'))).toBe('▸ September 2026 · newest 999 documents · 999 unsigned')
  const search = async (typed: string) => {
    await page.locator('#q').fill(typed)
    return words(page.locator('#v-list .card'))
  }
  const none = 'Nothing among the newest 1,000 documents matches'
  expect(await search('birch')).toBe(`${none} “birch”. Older documents: type the whole number.`)
  // A whole number is also looked up in the database, beyond the loaded documents. When that
  // reading fails, the page must say so and not claim that the document does not exist.
  site.line.by(refusing('rn_invoice_summary'))
  await search('vod-000001')
  const note = () => words(page.locator('#listEmpty'))
  await settles(note).toBe(`${none} “vod-000001”. Could not read the older ones: out of order`)
  site.line.by()
  // The lookup works again and finds nothing, so the plain answer without a word about older
  // documents is now correct.
  await search('vod-999999')
  await settles(note).toBe('Nothing matches “vod-999999”.')
  await search('main')
  // Here documents do match, and the hint still stands, because older ones that match may not be
  // loaded.
  expect(await note()).toBe('Older documents: type the whole number.')
  await search('vod-000001')
  const found = page.locator('#listRows .doc')
  await settles(() => words(found)).toBe('12/16/2025 Main St. Motors Invoice VOD-000001 1 $127.50 ordered')

  await found.click()
  await more('Void')
  await answer('Void')
  await settles(said).toMatch(/^Voided/)
  // The filter is still in place after Back, and the row found by its number shows the new status,
  // not the one from before the void.
  await page.goBack()
  await settles(() => words(found)).toBe('12/16/2025 Main St. Motors Invoice VOD-000001 1 $127.50 void')
})

test('printing leaves its mark on committed paper only', async () => {
  await ordered(call.slip)
  await begin(`?i=${call.invoice.id}`)
  // The page's print is replaced by a counter on window. The counter would be lost with a new
  // load, but changing to the slip within the page keeps it, so the second print makes 2.
  await page.evaluate(() =>
    Object.assign(window, {
      prints: 0,
      print: () => {
        ;(window as unknown as { prints: number }).prints++
      },
    }),
  )
  const prints = () => page.evaluate('prints')
  const printed = async () =>
    (
      await site.backend.sql(
        'select printed_at is not null as yes from rn_invoices where account_id = $1 order by document_no',
        [call.store.id],
      )
    ).map(({ yes }) => yes)
  await page.locator('#printDoc').click()
  await settles(prints).toBe(1)
  // Printing the draft invoice sets no printed_at. Further down the ordered slip gets one, and the
  // invoice still has none.
  expect(await printed()).toEqual([false, false])
  await page.locator('#callStrip').getByText('OEM slip').click()
  await settles(() => words(page.locator('#docStatus'))).toBe('ordered')
  await page.locator('#printDoc').click()
  await settles(prints).toBe(2)
  expect(await printed()).toEqual([false, true])
})

test('what a document offers follows its state, and its call shows as steps', async () => {
  const inked = { signature: INK, signed_at: new Date(), received_by: 'Pat' }
  // Each entry gives the changed columns, then the expected buttons as "menu | bar", then the
  // submit button: true for enabled, false for disabled, null for not shown. A mark that the
  // document was signed on paper opens the same way as a drawn signature.
  const states: [state: Row, offers: string, submit: boolean | null][] = [
    [{}, 'Delete draft | Capture signature', false],
    [inked, 'Clear signature, Delete draft, Email a copy | ', true],
    [{ signed_on_paper: true }, 'Clear signature, Delete draft, Email a copy | ', true],
    [{ status: 'issued' }, 'Void | Capture signature', false],
    [
      { status: 'ordered', ordered_at: new Date() },
      'Void, Take this delivery myself, Email the warehouse | Capture signature',
      false,
    ],
    [
      { status: 'ordered', ordered_at: new Date(), ...inked },
      'Clear signature, Void, Take this delivery myself, Email the warehouse, Email a copy | ',
      true,
    ],
    [{ status: 'signed', delivered_at: new Date(), ...inked }, 'Clear signature, Void | Email a copy', null],
    [{ status: 'issued', delivered_at: new Date() }, 'Void | Capture signature, Email a copy', false],
    [{ status: 'ordered', kind: 'credit' }, 'Void | Capture signature', false],
  ]
  const docs: Row[] = []
  for (const [i, [values]] of states.entries()) {
    // One second between the creation times gives the documents a definite order.
    const day = { doc_date: '2026-10-14', created_at: new Date(Date.now() + i * 1000) }
    docs.push(await aDocument(site.backend, call.store, { visit_id: call.call.id, ...day, ...values }))
  }
  // A void slip is no step of the call, so VOD-000002 is missing from the steps at the end.
  await change(call.slip, `status = 'void', voided_at = now()`)
  await begin(`?i=${call.invoice.id}`)
  // Reads the hidden property and not the visibility, because the menu stays closed here and its
  // entries would all count as invisible. Labels outside the given list are dropped, so other
  // buttons do not disturb the comparison.
  const shown = async (within: string, which: string[]) =>
    (
      await page
        .locator(`${within} button`)
        .evaluateAll(buttons => buttons.flatMap(button => ((button as HTMLElement).hidden ? [] : button.textContent)))
    ).filter(label => which.includes(label))
  const marks: string[] = []
  for (const [i, [, offers, submit]] of states.entries()) {
    const doc = docs[i]!
    await page.locator(`#callStrip [data-doc="${doc.id}"]`).click()
    // Without this wait, the buttons of the document before could be read.
    await settles(() => page.locator('#docTitle').textContent()).toContain(doc.document_no)
    const menu = await shown('#docMoreMenu', [
      'Clear signature',
      'Delete draft',
      'Void',
      'Take this delivery myself',
      'Email the warehouse',
      'Email a copy',
    ])
    // With the trailing > the selector takes direct children of the bar and leaves out buttons
    // nested deeper.
    const bar = await shown('#docBar >', ['Capture signature', 'Email a copy'])
    const button = page.locator('#issueDoc')
    // The document number is passed as the message, so a failure tells which of the nine states it
    // belongs to.
    expect(
      [`${menu.join(', ')} | ${bar.join(', ')}`, (await button.isVisible()) ? await button.isEnabled() : null],
      doc.document_no,
    ).toEqual([offers, submit])
    marks.push(await words(page.locator('#docStatus')))
  }
  // An ordered document with a signature has not been delivered yet, so its status carries this
  // remark, here and in the list.
  const signedDelivery = 'ordered signed, not completed'
  expect(marks.join(' | ')).toBe(
    `draft | draft | draft | issued | ordered | ${signedDelivery} | signed | issued | ordered`,
  )
  const steps = (await page.locator('#callStrip button').allInnerTexts()).map(text => text.replace(/\s+/g, ' ').trim())
  // The invoice of the call and the nine from the table make ten steps. A finished one shows a
  // tick in place of its number but keeps its position, so 9 follows after the tick. "this one"
  // marks the document opened last.
  expect(steps).toEqual([
    '1 Invoice VOD-000001 to sign',
    '2 Invoice VOD-000003 to sign',
    '3 Invoice VOD-000004 signed — submit it',
    '4 Invoice VOD-000005 signed — submit it',
    '5 Invoice VOD-000006 to sign',
    '6 Invoice VOD-000007 with the warehouse',
    '7 Invoice VOD-000008 signed — submit it',
    '✓ Invoice VOD-000009 done ✔',
    '9 Invoice VOD-000010 to sign',
    '10 Credit memo VOD-000011 this one · with the warehouse',
  ])
  await page.locator('#crumbDoc .toList').click()
  await page.locator('#q').fill('VOD-000008')
  await settles(() => words(page.locator('#listRows .below'))).toBe(signedDelivery)
})

test('a document that is opened comes up, though the one before it is read again meanwhile', async () => {
  await begin(`?i=${call.invoice.id}`)
  const slip = gate()
  let isLost = false
  // The new reading of the invoice gets no reply at all, while the reading of any other paper
  // waits for the gate. So the invoice's reading has failed while the slip is still on its way.
  site.line.by(async ({ path }, pass) => {
    const isPaper = path.startsWith('/rest/v1/rpc/rn_paper?')
    if (isPaper && path.includes(String(call.invoice.id))) {
      isLost = true
      return undefined
    }
    if (isPaper) await slip.opened
    return pass()
  })
  // Makes the page go by its address again, which still names the invoice, and so read the invoice
  // anew.
  await page.evaluate(() => window.dispatchEvent(new PopStateEvent('popstate')))
  await settles(() => isLost).toBe(true)
  await page.locator('#callStrip').getByText('OEM slip').click()
  // Asks for fresh data while the slip is chosen but not yet shown. The page must not return to
  // the invoice for it.
  await page.evaluate(() => window.dispatchEvent(new Event('rn-data-again')))
  slip.open()
  await settles(() => words(page.locator('#docTitle'))).toBe('OEM slip VOD-000002')
})

test('a purchase order number is saved when somebody goes back right after typing it, and nothing else opens', async () => {
  await begin(`?t=${call.territory.id}`)
  await page.locator('#listRows').getByText('VOD-000001').click()
  await page.locator('#v-doc.on').waitFor()
  await page.locator('#poBox').fill('P7')
  await page.goBack()
  await page.locator('#v-list.on').waitFor()
  const stored = () => site.backend.sql('select customer_po from rn_invoices where id = $1', [call.invoice.id])
  // Polled, because the list can be up before the write has arrived.
  await settles(stored).toEqual([{ customer_po: 'P7' }])
  // Checked after the save has gone through. Saving by button or Enter leads on to the slip, but a
  // save made by leaving must not open anything.
  expect(await page.locator('#v-list.on').isVisible()).toBe(true)
})

test('a purchase order leads on to the slip, waits for nobody twice, and keeps what is typed meanwhile', async () => {
  await begin(`?i=${call.invoice.id}`)
  const box = page.locator('#poBox')
  const stored = async () =>
    (
      await site.backend.sql('select customer_po from rn_invoices where account_id = $1 order by document_no', [
        call.store.id,
      ])
    ).map(row => row.customer_po)
  let writes = 0
  let go = () => {}
  const held = new Promise<void>(resolve => {
    go = resolve
  })
  // The write reaches the database at once, and just the reply to the first one is held. That
  // leaves the page waiting with P1 already stored.
  site.line.by(async ({ method }, pass) => {
    const reply = await pass()
    if (method === 'PATCH' && ++writes === 1) await held
    return reply
  })
  await box.fill('P1')
  await page.locator('#poSave').click()
  await settles(stored).toEqual(['P1', null])
  // Typed and sent while the first save is unanswered, so P12 must neither be lost nor be
  // overwritten by the late reply.
  await box.fill('P12')
  await box.press('Enter')
  go()
  await settles(said).toContain('The OEM slip needs its OWN PO')
  // The empty box belongs to the slip, which has no number yet. Two writes, P1 and P12, are the
  // whole traffic; a third would mean that a value was sent twice.
  expect([await box.inputValue(), await stored(), writes]).toEqual(['', ['P12', null], 2])

  // Takes the invoice's number away behind the page. After the slip is saved, the page must notice
  // this and lead back to the invoice. Once both have a number, the message is just "PO saved."
  await site.backend.sql('update rn_invoices set customer_po = null where id = $1', [call.invoice.id])
  await box.fill('S0')
  await box.press('Tab')
  await settles(said).toBe('PO saved. Now the invoice from the same call — it needs its own PO.')
  await box.fill('P12')
  await box.press('Enter')
  await settles(said).toBe('PO saved.')
  await page.locator('#callStrip').getByText('OEM slip').click()
  await settles(() => box.inputValue()).toBe('S0')
  await box.fill('S1')
  await page.locator('#crumbDoc .toList').click()
  await page.locator('#v-list.on').waitFor()
  // Read without polling: this way out shows the list after the number has been stored.
  expect(await stored()).toEqual(['P12', 'S1'])
  await page.locator('#listRows').getByText('VOD-000001').click()
  site.line.by(refusing('rn_invoices', 'PATCH'))
  await box.fill('')
  await page.locator('#backList').click()
  // A save that fails keeps the rep on the document, so that the typed change is not dropped
  // unnoticed.
  await settles(said).toBe('PO not saved: out of order')
  expect(await page.locator('#v-doc.on').isVisible()).toBe(true)
  // The second press leaves although nothing could be saved, so a broken line does not lock the
  // rep in.
  await page.locator('#backList').click()
  await page.locator('#v-list.on').waitFor()
})

test('only an administrator changes the purchase order of a closed document where the distributor says so', async () => {
  await site.backend.sql('update rn_distributor_settings set rep_po_after_close = false where distributor_id = $1', [
    call.distributor_id,
  ])
  // Signed and delivered, the invoice counts as closed, and from then on the setting above decides
  // who may change its number.
  await submitted(call.invoice)
  await begin(`?i=${call.invoice.id}`)
  expect([await page.locator('#poBox').isEditable(), await page.locator('#poBox').getAttribute('title')]).toEqual([
    false,
    'This invoice is closed — only a distributor admin can change its PO here.',
  ])
  await device.close()
  await begin(
    `?t=${call.territory.id}&i=${call.invoice.id}`,
    await site.backend.login({ role: 'distributor_admin', distributor_id: call.distributor_id }),
  )
  expect(await page.locator('#poBox').isEditable()).toBe(true)
})

test('a submitted delivery is taken back by the rep, though another tab has signed it meanwhile', async () => {
  await ordered(call.invoice, call.slip)
  await change(call.slip, `customer_po = '4501'`)
  await begin(`?i=${call.invoice.id}`)
  // Signed after the page has loaded, so the page works from an older state than the database. The
  // void must still go through.
  await ink(call.invoice)
  await more('Take this delivery myself')
  await settles(() => words(page.locator('#rnConfirm'))).toContain(
    "This call's other paper goes with it: the OEM slip VOD-000002 (ordered) — one call, one delivery, voided together.",
  )
  await answer('Yes')
  // The slip's number is repeated in the message because its document is now void, and the rep may
  // need it for the new paper. The invoice had none and is not mentioned.
  await settles(said).toBe(
    "Voided, and voided the OEM slip VOD-000002 (ordered). If the store has a copy, tell them that it’s void. The call is yours to carry: it is an open order again, and Suggest on Build a load counts it against the van. The OEM slip's PO was 4501.",
  )
  // The van still has its 10 units: ordered paper is delivered from the warehouse, and taking it
  // back moves nothing on the van.
  expect([await statuses(), await onVan(), await theCall()]).toEqual([
    ['VOD-000001 void', 'VOD-000002 void'],
    10,
    { status: 'open', carried_by_rep: true },
  ])
})

test('what a driver has brought goes back to the warehouse when its paper is voided', async () => {
  await ordered(call.invoice)
  await ink(call.invoice)
  // From ordered straight to signed, without the issued step that submitted uses. This is what
  // makes it a driver's delivery, with goods that came from the warehouse and not from the van.
  await change(call.invoice, `status = 'signed', delivered_at = now()`)
  await begin(`?i=${call.invoice.id}`)
  await more('Void')
  await settles(() => words(page.locator('#rnConfirm'))).toContain("The goods go back into the warehouse's inventory")
})

test('a void goes on where its answers got lost', async () => {
  await ordered(call.invoice, call.slip)
  await begin(`?i=${call.invoice.id}`)
  let isDown = false
  // The first document is voided, and from then on nothing answers.
  site.line.by(async ({ method, path }, pass) => {
    // The first change of an invoice is carried out and its reply thrown away; after that no
    // request gets through. The page cannot know whether that void has happened.
    if (isDown) return undefined
    if (method !== 'PATCH' || !path.startsWith('/rest/v1/rn_invoices?')) return pass()
    isDown = true
    await pass()
    return undefined
  })
  await more('Take this delivery myself')
  await answer('Yes')
  await settles(said).toMatch(/^No answer, so it may or may not /)
  expect(await statuses()).toEqual(['VOD-000001 void', 'VOD-000002 ordered'])
  // The line is up again except for the call that marks the rep as carrier, so the voids can
  // finish and the last step still fails.
  site.line.by(refusing('rpc/rn_call_carry', 'POST'))
  // The page has to notice that it is back online before the second attempt.
  await settles(() => page.evaluate(() => window.RN_DATA!.wasOffline)).toBe(false)
  await more('Take this delivery myself')
  await answer('Yes')
  // The invoice was already void from the first attempt, and the second one accepts that and goes
  // on with the slip. What remains is offered as "Try again", which marks the call and needs no
  // further void.
  await settles(said).toBe(
    'Voided, and voided the OEM slip VOD-000002 (ordered). But the call could not be marked as carried by you: out of order Try again',
  )
  site.line.by()
  await page.locator('#docMsg').getByRole('button', { name: 'Try again' }).click()
  await settles(said).toMatch(/^The call is yours to carry/)
  expect([await statuses(), await theCall()]).toEqual([
    ['VOD-000001 void', 'VOD-000002 void'],
    { status: 'open', carried_by_rep: true },
  ])
})

test('a document that has moved on is neither voided nor deleted, and shows as it now is', async () => {
  await ordered(call.slip)
  await begin(`?i=${call.invoice.id}`)
  await more('Delete draft')
  // Signed while the question is open, so the rep would confirm the deletion of something other
  // than what was shown. The draft stays.
  await ink(call.invoice)
  await answer('Delete')
  await settles(said).toBe('This document changed under you — reloading it.')
  await more('Delete draft')
  // This time the document has left the draft state altogether, and the message differs from the
  // one for a changed draft.
  await submitted(call.invoice)
  await answer('Delete')
  await settles(said).toBe('This is no longer a draft — reloading it.')
  await page.locator('#callStrip').getByText('OEM slip').click()
  await settles(() => words(page.locator('#docStatus'))).toBe('ordered')
  await more('Void')
  // The question for the slip names the invoice as paper that stays, because signed goods have
  // been handed over and are not voided along with it.
  await settles(() => words(page.locator('#rnConfirm'))).toContain(
    'the invoice VOD-000001 (signed) is signed — the goods were handed over — and stays.',
  )
  // The same race for Void: the slip is signed between question and answer, and in the end both
  // documents are still signed.
  await submitted(call.slip)
  await answer('Void')
  await settles(said).toBe('This document changed under you — reloading it.')
  expect(await statuses()).toEqual(['VOD-000001 signed', 'VOD-000002 signed'])
})

// read is a piece of the address that the action asks for before it puts its question. isOpened
// tells whether the slip is on the screen before that reading comes back, or still on its way.
test.each([
  { act: 'Void', status: 'ordered', read: 'visit_id=eq.', isOpened: true },
  { act: 'Delete draft', status: 'draft', read: 'rn_payments?', isOpened: false },
])('$act no longer asks when the rep has gone on to another document', async ({ act, status, read, isOpened }) => {
  for (const doc of [call.invoice, call.slip]) await change(doc, `status = '${status}'`)
  await begin(`?i=${call.invoice.id}`)
  // Two gates hold the two readings apart, so the test sets the order in which they arrive. Inside
  // this test, answer is a gate and not the helper of that name.
  const [answer, slip] = [gate(), gate()]
  site.line.by(async ({ path }, pass) => {
    if (path.includes(read)) await answer.opened
    if (path.includes('rn_paper?')) await slip.opened
    return pass()
  })
  await more(act)
  await page.locator('#callStrip').getByText('OEM slip').click()
  // The slip has come already, or is still on its way.
  const [first, last] = isOpened ? [slip, answer] : [answer, slip]
  // For Void the slip comes first and the action's reading after it; for Delete draft it is the
  // other way round. In neither order may the question appear over the slip.
  first.open()
  await quiet(page, () => 1)
  last.open()
  await settles(() => words(page.locator('#docTitle'))).toBe('OEM slip VOD-000002')
  await quiet(page)
  expect(await page.locator('#rnConfirm').isVisible()).toBe(false)
})

test('a rep who has gone on to another document stays there when the one before it is submitted', async () => {
  // With the slip void, the invoice is the only open paper of its call, and the document created
  // below belongs to no call.
  await change(call.slip, `status = 'void'`)
  await ink(call.invoice)
  const next = await aDocument(site.backend, call.store, { doc_date: '2026-10-14', week_ending: '2026-10-16' })
  await begin(`?t=${call.territory.id}`)
  await page.locator('#listRows').getByText('VOD-000001').click()
  await page.locator('#v-doc.on').waitFor()
  const way = gate()
  site.line.by(holding(way))
  await page.locator('#issueDoc').click()
  // Leaves while the submission is still held, and opens the next document before its answer
  // comes.
  await page.goBack()
  await page.locator('#listRows').getByText(next.document_no).click()
  await settles(() => words(page.locator('#docTitle'))).toBe(`Invoice ${next.document_no}`)
  way.open()
  await settles(() => words(page.locator('#rnUndo'))).toContain('Submitted invoice VOD-000001.')
  await quiet(page)
  // The late answer shows up as the notice with Undo, but must not change the view or replace the
  // document on it.
  expect(await page.locator('#v-doc.on').isVisible()).toBe(true)
  expect(await words(page.locator('#docTitle'))).toBe(`Invoice ${next.document_no}`)
})

test('a deleted draft takes its payment along, but not one that void paper left it, and the way leads back to where the call began', async () => {
  await change(call.slip, `status = 'void'`)
  const paid = (values: Row) =>
    aRow(site.backend, 'rn_payments', {
      distributor_id: call.distributor_id,
      account_id: call.store.id,
      invoice_id: call.invoice.id,
      received_on: '2026-10-14',
      ...values,
    })
  await paid({ method: 'check', amount: 50 })
  // moved_from says that this cash was taken on the slip, which is void by now, and only later
  // came to the invoice. The check above belongs to the invoice itself.
  await paid({ method: 'cash', amount: 20, moved_from: call.slip.id })
  const from = encodeURIComponent(`accounts.html?t=${call.territory.id}`)
  await begin(`?i=${call.invoice.id}&t=${call.territory.id}&from=${from}`)
  // The draft is deleted, and only the answer is lost.
  site.line.by(async ({ method }, pass) => {
    const reply = await pass()
    return method === 'DELETE' ? undefined : reply
  })
  await more('Delete draft')
  await settles(() => words(page.locator('#rnConfirm'))).toContain(
    'So does the check for $50.00 taken at signing — it comes off the check-in. ' +
      'The cash for $20.00 stays on the check-in: it was taken on the void document before this one. This cannot be undone.',
  )
  await answer('Delete')
  await settles(arrived).toBe('Deleted the draft invoice VOD-000001.')
  // The check is gone with the draft, while the cash has returned to the slip that it came from.
  expect([
    await statuses(),
    await site.backend.sql('select invoice_id, method from rn_payments where account_id = $1', [call.store.id]),
  ]).toEqual([['VOD-000002 void'], [{ invoice_id: call.slip.id, method: 'cash' }]])
})

test('Back leads into the call and Done to where it began, until the list was shown', async () => {
  const t = `t=${call.territory.id}`
  // from is the page where the call began and v the visit. Both are addresses with a query of
  // their own, so they are encoded to stay single values.
  const address = `?i=${call.invoice.id}&${t}&from=${encodeURIComponent(`accounts.html?${t}`)}&v=${encodeURIComponent(`visit.html?${t}&a=${call.store.id}`)}`
  await begin(address)
  await page.locator('#doneCall').click()
  await settles(arrived).toBe('2 documents from that call are not finished — on the Invoices list when you need them.')
  await page.goto(`invoice.html${address}`)
  await page.locator('#backList').click()
  await page.waitForURL(/visit\.html/)
  await page.goto(`invoice.html${address}`)
  // Once the list has been shown, Back leads to the list and no longer into the visit.
  await page.locator('#crumbDoc .toList').click()
  await page.locator('#listRows').getByText('VOD-000001').click()
  await page.locator('#backList').click()
  await page.locator('#v-list.on').waitFor()
  await page.locator('#listRows').getByText('VOD-000001').click()
  await page.locator('#doneCall').click()
  // Done still goes to where the call began, now with the store added as a, which the given
  // address did not have.
  await page.waitForURL(new RegExp(`accounts\\.html\\?${t}&a=${call.store.id}`))
})

/** Presses Undo after the invoice and the slip were submitted together; answers where that led. */
async function undo(): Promise<string> {
  // A page of the site must be open first, because sessionStorage belongs to the tab and the site.
  await begin()
  // Leaves the note that a submission would have left, good for one more minute. Its token is the
  // one that the address below carries as undo.
  await page.evaluate(() =>
    sessionStorage.setItem(
      'rn.undo',
      JSON.stringify({ label: 'Submitted', token: 'abcd1234', until: Date.now() + 60_000, href: '' }),
    ),
  )
  await page.reload()
  await page.locator('#rnUndo').waitFor()
  // i names the document to open, and more the other one that was submitted with it.
  const address = `invoice.html?t=${call.territory.id}&i=${call.invoice.id}&more=${call.slip.id}&undo=abcd1234`
  await page.goto(address)
  return address
}

test('Undo voids what was submitted under one signature, once', async () => {
  await change(call.invoice, `customer_po = '4500'`)
  await change(call.slip, `customer_po = '4501'`)
  await submitted(call.invoice, call.slip)
  // The invoice's 6 units have left the van, 10 - 6 = 4; the slip takes nothing from it. After
  // Undo the 10 are back.
  expect([await onVan(), await theCall()]).toEqual([4, { status: 'complete', carried_by_rep: false }])
  const address = await undo()
  await settles(said).toBe(
    "Undone. Voided VOD-000001 and VOD-000002. The call is open again: back to the visit to correct it and raise the paper again. The invoice's PO was 4500. The OEM slip's PO was 4501.",
  )
  expect([await statuses(), await onVan(), (await theCall())!.status]).toEqual([
    ['VOD-000001 void', 'VOD-000002 void'],
    10,
    'open',
  ])
  const next = await aDocument(site.backend, call.store, { visit_id: call.call.id })
  await submitted(next)
  // The same token with the id of a newer signed document. The token was used up above, so this
  // one must stay signed.
  await page.goto(address.replace(call.invoice.id, next.id))
  await settles(() => words(page.locator('#docStatus'))).toBe('signed')
  // A message that cannot be read counts as no message.
  expect(await said().catch(() => '')).toBe('')
})

test('Undo of several documents names what else of the call went with them, and what stays', async () => {
  // Neither document is named in the address for Undo. The credit memo stays a draft, while the
  // promo invoice is submitted along with the others.
  const [credit, promo] = [
    await aDocument(site.backend, call.store, { kind: 'credit', visit_id: call.call.id }),
    await aDocument(site.backend, call.store, { kind: 'product', product_kind: 'promo', visit_id: call.call.id }),
  ]
  await submitted(call.invoice, call.slip, promo)
  await undo()
  // An unnamed draft of the call is deleted, because it has no effect yet. An unnamed signed
  // document stays and is mentioned, so that the rep knows that it still counts.
  await settles(said).toBe(
    `Undone. Voided VOD-000001 and VOD-000002, and deleted the credit memo ${credit.document_no} (draft). ` +
      'The call is open again: back to the visit to correct it and raise the paper again. ' +
      `The invoice ${promo.document_no} (signed) stays — the goods were signed for.`,
  )
  expect(await statuses()).toEqual(['VOD-000001 void', 'VOD-000002 void', `${promo.document_no} signed`])
})

test('Undo says so where it could not open the document', async () => {
  await submitted(call.invoice, call.slip)
  // Set before Undo is pressed, so the document cannot be read. The page must then say that
  // nothing happened, and not stay silent.
  site.line.by(refusing('rpc/rn_paper'))
  await undo()
  await settles(said).toBe('Nothing was undone: the document could not be opened. Void it from its own page.')
})

test('who may not read the paper is not told that there is none', async () => {
  const login = (role: string, more: Row = {}) =>
    site.backend.login({ role, distributor_id: call.distributor_id, ...more })
  const south = await aRow(site.backend, 'territories', { distributor_id: call.distributor_id, name: 'South' })
  // A rep of the South territory opens the list of North. It comes back empty for lack of rights,
  // and the text has to leave that possibility open.
  await begin(`?t=${call.territory.id}`, await login('fieldhand', { territory_id: south.id }))
  expect(await words(page.locator('#listEmpty'))).toBe(
    'No documents you can see on this territory. If it is not one of yours, your login only shows the territories you cover.',
  )
  // A random id belongs to no territory, which is a different message from a territory that the
  // login may not see.
  await page.goto(`invoice.html?t=${crypto.randomUUID()}`)
  await settles(() => words(page.locator('#rnTerrPick'))).toContain('The territory in this link does not exist.')
  await device.close()
  const manager = await login('sales_manager')
  await aRow(site.backend, 'role_assignments', {
    distributor_id: call.distributor_id,
    person_id: manager.id,
    role: 'sales_manager',
    scope_kind: 'territory',
    scope_id: south.id,
    starts_on: '2026-01-01',
  })
  await begin(`?t=${south.id}`, manager)
  // This manager is assigned to South and may read it, so an empty list really means that there is
  // no paper.
  expect(await words(page.locator('#listEmpty'))).toMatch(/^Nothing raised yet\./)
  await device.close()
  device = await aDevice({ who: await login('driver'), now: THE_DAY })
  page = await device.newPage()
  await page.goto('invoice.html')
  await settles(() => words(page.locator('#noAccess'))).toBe(
    'No access Invoices are for reps and distributor admins. Your login is driver. Back',
  )
})

test('the order of a call goes to the warehouse in one e-mail, and a copy of what was signed to the parts manager', async () => {
  const { distributor_id, store } = call
  // The setting holds several addresses with semicolons between them. "nobody" is not an address
  // and must not turn up among the recipients.
  await site.backend.sql(
    `update rn_distributor_settings set warehouse_email = 'a@x.com; nobody; b@y.com' where distributor_id = $1`,
    [distributor_id],
  )
  // Three contacts, but the owner has no address, so the copy further down offers two recipients
  // and ticks the parts manager.
  for (const [role_label, email] of [
    ['Service Manager', 's@m.com'],
    ['Parts Manager', 'p@m.com'],
    ['Owner', null],
  ]) {
    await aRow(site.backend, 'rn_account_contacts', {
      distributor_id,
      account_id: store.id,
      role_label,
      name: `The ${role_label}`,
      email,
    })
  }
  await ordered(call.invoice, call.slip)
  // An ordered credit memo of the same call brings no goods to the store, so neither the subject
  // nor the text of the order may name it.
  await aDocument(site.backend, store, { visit_id: call.call.id, kind: 'credit', status: 'ordered' })
  await begin(`?i=${call.invoice.id}`)
  await more('Email the warehouse')
  const mail = page.locator('#rnMail')
  const ticked = () =>
    mail.locator('[name=to]:checked').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value))
  // The attachment is prepared after the window opens, and the button is pressed once it is ready.
  await mail.getByText('— ready').waitFor()
  // The 18 units are the 6 of the invoice and the 12 of the slip, and both documents stand in one
  // message.
  expect([
    await ticked(),
    await mail.locator('[name=subject]').inputValue(),
    await mail.locator('[name=text]').inputValue(),
  ]).toEqual([
    ['a@x.com', 'b@y.com'],
    'Delivery order — Main St. Motors — VOD-000001, VOD-000002 — territory North',
    `Delivery order for Main St. Motors
Territory North · submitted by Rae · 10/14/2026

18 units on 2 lines:
Invoice VOD-000001:
  6 x 002310  Part 002310

OEM slip VOD-000002:
  12 x 500  Part 500
It is also on the Warehouse screen in Fieldhand to pull and print.

Thanks,
Rae`,
  ])
  // The wait is set up before the click, or a quick download could be missed.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    mail.getByRole('button', { name: 'Open in mail' }).click(),
  ])
  expect(download.suggestedFilename()).toBe('Delivery order - Main St. Motors - VOD-000001 VOD-000002.pdf')
  // Read as latin1, each byte becomes one character, so the binary parts do no harm. The \b keeps
  // /Pages from being counted, which leaves the two real pages, one for each document.
  expect((await readFile(await download.path(), 'latin1')).match(/\/Type \/Page\b/g)).toHaveLength(2)
  await mail.getByRole('button', { name: 'Done' }).click()

  // The store has signed, and the driver is still to come.
  await ink(call.invoice)
  await page.reload()
  await more('Email a copy')
  await mail.waitFor()
  // Signed but not delivered: the text says "the invoice" without "completed", and gives no
  // delivery date.
  expect(await mail.locator('[name=text]').inputValue()).toMatch(
    /^Attached is the invoice VOD-000001 for Main St\. Motors, dated 10\/14\/2026\.\nSigned for by Pat\nInvoice total/,
  )
  await mail.getByText('— ready').waitFor()
  await mail.getByRole('button', { name: 'Open in mail' }).click()
  await settles(() => words(mail)).toContain('Attach Invoice VOD-000001 - Main St. Motors.pdf from your Downloads')
  await mail.getByRole('button', { name: 'Done' }).click()

  // Now the delivery is done too, and the copy is offered as a button in the bar, not in the menu.
  await submitted(call.invoice)
  await page.reload()
  await page.locator('#mailDocCopyBar').click()
  await mail.waitFor()
  // The date of delivery is matched by its form alone, because it comes from now() in the database
  // and not from the day that the page was given.
  expect([
    await ticked(),
    await mail.locator('[name=to]').count(),
    await mail.locator('[name=subject]').inputValue(),
    await mail.locator('[name=text]').inputValue(),
  ]).toEqual([
    ['p@m.com'],
    2,
    'Invoice VOD-000001 — Main St. Motors — 10/14/2026',
    expect.stringMatching(
      /^Attached is the completed invoice VOD-000001 for Main St\. Motors, dated 10\/14\/2026\.\nSigned for by Pat · delivered [\d/]+\nInvoice total: \$127\.50\n\nThe signed original is on file with Vale of Dee\.\n\nThanks,\nRae$/,
    ),
  ])
})
