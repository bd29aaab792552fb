/*
 * Checks the rules the database keeps for machines lent to stores, for their agreements and return
 * receipts, for the agreement wording per state and for who reads a machine's price. The
 * distributor, its two territories and two logins are made once and shared, while each test gets a
 * new store in the north. Rows go in through a login's client, which is subject to that role's
 * reach, or through aRow and backend.sql, which prepare and inspect. A refusal shows either as an
 * error with an exact message or as an empty result without error, and the tests tell the two
 * apart.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let mine: Row
let north: Row
let south: Row
/**
 * Replaced before each test, so rows can be found by its id without meeting those of earlier
 * tests.
 */
let store: Row
let admin: Login
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  // The order matters: the territories need the distributor's id, and the rep's login needs the id
  // of the north territory.
  mine = await aDistributor(backend)
  north = await aTerritory(backend, mine.id)
  south = await aTerritory(backend, mine.id)
  admin = await backend.login({ role: 'admin', distributor_id: mine.id })
  // The rep is bound to the north. Stores made in the south therefore serve below as stores out of
  // this login's reach.
  rep = await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: north.id })
})
beforeEach(async () => {
  store = await aStore(backend, north)
})
// If testBackend fails, backend is still undefined here, and the optional call keeps a second
// error from covering the first.
afterAll(() => backend?.stop())

/**
 * Reads mine and store when it is called, so it works only after the hooks have run. The given
 * values are spread last and win over the defaults, which is how tests put in another agreement or
 * price.
 */
const machine = (values: Row = {}): Row => ({
  distributor_id: mine.id,
  account_id: store.id,
  part_no: 'EX-1',
  ...values,
})
const wording = { terms_title: 'Loan', terms_body: 'Clause one.' }
/**
 * The wording is copied onto the agreement itself, so the tests can change terms_body on this one
 * row.
 */
const agreement = (values: Row = {}): Row => ({
  distributor_id: mine.id,
  account_id: store.id,
  jurisdiction: 'CO',
  agreement_date: '2026-03-04',
  ...wording,
  ...values,
})
const receipt = (values: Row = {}): Row => ({
  distributor_id: mine.id,
  account_id: store.id,
  return_date: '2026-03-04',
  ...values,
})
/**
 * Holds the signer and the status but no ink. A test adds either a signature image or
 * signed_on_paper to make it a signing.
 */
const signer = { signed_name: 'Sam', signed_title: 'Chief', signed_at: '2026-03-04T18:00:00Z', status: 'signed' }

test('a machine remembers the store and the territory it went to; its movements outlive it', async () => {
  // All three values are sent in order to be overruled: the insert takes name and territory from
  // the store, and the invoice ends up null.
  const typed = { account_name: 'typed', territory_id: south.id, invoice_id: (await aDocument(backend, store)).id }
  const placed = await rep.client.from('rn_account_equipment').insert(machine(typed)).select().single()
  expect(placed.data).toMatchObject({
    account_name: store.name,
    territory_id: north.id,
    invoice_id: null,
    ownership: 'loaned',
    fittings_complete: null,
  })
  const van = await aRow(backend, 'rn_stock_locations', {
    distributor_id: mine.id,
    kind: 'warehouse',
    name: 'Warehouse',
  })
  // The stock move points at the machine through equipment_id, which lets the deletion below show
  // what becomes of such a reference.
  const move = await aRow(backend, 'rn_stock_moves', {
    distributor_id: mine.id,
    location_id: van.id,
    part_no: 'EX-1',
    qty: -1,
    reason: 'placement',
    equipment_id: placed.data.id,
  })
  // A delete that reaches no row gives an empty list and no error, so the returned id is what
  // proves that the rep's delete worked.
  expect(
    (await rep.client.from('rn_account_equipment').delete().eq('id', placed.data.id).select('id')).data,
  ).toHaveLength(1)
  // The move is still there with its link set to null. If deletion cascaded, this list would be
  // empty and the stock history would lose a piece.
  expect(await backend.sql('select equipment_id from rn_stock_moves where id = $1', [move.id])).toEqual([
    { equipment_id: null },
  ])
})

test('a machine stays what it is and where it was placed', async () => {
  const placed = await aRow(
    backend,
    'rn_account_equipment',
    machine({ account_name: store.name, territory_id: north.id }),
  )
  const other = await aStore(backend, north)
  // Four of these columns are fixed once a machine is placed and one, serial_no, is free. They are
  // sent in one update to show that the fixed ones don't block the free one.
  const typed = {
    part_no: 'EX-2',
    territory_id: south.id,
    account_id: other.id,
    account_name: 'typed',
    serial_no: 'S1',
  }
  // The fixed columns keep their old values without an error, unlike signed paper, which answers
  // such an attempt with a message.
  expect(
    (await rep.client.from('rn_account_equipment').update(typed).eq('id', placed.id).select().single()).data,
  ).toMatchObject({
    part_no: 'EX-1',
    territory_id: north.id,
    account_id: store.id,
    account_name: store.name,
    serial_no: 'S1',
  })
})

test('signing: ink is written once, clearing it is recorded, and the next signing starts from the same name', async () => {
  // Both kinds of paper go through the same steps, so a rule that holds for one table and not for
  // the other fails here with the table's name in the message.
  for (const [table, row] of [
    ['rn_equipment_agreements', agreement()],
    ['rn_equipment_returns', receipt()],
  ] as const) {
    const {
      data: { id },
    } = await rep.client.from(table).insert(row).select().single()
    // With maybeSingle an update that reaches no row gives null data instead of an error, so an
    // error seen below comes from the rule under test.
    const update = (values: Row) => rep.client.from(table).update(values).eq('id', id).select().maybeSingle()
    // The count of clearings is not the client's to set: 7 is sent, and 0 is stored because
    // nothing has been cleared yet.
    const signing = { ...signer, signature: 'data:image/png;base64,AA==', signature_clears: 7 }
    expect((await update(signing)).data).toMatchObject({
      status: 'signed',
      signature_clears: 0,
    })

    const other = {
      signature: 'data:image/png;base64,BB==',
      signed_on_paper: true,
      signed_name: 'Kim',
      signed_at: '2026-03-05T18:00:00Z',
    }
    // The two tables name their date differently, and the date has to be among the columns that
    // are tried below.
    const date = table === 'rn_equipment_returns' ? 'return_date' : 'agreement_date'
    // Each column is sent in an update of its own. Sent together, one refused column would be
    // enough to refuse them all, and an unprotected one would go unnoticed.
    for (const [column, value] of Object.entries({
      ...other,
      status: 'void',
      bill_to_name: 'Else',
      [date]: '2026-03-05',
    }))
      expect((await update({ [column]: value })).error?.message, `${table} ${column}`).toBe(
        'This document is already signed. Clear the signature first, then sign again.',
      )

    // Clearing takes away both forms of ink, the image and the paper mark. The null for the name
    // and the 7 for the count are sent along to show that they are not taken over.
    const cleared = await update({ signature: null, signed_on_paper: false, signed_name: null, signature_clears: 7 })
    // The status falls back to issued and the time goes, but name and title stay for the next
    // signing. The count rises from 0 to 1, and the row records who cleared it and when.
    expect(cleared.data).toMatchObject({
      status: 'issued',
      signed_at: null,
      signed_name: 'Sam',
      signed_title: 'Chief',
      signature_clears: 1,
      signature_cleared_by: rep.id,
      signature_cleared_at: expect.any(String),
    })
    // The null after the spread removes the image from other, so this second signing rests on
    // signed_on_paper alone. The count stays 1, since signing isn't clearing.
    expect((await update({ ...other, signature: null, status: 'signed' })).data).toMatchObject({
      status: 'signed',
      signed_name: 'Kim',
      signature_clears: 1,
    })
  }
})

test('an agreement is corrected while a draft and keeps its wording and party once issued', async () => {
  const {
    data: { id },
  } = await rep.client.from('rn_equipment_agreements').insert(agreement()).select().single()
  const update = (values: Row) =>
    rep.client.from('rn_equipment_agreements').update(values).eq('id', id).select().maybeSingle()
  // Still a draft, so the party can be corrected. The same column with the same value is sent
  // again at the end, after issue.
  expect((await update({ bill_to_name: 'Main Street' })).data.bill_to_name).toBe('Main Street')
  // The filter on draft makes this a claim that can succeed once: the first call changes the
  // status, so the second finds no draft and returns no row, without an error.
  const print = () =>
    rep.client
      .from('rn_equipment_agreements')
      .update({ status: 'issued', printed_at: '2026-03-04T17:00:00Z' })
      .eq('id', id)
      .eq('status', 'draft')
      .select('id')
  expect((await print()).data).toHaveLength(1)
  expect((await print()).data).toHaveLength(0)
  // Going back to draft is refused along with the rest, otherwise the wording could be opened
  // again by way of the status.
  for (const late of [
    { terms_body: 'Clause two.' },
    { bill_to_city: 'Provo' },
    { jurisdiction: 'UT' },
    { status: 'draft' },
  ])
    expect((await update(late)).error?.message).toBe(
      'This agreement has been issued: its wording and its party can no longer change.',
    )
  // Sending the stored name again passes, because what counts is whether a value differs and not
  // whether the column is in the update. A form can thus send its whole row.
  expect((await update({ bill_to_name: 'Main Street', updated_at: '2026-03-04T17:00:00Z' })).error).toBeNull()
})

test('no machine joins paper that is signed', async () => {
  const {
    data: { id },
  } = await rep.client.from('rn_account_equipment').insert(machine()).select().single()
  // Signed by hand on paper, without an image. That counts as ink just as an image does.
  const signed = { ...signer, signed_on_paper: true }
  const papers = {
    agreement_id: (await aRow(backend, 'rn_equipment_agreements', agreement(signed))).id,
    return_id: (await aRow(backend, 'rn_equipment_returns', receipt(signed))).id,
  }
  for (const [column, paper] of Object.entries(papers)) {
    // A machine can come to a paper in two ways, by an update of one that exists and by an insert
    // that names the paper at once. Both have to be closed.
    const joins = [
      rep.client
        .from('rn_account_equipment')
        .update({ [column]: paper })
        .eq('id', id)
        .select(),
      rep.client
        .from('rn_account_equipment')
        .insert(machine({ [column]: paper }))
        .select(),
    ]
    for (const { error } of await Promise.all(joins))
      expect(error?.message).toBe('This paper is signed already, so no machine can join it.')
  }
})

test('a machine stays on its agreement as soon as that carries ink', async () => {
  const { data: paper } = await rep.client.from('rn_equipment_agreements').insert(agreement()).select().single()
  const {
    data: { id },
  } = await rep.client
    .from('rn_account_equipment')
    .insert(machine({ agreement_id: paper.id }))
    .select()
    .single()
  const update = (values: Row) => rep.client.from('rn_account_equipment').update(values).eq('id', id).select().single()
  // Without ink a machine may leave its agreement and come back, which shows that the refusal
  // below is due to the signing.
  expect((await update({ agreement_id: null })).data.agreement_id).toBeNull()
  await update({ agreement_id: paper.id })
  await rep.client
    .from('rn_equipment_agreements')
    .update({ ...signer, signed_on_paper: true })
    .eq('id', paper.id)
  expect((await update({ agreement_id: null })).error?.message).toBe(
    'This machine is on a signed agreement and stays on it.',
  )
  // The unchanged agreement_id is accepted and the removal date is stored. A machine on signed
  // paper can still be recorded as taken back.
  expect((await update({ agreement_id: paper.id, removed_on: '2026-04-01' })).data.removed_on).toBe('2026-04-01')
})

test('what was signed for stays as it is, whatever is tried', async () => {
  // The figures the signature is given for. They are put back near the end, so they have to be the
  // same values in both places.
  const price = { cost: 1200, placed_on: '2026-03-04' }
  const { data: paper } = await rep.client.from('rn_equipment_agreements').insert(agreement()).select().single()
  const placed = await aRow(backend, 'rn_account_equipment', machine({ ...price, agreement_id: paper.id }))
  const sign = (values: Row) =>
    rep.client.from('rn_equipment_agreements').update(values).eq('id', paper.id).select().maybeSingle()
  const update = (values: Row) =>
    rep.client.from('rn_account_equipment').update(values).eq('id', placed.id).select().single()
  const ink = { signature: 'data:image/png;base64,AA==', signed_name: 'Sam' }
  // The agreement is signed, though its status still says draft.
  expect((await sign(ink)).data).toMatchObject({ status: 'draft' })

  // The figures are locked by the ink itself. A rule that looked at the status would let these
  // through, as it is still draft.
  for (const figure of [{ cost: 1 }, { placed_on: '2020-01-01' }, { ownership: 'owned' }])
    expect((await update(figure)).error?.message).toBe(
      'This machine is on a signed agreement, so its figures can no longer change.',
    )
  // The rep may delete a machine that isn't on signed paper, so here the refusal is an error and
  // not an empty result.
  const left = await rep.client.from('rn_account_equipment').delete().eq('id', placed.id).select('id')
  expect(left.error?.message).toBe('This machine is on a signed agreement and stays on it.')
  // These describe the machine's return, not what was signed for, and stay open after the
  // signature.
  const back = { serial_no: 'S1', removed_on: '2026-04-01', returned_condition: 'good' }
  expect((await update(back)).data).toMatchObject({ ...back, ...price })

  // The wording can't be changed under the signature, nor while the signature is cleared and the same image put back.
  const issued = 'This agreement has been issued: its wording and its party can no longer change.'
  expect((await sign({ terms_body: 'Clause two.' })).error?.message).toBe(issued)
  // Clearing and rewording in one update is refused too, so the wording can't slip through
  // together with the removal of the ink.
  expect((await sign({ signature: null, terms_body: 'Clause two.' })).error?.message).toBe(issued)
  // Clearing moves the status from draft to issued, and that keeps the wording locked although
  // there is no signature any more.
  expect((await sign({ signature: null })).data).toMatchObject({ status: 'issued', signature_clears: 1 })
  expect((await sign({ terms_body: 'Clause two.' })).error?.message).toBe(issued)
  expect((await sign({ status: 'signed' })).error?.message).toBe('Nobody has signed this document yet.')
  // With the ink gone the figures are open again, so the cost can go from 1200 to 1. The next step
  // shows what this does to the old signature.
  expect((await update({ cost: 1 })).data).toMatchObject({ cost: 1 })
  // The same image is refused while the cost is 1, because it was given when the cost was 1200.
  // Once the figures are back it is accepted.
  expect((await sign(ink)).error?.message).toBe(
    'This signature was given for other machines. It has to be signed again.',
  )
  expect((await update(price)).data).toMatchObject(price)
  expect((await sign(ink)).data).toMatchObject(ink)
})

test("a machine hangs on its own store's paper, and paper stays with its machines", async () => {
  const other = await aStore(backend, north)
  const away = await aStore(backend, south)
  const theirs = 'This paper is for machines at another store.'
  for (const [column, table, row] of [
    ['agreement_id', 'rn_equipment_agreements', agreement()],
    ['return_id', 'rn_equipment_returns', receipt()],
  ] as const) {
    // One store is within the rep's reach and one is not. Both give the same message, so the check
    // also works for paper that the rep can't see.
    for (const place of [other, away]) {
      const paper = await aRow(backend, table, { ...row, account_id: place.id })
      const joined = await rep.client.from('rn_account_equipment').insert(machine({ [column]: paper.id }))
      expect(joined.error?.message, `${column} ${place.id === away.id ? 'out of reach' : ''}`).toBe(theirs)
    }
    const own = await aRow(backend, table, row)
    await aRow(backend, 'rn_account_equipment', machine({ [column]: own.id }))
    // The rule holds from the other side as well: paper with a machine on it can't be moved to a
    // store where that machine isn't.
    const moved = await rep.client.from(table).update({ account_id: other.id }).eq('id', own.id)
    expect(moved.error?.message, table).toBe(theirs)
  }
})

test('what a machine cost is read at every store, whatever lists its territory carries', async () => {
  const make = (table: string, values: Row) => aRow(backend, table, { distributor_id: mine.id, ...values })
  const [machines, others, carried] = [
    await make('rn_price_lists', { name: 'Machines' }),
    await make('rn_price_lists', { name: 'Others' }),
    await make('rn_price_lists', { name: 'Carried' }),
  ]
  // The north carries a list without any prices, so whatever the rep reads below can't come from
  // the territory's lists.
  await make('rn_territory_price_lists', { territory_id: north.id, price_list_id: carried.id })
  // This setting names the list that holds the prices of machines, and it opens those prices to
  // the rep.
  await make('rn_distributor_settings', { equipment_price_list_id: machines.id })
  const priced = []
  // Four prices arise, in a fixed order: equipment on Machines, equipment on Others, product on
  // Machines, product on Others. The first is the one that should be readable, hence priced[0].
  for (const kind of ['equipment', 'product']) {
    const { id: product_id } = await make('rn_products', { part_no: `P ${kind}`, kind })
    for (const { id: price_list_id } of [machines, others])
      priced.push(
        await make('rn_price_list_items', { price_list_id, product_id, effective_from: '1900-01-01', price: 9 }),
      )
  }
  const read = async ({ client }: Login) => (await client.from('rn_price_list_items').select('id')).data
  // Both conditions are needed, the kind and the list. A product on the machines list stays
  // hidden, and so does equipment on another list.
  expect(await read(rep)).toEqual([{ id: priced[0]!.id }])
  expect(await read(await backend.login({ role: 'driver', distributor_id: mine.id }))).toEqual([])
})

test('reps delete machines, admins paper as well, and machines and signed paper outlive their store', async () => {
  const tables = ['rn_account_equipment', 'rn_equipment_returns', 'rn_equipment_agreements']
  const inked = { signed_on_paper: true }
  // Rows and tables are paired by position, so the two lists have to keep the same order.
  for (const [i, row] of [machine(), receipt(inked), agreement(inked)].entries()) await aRow(backend, tables[i]!, row)
  // Counts what each table lets the login delete. A zero means that no row was reached, while an
  // error would show as undefined.
  const gone = ({ client }: Login) =>
    Promise.all(
      tables.map(
        async table => (await client.from(table).delete().eq('account_id', store.id).select('id')).data?.length,
      ),
    )
  expect(await gone(rep)).toEqual([1, 0, 0])
  // The rep has just deleted the first machine, so another is needed to see what happens when the
  // store goes.
  await aRow(backend, 'rn_account_equipment', machine())
  await backend.sql('delete from accounts where id = $1', [store.id])
  expect((await rep.client.from('rn_account_equipment').select().eq('account_id', store.id)).data).toEqual([])
  // The row keeps the id of the deleted store, and the name stored on it still tells where the
  // machine went. The admin can go on working with it.
  const left = await admin.client
    .from('rn_account_equipment')
    .update({ removed_on: '2026-04-01' })
    .eq('account_id', store.id)
    .select('account_name')
  expect(left.data).toEqual([{ account_name: store.name }])
  expect(await gone(admin)).toEqual([1, 1, 1])
})

test('a login reaches the machines and the paper of its own stores only', async () => {
  const elsewhere = await aStore(backend, south)
  const foreign = await aDistributor(backend)
  const rows = {
    rn_account_equipment: machine(),
    rn_equipment_returns: receipt(),
    rn_equipment_agreements: agreement(),
  }
  for (const [table, row] of Object.entries(rows)) {
    const theirs = await aRow(backend, table, { ...row, account_id: elsewhere.id })
    // Each login fails for another reason: the wrong territory, the wrong distributor, a role
    // without access, and a manager whose dealer_id is the id of this very store.
    for (const { client } of [
      rep,
      await backend.login({ role: 'admin', distributor_id: foreign.id }),
      await backend.login({ role: 'driver', distributor_id: mine.id }),
      await backend.login({ role: 'manager', distributor_id: mine.id, dealer_id: elsewhere.id }),
    ]) {
      expect((await client.from(table).select().eq('id', theirs.id)).data).toEqual([])
      // Reading and changing find nothing and give no error, while an insert is refused in words,
      // because there is no existing row to leave out.
      expect(await client.from(table).update({ updated_at: '2026-01-01' }).eq('id', theirs.id).select()).toMatchObject({
        data: [],
        error: null,
      })
      expect((await client.from(table).insert({ ...row, account_id: elsewhere.id })).error?.message).toBe(
        'That store is outside your reach.',
      )
    }
  }
  // One of the two names is the rep's own and the other is the admin's. A single foreign name is
  // enough for the refusal.
  const named = await rep.client
    .from('rn_equipment_returns')
    .insert(receipt({ collected_by: rep.id, created_by: admin.id }))
  expect(named.error?.message).toBe('This can only be recorded under your own login.')
})

test('one wording a state is in force, written by admins, kept sign by sign', async () => {
  // The state is given in lower case with blanks around it and is stored as CO. The body has
  // blanks and empty lines at its ends, which have to survive unchanged.
  const state = (values: Row = {}) => ({
    distributor_id: mine.id,
    jurisdiction: ' co ',
    title: 'Loan',
    body: '\n  FIRST.\n\n',
    ...values,
  })
  const terms = (login: Login) => login.client.from('rn_equipment_terms')
  const first = await terms(admin).insert(state()).select().single()
  expect(first.data).toMatchObject({ jurisdiction: 'CO', body: '\n  FIRST.\n\n', active: true })
  // The first wording is still active, so a second for the same state breaks the unique rule. Once
  // the first is inactive the same insert goes through.
  expect((await terms(admin).insert(state())).error?.message).toMatch(/duplicate/)
  await terms(admin).update({ active: false }).eq('id', first.data.id)
  expect((await terms(admin).insert(state({ body: 'Second.' }))).error).toBeNull()
  expect((await terms(rep).select('body').eq('jurisdiction', 'CO').eq('active', true).maybeSingle()).data).toEqual({
    body: 'Second.',
  })
  expect((await terms(rep).insert(state({ jurisdiction: 'UT' }))).error?.message).toBe(
    'Only a distributor admin sets the wording of the loan agreement.',
  )
  // A rep's update reaches no row and gives no error, unlike the insert above, which is refused
  // with a message.
  expect((await terms(rep).update({ title: 'x' }).eq('jurisdiction', 'CO').select()).data).toEqual([])
})
