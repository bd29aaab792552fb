// A call and its paper in one request: written whole or not at all, once however often it is sent, and of two people one makes it.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { aShop, ask, now, press, raise, type Press, type Shop } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aRow, type Row } from './make.ts'

let backend: TestBackend
let at: Shop

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
})

const order = { '002310': 6, '77A': -2, '500': 12 }

/** The call's paper as plain SQL has it: kind, status and lines of each document that is not void. */
async function paper(visit: string): Promise<string[]> {
  const rows = await backend.sql(
    `select i.kind || ' ' || i.status || ' ' || coalesce((
       select string_agg(l.part_no || '×' || trim_scale(l.qty), ', ' order by l.sort) from rn_invoice_lines l where l.invoice_id = i.id), '–') as words
     from rn_invoices i where i.visit_id = $1 and i.status <> 'void' order by i.created_at`,
    [visit],
  )
  return rows.map(({ words }) => words)
}

/** All rows of the tables that a press can write to. */
const everything = async () =>
  Promise.all(
    ['rn_visits', 'rn_visit_lines', 'rn_invoices', 'rn_invoice_lines', 'rn_account_products', 'rn_special_orders'].map(
      table => backend.sql(`select * from ${table} where distributor_id = $1 order by id`, [at.distributor_id]),
    ),
  )

test('one request saves the call and raises the very rows that single requests write', async () => {
  const asked = press(at, at.rep, order)
  const answer = await raise(at.rep, asked)
  expect(answer).toMatchObject({
    visit: { id: asked.p_visit, status: 'open' },
    newer: null,
    docs: asked.p_docs.map(({ head }) => ({ id: head.id, made: true, sent: false, changes: null })),
    paper: { doc: { id: asked.p_docs[0]!.head.id }, lines: [{ part_no: '002310', qty: 6, amount: 127.5 }] },
  })
  expect(answer.paper).toEqual((await at.rep.client.rpc('rn_paper', { p_id: answer.paper.doc.id }, { get: true })).data)

  const apart = press(at, at.rep, order)
  const { client } = at.rep
  await client.rpc('rn_visit_save', { p_visit: apart.p_save!.visit, p_lines: apart.p_save!.lines })
  for (const { head, lines } of apart.p_docs) {
    expect((await client.from('rn_invoices').insert(head)).error).toBeNull()
    expect((await client.from('rn_invoice_lines').insert(lines)).error).toBeNull()
  }
  const rows = (visit: string) =>
    backend.sql(
      `select to_jsonb(i) - '{id,visit_id,document_no,created_at}'::text[] as head,
         (select jsonb_agg(to_jsonb(l) - '{id,invoice_id,visit_line_id}'::text[] order by sort) from rn_invoice_lines l where invoice_id = i.id) as lines
       from rn_invoices i where visit_id = $1 order by created_at`,
      [visit],
    )
  expect(await rows(asked.p_visit)).toEqual(await rows(apart.p_visit))
})

test('numbers have no gap, whoever raises at once, in one request or in several, and with some refused', async () => {
  const [{ last }] = (await backend.sql(
    'select last_document as last from rn_distributor_settings where distributor_id = $1',
    [at.distributor_id],
  )) as [{ last: number }]
  const presses = Array.from({ length: 12 }, (_, nth) => {
    const asked = press(at, nth % 2 ? at.rep : at.mate, order)
    if (nth % 3 === 0) Object.assign(asked.p_docs[2]!.head, { status: 'ordered', ordered_at: now() })
    return asked
  })
  const alone = presses.map(({ p_docs: [doc] }) => ({ ...doc!.head, id: randomUUID(), visit_id: null }))
  const [answers] = await Promise.all([
    Promise.all(presses.map(asked => raise(at.rep, asked))),
    Promise.all(alone.map(head => at.mate.client.from('rn_invoices').insert(head).throwOnError())),
  ])
  const numbered = await backend.sql<{ id: string; document_no: string }>(
    'select id, document_no from rn_invoices where distributor_id = $1 order by document_no',
    [at.distributor_id],
  )
  expect(numbered.map(({ document_no }) => document_no)).toEqual(
    Array.from({ length: 8 * 3 + 12 }, (_, nth) => `VOD-${String(last + nth + 1).padStart(6, '0')}`),
  )
  const numbers = new Map(numbered.map(({ id, document_no }) => [id, document_no]))
  const raised = answers.filter(({ refused }) => !refused)
  expect(raised).toHaveLength(8)
  for (const { paper: shown, followed, docs } of raised) {
    const own: string[] = docs.map(({ id }: Row) => numbers.get(id)!)
    expect(own).toEqual([...own].sort())
    expect([shown.doc.document_no, shown.call, followed.docs]).toMatchObject([
      own[0],
      ...[0, 1].map(() => own.map((document_no: string) => ({ document_no }))),
    ])
  }
})

test('a part that is on the shelf by now, or was put away, keeps its line there, and its level unless the rep has set one', async () => {
  const { distributor_id, store } = at
  const own = { distributor_id, account_id: store.id }
  const shelved = { part_no: '77A', par: 4, service_label: 'Injectors', sort: 3, source: 'manual' }
  const putAway = { ...shelved, part_no: '2310', sort: 4 }
  await aRow(backend, 'rn_account_products', { ...own, ...shelved })
  await aRow(backend, 'rn_account_products', { ...own, ...putAway, active: false })
  const join = async (part_no: string, par: number | null = null, ...spellings: string[]) => {
    const asked = press(at, at.rep, order)
    const joining = { ...own, part_no, par, service_label: 'Other', sort: 9, active: true, source: 'visit' }
    Object.assign(asked.p_save!, {
      joining: [joining, ...spellings.map(spelling => ({ ...joining, part_no: spelling }))],
    })
    await raise(at.rep, asked)
    return backend.sql(
      `select part_no, par::float, service_label, sort, source from rn_account_products where account_id = $1 and active
       order by sort`,
      [store.id],
    )
  }
  expect(await join('77A')).toEqual([shelved])
  expect(await join('77A', 6)).toEqual([{ ...shelved, par: 6 }])
  // Two people may have typed its number in two ways.
  expect(await join('002310', null, '2310')).toEqual([{ ...shelved, par: 6 }, putAway])
  // Another part, though its number differs in zeros alone.
  await aRow(backend, 'rn_products', { distributor_id, part_no: '02310' })
  expect(await join('02310')).toMatchObject([{ part_no: '77A' }, putAway, { part_no: '02310', par: null }])
})

test('a call can bring sixty parts onto a shelf of two hundred', async () => {
  const { distributor_id, store } = at
  await backend.sql(
    `insert into rn_products (distributor_id, part_no) select $1, 'P' || n from generate_series(1, 300) n`,
    [distributor_id],
  )
  await backend.sql(
    `insert into rn_account_products (distributor_id, account_id, part_no) select $1, $2, 'P' || n from generate_series(1, 200) n`,
    [distributor_id, store.id],
  )
  const asked = press(at, at.rep, order)
  const joining = Array.from({ length: 60 }, (_, n) => ({
    distributor_id,
    account_id: store.id,
    part_no: `P${n + 201}`,
  }))
  Object.assign(asked.p_save!, { joining })
  expect((await raise(at.rep, asked)).shelf).toHaveLength(60)
})

/** Who waits for somebody else's lock. */
const waits = `select from pg_locks where not granted and database = (select oid from pg_database where datname = current_database())`

test.runIf(process.env.DATABASE_URL)('held paper that waits for its van keeps nobody from a number', async () => {
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const submit = { delivered_at: now(), delivered_by: at.rep.id }
  const held = press(at, at.rep, { '002310': 6 })
  await raise(at.rep, { ...held, p_docs: [] })
  const p_docs = held.p_docs.map(doc => ({ ...doc, ink, payment: null, submit }))
  const line = await backend.pool.connect()
  try {
    await line.query('begin')
    await line.query('select private.lock_van($1)', [at.van.id])
    const landing = ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })
    await vi.waitFor(async () => expect(await backend.sql(waits)).toHaveLength(1), 60_000)
    const raised = await raise(at.mate, press(at, at.mate, { '77A': 1 }))
    await line.query('commit')
    const numbers = [raised, await landing].map(({ paper: shown }) => shown?.doc.document_no)
    expect(numbers).toEqual(['VOD-000003', 'VOD-000004'])
  } finally {
    line.release(true)
  }
})

test.runIf(process.env.DATABASE_URL)(
  'a product that the office deletes goes once the press under way is through',
  async () => {
    const { distributor_id, store, products } = at
    const counted = press(at, at.rep, { '77A': 2 })
    await raise(at.rep, { ...counted, p_docs: [] })
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    const product = products.find(({ part_no }) => part_no === '77A')!
    const line = await backend.pool.connect()
    try {
      await line.query('begin')
      await line.query('select private.hold($1)', [store.id])
      await line.query('update rn_visit_lines set ordered = 3 where visit_id = $1', [counted.p_visit])
      const going = Promise.resolve(admin.client.from('rn_products').delete().eq('id', product.id).select('id'))
      await vi.waitFor(async () => expect(await backend.sql(waits)).toHaveLength(1), 60_000)
      await line.query(
        `insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id) values ($1, $2, '77', $3)`,
        [distributor_id, counted.p_visit, product.id],
      )
      await line.query('commit')
      expect((await going).data).toHaveLength(1)
    } finally {
      line.release(true)
    }
  },
)

test('sent again, by whomever, it changes nothing and answers the same', async () => {
  const [shelved] = await backend.sql(
    `insert into rn_account_products (distributor_id, account_id, part_no, par) values ($1, $2, '002310', 4) returning id`,
    [at.distributor_id, at.store.id],
  )
  const asked = press(at, at.rep, order)
  const own = { distributor_id: at.distributor_id, account_id: at.store.id, updated_at: now() }
  const request = {
    id: randomUUID(),
    ...own,
    part_no: 'RARE-1',
    qty: 2,
    visit_id: asked.p_visit,
    requested_by: at.rep.id,
  }
  delete (request as Row).updated_at
  Object.assign(asked.p_save!, {
    levels: [{ ...own, id: shelved!.id, part_no: '002310', par: 9, active: true }],
    joining: [{ ...own, part_no: '77A', par: 2, sort: 7, active: true, source: 'visit' }],
  })
  asked.p_requests = [
    request,
    { ...request, id: randomUUID() },
    { ...request, id: randomUUID(), part_no: 'RARE-2', qty: 0 },
  ]
  const first = await raise(at.rep, asked)
  expect(first).toMatchObject({
    shelf: [{ part_no: '77A' }],
    requests: [
      { part_no: 'RARE-1', said: 'requested' },
      { part_no: 'RARE-1', said: 'already requested' },
      { part_no: 'RARE-2', said: expect.stringContaining('NOT REQUESTED — ') },
    ],
  })
  const after = await everything()
  expect(after[4]!.map(({ part_no, par }) => `${part_no} ${par}`).sort()).toEqual(['002310 9', '77A 2'])
  expect(await raise(at.rep, asked)).toEqual({ ...first, followed: expect.anything() })
  expect(await everything()).toEqual(after)
  // A device sends held work under the login that is signed in by then.
  expect((await raise(at.mate, { ...asked, p_save: null })).docs).toEqual(first.docs)
  expect(await everything()).toEqual(after)
})

test('what comes for a call that was merged into another one goes there: a save once it knows what stands, held paper at once', async () => {
  const there = press(at, at.rep, { '500': 12 })
  await raise(at.rep, { ...there, p_docs: [] })
  const gone = press(at, at.rep, { '002310': 6 })
  await backend.sql('update rn_visits set merged = array[$2::uuid] where id = $1', [there.p_visit, gone.p_visit])
  const save: Row = { ...gone.p_save!, seen: '2026-10-14T09:00Z', gone: [] }
  const { visit, newer } = await raise(at.rep, { ...gone, p_save: save })
  expect([visit.id, newer]).toMatchObject([there.p_visit, [{ part_no: '500' }]])
  const seen = { ...save, visit: { ...save.visit, updated_at: now() }, seen: visit.updated_at }
  await raise(at.rep, { ...gone, p_docs: [], p_save: seen })
  await raise(at.rep, { ...gone, p_save: null })
  expect(await paper(there.p_visit)).toEqual(['product draft 002310×6'])
  expect(
    await backend.sql('select visit_id, part_no from rn_visit_lines where account_id = $1 order by part_no', [
      at.store.id,
    ]),
  ).toEqual(['002310', '500'].map(part_no => ({ visit_id: there.p_visit, part_no })))
})

test('paper that was held says what its call orders by now, unless somebody has signed for it', async () => {
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  for (const [signed, lands] of [
    [null, 'product draft 002310×2'],
    [ink, 'product draft 002310×6'],
  ] as const) {
    const held = press(at, at.rep, { '002310': 6 })
    await raise(at.rep, { ...held, p_docs: [] })
    await raise(at.mate, { ...press(at, at.mate, { '002310': 2 }, held), p_docs: [] })
    const [doc] = held.p_docs
    const { followed } = await raise(at.rep, { ...held, p_docs: [{ ...doc!, ink: signed }], p_save: null })
    expect(await paper(held.p_visit)).toEqual([lands])
    expect(followed.docs[0].says).toEqual(signed ? [{ part_no: '002310', qty: 6 }] : [])
    // The answer was lost, so the same paper is sent once more.
    await raise(at.rep, { ...held, p_docs: [{ ...doc!, ink: signed }], p_save: null })
    expect(await paper(held.p_visit)).toEqual([lands])
  }
})

test('what a store has signed for without signal lands with its ink, whoever changes the order at that moment', async () => {
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const payment = { method: 'check', amount: 127.5, received_on: '2026-10-14' }
  for (let round = 0; round < 10; round++) {
    const held = press(at, at.rep, { '002310': 6 })
    await raise(at.rep, { ...held, p_docs: [] })
    const [doc] = held.p_docs
    const land = (money: Row) =>
      ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs: [{ ...doc, ink, payment: money, submit: null }] })
    if (round === 0) {
      expect(await land({ ...payment, id: randomUUID(), method: 'shells' })).toMatchObject({
        refused: { kind: 'product', step: 'payment', why: expect.stringContaining('method') },
      })
      expect(await paper(held.p_visit)).toEqual(['product draft 002310×6'])
    }
    const changed = press(at, at.mate, { '002310': 2 }, held)
    const { visit, lines, seen, gone } = changed.p_save!
    const [landed, saved] = await Promise.all([
      land({ ...payment, id: randomUUID() }),
      ask(at.mate, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_seen: seen, p_gone: gone }),
    ])
    expect(landed).not.toHaveProperty('refused')
    expect(await paper(held.p_visit)).toEqual(['product draft 002310×6'])
    expect(
      await backend.sql(
        'select i.received_by, amount::float from rn_invoices i join rn_payments p on p.invoice_id = i.id where i.id = $1',
        [doc!.head.id],
      ),
    ).toEqual([{ received_by: 'Lee', amount: 127.5 }])
    // Whoever came second is told that the paper and the order differ.
    const told = [landed, saved].map(({ followed }) => followed?.docs[0].says)
    expect(told).toContainEqual([{ part_no: '002310', qty: 6 }])
  }
})

test('a colleague whose goods are billed by paper that comes later is told, until they have read it', async () => {
  const held = press(at, at.rep, { '002310': 6 })
  await raise(at.rep, { ...held, p_docs: [] })
  const news = async () =>
    (await at.mate.client.from('rn_invoices').select('id, status').eq('unread_by', at.mate.id).order('created_at')).data
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const land = (asked: Press) => {
    const p_docs = asked.p_docs.map(doc => ({ ...doc, ink, payment: null, submit: null }))
    return ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })
  }
  const draft = await raise(at.mate, { ...press(at, at.mate, { '002310': 6 }, held), p_save: null })
  const landed = await land(held)
  expect(landed.followed.gone).toMatchObject([{ id: draft.docs[0].id, kind: 'product' }])
  expect(await paper(held.p_visit)).toEqual(['product draft 002310×6'])
  expect(await news()).toEqual([{ id: draft.docs[0].id, status: 'void' }])
  await at.mate.client.from('rn_invoices').update({ unread_by: null }).eq('id', draft.docs[0].id)
  expect(await news()).toEqual([])

  // Both documents are signed by now, so both stay.
  await backend.sql('update rn_invoices set raised_by = $1 where id = $2', [at.mate.id, held.p_docs[0]!.head.id])
  const second = press(at, at.rep, { '002310': 6 }, held)
  const twice = await land(second)
  expect(twice.followed.docs.map(({ says }: Row) => says)).toEqual([
    [{ part_no: '002310', qty: 6 }],
    [{ part_no: '002310', qty: 6 }],
  ])
  expect(await news()).toEqual([{ id: held.p_docs[0]!.head.id, status: 'draft' }])

  // Two documents that bill the same are on the office's list. They leave it when the office settles that, or when one of them is void.
  const office = await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })
  const listed = async () =>
    (await ask(office, 'rn_home_rollup', { p_week: '2026-03-06', p_today: '2026-03-02' })).twice.map(({ docs }: Row) =>
      docs.map(({ id }: Row) => id),
    )
  const both = twice.followed.docs.map(({ id }: Row) => id)
  expect(await listed()).toEqual([both])
  await at.mate.client.from('rn_invoices').update({ billed_twice: false }).in('id', both)
  expect(await listed()).toEqual([both])
  await backend.sql(`update rn_invoices set status = 'void' where id = $1`, [both[0]])
  expect(await listed()).toEqual([])
  await backend.sql(`update rn_invoices set status = 'draft' where id = $1`, [both[0]])
  await office.client.from('rn_invoices').update({ billed_twice: false }).in('id', both)
  // The sender never heard that the paper had landed, and sends it again. That doesn't put it back on the list.
  await land(second)
  expect(await listed()).toEqual([])
})

test('what a store has signed for lands, though its paper had landed unheard and was voided since', async () => {
  const held = press(at, at.rep, { '002310': 6 })
  await raise(at.rep, held)
  await backend.sql(`update rn_invoices set status = 'void' where visit_id = $1`, [held.p_visit])
  const unsigned = held.p_docs.map(doc => ({ ...doc, ink: null, payment: null, submit: null }))
  await ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs: unsigned })
  expect(await paper(held.p_visit)).toEqual([])
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const p_docs = unsigned.map(doc => ({ ...doc, ink }))
  for (let i = 0; i < 2; i++) {
    expect(await ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })).not.toHaveProperty('refused')
    expect(await paper(held.p_visit)).toEqual(['product draft 002310×6'])
  }
})

test('paper that had landed unheard and lost all its lines since is sent again without harm', async () => {
  const held = press(at, at.rep, { '002310': 6 })
  await raise(at.rep, held)
  await raise(at.mate, { ...press(at, at.mate, { '002310': 0 }, held), p_docs: [] })
  const p_docs = held.p_docs.map(doc => ({ ...doc, payment: null, submit: null }))
  expect(await ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })).not.toHaveProperty('refused')
  expect(await paper(held.p_visit)).toEqual([])
})

test('a call and its signed paper land, though a product on them was deleted meanwhile', async () => {
  const { distributor_id, store, products } = at
  const held = press(at, at.rep, { '002310': 6 })
  const own = { distributor_id, account_id: store.id, part_no: '002310', product_id: products[0]!.id }
  await backend.sql('delete from rn_products where id = $1', [own.product_id])
  const { visit, lines } = held.p_save!
  const saved = await ask(at.rep, 'rn_visit_save', { p_visit: visit, p_lines: lines, p_joining: [own] })
  expect(saved).toMatchObject({ visit: { id: held.p_visit }, shelf: [{ part_no: '002310' }] })
  const ink = { signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Lee' }
  const p_docs = held.p_docs.map(doc => ({ ...doc, ink, payment: null, submit: null }))
  expect(await ask(at.rep, 'rn_paper_land', { p_visit: held.p_visit, p_docs })).not.toHaveProperty('refused')
  expect(await paper(held.p_visit)).toEqual(['product draft 002310×6'])
})

test('what is refused says why, takes all paper back, and leaves the save', async () => {
  const cases: [why: string, kind: string, change: (asked: Press) => unknown][] = [
    [
      'A new document starts as a draft.',
      'credit',
      ({ p_docs }) => Object.assign(p_docs[2]!.head, { status: 'ordered', ordered_at: now() }),
    ],
    [
      'That store is outside your reach.',
      'oem',
      ({ p_docs }) => Object.assign(p_docs[1]!.lines[0]!, { distributor_id: randomUUID() }),
    ],
    [
      'Your login may not raise documents for this store.',
      'product',
      () => backend.sql(`delete from rn_role_capabilities where distributor_id = $1`, [at.distributor_id]),
    ],
    [
      'This distributor is not set up yet, so its documents cannot be numbered.',
      'product',
      () =>
        backend.sql('update rn_distributor_settings set document_prefix = null where distributor_id = $1', [
          at.distributor_id,
        ]),
    ],
  ]
  for (const [why, kind, change] of cases) {
    at = await aShop(backend)
    const asked = press(at, at.rep, order)
    await change(asked)
    const answer = await raise(at.rep, asked)
    expect(answer).toMatchObject({ visit: { id: asked.p_visit }, refused: { why, kind } })
    const [visits, lines, documents] = await everything()
    expect([visits!.length, lines!.length, documents!.length], why).toEqual([1, 3, 0])
  }

  at = await aShop(backend)
  const asked = press(at, at.rep, order)
  const elsewhere = { distributor_id: at.distributor_id, account_id: randomUUID(), part_no: 'X' }
  Object.assign(asked.p_save!, { joining: [elsewhere] })
  expect(await raise(at.rep, asked)).toMatchObject({
    visit: { id: asked.p_visit },
    unshelved: { of: 'joining', why: 'That store is outside your reach.' },
  })
  expect(await paper(asked.p_visit)).toEqual([])

  const imported = await aCall(backend, at.store, { source: 'import' })
  const held = press(at, at.rep, order, { p_visit: imported.id, p_docs: [], p_save: null })
  expect(await raise(at.rep, { ...held, p_save: null })).toMatchObject({
    refused: { why: 'This visit was imported and invoiced at the time. No document can be raised on it.' },
  })
})

test('a call that somebody else has saved since is answered as it stands, and nothing is written', async () => {
  const first = press(at, at.rep, order)
  await raise(at.rep, first)
  const before = await everything()
  const late = press(at, at.mate, { '002310': 9 }, first)
  late.p_save!.seen = '2026-01-01T00:00:00Z'
  const answer = await raise(at.mate, late)
  expect(Date.parse(answer.visit.updated_at)).toBe(Date.parse(first.p_save!.visit.updated_at))
  expect(answer.newer).toHaveLength(3)
  // Two saves of the very same instant are told apart, too.
  Object.assign(late.p_save!, { seen: '-infinity' }).visit.updated_at = first.p_save!.visit.updated_at
  expect((await raise(at.mate, late)).newer).toHaveLength(3)
  expect(answer.docs).toBeUndefined()
  expect(await everything()).toEqual(before)

  // A finished call is only looked at. But sales that were lost, because the van had too little, come off its order.
  const [line] = first.p_save!.lines
  const lost = { id: line.id, ordered: 4, lost_qty: 2, lost_unit_value: 21.25 }
  const looked = { ...press(at, at.rep, { '002310': 4 }, first), p_docs: [] }
  const sendLost = (seen: string, lines: Row[]) => raise(at.rep, { ...looked, p_save: { seen, lines } })
  expect((await sendLost('2026-01-01T00:00:00Z', [lost])).newer).toHaveLength(3)
  expect((await sendLost(first.p_save!.visit.updated_at, [lost, { ...lost, id: randomUUID() }])).newer).toHaveLength(3)
  expect(await everything()).toEqual(before)
  expect(await sendLost(first.p_save!.visit.updated_at, [lost])).toMatchObject({ newer: null, docs: [] })
  expect((await everything())[1]!.find(({ id }) => id === line.id)).toMatchObject({
    ordered: '4',
    lost_qty: '2',
    lost_unit_value: '21.25',
  })
})

/** Changes the call's invoice past all guards. */
const invoice = (values: Row) => async (visit: string) => {
  const names = Object.keys(values).map((name, i) => `${name} = $${i + 2}`)
  await backend.sql(`update rn_invoices set ${names.join(', ')} where visit_id = $1 and kind = 'product'`, [
    visit,
    ...Object.values(values),
  ])
}
const signed = { signature: 'data:image/png;base64,AAAA', signed_at: now() }
const moment = now()
const slip = 'oem draft 500×12'

interface Standing {
  /** What became of the invoice since it was raised for 6 × 002310 and 3 × 77A. */
  meanwhile?: (visit: string) => unknown
  /** What is sent besides an order of 4 × 002310 and 1 × NEW. */
  more?: (asked: Press) => unknown
  paper: string[]
  doc: Row
}

test.each<[name: string, standing: Standing]>([
  [
    'a draft takes over the order',
    {
      paper: ['product draft 002310×4, NEW×1', slip],
      doc: {
        made: false,
        sent: false,
        changes: [
          { part_no: '002310', was: 6, now: 4, unpriced: false },
          { part_no: 'NEW', was: null, now: 1, unpriced: true },
          { part_no: '77A', was: 3, now: null, unpriced: false },
        ],
      },
    },
  ],
  [
    'a draft takes over the order and goes to the warehouse',
    {
      more: ({ p_docs }) => Object.assign(p_docs[0]!.head, { status: 'ordered', ordered_at: moment }),
      paper: ['product ordered 002310×4, NEW×1', slip],
      doc: { made: false, sent: true },
    },
  ],
  [
    'a delivery that the rep pulls himself takes over the order',
    {
      meanwhile: visit => invoice({ status: 'ordered', ordered_at: moment, pulled_by: at.rep.id })(visit),
      paper: ['product ordered 002310×4, NEW×1', slip],
      doc: { made: false, changes: expect.any(Array) },
    },
  ],
  [
    'one that somebody else pulls stays as it is, and the rest goes on another',
    {
      meanwhile: visit => invoice({ status: 'ordered', ordered_at: moment, pulled_by: at.mate.id })(visit),
      paper: ['product ordered 002310×6, 77A×3', slip, 'product draft NEW×1'],
      doc: { made: true, changes: null },
    },
  ],
  [
    'one that is signed stays as it is where nothing more is ordered',
    {
      meanwhile: invoice(signed),
      more: ({ p_save }) => Object.assign(p_save!.lines.at(-1), { ordered: null }),
      paper: ['product draft 002310×6, 77A×3', slip],
      doc: { made: false, changes: null },
    },
  ],
  [
    'beside one that was shown a new one is made',
    {
      meanwhile: invoice(signed),
      more: asked => Object.assign(asked, { p_beside: [asked.p_docs[0]!.head.before] }),
      paper: ['product draft 002310×6, 77A×3', slip, 'product draft NEW×1'],
      doc: { made: true, changes: null },
    },
  ],
  [
    'one that is void is none',
    {
      meanwhile: invoice({ status: 'void' }),
      paper: [slip, 'product draft 002310×4, NEW×1'],
      doc: { made: true },
    },
  ],
  [
    'what somebody has signed for is made whatever stands, and a draft of the same goods shrinks by it',
    {
      more: asked => Object.assign(asked, { p_save: null }) && Object.assign(asked.p_docs[0]!, { ink: signed }),
      paper: ['product draft 002310×2, 77A×3', slip, 'product draft 002310×4, NEW×1'],
      doc: { made: true },
    },
  ],
  [
    'held paper may be older than its call, and leaves what stands to that',
    {
      more: asked => Object.assign(asked, { p_save: null }),
      paper: ['product draft 002310×6, 77A×3', slip],
      doc: { made: false, changes: [] },
    },
  ],
  [
    'a document for which its call orders nothing any more goes',
    {
      more({ p_docs, p_save }) {
        p_docs.splice(0, 1, { head: { id: p_docs[0]!.head.before }, lines: [], ink: null })
        for (const line of p_save!.lines) if (line.part_no !== '500') line.ordered = null
      },
      paper: [slip],
      doc: { made: false, changes: null },
    },
  ],
  [
    'a second one that was made by consent goes to the warehouse as it is',
    {
      async meanwhile(visit) {
        await invoice(signed)(visit)
        await backend.sql(
          `insert into rn_invoices (id, distributor_id, account_id, visit_id, kind, again)
           select md5(id::text)::uuid, distributor_id, account_id, id, 'product', true from rn_visits where id = $1`,
          [visit],
        )
      },
      async more({ p_visit, p_docs }) {
        const [row] = await backend.sql('select md5($1)::uuid as id', [p_visit])
        const head = { id: row!.id, status: 'ordered', ordered_at: moment }
        p_docs.splice(0, 1, { head, lines: [], ink: null })
      },
      paper: ['product draft 002310×6, 77A×3', slip, 'product ordered –'],
      doc: { made: false, sent: true },
    },
  ],
  [
    'of several drafts of a kind none is written',
    {
      meanwhile: visit =>
        backend.sql(
          `insert into rn_invoices (distributor_id, account_id, visit_id, kind) select distributor_id, account_id, id, 'product' from rn_visits where id = $1`,
          [visit],
        ),
      paper: ['product draft 002310×6, 77A×3', slip, 'product draft –'],
      doc: { made: false, changes: null },
    },
  ],
])('%s', async (_, { meanwhile, more, paper: expected, doc }) => {
  const first = press(at, at.rep, { '002310': 6, '77A': 3, '500': 12 })
  await raise(at.rep, first)
  await meanwhile?.(first.p_visit)
  const asked = press(at, at.rep, { '002310': 4, NEW: 1, '500': 12 }, first)
  const { head, lines } = asked.p_docs[0]!
  lines[1]!.unit_price = null
  // The id of the first document, for `more`. It is only a note of this test, and isn't sent.
  Object.defineProperty(head, 'before', { value: first.p_docs[0]!.head.id })
  await more?.(asked)
  const answer = await raise(at.rep, asked)
  expect(answer.refused).toBeUndefined()
  expect(answer.docs[0]).toMatchObject(doc)
  expect(await paper(first.p_visit)).toEqual(expected)
  const after = await everything()
  expect((await raise(at.rep, asked)).docs[0].id).toBe(answer.docs[0].id)
  expect(await everything()).toEqual(after)
})

test('two people at the same instant, twenty times over: each kind of paper once, for the order that was saved last, and each is told the truth', async () => {
  for (let round = 0; round < 20; round++) {
    const first = press(at, at.rep, { '002310': 1 })
    await raise(at.rep, { ...first, p_docs: [] })
    /** Presses for paper. If somebody else was first, the sheet is merged into the new state and sent once more, as pages do it. */
    const go = async (by: Login, qty: number) => {
      const asked = press(at, by, { '002310': qty, '500': 12, '77A': -qty }, first)
      const answer = await raise(by, asked)
      if (!answer.newer) return { answer, asked }
      const { visit } = asked.p_save!
      const updated_at = new Date(Math.max(Date.now(), Date.parse(answer.visit.updated_at) + 1)).toISOString()
      const ids = new Map(answer.newer.map((line: Row) => [line.part_no, line.id]))
      const lines = asked.p_save!.lines.map((line: Row) => ({ ...line, id: ids.get(line.part_no) ?? line.id }))
      for (const line of asked.p_docs.flatMap(doc => doc.lines)) line.visit_line_id = ids.get(line.part_no)
      asked.p_save = { visit: { ...visit, updated_at }, lines, seen: answer.visit.updated_at, gone: [] }
      return { answer: await raise(by, asked), asked, late: true }
    }
    const both = await Promise.all([go(at.rep, 4), go(at.mate, 7)])
    const [early, late] = both.sort((a, b) => Number(!!a.late) - Number(!!b.late))
    const made = early.asked.p_docs.map(({ head }) => head.id)
    expect(early.answer.docs).toEqual(made.map(id => ({ id, made: true, sent: false, changes: null })))
    expect(late.answer.docs).toMatchObject(made.map(id => ({ id, made: false, changes: expect.any(Array) })))
    const qty = late.asked.p_docs[0]!.lines[0]!.qty
    expect(await paper(first.p_visit)).toEqual([`product draft 002310×${qty}`, slip, `credit draft 77A×-${qty}`])
    const [odd] = await backend.sql(
      `select count(*)::int as n from rn_visit_lines v
       left join rn_invoice_lines l on l.visit_line_id = v.id where v.visit_id = $1 and l.qty is distinct from v.ordered`,
      [first.p_visit],
    )
    expect(odd!.n).toBe(0)
  }
})
