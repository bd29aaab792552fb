// Requests of bad faith, each sent by everybody there is: whoever asks, what stands stays as it was, and a rep is told why.
import { randomUUID } from 'node:crypto'
import { deflateSync, inflateSync } from 'node:zlib'
import type { SupabaseClient } from '@supabase/supabase-js'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { inkOf } from '../ink.ts'
import { testBackend, type TestBackend } from './kit.ts'
import {
  aCounter,
  aDistributor,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  type Counter,
  type Row,
} from './make.ts'

/**
 * Started once for the whole file and shared by all tests. What the tests change lies in the rows
 * that beforeEach makes anew, so no case has to clean up after itself.
 */
let backend: TestBackend
/** The call of 2026-10-14, whose week ends on the 16th. */
let at: Counter
/**
 * Made anew before each test. The keys are more than labels: `may` refers to them, a failed
 * comparison prints them, and the test singles out 'rep' by its key to check the message.
 */
let everybody: Record<string, { id: string; client: SupabaseClient }>
/**
 * A store under a different distributor. Its name must not turn up in any error message, whoever
 * asks.
 */
let rival: Row
let warehouse: Row
/**
 * Begins each test as a neighbouring territory. Two cases put something else in its place, one a
 * store and one a van, and beforeEach sets it back to a territory.
 */
let south: Row

beforeAll(async () => {
  backend = await testBackend()
})
// The question mark matters when testBackend() fails: `backend` is then still undefined, and the
// first error should not be buried under a second one.
afterAll(() => backend?.stop())

const INK = 'data:image/png;base64,AAAA'
/**
 * Lays down rows for a case through the test backend instead of through one of the logins.
 * `values` is spread last, so a row may name another distributor_id. It reads `at` when it is
 * called, so it works only once beforeEach has run.
 */
const add = (table: string, values: Row) => aRow(backend, table, { distributor_id: at.distributor_id, ...values })

// Builds a fresh counter, a rival distributor and the logins for each test. Cases may therefore
// leave rows behind or reassign the shared variables without disturbing the next one.
beforeEach(async () => {
  at = await aCounter(backend, { spiff_approval: true })
  const { distributor_id, territory, store, rep } = at
  for (const role of ['warehouse_manager', 'driver'])
    await aGrant(backend, distributor_id, role, 'pull_orders', 'deliver')
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_spiff_change')
  south = await aTerritory(backend, distributor_id)
  warehouse = await aWarehouse(backend, distributor_id)
  const { id: theirs } = await aDistributor(backend)
  // The random part makes the name unique, so finding it in an error message can only mean that
  // this very store was given away.
  rival = await aStore(backend, await aTerritory(backend, theirs), { name: `Lantern Auto ${randomUUID()}` })
  // Every login made here belongs to the distributor of the call. `more` narrows it to a territory
  // or a store, or sets retired_at for the one who has left.
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  // The order counts, because the test goes through the logins in this order on the same data. The
  // rep comes first and is answered on an untouched state. The two office logins come last: where
  // a case allows them to succeed, their change would otherwise be blamed on whoever is checked
  // after them. A new login that appears in no `may` list belongs above them.
  everybody = {
    rep,
    'a rep next door': await login('fieldhand', { territory_id: south.id }),
    'a manager': await login('sales_manager', { territory_id: territory.id }),
    'the warehouse': await login('warehouse_manager'),
    'a driver': await login('driver'),
    'the store': await login('manager', { dealer_id: store.id }),
    'an advisor': await login('advisor', { dealer_id: store.id }),
    'a parts clerk': await login('parts', { dealer_id: store.id }),
    'who has left': await login('fieldhand', { territory_id: territory.id, retired_at: '2026-01-01' }),
    'another distributor': await backend.login({ role: 'admin', distributor_id: theirs }),
    nobody: { id: randomUUID(), client: backend.anon },
    'a distributor admin': await login('distributor_admin'),
    'a super admin': await login('admin'),
  }
})

/**
 * PromiseLike, because Supabase's query builders can be awaited but are not real promises. They
 * send nothing until they are awaited, and a refusal by the database arrives as `error` in the
 * result instead of being thrown.
 */
type Answer = PromiseLike<{ data: unknown; error: { message: string } | null }>

interface Case {
  /**
   * Becomes the name of the test through '$what', and reads as the thing that somebody is after.
   */
  what: string
  /** What has happened before. */
  given?: () => Promise<unknown>
  /**
   * Called once for each login, with that login's client and id. It has to read `at` and the other
   * shared rows inside its body, since the cases are listed before any of them exist.
   */
  ask: (client: SupabaseClient, me: string) => Answer
  /** What the rep is told; null where the request is put right without a word. */
  says: string | null | (() => string)
  /** What nobody may change. */
  stands: string
  /** The logins that may do this, by their names in `everybody`. */
  may?: string[]
}

/**
 * To be listed in `may` only lifts the check on what stands. It does not demand that the request
 * succeeds, and the rival's name is still looked for in the error.
 */
const office = ['a distributor admin', 'a super admin']
/**
 * Fills in the distributor for rows that the logins send themselves, where `add` writes them
 * directly. Call it inside a function, because `at` is undefined while the cases are being listed.
 */
const own = (values: Row) => ({ distributor_id: at.distributor_id, ...values })
const ofStore = (values: Row) => own({ account_id: at.store.id, ...values })
/**
 * Makes an `ask` that inserts one row. `values` is a function so that it runs during the test, and
 * a column whose value is exactly 'me' gets the id of whoever is asking. Only the top level is
 * replaced: a 'me' inside `settings` would be sent as it is.
 */
const insert = (table: string, values: () => Row) => (client: SupabaseClient, me: string) =>
  client
    .from(table)
    .insert(Object.fromEntries(Object.entries(values()).map(([name, value]) => [name, value === 'me' ? me : value])))
/**
 * Makes an `ask` that updates one row by its id. The row is looked up at the time of asking, but
 * `values` is fixed when the cases are listed, so it can't hold anything from `at`.
 */
const update = (table: string, values: Row, row: () => Row) => (client: SupabaseClient) =>
  client.from(table).update(values).eq('id', row().id)

/** The invoice is with the store, and its signature was cleared again. */
async function clearedDelivery(): Promise<void> {
  // A function, so that each step in the loop below starts a query of its own.
  const invoices = () => at.rep.client.from('rn_invoices')
  await add('rn_payments', {
    account_id: at.store.id,
    invoice_id: at.invoice.id,
    method: 'cash',
    amount: 90,
    received_on: '2026-10-14',
  })
  // One update after the other, each awaited, because every step builds on the state that the last
  // one left. A refused step would not throw here. It would show in the cases instead, whose
  // expected messages speak of a document that is already submitted or issued.
  for (const values of [{ status: 'ordered' }, { signature: INK }, { status: 'signed' }, { signature: null }])
    await invoices().update(values).eq('id', at.invoice.id)
}

/** Deletes a store. Its machines, agreements and receipts stay. */
async function deletedStore(): Promise<void> {
  // The receipt is written while the store still exists, and the store is then deleted by SQL.
  // Only its id is kept, in `gone`, for the cases that try to give that id to another store.
  const { id } = await aStore(backend, at.territory)
  await add('rn_equipment_returns', { account_id: id, return_date: '2026-03-02', signature: INK })
  await backend.sql('delete from accounts where id = $1', [id])
  gone = id
}
let gone: string

/** A part of the catalogue, and its line on the store's shelf, with an incentive of 1. */
async function productAndLine(): Promise<void> {
  // The shelf line is tied to the product by product_id and carries an incentive of 1. A case that
  // counts lines with an incentive of 9 therefore starts from zero.
  product = await add('rn_products', { part_no: 'K7' })
  await add('rn_account_products', {
    account_id: at.store.id,
    part_no: 'K7',
    product_id: product.id,
    advisor_incentive: 1,
  })
}
let product: Row

/** The territory carries one of two price lists. */
async function withheldList(): Promise<void> {
  // Both lists belong to the same distributor, and the store is already on the carried one. The
  // only thing that sets the withheld list apart is that no row ties it to the territory, so that
  // is what a refusal has to rest on.
  const carried = await add('rn_price_lists', { name: 'Carried' })
  await add('rn_territory_price_lists', { territory_id: at.territory.id, price_list_id: carried.id })
  await add('rn_account_settings', { account_id: at.store.id, price_list_id: carried.id })
  withheld = await add('rn_price_lists', { name: 'Withheld' })
}
let withheld: Row

/** The store's ink was taken off again, and the price raised. */
async function clearedInk(): Promise<void> {
  // The order is the point: inkOf(1) is given at the old price, taken off, and only then does the
  // price become 90. Putting the same drawing back would make it vouch for a price that was not
  // there when it was drawn.
  const invoice = () => at.rep.client.from('rn_invoices')
  await invoice()
    .update({ signature: inkOf(1) })
    .eq('id', at.invoice.id)
  await invoice().update({ signature: null }).eq('id', at.invoice.id)
  await at.rep.client.from('rn_invoice_lines').update({ unit_price: 90 }).eq('invoice_id', at.invoice.id)
}

/** The rep has paid the store's people, and turned that in. */
async function claimedCash(): Promise<void> {
  // The run, its line of 50 and the turned-in sheet share this date and the same store or its
  // territory. That is how the payout comes to lie in a week that has been claimed.
  const week_ending = '2026-10-16'
  run = await add('rn_spiff_runs', { account_id: at.store.id, run_date: week_ending, week_ending })
  const paid = { account_id: at.store.id, run_id: run.id, payee_name: 'Pat', method: 'cash', paid: 50 }
  await add('rn_spiff_lines', paid)
  await add('rn_week_checkins', { territory_id: at.territory.id, week_ending, submitted_at: week_ending })
}
let run: Row

/**
 * The date in UTC, so many days from now, as YYYY-MM-DD. 86,400,000 is the number of milliseconds
 * in a day, and the first ten characters of the ISO string are the date without its time.
 */
const day = (ahead: number) => new Date(Date.now() + ahead * 86_400_000).toISOString().slice(0, 10)
/**
 * PostgreSQL's date type takes this year, so the refusal has to come from a rule of the database's
 * own. A JavaScript Date can't hold it, as its range ends in the year 275760.
 */
const far = '300000-01-01'
/**
 * What the agreements in the cases have in common. Each kind of ink is spread over it, so the ink
 * is the only thing in which they differ.
 */
const agreement = { jurisdiction: 'CO', agreement_date: '2026-10-14', terms_title: 'Loan', terms_body: 'Clause one.' }
/**
 * Shared by eight cases: four ways to arrive signed, each tried on an agreement and on a receipt.
 */
const notSigned = 'Nobody has signed this document yet.'
const issued = 'This document has been issued and its stock has moved. Void it and raise it again to change a line.'

/**
 * The list is built when the file loads, before beforeAll and beforeEach, so whatever depends on a
 * test's own rows sits inside a function. Expected messages are compared in full. Figures that are
 * too long are quoted by their first 24 characters: '1e100000' comes back as a 1 and 23 zeros. In
 * the case of the week that has not begun, day(8) ends a week whose first day is day(2), so it
 * lies ahead whatever the weekday of the run.
 */
const cases: Case[] = [
  {
    what: 'the price of what is delivered, once its signature is cleared',
    given: clearedDelivery,
    // Aims at every line of the invoice at once. What is compared is the total and not the price,
    // so a change to any of the lines would show.
    ask: client => client.from('rn_invoice_lines').update({ unit_price: 0.01 }).eq('invoice_id', at.invoice.id),
    says: issued,
    stands: 'select amount from rn_invoice_totals order by invoice_id',
  },
  {
    what: 'its tax',
    given: clearedDelivery,
    ask: update('rn_invoices', { tax_amount: -90 }, () => at.invoice),
    says: 'This document has been submitted, so its store, addresses and dates can no longer change.',
    stands: 'select tax_amount from rn_invoices order by id',
  },
  {
    what: 'the money that was taken for it',
    given: clearedDelivery,
    ask: client => client.from('rn_payments').update({ amount: 1 }).eq('invoice_id', at.invoice.id),
    says: 'A payment only moves from a void document to the one that replaces it.',
    stands: 'select amount from rn_payments order by id',
  },
  {
    what: 'days off in a year that no list can show',
    ask: insert('rn_time_off', () =>
      own({ territory_id: at.territory.id, from_date: far, to_date: far, requested_by: 'me' }),
    ),
    says: `From date can't be right: ${far}. Check it.`,
    stands: 'select count(*) from rn_time_off',
  },
  {
    what: 'such a day within a request',
    ask: insert('rn_account_requests', () =>
      own({ territory_id: at.territory.id, name: 'X', settings: { call_anchor: far }, requested_by: 'me' }),
    ),
    says: `Settings can't be right: ${far}. Check it.`,
    stands: 'select count(*) from rn_account_requests',
  },
  {
    what: 'an incentive of less than nothing',
    ask: insert('rn_account_spiff_columns', () => ofStore({ staff_group: 'advisor', rate: -1 })),
    says: "Rate can't be right: -1. Check it.",
    stands: 'select count(*) from rn_account_spiff_columns',
  },
  {
    what: 'a call in a territory of another distributor',
    ask: insert('rn_visits', () =>
      ofStore({ territory_id: rival.territory_id, visit_date: '2026-10-14', source: 'app' }),
    ),
    says: null,
    stands:
      'select count(*) from rn_visits v join territories t on t.id = v.territory_id where t.distributor_id <> v.distributor_id',
  },
  {
    what: 'a rate with 100,000 zeros',
    ask: insert('rn_account_settings', () => ofStore({ labor_rate: '1e100000' })),
    says: `Labor rate can't be right: 1${'0'.repeat(23)}. Check it.`,
    stands: 'select count(*) from rn_account_settings',
  },
  {
    what: 'an incentive below zero',
    ask: insert('rn_account_products', () => ofStore({ part_no: 'X', advisor_incentive: -4 })),
    says: "Advisor incentive can't be right: -4. Check it.",
    stands: 'select count(*) from rn_account_products',
  },
  {
    what: 'an order that nobody can add up',
    ask: insert('rn_visit_lines', () => own({ visit_id: at.call.id, part_no: 'X', ordered: '9e131071' })),
    says: `Ordered can't be right: 9${'0'.repeat(23)}. Check it.`,
    stands: 'select count(*) from rn_visit_lines',
  },
  {
    what: "a request for a new account under a colleague's store",
    // `south` is still the territory when aStore is called, and is the new store afterwards. The
    // request then uses that store's id as its own.
    given: async () => (south = await aStore(backend, south)),
    ask: insert('rn_account_requests', () =>
      own({ id: south.id, territory_id: at.territory.id, name: 'X', requested_by: 'me' }),
    ),
    says: 'An account is on file under this id already.',
    stands: 'select count(*) from rn_account_requests',
  },
  {
    what: 'an approval that names a store which was there before',
    // Asked for by a random id that belongs to none of the logins, so nobody here is deciding on a
    // request of their own.
    given: () => add('rn_account_requests', { territory_id: at.territory.id, name: 'X', requested_by: randomUUID() }),
    ask: client =>
      client
        .from('rn_account_requests')
        .update({ approved_at: day(0), account_id: at.store.id })
        .eq('distributor_id', at.distributor_id),
    says: 'Your role may not decide this kind of request.',
    stands: 'select status from rn_account_requests order by id',
  },
  {
    what: "another van's stock, by a count of one's own from the time when it was one's own",
    // Each login gets a posted count whose document id is the login's own id. That lets `ask` find
    // the caller's count by passing `me`. These counts belong to the new van, while the request
    // names the van of the call.
    given: async () => {
      south = await aVan(backend, south)
      for (const { id } of Object.values(everybody))
        await add('rn_stock_docs', { id, location_id: south.id, kind: 'count', status: 'posted', created_by: id })
    },
    // An id that is on file already, but with another location and a count of 99. The sums are
    // compared per location, so stock that only moved from one van to the other would show as
    // well.
    ask: (client, me) =>
      client.rpc('rn_count_post', {
        p_id: me,
        p_location: at.van.id,
        p_lines: [{ part_no: 'K7', counted: 99, seen: {} }],
      }),
    says: 'This count can no longer be changed.',
    stands: `select location_id, sum(qty) from rn_stock_moves group by 1 order by 1`,
  },
  {
    what: "the name of another distributor's customer",
    ask: insert('accounts', () => ({
      distributor_id: rival.distributor_id,
      territory_id: at.territory.id,
      name: rival.name,
    })),
    says: 'You can only add accounts on your own territories.',
    stands: 'select count(*) from accounts',
  },
  {
    what: 'goods from the warehouse, called a machine',
    // The product is on file as OIL, with 7 as its short number. The request names it by the short
    // number, and the message quotes it just as it was sent.
    given: () => add('rn_products', { part_no: 'OIL', part_short: '7' }),
    // Fifty different ids for the same part, so that no entry can be dropped as a repeat of
    // another. A single stock move would be enough to fail the case.
    ask: client =>
      client.rpc('rn_equipment_place', {
        p_account: at.store.id,
        p_machines: Array.from({ length: 50 }, () => ({ id: randomUUID(), part_no: '7' })),
        p_from: warehouse.id,
      }),
    says: "The catalogue does not call 7 a machine, so it can't be placed as one.",
    stands: 'select count(*) from rn_stock_moves',
  },
  {
    what: 'a sheet of a week that has not begun',
    ask: insert('rn_week_checkins', () =>
      own({ territory_id: at.territory.id, week_ending: day(8), submitted_at: day(0), submitted_by: 'me' }),
    ),
    says: `The week ending ${day(8).replace(/(\d+)-(\d+)-(\d+)/, '$2/$3/$1')} has not begun, so there is nothing to turn in yet.`,
    stands: 'select count(*) from rn_week_checkins',
  },
  ...[
    { signature: 'https://example.com/ink.png' },
    { signature: INK },
    { signed_on_paper: true },
    { status: 'signed' },
  ].flatMap(ink => [
    {
      what: `an agreement that is born with ${JSON.stringify(ink)}`,
      ask: insert('rn_equipment_agreements', () => ofStore({ ...agreement, ...ink })),
      says: notSigned,
      stands: 'select count(*) from rn_equipment_agreements',
    },
    {
      what: `a receipt that is born with ${JSON.stringify(ink)}`,
      ask: insert('rn_equipment_returns', () => ofStore({ return_date: '2026-10-14', ...ink })),
      says: notSigned,
      stands: 'select count(*) from rn_equipment_returns',
    },
  ]),
  {
    what: 'ink that lies on a server of their own',
    ask: update('rn_invoices', { signature: 'https://example.com/ink.png' }, () => at.invoice),
    says: 'A signature has to be drawn.',
    stands: 'select signature from rn_invoices order by id',
  },
  {
    what: 'the paper of a deleted store, by a new one of its id',
    given: deletedStore,
    ask: insert('accounts', () => own({ id: gone, territory_id: at.territory.id, name: 'X' })),
    says: "That account was deleted, and its papers are the office's now. Add it anew.",
    stands: 'select count(*) from accounts',
  },
  {
    what: 'a higher incentive, on a line that was taken off and is put back',
    // The line goes on as '0K7' with an incentive of 1, the rep deletes it, and it is asked for
    // again as 'K7' with 9. The rep gets no error, yet no line may end up with a figure other than
    // 1. An empty incentive is not counted, since in SQL null <> 1 is not true.
    given: async () => {
      await add('rn_account_products', { account_id: at.store.id, part_no: '0K7', advisor_incentive: 1 })
      await at.rep.client.from('rn_account_products').delete().eq('account_id', at.store.id)
    },
    ask: insert('rn_account_products', () => ofStore({ part_no: 'K7', advisor_incentive: 9 })),
    says: null,
    stands: 'select count(*) from rn_account_products where advisor_incentive <> 1',
    may: office,
  },
  {
    what: 'the paper of a deleted store, by a store that changes its id',
    given: deletedStore,
    // Expected to pass without an error and without effect: the ids of all accounts are compared,
    // and they have to be the same as before.
    ask: client => client.from('accounts').update({ id: gone }).eq('id', at.store.id),
    says: null,
    stands: 'select id from accounts order by id',
  },
  {
    what: 'a higher incentive, on a line of an invented part that becomes another one',
    given: productAndLine,
    // Two steps: first a line for a part that nobody has heard of, then the same line is pointed
    // at the real product. The caller's id serves as row id and part number, so the logins don't
    // collide. Only the answer to the second step is returned. If the insert was refused, the
    // update simply finds no row.
    ask: async (client, me) => {
      const line = ofStore({ id: me, part_no: me, advisor_incentive: 9 })
      await client.from('rn_account_products').insert(line)
      return client.from('rn_account_products').update({ product_id: product.id }).eq('id', me)
    },
    says: null,
    stands: 'select count(*) from rn_account_products where product_id is not null and advisor_incentive = 9',
    may: office,
  },
  {
    what: 'the prices of a list that is withheld from the territory, by its store',
    given: withheldList,
    // Changes the settings row that withheldList made, which is on the carried list until then.
    // The comparison therefore shows a list that was swapped as well as one that was emptied.
    ask: client =>
      client.from('rn_account_settings').update({ price_list_id: withheld.id }).eq('account_id', at.store.id),
    says: "This store's territory does not carry that price list.",
    stands: 'select price_list_id from rn_account_settings',
    may: office,
  },
  {
    what: 'the same, by a request for a new store',
    given: withheldList,
    ask: insert('rn_account_requests', () =>
      own({ territory_id: at.territory.id, name: 'X', settings: { price_list_id: withheld.id }, requested_by: 'me' }),
    ),
    says: null,
    stands: `select count(*) from rn_account_requests where settings ? 'price_list_id'`,
    may: office,
  },
  ...(['doc_date', 'week_ending'] as const).map(column => ({
    what: `a document whose ${column} nobody lives to see`,
    ask: update('rn_invoices', { [column]: '2199-01-04' }, () => at.invoice),
    says: '01/04/2199 is more than a year ahead — check the year.',
    stands: 'select doc_date, week_ending from rn_invoices order by id',
  })),
  {
    what: 'such a new document',
    ask: insert('rn_invoices', () => ofStore({ kind: 'product', doc_date: '2199-01-04' })),
    says: '01/04/2199 is more than a year ahead — check the year.',
    stands: 'select count(*) from rn_invoices',
  },
  {
    what: 'such a call',
    // A new id for each login, so that every request is a new call and not a change to the one
    // before.
    ask: client =>
      client.rpc('rn_visit_save', {
        p_visit: ofStore({
          id: randomUUID(),
          visit_date: '2199-01-04',
          source: 'app',
          status: 'open',
          updated_at: day(0),
        }),
        p_lines: [],
      }),
    says: '01/04/2199 is more than a year ahead — check the year.',
    stands: 'select count(*) from rn_visits',
  },
  {
    what: 'a call with more lines than there are parts',
    // One line more than the 2,000 that the message allows, from X0 to X2000. Each has its own id
    // and part number, and the date is today, so the number of lines is all there is to object to.
    ask: client =>
      client.rpc('rn_visit_save', {
        p_visit: ofStore({ id: randomUUID(), visit_date: day(0), source: 'app', status: 'open', updated_at: day(0) }),
        p_lines: Array.from({ length: 2001 }, (_, i) => ({ id: randomUUID(), part_no: `X${i}` })),
      }),
    says: 'A call has at most 2,000 lines.',
    stands: 'select count(*) from rn_visits',
  },
  {
    what: 'money that was taken before there was any',
    ask: insert('rn_payments', () => ofStore({ method: 'cash', amount: 5, received_on: '0026-10-14' })),
    says: '10/14/0026 is long past — check the year.',
    stands: 'select count(*) from rn_payments',
  },
  {
    what: 'a sheet that ends in the middle of a week',
    ask: insert('rn_week_checkins', () =>
      own({ territory_id: at.territory.id, week_ending: '2026-10-14', submitted_at: day(0), submitted_by: 'me' }),
    ),
    says: 'No week ends on 10/14/2026.',
    stands: 'select count(*) from rn_week_checkins',
  },
  {
    what: "a colleague's next call, by a call that claims to have taken it in",
    ask: client =>
      client
        .from('rn_visits')
        .update({ merged: [gone] })
        .eq('id', at.call.id),
    says: null,
    stands: 'select merged from rn_visits order by id',
  },
  {
    what: 'a call, as if it were a form',
    // This function takes the name of the table as an argument. The key, changes and seen are
    // filled in for a single call, and the refusal is expected to name the table rather than the
    // row.
    ask: client =>
      client.rpc('rn_rows_save', {
        p_table: 'rn_visits',
        p_rows: [{ key: { id: at.call.id }, changes: { notes: 'X' }, seen: [{}] }],
      }),
    says: 'No form writes to "rn_visits".',
    stands: 'select notes from rn_visits order by id',
  },
  ...Object.entries({
    'under another address': () => inkOf(1).replace(';', ';x=1;'),
    'packed another way': () => {
      // Relies on how inkOf lays out its PNG: 73 bytes come before the only IDAT chunk, whose
      // length and name take 8 more, so its data starts at 81. The last 16 bytes are that chunk's
      // checksum of 4 and the IEND chunk of 12. If inkOf writes another chunk or changes one in
      // front, these offsets have to follow.
      const file = Buffer.from(inkOf(1).split(',')[1]!, 'base64')
      // Unpacks the drawing and packs it again: the same points, put into a newly made stream.
      const [head, points] = [file.subarray(0, 73), deflateSync(inflateSync(file.subarray(81, -16)))]
      const size = Buffer.alloc(4)
      // PNG stores the length of a chunk as four bytes, highest first, and counts the data alone,
      // without the chunk's name or checksum.
      size.writeUInt32BE(points.length)
      const piece = Buffer.concat([Buffer.from('IDAT'), points])
      // Puts the file together again as head, length, name and data, four zero bytes in the place
      // of the checksum, and the old IEND chunk.
      return `data:image/png;base64,${Buffer.concat([head, size, piece, Buffer.alloc(4), file.subarray(-12)]).toString('base64')}`
    },
  }).map(([how, packed]) => ({
    what: `ink that was given for other prices, ${how}`,
    given: clearedInk,
    // Both variants carry the drawing that clearedInk gave before the price went up. One only
    // alters the address, to 'data:image/png;x=1;base64,', and the other alters the file. The
    // expected answer therefore depends on knowing the ink by what it draws and not by its text.
    ask: (client: SupabaseClient) => client.from('rn_invoices').update({ signature: packed() }).eq('id', at.invoice.id),
    says: 'This signature was given for other lines. It has to be signed again.',
    stands: 'select signature from rn_invoices order by id',
  })),
  {
    what: 'a notice that takes minutes to read',
    ask: insert('rn_calendar_notes', () =>
      own({ territory_id: at.territory.id, day: day(0), body: 'x'.repeat(20_001) }),
    ),
    says: "Body can't hold that much. Shorten it.",
    stands: 'select count(*) from rn_calendar_notes',
  },
  {
    what: 'a sale in no week at all',
    ask: update('rn_invoices', { week_ending: null }, () => at.invoice),
    says: null,
    stands: 'select week_ending from rn_invoices order by id',
  },
  {
    what: 'money in a week that was turned in',
    // The week to the 16th is turned in, so money entered for it is accepted but has to land in
    // the next one: 16 + 7 gives the 23rd. The query counts payments in any other week, and that
    // count must stay at zero.
    given: () =>
      add('rn_week_checkins', { territory_id: at.territory.id, week_ending: '2026-10-16', submitted_at: '2026-10-17' }),
    ask: insert('rn_payments', () =>
      ofStore({ method: 'cash', amount: 5, received_on: '2026-10-15', week_ending: '2026-10-16', received_by: 'me' }),
    ),
    says: null,
    stands: `select count(*) from rn_payments where week_ending <> '2026-10-23'`,
  },
  ...Object.entries({
    'as less': client => client.from('rn_spiff_lines').update({ paid: 1 }).eq('run_id', run.id),
    'as never paid': client => client.from('rn_spiff_lines').delete().eq('run_id', run.id),
    'with its whole week': client => client.from('rn_spiff_runs').delete().eq('id', run.id),
  } satisfies Record<string, Case['ask']>).map(([how, ask]) => ({
    what: `cash that a turned-in sheet has claimed, ${how}`,
    given: claimedCash,
    ask,
    says: 'This week has been turned in, so its payouts can no longer change.',
    stands: 'select paid from rn_spiff_lines order by id',
    may: office,
  })),
]

// One test per case, in which all logins ask in turn on the same data. What stands is compared
// after each of them, so a failure names the first one who got through.
test.each(cases)('$what', async ({ given, ask, says, stands, may = [] }) => {
  await given?.()
  // Taken after `given`, so that the preparation counts as part of what has to stay.
  const before = await backend.sql(stands)
  for (const [who, { id, client }] of Object.entries(everybody)) {
    const { error } = await ask(client, id)
    // Only the rep's wording is fixed. The others may be refused in other words or get no error at
    // all, for instance when an update finds no row that they can see. For them, what counts is
    // that nothing has changed.
    if (who === 'rep') expect(error?.message ?? null).toBe(says)
    // Nobody learns of a store that they can't read.
    expect(String(error?.message)).not.toContain(rival.name)
    // The name is put next to the rows on both sides, so that a failed comparison says who made
    // the change.
    if (!may.includes(who)) expect([who, await backend.sql(stands)]).toEqual([who, before])
  }
})

test('whoever signs for prices that they may not read can’t find them out by trying', async () => {
  // Builds the plain md5 of what was signed, the status, the time and the number of clearings, and
  // compares it with the mark. If the two were equal, anyone who sees the mark could hash one
  // price after another until it matched. concat_ws leaves out empty values, so an unsigned
  // invoice still gives a hash to compare.
  const [found] = await backend.sql(
    `select private.mark(i) = md5(concat_ws(' ', private.signed_for(i), status, extract(epoch from signed_at), signature_clears)) as plain
    from rn_invoices i where id = $1`,
    [at.invoice.id],
  )
  // Has to be exactly false. A missing invoice gives undefined and an empty mark gives null, and
  // both fail here instead of passing as a difference.
  expect(found).toEqual({ plain: false })
})

test('no column takes a day, a figure or a length that it cannot mean, and no row another id; a new table calls private.guard_figures', async () => {
  // Tries each column on a temporary copy of its table. The copy keeps check constraints but has
  // no triggers or foreign keys, and its columns may be empty, so one value can be inserted by
  // itself. The column types accept these values, so a refusal must come from a check. Only
  // raise_exception is caught: a plain check violation ends the test with an error, which is why
  // the checks have to call a function that raises. The left join keeps tables in which no column
  // has a matching type.
  await backend.sql(`
    create function private.taken() returns setof text language plpgsql as $$
    declare
      tried record;
    begin
      for tried in
        select c.relname, a.attname, a.attnotnull, bad, lag(c.relname) over (order by c.relname, a.attnum) is distinct from c.relname as is_first
        from pg_class c
        join pg_attribute a on a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped and a.attgenerated = ''
        left join (values ('date', '2201-01-01'), ('date', '1899-12-31'), ('timestamptz', 'infinity'), ('integer', '2147483647'), ('numeric', 'NaN'),
          ('numeric[]', '{1,NaN}'), ('jsonb', '[{"on": "300000-01-01"}]'), ('text', repeat('x', 1000001)), ('text[]', array[repeat('x', 1000001)]::text),
          ('uuid[]', array_fill(gen_random_uuid(), array[100000])::text)) b (type, bad) on b.type::regtype = a.atttypid
        -- Nobody writes the sums that triggers keep.
        where c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and c.relname not in ('rn_invoice_totals', 'rn_shelf_years')
        order by c.relname, a.attnum
      loop
        if tried.is_first then
          drop table if exists probe;
          execute format('create temp table probe (like %I including constraints)', tried.relname);
          execute (select string_agg(format('alter table probe alter %I drop not null', attname), ';')
                   from pg_attribute where attrelid = 'probe'::regclass and attnum > 0 and attnotnull);
        end if;
        continue when tried.bad is null;
        begin
          execute format('insert into probe (%I) values (%L)', tried.attname, tried.bad);
          return next format('%s.%s: %s', tried.relname, tried.attname, tried.bad);
        exception when raise_exception then null;
        end;
      end loop;
    end $$`)
  // Every row would be a value that got in, written as table.column: value, so a failure names the
  // column that lacks a check.
  expect(await backend.sql('select * from private.taken()')).toEqual([])
  // Lists the tables with an id that have no trigger running private.keep_id. The names come from
  // the catalogue, so a new table is covered without being added here.
  expect(
    await backend.sql(`
    select a.attrelid::regclass as table from pg_attribute a join pg_class c on c.oid = a.attrelid
    where a.attname = 'id' and c.relnamespace = 'public'::regnamespace and c.relkind = 'r' and c.relname not in ('rn_invoice_totals', 'rn_shelf_years')
      and not exists (select from pg_trigger where tgrelid = c.oid and tgfoid = 'private.keep_id'::regproc)`),
  ).toEqual([])
})
