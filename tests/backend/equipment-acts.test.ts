// An act on machines writes their rows, their paper and the stock together, and only once, even if it is sent twice.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, aWarehouse, whileUncommitted, type Row } from './make.ts'

let backend: TestBackend
let distributor: Row
let north: Row
let south: Row
let van: Row
let warehouse: Row
let store: Row
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
// Each test gets a distributor of its own. Queries that filter by its id therefore see no rows of
// other tests, although all of them share one database.
beforeEach(async () => {
  distributor = await aDistributor(backend)
  north = await aTerritory(backend, distributor.id, { name: 'North' })
  south = await aTerritory(backend, distributor.id, { name: 'South' })
  van = await aVan(backend, north)
  warehouse = await aWarehouse(backend, distributor.id)
  store = await aStore(backend, north, { name: 'Alder Ford' })
  rep = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: north.id })
  // The state is written with blanks and in small letters on purpose. Agreements and receipts have
  // to show it as `CO`, and the wording below has to be found by it.
  await add('rn_account_settings', { account_id: store.id, state: ' co ', address: '1 Main St', account_no: '410' })
  await add('rn_equipment_terms', { jurisdiction: 'CO', title: 'Loan', body: 'Clause one.' })
})

/**
 * `values` is spread last, so a test can put in another distributor.
 */
const add = (table: string, values: Row) => aRow(backend, table, { distributor_id: distributor.id, ...values })
/**
 * The caller chooses the id, which is how a request that is sent again can name the same machine.
 * Part and serial numbers repeat between machines, so only the id tells two of them apart.
 */
const machine = (part_no = '937', values: Row = {}) => ({
  id: randomUUID(),
  part_no,
  serial_no: 'S1',
  cost: 500,
  ...values,
})

/**
 * The default for `by` is read at each call, so it is the login that `beforeEach` made for the
 * current test. The client returns database errors instead of throwing them; here they become
 * exceptions, with the details after a slash if there are any. `toThrow` looks for a part of the
 * text, so tests can name the message alone.
 */
async function act(name: string, given: Row, by = rep): Promise<Row> {
  const { data, error } = await by.client.rpc(name, given)
  if (error) throw new Error([error.message, error.details].filter(Boolean).join(' / '))
  return data
}
/** Calls a function twice. The second time, it has to answer the same and leave everything as it was. */
async function twice(name: string, given: Row): Promise<Row> {
  const answer = await act(name, given)
  // Taken between the two calls: whatever differs afterwards was written by the repeat.
  const before = await books()
  expect(await act(name, given)).toEqual(answer)
  expect(await books()).toEqual(before)
  return answer
}
/**
 * Without `p_from` the machines count as standing at the store already, and no stock moves. Tests
 * that want a movement name a van or the warehouse in `given`.
 */
const place = (machines: Row[], given: Row = {}) => ({ p_account: store.id, p_machines: machines, ...given })
/**
 * The day is fixed, and the calls that undo a return name the same day in `p_seen`. A test that
 * passes another `p_on` replaces it.
 */
const back = (machines: Row[], given: Row = {}) => ({
  p_account: store.id,
  p_machines: machines,
  p_on: '2026-10-09',
  ...given,
})

/** Each movement, with what its document says. */
const ledger = () =>
  backend.sql<{ line: string }>(
    `select concat_ws(' | ', l.name, trim_scale(m.qty), m.reason, d.notes, m.note) as line
     from rn_stock_moves m join rn_stock_docs d on d.id = m.stock_doc_id join rn_stock_locations l on l.id = m.location_id
     where m.distributor_id = $1 order by m.created_at, m.part_no`,
    [distributor.id],
  )
/**
 * The parts are location, quantity, reason, the document's notes and the movement's note, so
 * `split(' | ')[1]` is the quantity. `trim_scale` drops zeros at the end of the fraction, so that
 * a quantity reads `-1`.
 */
const lines = async () => (await ledger()).map(({ line }) => line)
/**
 * Both queries are sorted, so two snapshots differ only if rows do. A refused or repeated act has
 * to leave this value equal.
 */
const books = async () => [
  await ledger(),
  await backend.sql('select * from rn_account_equipment where distributor_id = $1 order by id', [distributor.id]),
]

test('a machine goes out, comes back, did not come back, and was never there', async () => {
  const placed = machine()
  // `toMatchObject` ignores extra fields but wants arrays of the same length, so `changed: []` and
  // a single entry in `stock` are exact statements here and in the tests below.
  const out = await twice('rn_equipment_place', place([placed], { p_from: van.id }))
  expect(out).toMatchObject({
    machines: [{ ...placed, account_id: store.id, territory_id: north.id, agreement_id: null }],
    changed: [],
    stock: [{ kind: 'territory', name: 'North' }],
  })
  expect(await twice('rn_equipment_collect', back([placed]))).toMatchObject({
    machines: [{ removed_on: '2026-10-09' }],
    stock: [{ name: 'North' }],
  })
  // `p_seen` is the return day that the caller had on the screen. In the repeat the machine has no
  // return day any more, and the answer must still be the same.
  const undo = { p_account: store.id, p_machine: placed.id, p_seen: '2026-10-09' }
  expect(await twice('rn_equipment_undo', undo)).toMatchObject({
    machines: [{ removed_on: null }],
    stock: [{ name: 'North' }],
  })
  const gone = await twice('rn_equipment_delete', { p_account: store.id, p_machine: placed.id })
  expect(gone).toMatchObject({ machines: [], stock: [{ name: 'North' }] })
  // Eight calls leave four movements, as each act is sent twice. The van's balance runs -1, 0, -1,
  // 0, so after the deletion it holds what it held at the start.
  expect(await lines()).toEqual([
    'North | -1 | placement | Placed at Alder Ford: 937 | placed at Alder Ford · S1',
    'North | 1 | return | Returned from Alder Ford: 937 | Returned from Alder Ford · S1',
    'North | -1 | placement | Return undone at Alder Ford: 937 | placed at Alder Ford · S1',
    'North | 1 | return | Deleted from Alder Ford — never placed: 937 | deleted from Alder Ford — stock put back',
  ])
})

test('what was there already, or is the shop’s own, takes nothing out of stock', async () => {
  const old = machine('940')
  // The shop owns this machine. Collecting it is answered under `changed` and brings nothing onto
  // the van, unlike `old`, which is only lent.
  const own = machine('941', { ownership: 'owned', cost: null, sold_price: 90 })
  for (const one of [old, own]) expect(await act('rn_equipment_place', place([one]))).toMatchObject({ stock: [] })
  const owned = await act('rn_equipment_collect', back([own]))
  expect(owned).toMatchObject({ changed: [own.id], stock: [] })
  expect(await lines()).toEqual([])

  // `old` was at the store already. When it is taken back, it comes onto the van all the same, and undoing that takes it off again.
  await act('rn_equipment_collect', back([old]))
  await act('rn_equipment_undo', { p_account: store.id, p_machine: old.id, p_seen: '2026-10-09' })
  // Only the return and its undoing are in the ledger, because the placement named no source.
  expect((await lines()).map(line => line.split(' | ')[1])).toEqual(['1', '-1'])
  // The movements of `old` add up to 0, so the deletion puts nothing back. In the test before, the
  // undone return had left -1, and the deletion did put one back.
  expect(await act('rn_equipment_delete', { p_account: store.id, p_machine: old.id })).toMatchObject({ stock: [] })
})

test('machines come back onto the van that lent them, also after their store has moved; without a van onto none', async () => {
  // `theirs` is placed while the store belongs to North, `ours` after it has moved to South. Only
  // North has a van, so the two returns must end differently although the same person makes both.
  const [theirs, ours] = [machine('937'), machine('940')]
  await act('rn_equipment_place', place([theirs]))
  await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id })
  // The source is the warehouse, but the return doesn't go back there. What counts is the
  // territory at the time of placing, and South has no van.
  await act('rn_equipment_place', place([ours], { p_from: warehouse.id }), admin)
  const heir = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: south.id })
  expect(await act('rn_equipment_collect', back([theirs]), heir)).toMatchObject({ stock: [{ name: 'North' }] })
  const none = await act('rn_equipment_collect', back([ours]), heir)
  expect(none.stock).toEqual([])
  // The return of this machine moved no stock, so undoing it doesn't either.
  const undo = { p_account: store.id, p_machine: ours.id, p_seen: '2026-10-09' }
  expect(await act('rn_equipment_undo', undo, heir)).toMatchObject({ stock: [] })
  // The first movement is `ours` leaving the warehouse, the second is `theirs` coming back. The
  // return of `ours` and its undoing leave no line.
  expect((await lines()).map(line => line.split(' | ').slice(0, 2).join())).toEqual(['Warehouse,-1', 'North,1'])
})

test('a machine whose territory is gone comes back onto the van that serves its store now', async () => {
  const east = await aTerritory(backend, distributor.id)
  await aVan(backend, east)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [east.id, store.id])
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id })
  const there = machine()
  // The admin places it because the store is in the new territory at this moment, while `rep`
  // serves North.
  await act('rn_equipment_place', place([there]), admin)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [north.id, store.id])
  // A delete that row policies hide gives no error, just an empty list. The one returned row
  // proves that the territory is really gone before the machine comes back.
  expect((await admin.client.from('territories').delete().eq('id', east.id).select('id')).data).toHaveLength(1)
  expect(await act('rn_equipment_collect', back([there]))).toMatchObject({ stock: [{ name: 'North' }] })
})

test('an agreement has its wording, its party and all of its machines, or does not exist', async () => {
  const old = machine('900')
  await act('rn_equipment_place', place([old]))
  const agreement = { id: randomUUID(), agreement_date: '2026-10-09' }
  // Two machines are new and one joins from the store's floor, all under one agreement. Only the
  // new ones leave the van.
  const given = place([machine('937', { placed_on: '2026-10-09' }), machine('940', { placed_on: '2026-10-09' })], {
    p_from: van.id,
    p_agreement: agreement,
    p_joining: [old.id],
  })
  const raised = await twice('rn_equipment_place', given)
  expect(raised.agreements).toMatchObject([
    {
      ...agreement,
      jurisdiction: 'CO',
      terms_title: 'Loan',
      terms_body: 'Clause one.',
      bill_to_name: 'Alder Ford',
      bill_to_address: '1 Main St',
      bill_to_city: null,
      bill_to_state: 'CO',
      customer_no: '410',
      status: 'draft',
    },
  ])
  // Two new machines and the one that joined make three, each with the same agreement.
  expect(raised.machines.map((one: Row) => one.agreement_id)).toEqual([agreement.id, agreement.id, agreement.id])
  // Both movements carry the same notes with both part numbers. The joined machine adds no line,
  // since it was at the store before.
  expect(await lines()).toEqual([
    'North | -1 | placement | Placed at Alder Ford: 937, 940 | placed at Alder Ford · S1',
    'North | -1 | placement | Placed at Alder Ford: 937, 940 | placed at Alder Ford · S1',
  ])

  // If a ticked machine is on another agreement by now, nothing of the request is written.
  const before = await books()
  // `old` is on the first agreement since the call above, so a second agreement that asks for it
  // must fail as a whole, including the new machine sent along.
  const again = { p_agreement: { ...agreement, id: randomUUID() }, p_joining: [old.id], p_from: van.id }
  expect(await act('rn_equipment_place', place([machine()], again))).toMatchObject({ changed: [old.id] })
  await backend.sql('update rn_equipment_terms set active = false where distributor_id = $1', [distributor.id])
  // `p_joining` is emptied so that the missing wording is the only reason left for a refusal.
  await expect(act('rn_equipment_place', place([machine()], { ...again, p_joining: [] }))).rejects.toThrow(
    'No CO agreement wording yet. A distributor admin sets it on Home, under Equipment.',
  )
  // Covers both attempts: neither new machine may have left a row or a movement.
  expect(await books()).toEqual(before)
})

test('a receipt says how each machine came back', async () => {
  const [whole, worn] = [machine('937'), machine('940')]
  await act('rn_equipment_place', place([whole, worn], { p_from: van.id }))
  const found = [
    { id: whole.id, returned_condition: 'good', fittings_complete: null },
    { id: worn.id, returned_condition: 'needs_work', fittings_complete: false, fittings_missing: 'hose' },
  ]
  const receipt = randomUUID()
  // The repeat carries the same receipt id, so it has to find the first receipt instead of adding
  // another.
  const collected = await twice('rn_equipment_collect', back(found, { p_receipt: receipt }))
  expect(collected).toMatchObject({
    receipts: [{ id: receipt, return_date: '2026-10-09', collected_by: rep.id, bill_to_state: 'CO' }],
    machines: found.map(one => ({ ...one, return_id: receipt, removed_on: '2026-10-09' })),
    stock: [{ name: 'North' }],
  })
  // A colleague has collected this machine already.
  const late = await act('rn_equipment_collect', back([found[0]!], { p_receipt: randomUUID() }))
  // The late caller gets the receipt that exists, not the one asked for. As the array must have
  // one entry, this also shows that no second receipt was made.
  expect(late).toMatchObject({ changed: [whole.id], receipts: [{ id: receipt }] })
})

test('somebody signs for the machines that were shown, once, and the paper keeps them', async () => {
  const placed = machine()
  const paper = randomUUID()
  // What the signer had on the screen. It is compared with what is on the paper now, so a stale
  // view can't be signed.
  const shown = { id: placed.id, part_no: '937', cost: 500 }
  const raise = { p_from: van.id, p_agreement: { id: paper, agreement_date: '2026-10-09' } }
  await act('rn_equipment_place', place([placed], raise))
  const ink = { signature: 'data:image/png;base64,AA==', signed_name: 'Sam', signed_at: '2026-10-09T18:00:00.123Z' }
  const sign = (given: Row) => act('rn_equipment_sign', { p_paper: paper, p_seen: [shown], p_ink: ink, ...given })

  // Three views that don't match the paper: no machine, the right machine at 400 instead of 500,
  // and one machine too many. Each is answered with `signed: false` rather than an error, and the
  // paper stays without a signature.
  for (const p_seen of [[], [{ ...shown, cost: 400 }], [shown, { ...shown, id: randomUUID() }]])
    expect(await sign({ p_seen })).toMatchObject({ signed: false, agreements: [{ signature: null }] })
  expect(await sign({})).toMatchObject({ signed: true, agreements: [{ status: 'signed', signed_name: 'Sam' }] })
  // The same signature again counts as a repeat and is confirmed. Another name on the signed paper
  // is refused, and Sam's stays.
  expect(await sign({})).toMatchObject({ signed: true })
  expect(await sign({ p_ink: { ...ink, signed_name: 'Kim' } })).toMatchObject({
    signed: false,
    agreements: [{ signed_name: 'Sam' }],
  })
  const stranger = await backend.login({
    role: 'fieldhand',
    distributor_id: distributor.id,
    territory_id: south.id,
  })
  // Outside the caller's territory, signing answers null while deleting raises an error, so
  // callers have to handle both.
  expect(await act('rn_equipment_sign', { p_paper: paper, p_seen: [shown], p_ink: ink }, stranger)).toBeNull()
  await expect(act('rn_equipment_delete', { p_account: store.id, p_machine: placed.id }, stranger)).rejects.toThrow(
    'That store is outside your reach.',
  )

  await expect(act('rn_equipment_delete', { p_account: store.id, p_machine: placed.id })).rejects.toThrow(
    'This machine is on a signed agreement and stays on it.',
  )
  expect(await lines()).toHaveLength(1)

  // The receipt is signed. If the machine's return is undone, the machine can come back on the same receipt or on another one. The signed receipt
  // still lists it (`undone`).
  const receipt = randomUUID()
  const found = { id: placed.id, returned_condition: 'good' }
  await act('rn_equipment_collect', back([found], { p_receipt: receipt }))
  expect(await act('rn_equipment_sign', { p_paper: receipt, p_seen: [found], p_ink: ink })).toMatchObject({
    signed: true,
    receipts: [{ signed_name: 'Sam' }],
  })
  await act('rn_equipment_undo', { p_account: store.id, p_machine: placed.id, p_seen: '2026-10-09' })
  // No receipt is named here, and the machine still goes back onto the signed one, because undoing
  // the return didn't take it off that paper.
  expect(await act('rn_equipment_collect', back([found]))).toMatchObject({ machines: [{ return_id: receipt }] })
  await act('rn_equipment_undo', { p_account: store.id, p_machine: placed.id, p_seen: '2026-10-09' })
  const next = randomUUID()
  const worn = { id: placed.id, returned_condition: 'needs_work' }
  // The machine now reads `needs_work` on the new receipt, while `undone` on the signed one keeps
  // `good`, the condition that was signed for.
  expect(await act('rn_equipment_collect', back([worn], { p_receipt: next, p_on: '2026-10-10' }))).toMatchObject({
    machines: [{ ...worn, return_id: next }],
    receipts: [
      { id: next, undone: [] },
      { id: receipt, signed_name: 'Sam', undone: [found] },
    ],
  })
  // Written straight to the table, past the functions. The refusal shows that the rule also holds
  // for a plain update.
  const { error } = await rep.client.from('rn_account_equipment').update({ return_id: receipt }).eq('id', placed.id)
  expect(error?.message).toBe('This paper is signed already, so no machine can join it.')
})

test('paper that was printed keeps what it listed, and nobody signs for nothing', async () => {
  const [kept, slip] = [machine('937', { placed_on: '2026-10-09' }), machine('940')]
  const [printed, draft] = [randomUUID(), randomUUID()]
  for (const [id, one] of [
    [printed, kept],
    [draft, slip],
  ] as const)
    await act('rn_equipment_place', place([one], { p_agreement: { id, agreement_date: '2026-10-09' } }))
  // Printing is a plain update by the rep, not an act. From then on the paper has to keep its
  // machines even without a signature.
  const print = (table: string, id: string) =>
    rep.client.from(table).update({ status: 'issued', printed_at: '2026-10-09T18:00:00Z' }).eq('id', id).select('id')
  await print('rn_equipment_agreements', printed)
  const remove = (one: Row) => act('rn_equipment_delete', { p_account: store.id, p_machine: one.id })
  await expect(remove(kept)).rejects.toThrow('This machine is on a printed agreement and stays on it.')
  // This agreement is still a draft, so its machine may be deleted. That leaves the paper empty
  // for the next check.
  await remove(slip)
  const sign = (p_paper: string, p_seen: Row[]) =>
    act('rn_equipment_sign', { p_paper, p_seen, p_ink: { signed_on_paper: true, signed_name: 'Sam' } })
  // The empty view does match the empty paper, so comparing the two isn't enough; a paper without
  // machines is refused by a rule of its own.
  await expect(sign(draft, [])).rejects.toThrow('No machine is left on this paper, so there is nothing to sign for.')

  const collect = (p_receipt: string | null, p_on = '2026-10-09') =>
    act('rn_equipment_collect', back([{ id: kept.id, returned_condition: 'good' }], { p_receipt, p_on }))
  // The machine went out on the 9th, so the 8th is one day too early. A return on the day of
  // placing is allowed, as the calls below show.
  await expect(collect(randomUUID(), '2026-10-08')).rejects.toThrow(
    "937 went out on 2026-10-09, so it can't have come back before.",
  )
  const undo = () => act('rn_equipment_undo', { p_account: store.id, p_machine: kept.id, p_seen: '2026-10-09' })
  const [first, second, third] = [randomUUID(), randomUUID(), randomUUID()]
  await collect(first)
  // The first receipt was neither printed nor signed, so undoing the return takes the machine off
  // it. After printing, the same act leaves `return_id` in place.
  expect(await undo()).toMatchObject({ machines: [{ return_id: null }] })
  await collect(second)
  await print('rn_equipment_returns', second)
  expect(await undo()).toMatchObject({ machines: [{ return_id: second }] })
  // The machine is listed on this receipt but is back at the store, so a signature would confirm a
  // return that no longer holds.
  await expect(sign(second, [{ id: kept.id }])).rejects.toThrow(
    '937 stands at the store again. Collect it on another receipt first.',
  )
  // Collecting on a third receipt frees the machine from the printed one, which goes on listing it
  // under `undone`.
  const { receipts } = await collect(third)
  expect(receipts.find(({ id }: Row) => id === second)).toMatchObject({ undone: [{ id: kept.id }] })
})

test('an agreement that is signed late, printed before or not, is for what is still there', async () => {
  const [here, home] = [machine('937'), machine('940')]
  const paper = randomUUID()
  await act('rn_equipment_place', place([here, home], { p_agreement: { id: paper, agreement_date: '2026-10-09' } }))
  const printed = { status: 'issued', printed_at: '2026-10-09T18:00:00Z' }
  await rep.client.from('rn_equipment_agreements').update(printed).eq('id', paper).throwOnError()
  await act('rn_equipment_collect', back([{ id: home.id, returned_condition: 'good' }], { p_receipt: randomUUID() }))
  const day = '2026-10-09'
  const period = { p_territory: north.id, p_from: day, p_to: day, p_since: day, p_end: day }
  const onTheSheet = async () => (await act('rn_checkin_sheet', period)).machines.map(({ part_no }: Row) => part_no)
  expect(await onTheSheet()).toEqual(['937'])
  const p_ink = { signed_on_paper: true, signed_name: 'Sam', signed_at: '2026-10-09T18:00:00Z' }
  const sign = (...seen: Row[]) =>
    act('rn_equipment_sign', { p_paper: paper, p_seen: seen.map(({ id }) => ({ id })), p_ink })
  // `home` has left already, so a view that still shows both machines doesn't fit, although the
  // printed paper lists both.
  expect(await sign(here, home)).toMatchObject({ signed: false })
  // The second turn is the repeat. The signature takes `home` off the agreement, and the same
  // request afterwards has to give the same answer.
  for (let turn = 0; turn < 2; turn++)
    expect(await sign(here)).toMatchObject({
      signed: true,
      machines: [
        { id: here.id, agreement_id: paper },
        { id: home.id, agreement_id: null },
      ],
    })
  // A machine that is taken back after the signature stays on the agreement.
  await act('rn_equipment_collect', back([{ id: here.id, returned_condition: 'good' }]))
  expect(await sign(here)).toMatchObject({ machines: [{ id: here.id, agreement_id: paper }, {}] })
  // The machine was collected on the day of the sheet, after the signature, and the sheet still
  // lists it.
  expect(await onTheSheet()).toEqual(['937'])
})

test('a machine does not go while somebody signs for it, nor the other way round', async () => {
  // The colleague serves the same territory, so a refusal below can't come from a store out of
  // reach.
  const mate = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: north.id })
  const raise = async () => {
    const [placed, paper] = [machine(), randomUUID()]
    await act('rn_equipment_place', place([placed], { p_agreement: { id: paper, agreement_date: '2026-10-09' } }))
    return { p_machine: placed.id, p_paper: paper, p_seen: [{ id: placed.id }] }
  }
  const ink = { signed_on_paper: true, signed_name: 'Sam' }
  const first = await raise()
  // The deletion is sent while the signature isn't committed yet. If it went by the state before
  // the signature, it would take the machine off a signed paper; it has to go by what the first
  // request leaves behind.
  const { error } = await whileUncommitted(
    backend,
    rep,
    'select rn_equipment_sign($1, $2, $3)',
    [first.p_paper, JSON.stringify(first.p_seen), ink],
    () => mate.client.rpc('rn_equipment_delete', { p_account: store.id, p_machine: first.p_machine }),
  )
  expect(error?.message).toBe('This machine is on a signed agreement and stays on it.')

  const second = await raise()
  const signed = await whileUncommitted(
    backend,
    rep,
    'select rn_equipment_delete($1, $2)',
    [store.id, second.p_machine],
    () => act('rn_equipment_sign', { p_paper: second.p_paper, p_seen: second.p_seen, p_ink: ink }, mate),
  )
  // The other order: the machine that was shown is gone once the deletion counts, so the view no
  // longer fits and nothing is signed.
  expect(signed).toMatchObject({ signed: false })
})

test('no machine goes out on a day to come, and one with such a day on file comes back all the same', async () => {
  const machine = { id: randomUUID(), part_no: '937', placed_on: '2062-01-05' }
  await expect(act('rn_equipment_place', place([machine]))).rejects.toThrow('That day is still to come.')
  // Puts the row in directly, because the act has just refused such a day.
  const { id } = await aRow(backend, 'rn_account_equipment', {
    ...machine,
    distributor_id: distributor.id,
    account_id: store.id,
  })
  // The return on 2026-10-09 lies before the day of placing in 2062. The rule that a machine can't
  // come back before it went out must not trap such a row.
  const { machines } = await act('rn_equipment_collect', back([{ id }]))
  expect(machines.find((one: Row) => one.id === id)).toMatchObject({ removed_on: '2026-10-09' })
})

test('two who take back one machine at once bring it back once', async () => {
  const placed = machine()
  await act('rn_equipment_place', place([placed], { p_from: van.id }))
  // Two receipt ids make these two separate requests, not one that is repeated.
  const both = await Promise.all(
    [randomUUID(), randomUUID()].map(p_receipt =>
      act('rn_equipment_collect', back([{ id: placed.id, returned_condition: 'good' }], { p_receipt })),
    ),
  )
  // Between them the two answers name the machine once under `changed`: one caller brought it
  // back, the other learns that it was done.
  expect(both.flatMap(({ changed }) => changed)).toEqual([placed.id])
  expect(await lines()).toHaveLength(2)
  // The caller who came second must not leave an empty receipt. A `select` without columns still
  // gives one row per match.
  expect(await backend.sql('select from rn_equipment_returns where account_id = $1', [store.id])).toHaveLength(1)
})

test('the ledger says where each machine is, whatever several people do to them at once', async () => {
  const mate = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: north.id })
  // Just four machines for 120 calls, so that the callers keep meeting at the same ones.
  const placed = Array.from({ length: 4 }, () => machine())
  const any = () => placed[Math.floor(Math.random() * placed.length)]!
  const one = () => ({ p_account: store.id, p_machine: any().id })
  const acts = [
    () => ['rn_equipment_place', place([any()], { p_from: van.id })],
    () => ['rn_equipment_collect', back([any()])],
    () => ['rn_equipment_collect', back([any()], { p_receipt: randomUUID() })],
    () => ['rn_equipment_undo', { ...one(), p_seen: '2026-10-09' }],
    () => ['rn_equipment_delete', one()],
  ] as (() => [string, Row])[]
  // Thirty turns of four calls at once, each with an act drawn from the five. `act` throws on an
  // error, so an act that finds its machine in another state than it needs must answer and not
  // fail.
  for (let turn = 0; turn < 30; turn++)
    await Promise.all([rep, mate, rep, mate].map(by => act(...acts[(turn + Math.floor(Math.random() * 5)) % 5]!(), by)))
  // A machine that is out must add up to -1 and one that is back to 0. For a machine without
  // movements the sum is null, which `is distinct from` counts as wrong, where `<>` would let it
  // pass.
  const wrong = await backend.sql(
    `select e.id from rn_account_equipment e left join rn_stock_moves m on m.equipment_id = e.id
     where e.distributor_id = $1 group by e.id having sum(m.qty) is distinct from case when e.removed_on is null then -1 else 0 end`,
    [distributor.id],
  )
  expect(wrong).toEqual([])
  // Guards against a run in which hardly anything happened and the check above had nothing to
  // find.
  expect((await lines()).length).toBeGreaterThan(10)
})

test('a machine comes back in its turn, also after the clock was set back', async () => {
  const placed = machine()
  await act('rn_equipment_place', place([placed], { p_from: van.id }))
  // Moves the placement an hour ahead, so the return is written with an earlier time. Going by
  // time alone, the placement would still look like the latest movement.
  await backend.sql(`update rn_stock_moves set created_at = now() + interval '1 hour' where equipment_id = $1`, [
    placed.id,
  ])
  expect(await act('rn_equipment_collect', back([placed]))).toMatchObject({ changed: [], stock: [{ name: 'North' }] })
  const undone = { p_account: store.id, p_machine: placed.id, p_seen: '2026-10-09' }
  expect(await act('rn_equipment_undo', undone)).toMatchObject({ changed: [], stock: [{ name: 'North' }] })
})

test('a wording gives way to the next in one act, and to no other than the one that was seen', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id })
  const [{ id: first }] = (await backend.sql('select id from rn_equipment_terms where distributor_id = $1', [
    distributor.id,
  ])) as [Row]
  const wording = { id: randomUUID(), jurisdiction: 'CO', code: 'F2', title: 'Loan', body: '  Clause two.\n' }
  const put = (p_wording: Row, p_seen: string | null, by = admin) => act('rn_equipment_word', { p_wording, p_seen }, by)
  expect(await put(wording, first)).toBe(true)
  // The same wording id again is a repeat and is confirmed, although `first` no longer stands.
  // With a new id the same `p_seen` is out of date and gets false.
  expect(await put(wording, first)).toBe(true)
  expect(await put({ ...wording, id: randomUUID() }, first)).toBe(false)
  await expect(put({ ...wording, id: randomUUID(), jurisdiction: 'UT' }, null, rep)).rejects.toThrow(
    'Only a distributor admin sets the wording of the loan agreement.',
  )
  const stands = await backend.sql(
    'select body, active from rn_equipment_terms where distributor_id = $1 order by active',
    [distributor.id],
  )
  // False sorts before true, so the replaced wording comes first. It is kept, and the new text
  // keeps its blanks and line end as given.
  expect(stands).toEqual([
    { body: 'Clause one.', active: false },
    { body: wording.body, active: true },
  ])

  // Each call makes a new id, so the two requests below are rivals and not a repeat.
  const utah = () => ({ ...wording, id: randomUUID(), jurisdiction: 'UT' })
  const press = 'select rn_equipment_word($1, null)'
  // Both saw no wording for UT, which the null says. Only one may set it, so the second gets false
  // once the first counts.
  expect(await whileUncommitted(backend, admin, press, [utah()], () => put(utah(), null))).toBe(false)
})

test('nobody takes a machine off paper that was signed for it, an admin neither', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id })
  const [placed, paper] = [machine(), randomUUID()]
  await act('rn_equipment_place', place([placed], { p_agreement: { id: paper, agreement_date: '2026-10-09' } }))
  const ink = { signature: 'data:image/png;base64,AA==', signed_name: 'Sam' }
  await act('rn_equipment_sign', { p_paper: paper, p_seen: [{ id: placed.id }], p_ink: ink })
  // Both logins can reach the store, so the signature alone is what stops them.
  for (const by of [rep, admin])
    await expect(act('rn_equipment_delete', { p_account: store.id, p_machine: placed.id }, by)).rejects.toThrow(
      'This machine is on a signed agreement and stays on it.',
    )
})

test('a machine that was deleted while its answer was lost, and came again, can be deleted again', async () => {
  const placed = machine()
  // Both turns use the same machine id. The second placement arrives after the deletion and is
  // carried out like a new one.
  for (const _ of ['sent', 'sent again']) {
    await act('rn_equipment_place', place([placed], { p_from: van.id }))
    expect(await act('rn_equipment_delete', { p_account: store.id, p_machine: placed.id })).toMatchObject({
      machines: [],
      stock: [{ name: 'North' }],
    })
  }
  // Each placement needs its own counterpart. If the second deletion took the first one's +1 for
  // its own, the van would end at -1 instead of 0.
  expect((await lines()).map(line => line.split(' | ')[1])).toEqual(['-1', '1', '-1', '1'])
})
