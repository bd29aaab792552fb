/*
 * Checks the printed papers by their visible words: invoices, delivery slips, credit memos,
 * orders, loan agreements and return receipts. `read` renders a sheet, drops the row marked
 * "again", strips the tags and only then turns the entities back, with the ampersand last so that
 * nothing is decoded twice. The letterhead cases look at the raw markup instead, since logo and
 * layout leave no words. The helpers for payment method, paper date and file name are tested on
 * their own at the end.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest'
import {
  rnPaperDate,
  rnPaperHtml,
  rnPdfName,
  type Letterhead,
  type PaperDocument,
  type PaperLine,
  type PaperOptions,
} from '../../public/paper/index.ts'
import { rnPayMethodOf, rnToday } from '../../public/session/index.ts'

// `void` discards the result of the stub, because Vitest would run a function returned from
// beforeAll as a teardown.
beforeAll(() => void vi.stubGlobal('window', {}))

/** What a sheet says, without its markup. */
const read = (...given: Parameters<typeof rnPaperHtml>): string =>
  rnPaperHtml(...given)
    .markup.replace(/<tr class="again">.*?<\/tr>/s, '')
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .replaceAll('&quot;', '"')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')
    .trim()

const dist: Letterhead = {
  name: 'Marsh',
  legal_name: 'Marsh LLC',
  address: '1 Mill Rd',
  city: 'Boise',
  state: 'ID',
  postal_code: '83705',
  phone: '555-0142',
  supplier_no: '7781',
}
/**
 * The timestamp has no time zone, so it is read as local time and prints as 2:15:07 PM wherever
 * the tests run.
 */
const doc: PaperDocument = {
  kind: 'product',
  status: 'signed',
  document_no: 'VOD-000001',
  doc_date: '2026-10-14',
  delivered_at: '2026-10-14T14:15:07',
  customer_no: '0419',
  salesperson: 'Rae',
  customer_po: 'P1',
  bill_to_name: 'Main St.',
  bill_to_city: 'Boise',
  ship_to_name: 'Main St.',
  ship_to_address: '12 Lane',
  ship_to_ref: 'S4',
  ship_to_state: 'ID',
  received_by: 'Dana',
  signature: 'data:image/png;base64,AA',
}
/**
 * The printed price is unit price plus incentive, so part 109 shows $5.00. Quantities and amounts
 * may be strings, and a line without a unit prints as EACH. Part numbers sort as text with their
 * leading zeros, which puts 002310 before 109 although it is given second. Together the amounts
 * make the 1,010.50 that the payment cases below start from.
 */
const lines: PaperLine[] = [
  { part_no: '109', description: 'Flush', unit: 'CASE', qty: 2, unit_price: 4, unit_incentive: 1, amount: 10 },
  { part_no: '002310', description: 'Cleaner', qty: '1000.5', unit_price: 1, amount: '1000.5' },
]
const top = 'Marsh LLC 1 Mill Rd Boise, ID 83705 555-0142'
const fields = `Document No: VOD-000001 Document Date: 10/14/2026 Customer No: 0419 Customer PO No: P1 Salesperson: Rae`
const parties = 'Sold To: Main St. Boise Ship To: Main St. 12 Lane S4 ID'
const signed = 'Received by: Dana Date: 10/14/2026, 2:15:07 PM Delivered by:'
const terms =
  'TERMS AND CONDITIONS Terms: Net 30 unless otherwise stated. Service Charge: 1.5% per month on unpaid balance. ' +
  'This service charge represents an annual percentage rate of 18%'
/**
 * Shared by the loan agreement and the return receipt; it has no ship-to or signature, so a case
 * that needs one adds it.
 */
const loan = { bill_to_name: 'Main St.', customer_no: '0419', doc_date: '2026-03-02' }

// Expected texts are wrapped for reading, and their white space is collapsed before comparing. The
// credit memo turns stored negatives positive, prints the zero line as $0.00 without a minus, and
// ignores the payment given. The order takes its heading and salesperson from the options and
// leaves out the notes of the document. Loaned items keep the order given, with "no cost" where no
// amount is set, whereas returned items are sorted. Fittings have four outcomes: all there,
// missing with names, missing without names, and not said.
test.each<[string, PaperDocument, PaperLine[], PaperOptions, string]>([
  [
    'an invoice',
    { ...doc, tax_amount: '0.60', notes: 'By the\ndoor' },
    lines,
    {},
    `INVOICE ${top} ${fields} ${parties}
    Item Number Unit Quantity Price Amount 002310 Cleaner EACH 1000.5 $1.00 $1,000.50 109 Flush CASE 2 $5.00 $10.00 Total Qty: 1002.5
    Net Invoice: $1,010.50 Sales Tax: $0.60 Invoice Total: $1,011.10 Notes: By the door ${signed} ${terms}`,
  ],
  [
    'an invoice for a reader without prices',
    doc,
    lines,
    { priceless: true },
    `INVOICE ${top} ${fields} ${parties}
    Item Number Unit Quantity 002310 Cleaner EACH 1000.5 109 Flush CASE 2 Total Qty: 1002.5 ${signed} ${terms}`,
  ],
  [
    'a delivery slip',
    { ...doc, kind: 'oem', delivered_by_name: 'Lee' },
    lines,
    {},
    `DELIVERY SLIP SUPPLIER # 7781 ${top} ${fields} ${parties}
    Item Number Unit Quantity 002310 Cleaner EACH 1000.5 109 Flush CASE 2 Total Qty: 1002.5 ${signed} Lee`,
  ],
  [
    'a credit memo, whose lines are kept negative',
    { ...doc, kind: 'credit', payments: [{ method: 'cash', amount: 5 }] },
    [
      { part_no: 'A', qty: -2, unit_price: 5, amount: -10 },
      { part_no: 'B', qty: -3, unit_price: 5, amount: -15 },
      { part_no: 'C', qty: 0, unit_price: 5, amount: 0 },
    ],
    {},
    `CREDIT MEMO ${top} ${fields} ${parties} Item Number Unit Quantity Price Amount
    A EACH 2 $5.00 $10.00 B EACH 3 $5.00 $15.00 C EACH 0 $5.00 $0.00 Total Qty: 5 Net Credit: $25.00 Sales Tax: $0.00 Credit Total: $25.00
    ${signed} CREDIT MEMO Product returned to Marsh LLC. The credit total above is applied to the account.`,
  ],
  [
    'an order',
    { ...doc, kind: 'oem', notes: 'Not here' },
    lines,
    { order: { heading: 'OEM ORDER FOR A LOAD', note: 'For Friday.', rep: 'Ann' } },
    `OEM ORDER FOR A LOAD SUPPLIER # 7781 ${top} Ordered: 10/14/2026 Customer No: 0419 Salesperson: Ann ${parties}
    Item Number Unit Quantity 002310 Cleaner EACH 1000.5 109 Flush CASE 2 Total Qty: 1002.5 OEM ORDER FOR A LOAD — NOT AN INVOICE For Friday.`,
  ],
  [
    'a loan agreement, signed by the store and not by the distributor',
    {
      ...loan,
      kind: 'agreement',
      terms_title: 'LOAN',
      terms_body: '1. Ours.',
      signature: 'data:,',
      signed_name: 'Dana',
      signed_title: 'Boss',
      signed_at: '2026-03-02T23:30:00',
    },
    [
      { part_no: 'Z', serial_no: 'S1', placed_on: '2026-03-01', amount: 2450 },
      { part_no: 'A', placed_on: '2026-03-01' },
    ],
    {},
    `EQUIPMENT LOAN AGREEMENT ${top} Agreement Date: 03/02/2026 Account No: 0419 Equipment placed with: Main St. Items Serial No. Date Cost
    Z S1 03/01/2026 $2,450.00 A — 03/01/2026 no cost Total value of equipment: $2,450.00 LOAN 1. Ours.
    Marsh LLC By: Name: [no signatory set] Title: Accepted and Agreed: Main St. By: Name: Dana Title: Boss Date: 03/02/2026`,
  ],
  [
    'a return receipt',
    { ...loan, kind: 'return', signed_on_paper: true },
    [
      {
        part_no: 'C',
        serial_no: 'S1',
        condition: 'needs_work',
        fittings_complete: false,
        fittings_missing: 'hose',
        note: 'Cracked',
        amount: 5,
      },
      { part_no: 'B', condition: 'good', fittings_complete: false },
      { part_no: 'A', fittings_complete: true },
      { part_no: 'D', condition: 'excellent' },
    ],
    {},
    `EQUIPMENT RETURN RECEIPT ${top} Collected: 03/02/2026 Account No: 0419 Collected from: Main St. Items Serial No. Condition Fittings
    A — — All there B — Good Missing some C S1 Needs work Missing: hose Cracked D — Excellent not said
    The equipment listed above was collected from the account named above on the date shown. Condition and fittings are recorded as found at collection.
    Marsh LLC Collected by: Released by: Main St. By: (signed copy on file) Name: Title: Date:`,
  ],
])('%s', (_, inv, lines, opts, text) => expect(read(inv, lines, dist, opts)).toBe(text.replace(/\s+/g, ' ')))

test('what is missing prints as a gap, never as a blank', () => {
  // With no document, lines or distributor, the kind falls back to an invoice. Fields that
  // somebody ought to have filled say so in words, while the purchase order, salesperson and dates
  // stay empty after their labels.
  expect(read({})).toBe(
    `INVOICE Distributor [no remit-to address on file — set it in distributor settings] Document No: not yet assigned Document Date:
    Customer No: not recorded Customer PO No: Salesperson: Sold To: [not recorded] Ship To: [not recorded] Item Number Unit Quantity Price Amount No lines.
    Net Invoice: $0.00 Sales Tax: $0.00 Invoice Total: $0.00 Received by: Date: Delivered by: ${terms}`.replace(
      /\s+/g,
      ' ',
    ),
  )
  expect(read({ kind: 'agreement' }, [{}])).toContain(
    '[no agreement wording on file for this jurisdiction — nothing here is binding]',
  )
  // A null price must not look like a free item, so words take the place of the figures.
  expect(read(doc, [{ part_no: 'A', qty: 1, unit_price: null }])).toContain('A EACH 1 no price Total Qty: 1')
})

test('a line tells of its machines, its note and what was asked of it', () => {
  // Sorting ignores case and accents: é1 lies between E0 and the two spellings of pm-20-q, which
  // keep the order in which they were given.
  const text = read(
    doc,
    [
      { part_no: 'pm-20-q', description: 'first', qty: 5, qty_asked: 6 },
      { part_no: 'é1', qty: 0.1 },
      { part_no: 'PM-20-Q', description: 'second', qty: 0.2, qty_asked: '0.20' },
      { part_no: 'E0', description: 'Machine', qty: 2, serials: [' S1 ', '', 'S2'], note: ' <b>"red"</b> & new ' },
    ],
    dist,
    { priceless: true },
  )
  // The note's <b> shows up here only because it was escaped: real tags are stripped by `read`
  // before entities are decoded. Blank serials are dropped and the others trimmed. "asked 6"
  // appears because 5 were delivered, but '0.20' equals 0.2 as a number and earns no remark. The
  // quantities must total 7.3 with no stray decimals.
  expect(text).toContain(
    'E0 Machine S/N: S1, S2 Note: <b>"red"</b> & new EACH 2 é1 EACH 0.1 pm-20-q first EACH 5 asked 6 PM-20-Q second EACH 0.2 Total Qty: 7.3',
  )
})

describe('the letterhead', () => {
  // Returns the first template class, how often the logo occurs, whether the lockup and the band
  // are there, and how often the legal name occurs. Splitting a text at a word gives one piece
  // more than there are matches, hence the minus one.
  const drawn = (values: Letterhead) => {
    const { markup } = rnPaperHtml(doc, lines, { ...dist, logo_data: 'data:image/png;base64,LOGO', ...values })
    return [
      /t-\w+/.exec(markup)![0],
      markup.split('LOGO').length - 1,
      markup.includes('lockup'),
      markup.includes('band'),
      markup.split('Marsh LLC').length - 1,
    ]
  }
  // An unknown template falls back to classic. The lockup needs a logo, and the modern band does
  // without one but then prints the name twice. The plain template leaves the logo out even though
  // one is given.
  test.each<[string, Letterhead, unknown[]]>([
    ['classic', { invoice_template: 'gothic' }, ['t-classic', 1, true, false, 1]],
    ['classic without a logo', { logo_data: null }, ['t-classic', 0, false, false, 1]],
    ['modern', { invoice_template: 'modern' }, ['t-modern', 1, false, true, 1]],
    ['modern without a logo', { invoice_template: 'modern', logo_data: '' }, ['t-modern', 0, false, true, 2]],
    ['plain', { invoice_template: 'plain' }, ['t-plain', 0, false, false, 1]],
  ])('%s', (_, values, seen) => expect(drawn(values)).toEqual(seen))
})

describe('what is paid', () => {
  const check = { method: 'check', amount: '1010.5', reference: '77' }
  // Missing payments mean that nobody asked, so nothing prints; an empty list means that nothing
  // was paid. The empty list still prints a zero line and the balance for an account that pays by
  // card, but not for one on net30. Overpaying is allowed: 1010.50 + 0.30 + 2.00 against 1010.50
  // leaves -$2.30.
  test.each<[string, Partial<PaperDocument>, string]>([
    ['nobody asked', { pay_method: 'cash' }, ''],
    ['nothing, on terms', { pay_method: 'net30', payments: [] }, ''],
    [
      'nothing, though the account pays on the spot',
      { pay_method: 'card', payments: [] },
      'Paid by Credit Card: $0.00 Balance Due: $1,010.50',
    ],
    ['all of it', { payments: [check] }, 'Paid by Check #77: -$1,010.50 Balance Due: $0.00'],
    [
      'more than it',
      {
        pay_method: 'net30',
        payments: [check, { method: 'card', amount: 0.3, reference: '4471' }, { method: 'cash', amount: 2 }],
      },
      'Paid by Check #77: -$1,010.50 Paid by Credit Card — 4471: -$0.30 Paid by Cash: -$2.00 Balance Due: -$2.30',
    ],
  ])('%s', (_, paid, rows) =>
    expect(/Invoice Total: \S+ (.*?) ?Received by/.exec(read({ ...doc, ...paid }, lines, dist))![1]).toBe(rows),
  )

  test('all of a sum that has no exact figure', () => {
    // These amounts have no exact binary form, so adding them can miss 60.6 by a tiny fraction.
    // Unrounded, that could print as -$0.00 or count as a debt.
    const three = [10.1, 20.2, 30.3].map(amount => ({ part_no: 'A', qty: 1, unit_price: amount, amount }))
    expect(read({ ...doc, payments: [{ method: 'cash', amount: 60.6 }] }, three, dist)).toContain('Balance Due: $0.00')
  })

  // A stored method other than net30 wins, so cash stays cash beside the terms COD. With net30 or
  // no method the terms decide, ignoring case and outer spaces, and COD then means a check. Terms
  // that name no such method, like Net 45, and missing settings both end in net30.
  test.each([
    [null, 'net30'],
    [{ terms: ' cod ' }, 'check'],
    [{ pay_method: 'net30', terms: 'Credit Card' }, 'card'],
    [{ terms: 'Check' }, 'check'],
    [{ pay_method: 'cash', terms: 'COD' }, 'cash'],
    [{ pay_method: 'net30', terms: 'Net 45' }, 'net30'],
  ])('an account with %o', (settings, way) => expect(rnPayMethodOf(settings)).toBe(way))
})

test('a delivery carries the day on which it is drawn until it is handed over', () => {
  // Only the first of the four is still open and prints today's date. Being delivered, voided or
  // past the ordered status is each enough to fix the stored date.
  const ordered = { status: 'ordered', doc_date: '2026-01-02' }
  expect(
    [ordered, { ...ordered, delivered_at: 'x' }, { ...ordered, voided_at: 'x' }, { ...ordered, status: 'issued' }].map(
      rnPaperDate,
    ),
  ).toEqual([rnToday(), '2026-01-02', '2026-01-02', '2026-01-02'])
})

// Characters that file systems refuse become a hyphen, a run of them just one, and white space
// shrinks to single spaces with none at the ends. The text is cut at 110 characters before the
// extension is added, and an empty text gets a fixed name.
test.each([
  ['a copy', 'Invoice 12: Bay/3', 'Invoice 12- Bay-3.pdf'],
  ['nothing', '', 'Fieldhand.pdf'],
  ['signs in a row', ' a \n  b?*"<>|c ', 'a b-c.pdf'],
  ['a long text', 'x'.repeat(200), `${'x'.repeat(110)}.pdf`],
])('the file name of %s', (_, text, name) => expect(rnPdfName(text)).toBe(name))
