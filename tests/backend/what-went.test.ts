// What a store got on its calls is what their paper brought, whoever tells of it: the history and a written-back card, the shelf's year, the last order
// of a part, and what calls usually take.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { migrate } from '../../backend/migrate.ts'
import { aShop, ask, now, press, type Press, type Shop } from './acts.ts'
import { booksOf } from './books.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aCall, aRow, aWarehouse, type Row } from './make.ts'

let backend: TestBackend
let at: Shop

/** An ordinary part, and one that no van carries. */
const [A, S] = ['002310', '77A']

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
  const { distributor_id, products, store, territory } = at
  await backend.sql('update rn_products set special_order = true where id = $1', [products[1]!.id])
  const own = { distributor_id, account_id: store.id }
  await aRow(backend, 'rn_account_products', { ...own, part_no: A })
  await aRow(backend, 'rn_planned_calls', { ...own, territory_id: territory.id, planned_on: '2026-11-02' })
})

async function bill(order: Record<string, number>, before?: Press, more: Row = {}): Promise<Press> {
  const call = press(at, at.rep, order, before)
  if (more.for === 'a driver')
    for (const { head } of call.p_docs) Object.assign(head, { status: 'ordered', ordered_at: now() })
  const answer = await ask(at.rep, 'rn_paper_raise', { ...call, p_beside: more.beside ?? [] })
  expect(answer).toMatchObject({ docs: expect.anything() })
  call.p_save!.visit.updated_at = answer.visit.updated_at
  return call
}
const papers = (change: string, { p_visit }: Press) =>
  backend.sql(`update rn_invoices set ${change} where visit_id = $1 and status not in ('signed', 'void')`, [p_visit])
async function sign(call: Press): Promise<void> {
  await papers(`signed_on_paper = true, signed_at = now(), received_by = 'Pat'`, call)
  await papers(`status = case status when 'draft' then 'issued' else 'signed' end`, call)
  await papers(`status = 'signed'`, call)
}
const special = (values: Row) =>
  aRow(backend, 'rn_special_orders', {
    distributor_id: at.distributor_id,
    account_id: at.store.id,
    part_no: S,
    qty: 5,
    requested_by: at.rep.id,
    ...values,
  })
const comesIn = (id: string) =>
  backend.sql('update rn_special_orders set approved_at = now(), fulfilled_at = now(), van_id = $2 where id = $1', [
    id,
    at.van.id,
  ])

/** What the store got on each call, the oldest first, for instance `5 A, 0 S`. */
async function went(): Promise<string[]> {
  const { data } = await at.rep.client
    .from('rn_visits')
    .select('rn_visit_lines (part_no, ordered, delivered)')
    .eq('account_id', at.store.id)
    .order('created_at')
    .throwOnError()
  return data.map(call =>
    (call.rn_visit_lines as Row[])
      .toSorted((a, b) => a.part_no.localeCompare(b.part_no))
      .map(({ part_no, ordered, delivered }) => `${delivered ?? ordered} ${part_no === S ? 'S' : 'A'}`)
      .join(', '),
  )
}

/** How much of A and of S the store got, according to each page and report that tells it. */
async function told() {
  const { distributor_id, store, territory } = at
  const calls = await backend.sql(`select id from rn_visits where account_id = $1 and status = 'complete'`, [store.id])
  // What a store has sold is known only between two counts, so a later call counts both parts.
  const day = { visit_date: '2026-10-30', week_ending: '2026-10-30' }
  const last = await aCall(backend, store, { ...day, status: 'open', visited_by: at.rep.id })
  for (const part_no of [A, S])
    await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: last.id, part_no, counted: 0 })
  const p_accounts = [store.id]
  const figures = async (name: string, args: Row) =>
    (await ask(at.rep, name, { p_accounts, ...args })) as unknown as Row[]
  const [shelf, before] = [
    await figures('rn_sold_vs_restocked_json', { p_year: 2026 }),
    await figures('rn_load_previous', {}),
  ]
  const ahead = await backend.sql(
    `select part_no as part, (forecast * $2)::float as calls from private.load_demand($1, '2026-11-01', 5, 1)`,
    [territory.id, calls.length],
  )
  const unzeroed = (part: string) => part.replace(/^0+/, '')
  const of = (rows: Row[], figure: string, ...parts: string[]) =>
    parts.map(part => {
      const row = rows.find(({ part: name, raw }) => unzeroed(name ?? raw) === unzeroed(part))
      return Math.round(row?.[figure] ?? 0)
    })
  return { shelf: of(shelf, 'restocked', A, S), before: of(before, 'total', A, S), ahead: of(ahead, 'calls', A) }
}

const cases: Record<string, { play: () => Promise<unknown>; calls: string[]; all: [a: number, s: number] }> = {
  'a special order that was declined': {
    play: async () => {
      const call = await bill({ [A]: 2, [S]: 5 })
      await special({ visit_id: call.p_visit, declined_at: now() })
      await sign(call)
    },
    calls: ['2 A, 0 S'],
    all: [2, 0],
  },
  'one that its store has turned down since the call was saved': {
    play: async () => {
      const { id: special_order_id } = await special({ approved_at: now(), fulfilled_at: now(), van_id: at.van.id })
      const call = press(at, at.rep, { [A]: 2, [S]: 5 })
      await ask(at.rep, 'rn_visit_save', { p_visit: call.p_save!.visit, p_lines: call.p_save!.lines })
      const { distributor_id, store, rep } = at
      const turnDown = { distributor_id, account_id: store.id, special_order_id, requested_by: rep.id }
      await aRow(backend, 'rn_special_order_turndowns', turnDown)
      await ask(at.rep, 'rn_paper_raise', { ...call, p_save: null })
      await sign(call)
    },
    calls: ['2 A, 0 S'],
    all: [2, 0],
  },
  'one that has come in for the next call, also once the first goes on': {
    play: async () => {
      const first = await bill({ [A]: 2, [S]: 5 })
      const { id } = await special({ visit_id: first.p_visit })
      expect(await went()).toEqual(['2 A, 0 S'])
      await sign(first)
      await comesIn(id)
      await sign(await bill({ [S]: 5 }))
      const more = await bill({ [A]: 3, [S]: 5 }, first)
      expect(await went()).toEqual(['3 A, 0 S', '5 S'])
      await sign(more)
    },
    calls: ['3 A, 0 S', '5 S'],
    all: [3, 5],
  },
  'one that was asked for alone, and left to the next call': {
    play: async () => {
      const first = await bill({ [S]: 5 })
      const { id } = await special({ visit_id: first.p_visit })
      await comesIn(id)
      await sign(await bill({ [A]: 1, [S]: 5 }))
    },
    calls: ['0 S', '1 A, 5 S'],
    all: [1, 5],
  },
  'void paper, which its call still owes until somebody closes that': {
    play: async () => {
      const call = await bill({ [A]: 4 })
      await sign(call)
      await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [call.p_visit])
      expect(await went()).toEqual(['4 A'])
      await at.rep.client.from('rn_visits').update({ status: 'complete' }).eq('id', call.p_visit).throwOnError()
      await sign(await bill({ [A]: 1 }))
    },
    calls: ['0 A', '1 A'],
    all: [1, 0],
  },
  'a delivery that was picked short, from the pick on': {
    play: async () => {
      await aWarehouse(backend, at.distributor_id)
      const call = await bill({ [A]: 6 }, undefined, { for: 'a driver' })
      const pick = 'update rn_invoice_lines set qty = $2, qty_asked = 6 where invoice_id = $1'
      await backend.sql(pick, [call.p_docs[0]!.head.id, 4])
      expect(await went()).toEqual(['4 A'])
      await sign(call)
    },
    calls: ['4 A'],
    all: [4, 0],
  },
  'a second set of paper by consent': {
    play: async () => {
      const call = await bill({ [A]: 2 })
      await sign(call)
      await sign(await bill({ [A]: 2 }, call, { beside: [call.p_docs[0]!.head.id] }))
    },
    calls: ['4 A'],
    all: [4, 0],
  },
  'a part that was taken off after the signature and typed anew': {
    play: async () => {
      const call = await bill({ [A]: 2 })
      await sign(call)
      const { visit, lines } = press(at, at.rep, { [A]: 2 }).p_save!
      const { newer } = await ask(at.rep, 'rn_visit_save', {
        p_visit: { ...visit, id: call.p_visit },
        p_lines: lines.map((line: Row) => ({ ...line, visit_id: call.p_visit })),
        p_seen: call.p_save!.visit.updated_at,
      })
      expect(newer).toBeNull()
    },
    calls: ['2 A'],
    all: [2, 0],
  },
  'a part under two spellings, of which one is picked short': {
    play: async () => {
      at.products.push({ ...at.products[0], part_no: '2310' })
      const call = await bill({ [A]: 6, 2310: 3 }, undefined, { for: 'a driver' })
      await backend.sql(
        `update rn_invoice_lines set qty = 1, qty_asked = 3 where invoice_id = $1 and part_no = '2310'`,
        [call.p_docs[0]!.head.id],
      )
      await sign(call)
    },
    calls: ['6 A, 1 A'],
    all: [7, 0],
  },
  'one that has come in where no warehouse is on the books': {
    play: async () => {
      await special({ approved_at: now(), fulfilled_at: now() })
      await sign(await bill({ [A]: 2, [S]: 5 }))
    },
    calls: ['2 A, 5 S'],
    all: [2, 5],
  },
  'a call without any paper': {
    play: async () => {
      const call = await aCall(backend, at.store, { source: 'import', status: 'complete' })
      for (const [part_no, ordered] of Object.entries({ [A]: 3, [S]: 5 }))
        await aRow(backend, 'rn_visit_lines', {
          distributor_id: at.distributor_id,
          visit_id: call.id,
          part_no,
          counted: 1,
          ordered,
        })
    },
    calls: ['3 A, 5 S'],
    all: [3, 5],
  },
}

test.each(Object.entries(cases))('%s', async (_what, { play, calls, all }) => {
  await play()
  expect(await went()).toEqual(calls)
  expect(await told()).toEqual({ shelf: all, before: all, ahead: [all[0]] })
})

test('calls that were finished on 1.2.0 say afterwards what their paper brought', async () => {
  const standing = await booksOf('1.2.0')
  const sql = async (text: string) => (await standing.pool.query(text)).rows
  const call = (note: string, source = 'app') =>
    `insert into rn_visits (distributor_id, account_id, visit_date, source, status, notes)
     select distributor_id, id, '2026-03-02', '${source}', 'complete', '${note}' from accounts`
  for (const text of [
    `insert into distributors (name) values ('North')`,
    `insert into territories (distributor_id, name) select id, '01' from distributors`,
    `insert into accounts (distributor_id, territory_id, name) select distributor_id, id, 'Alder Ford' from territories`,
    `insert into rn_products (distributor_id, part_no, special_order)
     select id, part_no, part_no = 'S' from distributors, unnest('{A,S}'::text[]) part_no`,
    call('signed'),
    call('void'),
    call('none', 'import'),
    `insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id, counted, ordered)
     select v.distributor_id, v.id, part_no, p.id, 1, 5 from rn_visits v, rn_products p`,
    `insert into rn_special_orders (distributor_id, account_id, visit_id, part_no, qty, requested_by, declined_at)
     select distributor_id, account_id, id, 'S', 5, gen_random_uuid(), now() from rn_visits where notes = 'signed'`,
    `insert into rn_invoices (distributor_id, account_id, visit_id, kind, status, doc_date)
     select distributor_id, account_id, id, 'product', notes, visit_date from rn_visits where notes <> 'none'`,
    `insert into rn_invoice_lines (distributor_id, invoice_id, part_no, qty) select distributor_id, id, 'A', 5 from rn_invoices`,
    `update rn_visits set status = 'complete'`,
  ])
    await sql(text)
  await migrate(standing.pool)
  expect(
    await sql(`select notes, status, string_agg(coalesce(delivered, ordered) || ' ' || part_no, ', ' order by part_no) as went
               from rn_visits v join rn_visit_lines l on l.visit_id = v.id group by 1, 2 order by 1`),
  ).toEqual([
    { notes: 'none', status: 'complete', went: '5 A, 5 S' },
    { notes: 'signed', status: 'complete', went: '5 A, 0 S' },
    { notes: 'void', status: 'complete', went: '0 A, 0 S' },
  ])
  await standing.close()
})
