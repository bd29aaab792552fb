/*
 * Exercises the database rules behind invoices, credit memos and slips by acting as different
 * logins and comparing what comes back. One backend, distributor and set of logins serve the whole
 * run, while a new store and call are made before each test. The small helpers either act through
 * a login's client, where grants and refusals apply, or go to the database directly to set a scene
 * and read results. Settings of the shared distributor are changed in passing and put back, so the
 * tests must not run side by side. Several tests send writes at the same moment to check
 * numbering, stock and call status under contention.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, aVan, said, type Answer } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
/**
 * Shared by every test, so a setting changed for this distributor stays changed for the tests that
 * follow until it is put back.
 */
let distributor_id: string
/**
 * `store` and `call` are replaced before each test; the territories, the van and the two products
 * are made once and stay the same rows.
 */
let north: Row, south: Row, van: Row, store: Row, call: Row, part: Row, machine: Row
/**
 * Keyed by the part a login plays in the tests, which differs from its role: `rep`, `mate` and
 * `stranger` are all of role `fieldhand` and differ by territory and person.
 */
let who: Record<'admin' | 'rep' | 'mate' | 'stranger' | 'picker' | 'driver' | 'store', Login>

// The order counts: the distributor comes first because its id goes into all the other rows, and
// the territories must exist before the van and the logins that name them.
beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  // The prefix is a precondition for raising at all: with `document_prefix` null the database
  // refuses to number a document. It is also why expected numbers read `VOD-` and six digits.
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'distributor_admin', 'invoice')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_orders')
  // The driver may deliver and pull but has no `invoice` grant, and the warehouse manager may pull
  // but not deliver. The tests on deliveries rest on exactly this difference.
  await aGrant(backend, distributor_id, 'driver', 'deliver', 'pull_orders')
  north = await aTerritory(backend, distributor_id)
  south = await aTerritory(backend, distributor_id)
  van = await aVan(backend, north)
  part = await aRow(backend, 'rn_products', { distributor_id, part_no: 'K7-5' })
  machine = await aRow(backend, 'rn_products', { distributor_id, part_no: 'M-1', kind: 'equipment' })
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  // `rep` and `mate` share the north territory, so either may act on the other's documents there;
  // `stranger` sits in the south and serves as the login out of reach. The `store` login belongs
  // to a store of its own, not to the one the tests write paper for.
  who = {
    admin: await login('distributor_admin'),
    rep: await login('fieldhand', { territory_id: north.id, name: 'Nora', email: 'nora@example.com' }),
    mate: await login('fieldhand', { territory_id: north.id, name: 'Zed', email: 'zed@example.com' }),
    stranger: await login('fieldhand', { territory_id: south.id, name: 'Sam', email: 'sam@example.com' }),
    picker: await login('warehouse_manager'),
    driver: await login('driver'),
    store: await login('parts', { dealer_id: (await aStore(backend, north)).id }),
  }
})
// The optional call matters when `testBackend` itself fails: `backend` is then still unset, and
// stopping it would hide the first error behind a second.
afterAll(() => backend?.stop())
// A call opens and completes with the documents on it, and special orders look for paper on the
// same call. A new store and call keep one test's paper from counting in the next.
beforeEach(async () => {
  store = await aStore(backend, north)
  call = await aCall(backend, store)
})

const now = () => new Date().toISOString()
/**
 * Enough ink to submit a document. Spread into a draft, order or issued document it signs the
 * paper without changing its status; the status `signed` is a separate, later step.
 */
const INK = { signature: 'data:image/png;base64,AAAA', received_by: 'Pat' }

/** A draft as a page raises it. */
const raised = (values: Row = {}) => ({
  id: randomUUID(),
  distributor_id,
  account_id: store.id,
  territory_id: store.territory_id,
  visit_id: call.id,
  raised_by: who.rep.id,
  kind: 'product',
  doc_date: '2026-03-02',
  week_ending: '2026-03-06',
  ...values,
})
/**
 * Goes through the login's own client, so its grants and reach decide what happens. `backend.sql`
 * is used where a test has to see or set rows regardless of a login.
 */
const documents = ({ client }: Login) => client.from('rn_invoices')
/**
 * The answer takes one of three shapes that the tests tell apart: the row, a string with the
 * database's refusal, or undefined when no row came back.
 */
const raise = (login: Login, values: Row = {}) => said(documents(login).insert(raised(values)).select())
/**
 * Undefined means the update matched nothing for this login, as with a document out of its reach.
 * That is a different outcome from a refusal, which arrives as text, so the tests assert the two
 * separately.
 */
const change = (login: Login, { id }: Row, values: Row) => said(documents(login).update(values).eq('id', id).select())
const remove = (login: Login, { id }: Row) => said(documents(login).delete().eq('id', id).select())
const changeLine = (login: Login, { id }: Row, values: Row) =>
  said(login.client.from('rn_invoice_lines').update(values).eq('id', id).select())

/**
 * Written through the backend and not through a login, so it can put a line even on signed or void
 * paper, where a login is refused. The default line is 12 pieces at 10 of the product `part`.
 */
const aLine = ({ id: invoice_id }: Row, values: Row = {}) =>
  aRow(backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id,
    part_no: 'K7-5',
    product_id: part.id,
    qty: 12,
    unit_price: 10,
    ...values,
  })
/** Paper of the call as it stands in a status, with a line. */
async function paper(status: string, values: Row = {}): Promise<Row> {
  // Signed paper has to carry ink, so it is added here. `values` is spread later and can override
  // it, or put ink on paper of another status, as `paper('draft', INK)` does.
  const inked = status === 'signed' ? INK : {}
  const document = await aDocument(backend, store, { visit_id: call.id, status, ...inked, ...values })
  await aLine(document)
  return document
}
/**
 * The cast turns the quantity into a plain JavaScript number, so that results can be compared with
 * literals such as -12. No order is asked for, so callers compare without relying on one.
 */
const moves = ({ id }: Row) =>
  backend.sql('select location_id, part_no, qty::float, reason from rn_stock_moves where invoice_id = $1', [id])
/**
 * The text goes into the statement as it is, so a caller writes a complete SQL assignment with its
 * own quotes. Callers restore the old value before they assert on what they gathered; a failing
 * expectation would otherwise leave the setting for later tests.
 */
const setting = (assignment: string) =>
  backend.sql(`update rn_distributor_settings set ${assignment} where distributor_id = $1`, [distributor_id])
const callStatus = async () => (await backend.sql('select status from rn_visits where id = $1', [call.id]))[0]!.status

describe('raising', () => {
  test('numbers have no gaps and no doubles when twenty connections raise at once, one id twice and one row refused', async () => {
    // Reads the counter from the distributor's settings, which is the number given out last and
    // not the next one.
    const last = async () =>
      (
        await backend.sql<{ n: number }>(
          'select last_document as n from rn_distributor_settings where distributor_id = $1',
          [distributor_id],
        )
      )[0]!.n
    // Taken before anything is raised, since the counter belongs to the whole distributor. With 0
    // here, the expected run is VOD-000001 to VOD-000018.
    const before = await last()
    const twice = raised()
    // Twenty rows: one valid id sent first and last, one row of an impossible kind, and 17
    // ordinary ones. Two must fail, which leaves 18 documents. Because even places go to `mate`
    // and odd ones to `rep`, the doubled id arrives from two different logins.
    const rows = [twice, raised({ kind: 'nonsense' }), ...Array.from({ length: 17 }, () => raised()), twice]
    const answers = await Promise.all(
      rows.map((row, i) =>
        said(
          documents(i % 2 ? who.rep : who.mate)
            .insert(row)
            .select(),
        ),
      ),
    )
    // Which of the two equal ids loses the race is open, so the refusals are sorted before they
    // are compared, and only their telling part is matched.
    expect(answers.filter(answer => typeof answer === 'string').sort()).toEqual([
      expect.stringContaining('duplicate key'),
      expect.stringContaining('rn_invoices_kind_check'),
    ])
    // A refusal is a string and has no `document_no`, so it drops out here. A number used up by a
    // refused row would show as a gap in the run. Padding to six digits makes the sorting of text
    // agree with the order of the numbers.
    expect(answers.flatMap(answer => (answer.document_no ?? []) as string[]).sort()).toEqual(
      Array.from({ length: 18 }, (_, i) => `VOD-${String(before + i + 1).padStart(6, '0')}`),
    )
    // An upsert begins as an insert and turns into an update when it meets the existing id. It
    // must not use up a number on the way, which is why the counter is read once more afterwards
    // and still has to stand at 18 above the start.
    expect(
      await said(
        documents(who.rep)
          .upsert({ ...twice, notes: 'again' })
          .select(),
      ),
    ).toMatchObject({ notes: 'again' })
    expect(await last()).toBe(before + 18)
  })

  test('a new document starts without ink, handover, pull and void, whatever is sent', async () => {
    // Every one of these is expected back as null. The expectation below is built from the same
    // keys, so a stamp added here is checked without further changes.
    const stamps = {
      signed_at: now(),
      pulled_at: now(),
      delivered_at: now(),
      voided_at: now(),
      ordered_at: now(),
      pulled_by: who.rep.id,
      delivered_by: who.rep.id,
    }
    // The sent territory, number, salesperson and test flag are overruled as well: the territory
    // comes from the store, which lies in the north, and the salesperson from the rep.
    const document = await raise(who.rep, {
      ...INK,
      ...stamps,
      territory_id: south.id,
      document_no: 'VOD-1',
      salesperson: 'me',
      is_test: true,
    })
    expect(document).toMatchObject({
      status: 'draft',
      signature: null,
      received_by: null,
      ...Object.fromEntries(Object.keys(stamps).map(column => [column, null])),
      territory_id: north.id,
      document_no: expect.stringMatching(/^VOD-\d{6}$/),
      salesperson: 'nora',
      is_test: false,
    })
    // The exception to the stamps above: a document may be born as `ordered`, and then the time of
    // ordering that was sent is kept.
    const order = { status: 'ordered', ordered_at: '2026-03-02T10:00:00+00:00' }
    expect(await raise(who.rep, order)).toMatchObject(order)
  })

  test('a document without a date is dated today where the distributor is', async () => {
    // Picks a zone whose date differs from the UTC date at the time of the run. `Etc/GMT+12` is
    // twelve hours behind UTC, so before 11:00 UTC it is still yesterday there. Kiritimati is
    // fourteen hours ahead, so from 11:00 UTC on it is already tomorrow. A date taken from UTC
    // would therefore fail at any hour.
    const timeZone = new Date().getUTCHours() < 11 ? 'Etc/GMT+12' : 'Pacific/Kiritimati'
    await setting(`timezone = '${timeZone}'`)
    // An undefined value is dropped when the row is turned into JSON, so the column is not sent
    // and the database has to supply the date.
    const document = await raise(who.rep, { doc_date: undefined })
    await setting('timezone = null')
    // The `en-CA` locale writes a date as year, month and day with hyphens, the same form as the
    // column.
    expect(document.doc_date).toBe(new Intl.DateTimeFormat('en-CA', { timeZone }).format())
  })

  test('refusals name their reason', async () => {
    const imported = await aCall(backend, store, { source: 'import' })
    const outsider = await backend.login({ role: 'fieldhand', distributor_id: (await aDistributor(backend)).id })
    // One wording covers three different reasons: the wrong territory, a role without the
    // `invoice` grant, and the login of a store.
    const yours = 'Your login may not raise documents for this store.'
    expect(await raise(who.stranger)).toBe(yours)
    expect(await raise(who.driver)).toBe(yours)
    expect(await raise(who.store)).toBe(yours)
    expect(await raise(who.rep, { visit_id: randomUUID() })).toBe('The visit of this document has not been saved yet.')
    expect(await raise(who.rep, { visit_id: imported.id })).toBe(
      'This visit was imported and invoiced at the time. No document can be raised on it.',
    )
    expect(await raise(who.rep, { status: 'issued' })).toBe('A new document starts as a draft.')
    // The same status is accepted for a product document, so it is the kind that is refused here,
    // although the message speaks of the status.
    expect(await raise(who.rep, { status: 'ordered', kind: 'credit' })).toBe('A new document starts as a draft.')
    expect(await raise(who.rep, { raised_by: outsider.id })).toBe('That person does not belong to this distributor.')
    // With such a date, the document would belong to no month in the reports.
    expect(await raise(who.rep, { doc_date: 'infinity' })).toBe("Doc date can't be right: infinity. Check it.")
    // The prefix is put back before the expectation is checked, because every later test needs it
    // to raise a document.
    await setting('document_prefix = null')
    const unset = await raise(who.rep)
    await setting(`document_prefix = 'VOD'`)
    expect(unset).toBe('This distributor is not set up yet, so its documents cannot be numbered.')
  })

  // Each step adds a person or setting that should win over the ones before, or one that must not
  // count. The names of those who must not count begin with `a-`, so they would come first in the
  // alphabet if they were taken by mistake.
  test('the salesperson is the territory’s own, else its rep: the raiser who holds it, whose home it is, who covers it, the raiser', async () => {
    // A territory of its own, since the north already has two reps whose names would decide the
    // outcome.
    const land = await aTerritory(backend, distributor_id)
    const person = (role: string, name: string, territory_id: string | null = null) =>
      backend.login({ role, distributor_id, territory_id, name, email: `${name}@example.com` })
    const raiser = await person('sales_manager', 'raiser')
    // Raises a further document every time, because the salesperson is settled when a document is
    // raised and stays fixed on it afterwards.
    const salesperson = async () =>
      (await aDocument(backend, { ...store, territory_id: land.id }, { raised_by: raiser.id })).salesperson
    expect(await salesperson()).toBe('raiser')
    // The `role` passed in is the one the person's login has; the assignment itself is
    // `sales_manager` every time. That makes it possible to cover a territory on paper with a
    // login that no longer has the role.
    const covers = async (name: string, role: string, days: Row = {}) =>
      aRow(backend, 'role_assignments', {
        distributor_id,
        person_id: (await person(role, name)).id,
        role: 'sales_manager',
        scope_kind: 'territory',
        scope_id: land.id,
        ...days,
      })
    // Neither of the first two may count: one person's login is a `fieldhand` despite the
    // assignment, and the other's assignment lasted only through January 2026. `cover` has the
    // matching role and no end date.
    await covers('a-former-manager', 'fieldhand')
    await covers('a-stand-in', 'sales_manager', { starts_on: '2026-01-01', ends_on: '2026-01-31' })
    await covers('cover', 'sales_manager')
    expect(await salesperson()).toBe('cover')
    // Having one's home in the territory is not enough, as the manager and the store login show:
    // the rep wins. Of the two reps, `x-rep` comes before `y-rep` although it was made later, so
    // the choice does not follow the order of creation.
    await person('sales_manager', 'a-manager', land.id)
    await person('fieldhand', 'y-rep', land.id)
    await person('fieldhand', 'x-rep', land.id)
    await person('parts', 'a-store', land.id)
    expect(await salesperson()).toBe('x-rep')
    // With the territory as home, the raiser now goes ahead of `x-rep`.
    await backend.sql('update profiles set territory_id = $1 where id = $2', [land.id, raiser.id])
    expect(await salesperson()).toBe('raiser')
    // The raiser has to lose the territory again first; otherwise the raiser would win by the
    // previous rule and the `creator` setting would prove nothing.
    await backend.sql('update profiles set territory_id = null where id = $1', [raiser.id])
    await setting(`salesperson_from = 'creator'`)
    const creator = await salesperson()
    await setting(`salesperson_from = 'territory'`)
    expect(creator).toBe('raiser')
    // A name set for the territory itself beats every person, and it is free text and need not
    // belong to a login.
    await aRow(backend, 'rn_territory_settings', { distributor_id, territory_id: land.id, salesperson: 'THE HOUSE' })
    expect(await salesperson()).toBe('THE HOUSE')
  })
})

describe('status', () => {
  const closed = 'This document has been submitted. Void it instead of deleting it.'
  // Builds the refusal for a pair of statuses, so the table below states the expected text and not
  // merely that something failed.
  const cannot = (from: string, to: string) => `This document is ${from} and cannot become ${to}.`
  const terminal = 'A void document is never changed back.'
  test.each(
    Object.entries({
      draft: {
        ordered: 'yes',
        issued: 'yes',
        signed: cannot('draft', 'signed'),
        void: cannot('draft', 'void'),
        deleted: 'yes',
      },
      ordered: {
        draft: cannot('ordered', 'draft'),
        issued: cannot('ordered', 'issued'),
        signed: 'yes',
        void: 'yes',
        deleted: closed,
      },
      issued: {
        draft: cannot('issued', 'draft'),
        ordered: cannot('issued', 'ordered'),
        signed: 'yes',
        void: 'yes',
        deleted: closed,
      },
      signed: {
        draft: cannot('signed', 'draft'),
        ordered: cannot('signed', 'ordered'),
        issued: cannot('signed', 'issued'),
        void: 'yes',
        deleted: closed,
      },
      void: { draft: terminal, ordered: terminal, issued: terminal, signed: terminal, deleted: 'no row' },
    }),
  )('an inked document that is %s', async (from, wanted) => {
    // All verdicts of a starting status are gathered before comparing, so a failure shows the
    // whole set of transitions at once.
    const found: Row = {}
    for (const to of Object.keys(wanted)) {
      // Each target gets new paper, as a transition that succeeds would change the starting point
      // of the next. The ink is there so that a refusal comes from the pair of statuses and not
      // from a lacking signature.
      const document = await paper(from, INK)
      const answer = await (to === 'deleted' ? remove(who.rep, document) : change(who.rep, document, { status: to }))
      // Keeps apart a refusal with its text, a change that went through, and a statement that
      // touched no row. The last is what a rep gets when deleting void paper; an admin can delete
      // it.
      found[to] = typeof answer === 'string' ? answer : answer ? 'yes' : 'no row'
    }
    expect(found).toEqual(wanted)
  })

  test('no Submit without ink, no credit memo for the warehouse; a raise that failed half way and void paper may go', async () => {
    // Without ink the request for a signature comes first, even for a draft. The same step on an
    // inked draft is refused because a draft cannot become signed.
    for (const status of ['draft', 'ordered', 'issued']) {
      expect(await change(who.rep, await paper(status), { status: 'signed' })).toBe(
        'Capture the signature first — Submit is the last step.',
      )
    }
    expect(await change(who.rep, await paper('draft', { kind: 'credit' }), { status: 'ordered' })).toBe(
      'A credit memo is not sent to the warehouse.',
    )
    // `aDocument` adds no line, unlike `paper`. An order without lines is what remains when a
    // raise breaks off after its head was saved, and it may be deleted although its status is past
    // draft.
    expect(await remove(who.rep, await aDocument(backend, store, { status: 'ordered' }))).toMatchObject({
      status: 'ordered',
    })
    // Still no lines, but the count shows that the paper was signed once. That is enough to treat
    // it as submitted, so it can no longer be deleted.
    expect(await remove(who.rep, await aDocument(backend, store, { status: 'ordered', signature_clears: 1 }))).toBe(
      'This document has been submitted. Void it instead of deleting it.',
    )
    expect(await remove(who.admin, await paper('void'))).toMatchObject({ status: 'void' })
  })

  test('clocks are filled with their status, and what a device brings stands', async () => {
    const document = await paper('draft')
    expect(await change(who.rep, document, { status: 'ordered' })).toMatchObject({
      ordered_at: expect.any(String),
      delivered_at: null,
    })
    // The time of signing is sent along with the ink, as from a device that was offline. The later
    // submit must not replace it with the time of its own arrival.
    await change(who.rep, document, { ...INK, signed_at: '2026-03-02T10:00:00+00:00' })
    const handover = {
      delivered_at: '2026-03-02T10:01:00+00:00',
      delivered_by: who.rep.id,
      doc_date: '2026-03-03',
      week_ending: '2026-03-13',
    }
    // `mate` sends the submit but names the rep as the one who delivered. The named person stands,
    // so the sender is not taken for the deliverer when the handover comes with its own details.
    expect(await change(who.mate, document, { status: 'signed', ...handover })).toMatchObject({
      signed_at: '2026-03-02T10:00:00+00:00',
      ...handover,
    })
    expect(await change(who.rep, document, { status: 'void' })).toMatchObject({
      voided_at: expect.any(String),
      ...handover,
    })
    // Here no handover is sent, so the database fills in the time and takes the login that submits
    // as the deliverer.
    expect(await change(who.rep, await paper('issued', INK), { status: 'signed' })).toMatchObject({
      delivered_at: expect.any(String),
      delivered_by: who.rep.id,
    })
  })
})

describe('freeze', () => {
  // The position in this list is the index into every verdict list below, so the two must keep the
  // same order. The last entry is not a status: it is a draft that already has ink, which is
  // frozen differently from a plain draft.
  const STATES = ['draft', 'ordered', 'issued', 'signed', 'void', 'a signed draft']
  // Made on demand, because `rides_on` has to name a load ticket that exists.
  const ticket = async () =>
    (
      await aRow(backend, 'rn_stock_docs', {
        distributor_id,
        location_id: van.id,
        kind: 'load',
        status: 'draft',
        doc_date: '2026-03-02',
      })
    ).id
  // An old moment that no clock sets by itself, so finding it in a row proves the sent value was
  // taken. It is written in the same form that the row comes back in, as the two are compared as
  // text.
  const time = '2020-01-01T00:00:00+00:00'
  // The verdict words: `free` means the new value stands, `no` that the update is refused with a
  // message, `kept` that the update passes but the column holds on to its own value, and `skipped`
  // that no row was updated.
  const party = ['free', 'no', 'no', 'no', 'no', 'no']
  const kept = STATES.map(() => 'kept')
  const free = STATES.map(() => 'free')
  // Ink and what is recorded with it can be written while the paper is unsigned, whether it is a
  // draft, ordered or issued. Afterwards, a draft with ink is as closed in these columns as signed
  // paper.
  const ink = ['free', 'free', 'free', 'no', 'no', 'no']
  /** For each column another value, and what becomes of it in each state. */
  const cells: Record<string, [unknown, string[]]> = {
    id: [randomUUID(), kept],
    document_no: ['X-1', kept],
    salesperson: ['X', kept],
    is_test: [true, kept],
    again: [true, kept],
    unread_by: [randomUUID(), kept],
    billed_twice: [true, kept],
    created_at: [time, kept],
    signature_cleared_at: [time, kept],
    signature_cleared_by: [randomUUID(), kept],
    signature_clears: [9, kept],
    ordered_at: [time, kept],
    pulled_at: [time, kept],
    delivered_at: [time, kept],
    delivered_by: [randomUUID(), kept],
    sent_at: [time, kept],
    voided_at: [time, kept],
    claim_week: ['2026-03-13', kept],
    off_week: ['2026-03-13', kept],
    account_id: [() => aStore(backend, north).then(row => row.id), party],
    territory_id: [() => south.id, party],
    visit_id: [() => aCall(backend, store).then(row => row.id), ['free', 'no', 'no', 'no', 'no', 'free']],
    distributor_id: [() => aDistributor(backend).then(row => row.id), STATES.map(() => 'no')],
    raised_by: [randomUUID(), party],
    kind: ['oem', party],
    product_kind: ['promo', party],
    customer_no: ['9', party],
    bill_to_name: ['X', party],
    bill_to_address: ['X', party],
    bill_to_city: ['X', party],
    bill_to_state: ['X', party],
    bill_to_postal_code: ['X', party],
    ship_to_name: ['X', party],
    ship_to_address: ['X', party],
    ship_to_city: ['X', party],
    ship_to_state: ['X', party],
    ship_to_postal_code: ['X', party],
    ship_to_ref: ['X', party],
    doc_date: ['2026-03-09', ['free', 'no', 'no', 'kept', 'no', 'free']],
    week_ending: ['2026-03-13', ['free', 'no', 'no', 'kept', 'no', 'free']],
    signature: ['data:image/png;base64,BBBB', ink],
    signed_on_paper: [true, ink],
    received_by: ['Sam', ink],
    paid_by: ['cash', ink],
    signed_pay_method: ['cash', ['kept', 'no', 'no', 'no', 'no', 'no']],
    // Without ink there is no moment of signing, and no signature to name.
    signed_at: [time, ['kept', 'kept', 'kept', 'no', 'no', 'no']],
    ink_id: [randomUUID(), ['kept', 'kept', 'kept', 'no', 'no', 'no']],
    tax_amount: [1.25, ink],
    customer_po: ['PO 7', free],
    notes: ['X', free],
    printed_at: [time, free],
    spiff_paid_outside_at: [time, free],
    pulled_by: [() => who.admin.id, ['skipped', 'free', 'skipped', 'skipped', 'skipped', 'skipped']],
    pulled_lines: [[], kept],
    warehouse_confirmed_at: [time, ['no', 'free', 'no', 'no', 'no', 'no']],
    rides_on: [ticket, ['no', 'free', 'no', 'no', 'no', 'no']],
  }

  test.each(STATES.map((state, i) => [state, i] as const))(
    'every column of a document that is %s',
    async (state, i) => {
      // Collects one verdict per column, so a failing run lists every column that differs in this
      // state.
      const found: Row = {}
      // One column per update and new paper for each. Sent together, the first refusal would hide
      // what becomes of the other columns.
      for (const [column, [sent]] of Object.entries(cells)) {
        const document = await (state === 'a signed draft' ? paper('draft', INK) : paper(state))
        // Values that need a row of their own, such as another store or call, are given as
        // functions. They run only here, since neither the backend nor the current store exists
        // yet while the table is being built.
        const value = typeof sent === 'function' ? await sent() : sent
        const answer = await change(who.admin, document, { [column]: value })
        // Read directly under the old id, because the update returns nothing when it is refused or
        // skipped. It also finds the row when the attempt was to change the id itself.
        const row = (await backend.sql(`select to_jsonb(i) as row from rn_invoices i where id = $1`, [document.id]))[0]!
          .row
        const stands = row[column] === value
        // The order of the questions matters: a refusal is a string and must be recognised first,
        // then the empty answer, and only for a returned row does the stored value decide between
        // `free` and `kept`.
        found[column] = typeof answer === 'string' ? 'no' : !answer ? 'skipped' : stands ? 'free' : 'kept'
        // For any verdict but `free` the sent value must not be in the row, which also covers
        // refused and skipped updates. The column name is part of the comparison so that a failure
        // says which one it was.
        if (found[column] !== 'free') expect([column, stands]).toEqual([column, false])
      }
      expect(found).toEqual(
        Object.fromEntries(Object.entries(cells).map(([column, [, verdicts]]) => [column, verdicts[i]])),
      )
      // The table's real columns are the yardstick: a column added to `rn_invoices` fails here
      // until `cells` says how it behaves in every state. `status` is the one exception, as its
      // transitions have a table of their own.
      const columns = await backend.sql<{ name: string }>(
        `select column_name as name from information_schema.columns where table_name = 'rn_invoices'`,
      )
      expect([...Object.keys(found), 'status'].sort()).toEqual(columns.map(column => column.name).sort())
    },
  )

  test('dates move with the handover alone, and after it no more, not even when the ink is cleared', async () => {
    const document = await paper('issued', INK)
    const dates = { doc_date: '2026-03-09', week_ending: '2026-03-13' }
    // The same two dates are refused alone and accepted in the next step together with `signed`,
    // because only the handover may still move them on issued paper.
    expect(await change(who.rep, document, dates)).toBe(
      'This document has been submitted, so its store, addresses and dates can no longer change.',
    )
    expect(await change(who.rep, document, { status: 'signed', ...dates })).toMatchObject(dates)
    // Clearing the ink takes the status back to `issued` but leaves the handover and its dates in
    // place.
    expect(await change(who.rep, document, { signature: null })).toMatchObject({ status: 'issued', ...dates })
    // No refusal this time, unlike before the handover: the update goes through, while the dates
    // and `delivered_at` quietly keep their values.
    expect(await change(who.rep, document, { doc_date: '2026-04-01', delivered_at: null })).toMatchObject({
      ...dates,
      delivered_at: expect.any(String),
    })
    // The week only moves forward, whatever an older screen sends.
    for (const [week_ending, kept] of [
      ['2026-04-03', '2026-04-03'],
      [null, null],
    ]) {
      // The paper's week of 2026-04-03 is later than the 2026-03-13 that is sent, so it stays; an
      // empty week also stays empty. The document date follows the handover in both cases, so the
      // rule of moving forward belongs to the week alone.
      expect(
        await change(who.rep, await paper('ordered', { ...INK, week_ending }), { status: 'signed', ...dates }),
      ).toMatchObject({ doc_date: dates.doc_date, week_ending: kept })
    }
  })

  test('the PO of a completed document is the distributor admin’s where reps may not change it', async () => {
    const document = await paper('signed')
    expect(await change(who.rep, document, { customer_po: '1' })).toMatchObject({ customer_po: '1' })
    await setting('rep_po_after_close = false')
    // All three answers are gathered while the setting is off, and the expectations wait until it
    // is on again. The issued paper shows that ink alone does not close the PO to a rep; the
    // completed status does.
    const [rep, admin, open] = [
      await change(who.rep, document, { customer_po: '2' }),
      await change(who.admin, document, { customer_po: '3' }),
      await change(who.rep, await paper('issued', INK), { customer_po: '4' }),
    ]
    await setting('rep_po_after_close = true')
    expect(rep).toBe('This document is closed. Only a distributor admin can change its PO.')
    expect([admin.customer_po, open.customer_po]).toEqual(['3', '4'])
  })

  test('lines change while nothing is inked, confirmed or issued', async () => {
    const closed = 'This document is signed, confirmed or void, so its lines can no longer change.'
    const issued = 'This document has been issued and its stock has moved. Void it and raise it again to change a line.'
    // Each case holds the status, extra values, the refusal expected for goods, and the one
    // expected for remarks. Undefined means accepted. Issued paper is the one case where the two
    // differ: its stock has moved, but serials and notes may still be written.
    const cases: [string, Row, string | undefined, string | undefined][] = [
      ['draft', {}, undefined, undefined],
      ['ordered', {}, undefined, undefined],
      ['issued', {}, issued, undefined],
      ['draft', INK, closed, closed],
      ['ordered', { warehouse_confirmed_at: now() }, closed, closed],
      ['signed', {}, closed, closed],
      ['void', {}, closed, closed],
    ]
    for (const [status, values, goods, remarks] of cases) {
      const document = await paper(status, values)
      const line = await aLine(document)
      // Quantity, price and a new line count as goods, serials and note as remarks. Sending the
      // part number that the line already has is accepted in every state, because nothing changes.
      // The delete comes last, as it removes the line that the other attempts need.
      const answers = [
        await changeLine(who.rep, line, { qty: 3 }),
        await changeLine(who.rep, line, { unit_price: 1 }),
        await said(
          who.rep.client
            .from('rn_invoice_lines')
            .insert({ distributor_id, invoice_id: document.id, part_no: 'new', qty: 1 })
            .select(),
        ),
        await changeLine(who.rep, line, { serials: ['', 'S2'] }),
        await changeLine(who.rep, line, { note: 'X' }),
        await changeLine(who.rep, line, { part_no: 'K7-5' }),
        await said(who.rep.client.from('rn_invoice_lines').delete().eq('id', line.id).select()),
      ].map(answer => (typeof answer === 'string' ? answer : answer ? undefined : 'no row'))
      // The status and values are compared along with the answers so that a failure names the case
      // it belongs to.
      expect([status, values, answers]).toEqual([
        status,
        values,
        [goods, goods, goods, remarks, remarks, undefined, goods],
      ])
    }
  })

  test('a line sent again is refused for its id, also when its paper was signed meanwhile', async () => {
    const document = await paper('draft')
    const line = { id: randomUUID(), distributor_id, invoice_id: document.id, part_no: 'K7-5', qty: 1 }
    // The id stays the same unless a caller replaces it, which is how a repeated send is told from
    // a new line.
    const send = (values: Row = {}) =>
      said(
        who.rep.client
          .from('rn_invoice_lines')
          .insert({ ...line, ...values })
          .select(),
      )
    expect(await send()).toMatchObject(line)
    await change(who.mate, document, INK)
    // The duplicate is reported ahead of the closed paper, so a sender can tell that its line has
    // already landed. A line with a new id gets the refusal for closed paper instead.
    expect(await send()).toContain('duplicate key')
    expect(await send({ id: randomUUID() })).toBe(
      'This document is signed, confirmed or void, so its lines can no longer change.',
    )
  })

  test('paper in any state lets go of the call, the load ticket and the product that are deleted', async () => {
    const [rides_on, product] = [
      await ticket(),
      await aRow(backend, 'rn_products', { distributor_id, part_no: 'gone' }),
    ]
    // Void and signed paper refuse a change of call or load ticket made by hand, and the product
    // of their lines is closed as well. Deleting the row that is referred to must still get
    // through.
    const papers = [
      await paper('void', { rides_on }),
      await paper('signed', { rides_on, visit_id: null }),
      await paper('ordered', { rides_on, visit_id: null }),
    ]
    // Every paper now has two lines, of which only this one refers to the product about to be
    // deleted.
    for (const document of papers) await aLine(document, { product_id: product.id })
    const gone = (table: string, id: string) => said(who.admin.client.from(table).delete().eq('id', id).select('id'))
    for (const [table, id] of [
      ['rn_visits', call.id],
      ['rn_stock_docs', rides_on],
      ['rn_products', product.id],
    ]) {
      // The table name stands beside the answer so that a failure shows which deletion was
      // refused.
      expect([table, await gone(table, id)]).toEqual([table, { id }])
    }
    // The inner join and the three null checks together count one row per paper: three papers,
    // each with its single line that has lost its product. It also shows that paper and lines
    // outlive what they referred to.
    const left = await backend.sql(
      `select i.status, l.part_no from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
      where i.id = any ($1) and i.visit_id is null and i.rides_on is null and l.product_id is null`,
      [papers.map(row => row.id)],
    )
    expect(left).toHaveLength(3)
  })

  test('a line stays on its paper and with its store, and is judged by that paper', async () => {
    const [signed, draft] = [await paper('signed'), await paper('draft')]
    const line = await aLine(signed)
    // The line asks to move to an open draft and change its quantity there. It is judged by the
    // signed paper it lies on, so the move is no way round the closed lines.
    expect(await changeLine(who.rep, line, { invoice_id: draft.id, qty: 1 })).toBe(
      'This document is signed, confirmed or void, so its lines can no longer change.',
    )
    const elsewhere = { invoice_id: signed.id, account_id: (await aStore(backend, north)).id }
    // On open paper the update is accepted, but the paper and store that were sent are ignored and
    // the line keeps its own.
    expect(await changeLine(who.rep, await aLine(draft), elsewhere)).toMatchObject({
      invoice_id: draft.id,
      account_id: store.id,
    })
  })
})

describe('ink', () => {
  test('is written once, and cleared as an act of its own that takes the document back to where it stood', async () => {
    const signed = 'This document is already signed. Clear the signature first, then sign again.'
    // Pairs each status with the one expected after clearing. Signed paper without an order time
    // goes back to `issued`, while the others keep their status, since ink alone had not changed
    // it.
    for (const [status, back] of [
      ['draft', 'draft'],
      ['ordered', 'ordered'],
      ['issued', 'issued'],
      ['signed', 'issued'],
    ] as const) {
      const document = await paper(status, { ...INK, paid_by: 'check' })
      const other = [
        { signature: 'data:image/png;base64,BBBB' },
        { signed_on_paper: true },
        { received_by: 'Sam' },
        { paid_by: null },
        { signed_at: now() },
      ]
      // Each part of the ink is tried by itself, as a change to any one of them would alter what
      // was signed.
      for (const ink of other) expect(await change(who.rep, document, ink)).toBe(signed)
      // The receiver is sent as null too, yet `Pat` and the way of paying remain: clearing takes
      // away the signature and its time, not what was recorded beside them. `delivered_at` is
      // expected to be null where the paper had not been handed over, and still filled where it
      // had.
      expect(await change(who.rep, document, { signature: null, received_by: null })).toMatchObject({
        status: back,
        signature: null,
        signed_at: null,
        received_by: 'Pat',
        paid_by: 'check',
        delivered_at: document.delivered_at && expect.any(String),
        signature_cleared_at: expect.any(String),
        signature_cleared_by: who.rep.id,
        signature_clears: 1,
      })
      // A signature on paper counts as ink as well: it sets the time of signing. Withdrawing it is
      // a second clearing, counted as 2 and recorded under the login that did it.
      expect(await change(who.mate, document, { signed_on_paper: true })).toMatchObject({
        signed_at: expect.any(String),
        status: back,
      })
      expect(await change(who.mate, document, { signed_on_paper: false })).toMatchObject({
        signature_clears: 2,
        signature_cleared_by: who.mate.id,
      })
    }
    // With an order time on it, signed paper falls back to `ordered` and not to `issued`. The time
    // tells which of the two ways the document had come.
    expect(await change(who.rep, await paper('signed', { ordered_at: now() }), { signature: null })).toMatchObject({
      status: 'ordered',
    })
    expect(await change(who.rep, await paper('void', INK), { signature: null })).toBe(
      'A void document is never changed back.',
    )
  })

  test('signing again moves no stock and writes no machine a second time; serials typed in between reach the machines', async () => {
    // The paper has the usual line of 12 pieces as well as the machines, so issuing it writes two
    // stock moves, one per line.
    const document = await paper('draft', INK)
    const line = await aLine(document, {
      part_no: 'M-1',
      product_id: machine.id,
      qty: 3,
      unit_incentive: 2.5,
      serials: ['S1', ' ', 'S3'],
      sort: 1,
    })
    // Postgres sorts nulls last in ascending order, so a machine without a serial number comes at
    // the end of the expected list.
    const machines = () =>
      backend.sql(
        `select serial_no, ownership, source, sold_on::text, sold_price::float, account_name
      from rn_account_equipment where invoice_id = $1 order by serial_no`,
        [document.id],
      )
    // The price is the line's 10 plus its incentive of 2.5, and the date is the one sent with the
    // submit.
    const sold = {
      ownership: 'owned',
      source: 'sale',
      sold_on: '2026-03-04',
      sold_price: 12.5,
      account_name: store.name,
    }
    await change(who.rep, document, { status: 'issued' })
    // What the machines should read after each signing. In the first round the blank entry gives a
    // machine without a number. Before the second, the serials become S1, S2 and S4, so the same
    // three machines are renumbered and not joined by three more.
    for (const serials of [
      ['S1', 'S3', null],
      ['S1', 'S2', 'S4'],
    ]) {
      await change(who.rep, document, INK)
      expect(await change(who.rep, document, { status: 'signed', doc_date: '2026-03-04' })).toMatchObject({
        status: 'signed',
      })
      expect(await machines()).toEqual(serials.map(serial_no => ({ serial_no, ...sold })))
      // Still two moves in both rounds, since the stock left with the issue and signing adds
      // nothing.
      expect(await moves(document)).toHaveLength(2)
      await change(who.rep, document, { signature: null })
      await changeLine(who.rep, line, { serials: ['S1', 'S2', 'S4'] })
    }
    const serials = async () => (await machines()).map(row => row.serial_no)
    // The ink is cleared at this point, but the machines from the earlier signing are still there
    // and follow the line, here by losing their numbers.
    await changeLine(who.rep, line, { serials: null })
    expect(await serials()).toEqual([null, null, null])
    // The serial number of one machine was read at the store meanwhile.
    await backend.sql(
      `update rn_account_equipment set serial_no = 'S1' where id = (select min(id::text)::uuid from rn_account_equipment where invoice_id = $1)`,
      [document.id],
    )
    // One machine already has S1, and which one is not tied to its place on the line. The
    // remaining numbers must go to the other two, with S1 not given out twice.
    await changeLine(who.rep, line, { serials: ['S1', 'S2', 'S3'] })
    expect(await serials()).toEqual(['S1', 'S2', 'S3'])
    // Voiding takes the machines away from the store, which clearing the ink did not do.
    await change(who.rep, document, { status: 'void' })
    expect(await machines()).toEqual([])
  })

  test('a throw-away account is handed no machines, and a mistyped quantity is refused before any goods move', async () => {
    const draft = await paper('draft', INK)
    // The quantity is checked already at the issue, since that is when stock would move.
    await aLine(draft, { part_no: 'M-1', product_id: machine.id, qty: 501 })
    expect(await change(who.rep, draft, { status: 'issued' })).toBe('501 machines on one line? Check the quantity.')
    const document = await paper('issued', INK)
    // This line is written past the login's rules onto paper that is already issued, so the check
    // at signing has to catch it by itself.
    await aLine(document, { part_no: 'M-1', product_id: machine.id, qty: 501 })
    expect(await change(who.rep, document, { status: 'signed' })).toBe('501 machines on one line? Check the quantity.')
    // With the account marked as a write-off no machine is created for it, so the same 501 that
    // were just refused now pass.
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, internal_kind: 'writeoff' })
    expect(await change(who.rep, document, { status: 'signed' })).toMatchObject({ status: 'signed' })
    expect(await backend.sql('select from rn_account_equipment where invoice_id = $1', [document.id])).toEqual([])
  })
})

describe('what a document moves', () => {
  test.each([
    [
      'product',
      [[-12, 'sale']],
      [
        [-12, 'sale'],
        [12, 'return'],
      ],
    ],
    [
      'credit',
      [[12, 'return']],
      [
        [12, 'return'],
        [-12, 'return'],
      ],
    ],
    ['oem', [], []],
  ] as const)('the van’s stock once and back: %s', async (kind, issued, voided) => {
    // `arrayContaining` ignores the order and would let extra moves through, which is why the
    // number of moves is checked separately.
    const at = (list: readonly (readonly [number, string])[]) =>
      expect.arrayContaining(list.map(([qty, reason]) => ({ location_id: van.id, part_no: 'K7-5', qty, reason })))
    const document = await aDocument(backend, store, { visit_id: call.id, kind, ...INK })
    // A credit memo states its goods as negative quantities: -12 on the line becomes +12 in the
    // van, and voiding takes 12 out again.
    await aLine(document, { qty: kind === 'credit' ? -12 : 12 })
    // A line of zero must leave no move behind; the counts below would otherwise be one too high.
    await aLine(document, { qty: 0 })
    // Both logins issue the same draft at once. The filter on `draft` lets one of them through;
    // the other finds the paper already issued and changes no row, so the stock moves once.
    await Promise.all(
      [who.rep, who.mate].map(login =>
        documents(login).update({ status: 'issued' }).eq('id', document.id).eq('status', 'draft'),
      ),
    )
    expect(await moves(document)).toEqual(at(issued))
    await change(who.rep, document, { status: 'signed' })
    // Signing adds no move. Voiding then adds the opposite one and leaves the first in place, so a
    // product document ends with two moves that cancel out, and an `oem` one with none.
    expect(await moves(document)).toHaveLength(issued.length)
    await change(who.rep, document, { status: 'void' })
    expect(await moves(document)).toEqual(at(voided))
    expect(await moves(document)).toHaveLength(voided.length)
  })

  test('goods under a number that the van’s stock knows', async () => {
    const product = await aRow(backend, 'rn_products', {
      distributor_id,
      part_no: 'LB5',
      part_short: 'B5',
      bill_no: '4711',
    })
    const document = await aDocument(backend, store)
    // The bill number 4711 is booked as `LB5`, the product's part number, while `0LB5` and `b5`
    // are booked as written. A line without a product is likewise booked under the number it has.
    for (const part_no of ['4711', '0LB5', 'b5']) await aLine(document, { part_no, product_id: product.id })
    await aLine(document, { part_no: 'Z9', product_id: null })
    await change(who.rep, document, { status: 'issued' })
    expect((await moves(document)).map(move => String(move.part_no)).sort()).toEqual(['0LB5', 'LB5', 'Z9', 'b5'])
  })

  test('what the lines say, also when a line changes at the moment of the issue', async () => {
    const papers = await Promise.all(Array.from({ length: 10 }, () => aDocument(backend, store)))
    const lines = await Promise.all(papers.map(document => aLine(document)))
    // Two outcomes are allowed for each paper. Either the change comes first and 5 pieces move, or
    // the issue comes first, the change is refused, and 12 move.
    await Promise.all(
      papers.flatMap((document, i) => [
        changeLine(who.rep, lines[i]!, { qty: 5 }),
        change(who.mate, document, { status: 'issued' }),
      ]),
    )
    const rows = await backend.sql(
      `select l.qty + m.qty as off
      from rn_invoice_lines l join rn_stock_moves m using (invoice_id) where invoice_id = any ($1)`,
      [papers.map(row => row.id)],
    )
    // Line and move have opposite signs, so their sum is 0 when they agree: 5 - 5 or 12 - 12. Ten
    // results for ten papers also show that none moved twice or not at all.
    expect(rows.map(row => Number(row.off))).toEqual(papers.map(() => 0))
  })

  test('nothing when a delivery that never left the warehouse’s hands is voided', async () => {
    const document = await paper('draft')
    // An order that has only been placed has written no stock move, so voiding has nothing to
    // bring back.
    await change(who.rep, document, { status: 'ordered' })
    await change(who.rep, document, { status: 'void' })
    expect(await moves(document)).toEqual([])
  })

  test('its call: open while paper is live, complete once all of it is signed', async () => {
    const [invoice, slip] = [await raise(who.rep), await raise(who.rep, { kind: 'oem' })]
    // Ink and issue leave both documents live, so neither counts as done before its own submit.
    for (const document of [invoice, slip]) await change(who.rep, document, { status: 'issued', ...INK })
    await change(who.rep, invoice, { status: 'signed' })
    expect(await callStatus()).toBe('open')
    await change(who.rep, slip, { status: 'signed' })
    expect(await callStatus()).toBe('complete')
    await change(who.rep, slip, { signature: null })
    expect(await callStatus()).toBe('open')
    // Void paper no longer holds the call open, and the signed invoice is enough to complete it.
    await change(who.rep, slip, { status: 'void' })
    expect(await callStatus()).toBe('complete')
    // Any new draft opens the completed call again, and deleting it restores the earlier state.
    const draft = await raise(who.rep)
    expect(await callStatus()).toBe('open')
    await remove(who.rep, draft)
    expect(await callStatus()).toBe('complete')
    // No signed paper is left after this. Void documents alone do not complete a call.
    await change(who.rep, invoice, { status: 'void' })
    expect(await callStatus()).toBe('open')

    // A call can also be completed by its outcome, without any sale. Deleting its void paper
    // afterwards must not reopen it.
    await backend.sql(`update rn_visits set status = 'complete', outcome = 'no_sale' where id = $1`, [call.id])
    await backend.sql('delete from rn_invoices where visit_id = $1', [call.id])
    expect(await callStatus()).toBe('complete')
  })

  test('a call closes when its documents are submitted at the same moment', async () => {
    const calls = await Promise.all(Array.from({ length: 10 }, () => aCall(backend, store)))
    const papers = await Promise.all(
      calls.flatMap(({ id }) => ['product', 'oem'].map(kind => paper('issued', { ...INK, visit_id: id, kind }))),
    )
    // The two documents of a call are neighbours in the list, so odd and even places hand them to
    // different logins at the same moment. If each submit saw the other document as still
    // unsigned, neither would close the call.
    await Promise.all(papers.map((document, i) => change(i % 2 ? who.rep : who.mate, document, { status: 'signed' })))
    expect(
      await backend.sql('select distinct status from rn_visits where id = any ($1)', [calls.map(row => row.id)]),
    ).toEqual([{ status: 'complete' }])
  })
})

describe('documents held on a device', () => {
  /** Sends a call's held documents as devices do, and stops like a lost signal after so many writes. */
  async function send({ client }: Login, docs: Row[], writes = Infinity) {
    const [invoices, lines, payments] = [
      () => client.from('rn_invoices'),
      () => client.from('rn_invoice_lines'),
      () => client.from('rn_payments'),
    ]
    // Only writes use up the allowance; reads are free. With an allowance of 1, the first write
    // goes through and the second throws before it is sent. `Infinity` never runs out.
    const write = async (work: () => Answer) => {
      if (writes-- <= 0) throw new Error('no signal')
      const { data, error } = await work()
      if (error) throw new Error(error.message)
      return data?.[0]
    }
    for (const { head, lines: rows, ink, payment, submit } of docs) {
      // Every step asks first what has already landed and does just the rest, which is what lets a
      // broken send be taken up again by any login.
      const there: Row | null = (await invoices().select().eq('id', head.id).maybeSingle()).data
      let stands = there ?? (await write(() => invoices().insert(head).select()))!
      // The filter on the status keeps a late repeat from touching paper that has moved on. When
      // no row matches, the last known state is kept and the next steps are judged by it.
      const step = async (values: Row, ...from: string[]) => {
        stands = (await write(() => invoices().update(values).eq('id', head.id).in('status', from).select())) ?? stands
      }
      // The lines are sent as one insert, so they land together or not at all and a count above
      // zero is enough to skip them. They have to go before the ink, since inked paper takes no
      // more lines.
      if (!(await lines().select('*', { count: 'exact', head: true }).eq('invoice_id', head.id)).count)
        await write(() => lines().insert(rows).select())
      if (!stands.signature) await step(ink, 'draft', 'issued', 'ordered')
      // Looked up by the id the device gave it, so a payment that has already landed is not sent
      // twice. It goes before the submit, as signed paper accepts no change of amount.
      if (payment && !(await payments().select('id').eq('id', payment.id).maybeSingle()).data)
        await write(() => payments().insert(payment).select())
      if (stands.status === 'draft') await step({ status: 'issued' }, 'draft')
      // Asks for the handover and not for the status: once `delivered_at` is set the paper has
      // been submitted, even if its ink was cleared later.
      if (!stands.delivered_at) await step(submit, 'issued', 'ordered')
    }
  }

  test('land the same rows, wherever the signal went and whoever sends them in the end', async () => {
    const ink = { ...INK, signed_at: '2026-03-02T10:00:00+00:00' }
    const submit = {
      status: 'signed',
      delivered_at: '2026-03-02T10:01:00+00:00',
      delivered_by: who.rep.id,
      doc_date: '2026-03-02',
    }
    // All ids are made once, here, and reused in every round. A repeated send therefore speaks of
    // the same rows and not of new ones.
    const held = (kind: string) => {
      const head = raised({ kind })
      const lines = [
        {
          id: randomUUID(),
          distributor_id,
          invoice_id: head.id,
          part_no: 'K7-5',
          product_id: part.id,
          qty: 12,
          unit_price: 10,
        },
      ]
      const payment = {
        id: randomUUID(),
        distributor_id,
        account_id: store.id,
        invoice_id: head.id,
        method: 'cash',
        amount: 120,
        received_on: '2026-03-02',
        received_by: who.rep.id,
      }
      return { head, lines, ink, submit, payment: kind === 'oem' ? null : payment }
    }
    const job = [held('product'), held('oem')]
    // Takes complete rows, timestamps included, so that a later comparison notices even a write
    // that changes no visible value but stamps a time.
    const landed = async () => {
      const of = (table: string) =>
        backend.sql(
          `select t.* from ${table} t join rn_invoices i on i.id = t.invoice_id where i.visit_id = $1 order by t.id`,
          [call.id],
        )
      return {
        documents: await backend.sql('select * from rn_invoices where visit_id = $1 order by document_no', [call.id]),
        lines: await of('rn_invoice_lines'),
        payments: await of('rn_payments'),
        moves: await of('rn_stock_moves'),
      }
    }
    // The job needs eleven writes: head, lines, ink, payment, issue and submit for the product
    // document, and the same without a payment for the slip. Ten rounds of one write break off
    // after every step but the last, and the sender alternates each time.
    for (let round = 0; round < 10; round++)
      await expect(send(round % 2 ? who.mate : who.rep, job, 1)).rejects.toThrow('no signal')
    await send(who.mate, job)
    const rows = await landed()
    // The product document was raised first and has the lower number, so the rows come in the
    // order of the job. Raiser and deliverer stay the rep, although `mate` sent part of it.
    expect(rows.documents).toMatchObject(
      job.map(({ head }) => ({
        id: head.id,
        raised_by: who.rep.id,
        salesperson: 'nora',
        status: 'signed',
        delivered_by: who.rep.id,
        received_by: 'Pat',
      })),
    )
    // Two lines, but one payment and one move, since the slip has no payment and moves no stock.
    expect([rows.lines, rows.payments, rows.moves].map(list => list.length)).toEqual([2, 1, 1])
    expect(await callStatus()).toBe('complete')
    // Everything is there by now, so a third sender finds no step left to write and the rows stay
    // exactly as they were.
    await send(who.admin, job)
    expect(await landed()).toEqual(rows)
  })
})

describe('special orders that have arrived', () => {
  // The part number is in lower case while the lines say `K7-5`, so an order has to find its line
  // regardless of case. The single day given serves both as approval and as arrival.
  const arrived = (qty: number, fulfilled_at: string, more: Row = {}) =>
    aRow(backend, 'rn_special_orders', {
      distributor_id,
      account_id: store.id,
      part_no: 'k7-5',
      qty,
      requested_by: who.rep.id,
      approved_at: fulfilled_at,
      fulfilled_at,
      ...more,
    })
  // Gives the carrying document of each order, in the order asked. On the way it checks that the
  // time of invoicing is set exactly when a document is.
  const carriers = async (...orders: Row[]) =>
    Promise.all(
      orders.map(async ({ id }) => {
        const [row] = await backend.sql('select invoice_id, invoiced_at from rn_special_orders where id = $1', [id])
        expect(row!.invoiced_at === null).toBe(row!.invoice_id === null)
        return row!.invoice_id
      }),
    )

  test('ride on a line of their part, oldest first, and count as arrived again when it goes', async () => {
    // Made before `early` although it arrived a day later, so the expected order can only come
    // from the day of arrival.
    const late = await arrived(5, '2026-02-03')
    const early = await arrived(20, '2026-02-02', { product_id: part.id })
    const last = await arrived(1, '2026-02-04')
    const other = await arrived(1, '2026-02-01', { part_no: 'Z9' })
    const waiting = await arrived(1, '2026-02-01', { fulfilled_at: null })
    const all = () => carriers(early, late, last, other, waiting)
    const document = await raise(who.rep)
    const line = {
      distributor_id,
      invoice_id: document.id,
      part_no: 'K7-5',
      product_id: part.id,
      qty: 12,
      unit_price: 10,
    }
    const written = await said(
      who.rep.client
        .from('rn_invoice_lines')
        .insert([line, { ...line, part_no: 'X', product_id: null }])
        .select(),
    )
    // An order rides while the older ones leave some of the line's quantity. With 12 on the line,
    // `early` rides although it asks for 20. `Z9` has no line, and `waiting` has not arrived.
    expect(await all()).toEqual([document.id, null, null, null, null])
    await changeLine(who.rep, written, { qty: 20 })
    expect(await all()).toEqual([document.id, null, null, null, null])
    // At 20 pieces `early` uses up the line; at 21 one piece is left, which is enough for `late`
    // to ride although it asks for 5. `last` needs more than 20 + 5, so it rides at 26.
    await changeLine(who.rep, written, { qty: 21 })
    expect(await all()).toEqual([document.id, document.id, null, null, null])
    await changeLine(who.rep, written, { qty: 0 })
    expect(await all()).toEqual([null, null, null, null, null])
    await changeLine(who.rep, written, { qty: 26 })
    expect(await all()).toEqual([document.id, document.id, document.id, null, null])
    await change(who.rep, document, { status: 'issued' })
    await change(who.rep, document, { status: 'void' })
    expect(await all()).toEqual([null, null, null, null, null])
  })

  test('pass to the call’s other document that has the part, whether the first is voided or deleted', async () => {
    const order = await arrived(3, '2026-02-02')
    // All three papers have a line of the part. The order stays with the first until that goes,
    // and then moves on step by step, in the end even to paper that is already issued.
    const [first, second, third] = [await paper('draft'), await paper('draft'), await paper('issued')]
    expect(await carriers(order)).toEqual([first.id])
    await remove(who.rep, first)
    expect(await carriers(order)).toEqual([second.id])
    // Here the document stays and only its lines go, which is enough for the order to leave it.
    await said(who.rep.client.from('rn_invoice_lines').delete().eq('invoice_id', second.id).select())
    expect(await carriers(order)).toEqual([third.id])
    await change(who.rep, third, { status: 'void' })
    expect(await carriers(order)).toEqual([null])
  })

  test('wait again where the call’s other document went out before they had arrived, or has brought all that it says', async () => {
    const gone = await paper('issued')
    const { qty } = (await backend.sql('select qty::float from rn_invoice_lines where invoice_id = $1', [gone.id]))[0]!
    // Arrives long after `gone` was issued, so those goods cannot have been on it.
    const late = await arrived(1, '2100-01-01')
    // One piece more than the 12 on the issued line, so that paper cannot have brought it in full.
    const left = await arrived(qty + 1, '2026-02-02')
    const next = await paper('draft')
    // Puts both orders on the new draft directly, so the starting point does not depend on how
    // they would have been assigned. Deleting the draft must then release them without handing
    // them to `gone`.
    await backend.sql('update rn_special_orders set invoice_id = $1 where id in ($2, $3)', [next.id, late.id, left.id])
    await remove(who.rep, next)
    expect(await carriers(late, left)).toEqual([null, null])
  })
})

describe('payments', () => {
  const pay = (login: Login, values: Row = {}) =>
    said(
      login.client
        .from('rn_payments')
        .insert({
          distributor_id,
          account_id: store.id,
          territory_id: north.id,
          method: 'check',
          amount: 120,
          received_on: '2026-03-02',
          week_ending: '2026-03-06',
          received_by: who.rep.id,
          ...values,
        })
        .select(),
    )
  const move = (login: Login, { id }: Row, values: Row) =>
    said(login.client.from('rn_payments').update(values).eq('id', id).select())
  const refused = 'A payment only moves from a void document to the one that replaces it.'

  test('move from a void document to the one that replaces it, and nowhere else', async () => {
    const [first, second] = [await paper('issued'), await paper('draft')]
    const elsewhere = await paper('draft', { visit_id: (await aCall(backend, store)).id })
    const payment = await pay(who.rep, { invoice_id: first.id })
    // Nothing to replace yet: the first document is still live, so its payment stays.
    expect(await move(who.rep, payment, { invoice_id: second.id })).toBe(refused)
    await change(who.rep, first, { status: 'void' })
    // The new document has to belong to the same call and must not be void itself.
    for (const { id } of [elsewhere, await paper('void')])
      expect(await move(who.rep, payment, { invoice_id: id })).toBe(refused)
    // The source is void by now, but changing the amount without moving the payment is still
    // refused.
    expect(await move(who.rep, payment, { amount: 1 })).toBe(refused)
    expect(await move(who.stranger, payment, { invoice_id: second.id })).toBeUndefined()
    const moved = { invoice_id: second.id, amount: 130, method: 'cash' }
    // Amount and method may be restated with the move. The day and week that are sent are ignored
    // and keep their first values, while the receiver becomes the login that moves the payment.
    expect(await move(who.mate, payment, { ...moved, received_on: '2026-04-01', week_ending: null })).toEqual({
      ...payment,
      ...moved,
      moved_from: first.id,
      received_by: who.mate.id,
    })
  })

  test('that were booked outlive every draft that they move to', async () => {
    const sold = await paper('signed')
    const payment = await pay(who.rep, { invoice_id: sold.id })
    await change(who.rep, sold, { status: 'void' })
    // Runs twice, so that the second move starts from a payment that has already come back once.
    for (const next of [await paper('draft'), await paper('draft')]) {
      expect(await move(who.rep, payment, { invoice_id: next.id })).toMatchObject({ invoice_id: next.id })
      await remove(who.rep, next)
      // Deleting a draft normally takes its payment along. This one was booked on signed paper, so
      // it returns to that document with its amount of 120 intact.
      expect(
        await backend.sql('select invoice_id, amount::float from rn_payments where id = $1', [payment.id]),
      ).toEqual([{ invoice_id: sold.id, amount: 120 }])
    }
  })

  test('are stated anew with paper that is signed anew, under their first id; sent as they stand they are no change', async () => {
    const document = await paper('draft')
    const payment = await pay(who.rep, { invoice_id: document.id, amount: 25 })
    // Sends the whole payment again under its own id, with a different day. The expected rows keep
    // the first day, so only the amount and the receiver can change.
    const pays = (amount: number, login = who.mate) =>
      said(
        login.client
          .from('rn_payments')
          .upsert({ ...payment, amount, received_on: '2026-03-03' })
          .select(),
      )
    // The person who states the payment anew is its receiver from then on (`received_by`).
    const stated = { ...payment, amount: 250, received_by: who.mate.id }
    // The same amount from the same person leaves the row untouched, although another day was sent
    // with it.
    expect(await pays(25, who.rep)).toEqual(payment)
    expect(await pays(250)).toEqual(stated)
    // Through an upsert the stranger gets a refusal in words, whereas a plain update simply finds
    // no row.
    expect(await pays(1, who.stranger)).toBe('That store is outside your reach.')
    await change(who.rep, document, { status: 'issued', ...INK })
    await change(who.rep, document, { signature: null })
    // The paper was signed but never submitted, and with its ink cleared the amount is open again.
    expect(await pays(260, who.rep)).toEqual({ ...stated, amount: 260, received_by: who.rep.id })
    expect(await pays(250)).toEqual(stated)
    await change(who.rep, document, { ...INK, signature: 'data:image/png;base64,BBBB' })
    await change(who.rep, document, { status: 'signed' })
    // An unchanged amount passes even on submitted paper and leaves `mate` as the receiver,
    // although the rep sent it.
    expect(await pays(250, who.rep)).toEqual(stated)
    expect(await pays(1)).toBe(refused)
    await change(who.rep, document, { signature: null })
    // Clearing the ink after the submit does not open the amount again, unlike the clearing before
    // it.
    expect(await pays(1)).toBe(refused)
  })

  test('go with a draft, stay when other paper is deleted, and are removed by an admin alone', async () => {
    const [draft, dead] = [await paper('draft'), await paper('void')]
    // One payment on a draft, one on void paper and one without any document.
    const [one, two, three] = [
      await pay(who.rep, { invoice_id: draft.id }),
      await pay(who.rep, { invoice_id: dead.id }),
      await pay(who.rep),
    ]
    await remove(who.rep, draft)
    await remove(who.admin, dead)
    const left = async () =>
      (await who.rep.client.from('rn_payments').select('id').eq('account_id', store.id).order('created_at')).data!.map(
        row => row.id,
      )
    expect(await left()).toEqual([two.id, three.id])
    // Asks for two payments, but the first has already gone with its draft, so the admin's answer
    // is the third.
    const remover = (login: Login) =>
      said(login.client.from('rn_payments').delete().in('id', [one.id, three.id]).select())
    // The entries are evaluated from left to right, so the remaining payments are read after both
    // attempts.
    expect([await remover(who.rep), (await remover(who.admin)).id, await left()]).toEqual([
      undefined,
      three.id,
      [two.id],
    ])
    expect(await pay(who.stranger)).toBe('That store is outside your reach.')
  })
})

describe('a delivery in other hands', () => {
  const hands = 'Your login may not change this on a delivery.'

  test('is pulled by whoever may, under its own login and by the database’s clock', async () => {
    const document = await paper('ordered')
    // The rep has no `pull_orders` grant and so matches no row, though the same document is open
    // to the rep in other ways. The picker does match, and is refused for naming somebody else.
    expect(await change(who.rep, document, { pulled_by: who.rep.id })).toBeUndefined()
    expect(await change(who.picker, document, { pulled_by: who.rep.id })).toBe(
      'This can only be recorded under your own login.',
    )
    const pulled = await change(who.picker, document, { pulled_by: who.picker.id, pulled_at: '2020-01-01' })
    // The sent time lies years back, so being within an hour of now proves it was replaced. The
    // wide margin leaves room for clocks that differ a little.
    expect(Date.now() - Date.parse(pulled.pulled_at)).toBeLessThan(3_600_000)
    // The driver holds the same grant and may take the pull back, even though the picker recorded
    // it. The time goes with the name.
    expect(await change(who.driver, document, { pulled_by: null })).toMatchObject({ pulled_by: null, pulled_at: null })
    expect(await change(who.picker, await paper('draft'), { pulled_by: who.picker.id })).toBeUndefined()
  })

  test('is signed and completed by its driver, who changes nothing else', async () => {
    const document = await paper('ordered')
    // The date is refused by itself here but accepted further down, together with the submit.
    for (const values of [{ notes: 'X' }, { status: 'void' }, { bill_to_name: 'X' }, { doc_date: '2026-03-03' }]) {
      expect(await change(who.driver, document, values)).toBe(hands)
    }
    expect(await change(who.picker, document, INK)).toBe(hands)
    // With the signature the driver may also record the PO and the printing, and none of this
    // changes the status. Clearing the signature again is refused.
    expect(await change(who.driver, document, { ...INK, customer_po: '7', printed_at: now() })).toMatchObject({
      ...INK,
      status: 'ordered',
    })
    expect(await change(who.driver, document, { signature: null })).toBe(hands)
    const handover = { status: 'signed', doc_date: '2026-03-05' }
    expect(await change(who.driver, document, handover)).toMatchObject({ ...handover, delivered_by: who.driver.id })
    expect(await remove(who.driver, await paper('ordered'))).toBeUndefined()
    // Issued paper is not a delivery from the warehouse, so the driver's update finds no row and
    // no refusal is given.
    expect(await change(who.driver, await paper('issued'), INK)).toBeUndefined()
  })

  test('goes out short, never long, and shows a driver no line whose price is kept from him', async () => {
    const document = await paper('ordered')
    const line = await aLine(document, { qty: 10 })
    const less = 'A short pick only goes down.'
    // The first short pick records what was asked for. From then on 10 is the ceiling: 11, a
    // negative quantity and a smaller `qty_asked` are refused, while going back up to 10 is
    // allowed.
    expect(await changeLine(who.picker, line, { qty: 6, qty_asked: 10, short_note: 'none left' })).toMatchObject({
      qty: 6,
      qty_asked: 10,
    })
    expect(await changeLine(who.driver, line, { qty: 11 })).toBe(less)
    expect(await changeLine(who.driver, line, { qty: -1 })).toBe(less)
    expect(await changeLine(who.driver, line, { qty: 5, qty_asked: 6 })).toBe(less)
    expect(await changeLine(who.driver, line, { qty: 10 })).toMatchObject({ qty: 10, qty_asked: 10 })
    expect(await changeLine(who.picker, line, { unit_price: 1 })).toBe(hands)
    expect(await said(who.picker.client.from('rn_invoice_lines').delete().eq('id', line.id).select())).toBeUndefined()
    await setting('drivers_see_prices = false')
    // With prices withheld the line is out of the driver's sight, so his update matches nothing;
    // the picker's goes through. Both are tried before the setting is restored.
    const [driver, picker] = [
      await changeLine(who.driver, line, { qty: 9 }),
      await changeLine(who.picker, line, { qty: 9 }),
    ]
    await setting('drivers_see_prices = true')
    expect([driver, picker.qty]).toEqual([undefined, 9])
  })

  test('counts as short on the call that ordered it until the order is stated anew', async () => {
    const document = await paper('ordered')
    const counted = await aRow(backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: call.id,
      part_no: 'K7',
      counted: 2,
      ordered: 10,
    })
    const line = await aLine(document, { qty: 10, visit_line_id: counted.id })
    // `delivered` is filled only when less went out than was ordered, so null stands for the full
    // ordered quantity.
    const wentOut = async () =>
      Number(
        (
          await backend.sql('select coalesce(delivered, ordered) as qty from rn_visit_lines where id = $1', [
            counted.id,
          ])
        )[0]!.qty,
      )
    const pick = async () => {
      await changeLine(who.picker, line, { qty: 6, qty_asked: 10 })
      expect(await wentOut()).toBe(6)
    }
    await pick()
    // Taking back `qty_asked` together with the full quantity turns the short pick into a new
    // order, and the call counts 10 again.
    await changeLine(who.rep, line, { qty: 10, qty_asked: null, short_note: null })
    expect(await wentOut()).toBe(10)

    // The second way back: the short delivery is voided and new paper brings the whole quantity
    // for the same counted line.
    await pick()
    await change(who.rep, document, { status: 'void' })
    await aLine(await paper('draft'), { qty: 10, visit_line_id: counted.id })
    expect(await wentOut()).toBe(10)
  })

  test('what was picked short is reckoned over all deliveries of its call', async () => {
    const line = { distributor_id, visit_id: call.id, part_no: 'K7', ordered: 8 }
    const { id: visit_line_id } = await aRow(backend, 'rn_visit_lines', line)
    const delivered = async () =>
      (await backend.sql('select delivered::float from rn_visit_lines where id = $1', [visit_line_id]))[0]!.delivered
    // This delivery brings 4 of 6 and the next one 2 of 2, which makes 6 of the 8 ordered. Picking
    // the second down to 1 gives 4 + 1 = 5.
    await aLine(await paper('ordered'), { qty: 4, qty_asked: 6, visit_line_id })
    const second = await aLine(await paper('ordered'), { qty: 2, visit_line_id })
    expect(await delivered()).toBe(6)
    await changeLine(who.picker, second, { qty: 1, qty_asked: 2 })
    expect(await delivered()).toBe(5)
  })

  test('new paper tells its call, line by line, what it brings short and what it brings whole', async () => {
    const document = await paper('ordered')
    const parts = ['short', 'short before', 'whole']
    // The middle part already has a short count of 4 from before, which the new paper has to
    // remove because it brings the full 10.
    const counted = await Promise.all(
      parts.map((part_no, i) =>
        aRow(backend, 'rn_visit_lines', {
          distributor_id,
          visit_id: call.id,
          part_no,
          ordered: 10,
          ...(i === 1 && { delivered: 4 }),
        }),
      ),
    )
    // One statement writes all three lines, so the call's lines must be updated for each of them
    // and not just for one. `qty_asked` stays null where the case has no match, which marks a line
    // brought whole.
    await backend.sql(
      `insert into rn_invoice_lines (distributor_id, invoice_id, part_no, visit_line_id, qty, qty_asked)
      select distributor_id, $1, part_no, id, case part_no when 'short' then 6 else 10 end, case part_no when 'short' then 10 end
      from rn_visit_lines where id = any ($2)`,
      [document.id, counted.map(({ id }) => id)],
    )
    expect(
      await backend.sql('select part_no, delivered::float from rn_visit_lines where id = any ($1) order by part_no', [
        counted.map(({ id }) => id),
      ]),
    ).toEqual([
      { part_no: 'short', delivered: 6 },
      { part_no: 'short before', delivered: null },
      { part_no: 'whole', delivered: null },
    ])
  })

  test('who reads which documents, and their lines with them', async () => {
    const ids = {
      draft: await paper('draft'),
      ordered: await paper('ordered'),
      signed: await paper('signed'),
      void: await paper('void'),
    }
    // An `advisor` tied to the very store the paper is for. `who.store` belongs to a different
    // store in the same territory and is expected to see nothing.
    const shopper = await backend.login({ role: 'advisor', distributor_id, dealer_id: store.id })
    // Heads and lines are asked for separately and must agree, so that no login can read lines of
    // a document hidden from it, nor a head without its lines.
    const seen = async (login: Login) => {
      const list = Object.values(ids).map(row => row.id)
      const heads = (await documents(login).select('id').in('id', list)).data!.map(row => row.id)
      const lines = (await login.client.from('rn_invoice_lines').select('invoice_id').in('invoice_id', list)).data!.map(
        row => row.invoice_id,
      )
      expect(new Set(lines)).toEqual(new Set(heads))
      return Object.entries(ids)
        .filter(([, row]) => heads.includes(row.id))
        .map(([name]) => name)
    }
    const all = Object.keys(ids)
    expect(
      await Promise.all([who.admin, who.rep, who.stranger, who.picker, who.driver, shopper, who.store].map(seen)),
    ).toEqual([all, all, [], ['ordered'], ['ordered'], ['signed'], []])
  })
})

describe('totals', () => {
  test('halves of a cent go up, below zero too, and slips have no prices', async () => {
    const summary = (document: Row) =>
      said(
        who.rep.client
          .from('rn_invoice_summary')
          .select(
            'account_name, invoice_total, billed_total, cost_total, incentive_total, units, line_count, unpriced_lines',
          )
          .eq('id', document.id),
      )
    const credit = await aDocument(backend, store, { kind: 'credit' })
    // -0.5 at 0.25 is -0.125, which goes up to -0.12 and not away from zero to -0.13. In the same
    // way -1.5 at 10.01 is -15.015 and becomes -15.01.
    await aLine(credit, { qty: -0.5, unit_price: 0.25, unit_incentive: 0.1 })
    await aLine(credit, { qty: -1.5, unit_price: 10.01 })
    // Without a price the net and the total amount stay null and do not turn into zero, while the
    // incentive of -2 still counts.
    await aLine(credit, { qty: -1, unit_price: null, unit_incentive: 2 })
    const lines = await backend.sql(
      `select net_amount::float, incentive_amount::float, amount::float
      from rn_invoice_lines where invoice_id = $1 order by qty desc`,
      [credit.id],
    )
    expect(lines).toEqual([
      { net_amount: -0.12, incentive_amount: -0.05, amount: -0.17 },
      { net_amount: null, incentive_amount: -2, amount: null },
      { net_amount: -15.01, incentive_amount: 0, amount: -15.01 },
    ])
    // The total is -0.17 - 15.01 = -15.18, built from the rounded lines, and the cost without
    // incentives is -0.12 - 15.01 = -15.13. The unpriced line adds nothing to either, but it
    // counts in the units and the incentives.
    expect(await summary(credit)).toEqual({
      account_name: store.name,
      invoice_total: -15.18,
      billed_total: -15.18,
      cost_total: -15.13,
      incentive_total: -2.05,
      units: -3,
      line_count: 3,
      unpriced_lines: 1,
    })
    // The line on this slip does have a price of 10, yet the totals are null and not 120. The
    // units are still counted.
    expect(await summary(await paper('draft', { kind: 'oem' }))).toMatchObject({
      invoice_total: null,
      cost_total: null,
      units: 12,
    })
    // Asking the summary for `product_kind` must fail with an error that names the column,
    // although the documents themselves have one.
    expect(await said(who.rep.client.from('rn_invoice_summary').select('product_kind'))).toContain('product_kind')
  })

  test('the letterhead is the distributor’s, for everybody but its stores', async () => {
    // No filter is given, so the rows that come back show what each login can see on its own: one
    // row for the rep and the driver, none for the store.
    const letterhead = async (login: Login) =>
      (await login.client.from('rn_letterhead').select('distributor_id, invoice_template')).data
    expect(await Promise.all([who.rep, who.driver, who.store].map(letterhead))).toEqual([
      [{ distributor_id, invoice_template: 'classic' }],
      [{ distributor_id, invoice_template: 'classic' }],
      [],
    ])
  })
})
