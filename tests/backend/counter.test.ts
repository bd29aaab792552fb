// Documents from the first draft to the van's stock and the payments, by the requests that pages make. The books have to be right whoever acts, and
// however often an act is sent.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { ask } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aCounter, aRow, draftPaper, wrongStock, type Counter, type Row } from './make.ts'

let backend: TestBackend
let at: Counter
let mate: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aCounter(backend)
  mate = await backend.login({ role: 'fieldhand', distributor_id: at.distributor_id, territory_id: at.territory.id })
})

type Answer = PromiseLike<{ data: Row[] | null; error: { message: string; code?: string } | null }>
/**
 * How many rows an act changed, or why it was refused. If the database has undone it because of another write (a deadlock), it is sent once more, as
 * pages do it.
 */
const done = async (act: Answer) => {
  let { data, error } = await act
  if (error?.code === '40P01') ({ data, error } = await act)
  return error ? error.message : data!.length
}
const now = () => new Date().toISOString()
const papers = ({ client }: Login) => client.from('rn_invoices')
const read = async ({ id }: Row) => (await papers(at.rep).select().eq('id', id).single()).data as Row

const order = ({ id }: Row, by = at.rep) =>
  done(papers(by).update({ status: 'ordered', ordered_at: now() }).eq('id', id).eq('status', 'draft').select('id'))
const sign = (docs: Row[], by = at.rep) =>
  done(
    papers(by)
      .update({ signature: 'data:image/png;base64,AAAA', signed_at: now(), received_by: 'Pat' })
      .in(
        'id',
        docs.map(doc => doc.id),
      )
      .is('signature', null)
      .in('status', ['draft', 'issued', 'ordered'])
      .select('id'),
  )
const clear = ({ id }: Row, by = at.rep) => done(papers(by).update({ signature: null }).eq('id', id).select('id'))
const issue = ({ id }: Row, by = at.rep) =>
  done(papers(by).update({ status: 'issued' }).eq('id', id).eq('status', 'draft').select('id'))
const handOver = ({ id, delivered_at, delivered_by }: Row, by = at.rep, today = '2026-10-19') =>
  done(
    papers(by)
      .update({
        status: 'signed',
        delivered_at: delivered_at ?? now(),
        delivered_by: delivered_by ?? by.id,
        ...(!delivered_at && { doc_date: today, week_ending: '2026-10-23' }),
      })
      .eq('id', id)
      .in('status', ['issued', 'ordered'])
      .select('id'),
  )
const cancel = ({ id }: Row, by = at.rep) =>
  done(
    papers(by)
      .update({ status: 'void', voided_at: now() })
      .eq('id', id)
      .in('status', ['issued', 'ordered', 'signed'])
      .select('id'),
  )
const submit = async (doc: Row, today?: string) => {
  await issue(doc)
  return handOver(await read(doc), at.rep, today)
}

const save = async (_: Row, by = at.rep) => {
  const { id, distributor_id, account_id, territory_id, visit_date } = at.call
  const head = {
    id,
    distributor_id,
    account_id,
    territory_id,
    visit_date,
    source: 'app',
    status: 'open',
    updated_at: now(),
  }
  return (await ask(by, 'rn_visit_save', { p_visit: head, p_lines: [] })).message ?? 0
}

/** What the rep finds afterwards: the van's stock of the part, the call, and the money with the number of the paper that it stands on. */
async function books() {
  const { client } = at.rep
  const [stock, call, money, paper] = await Promise.all([
    client.from('rn_stock_on_hand').select('on_hand').eq('location_id', at.van.id).eq('part_no', '002310').single(),
    client.from('rn_visits').select('status').eq('id', at.call.id).single(),
    client.from('rn_payments').select('invoice_id, amount').eq('account_id', at.store.id),
    papers(at.rep).select('id, document_no').eq('account_id', at.store.id),
  ])
  const numbers = new Map(paper.data!.map(({ id, document_no }) => [id, document_no]))
  return [
    stock.data!.on_hand,
    call.data!.status,
    ...money.data!.map(({ invoice_id, amount }) => `${amount} on ${numbers.get(invoice_id)}`),
  ]
}

const payment = () => ({
  id: randomUUID(),
  distributor_id: at.distributor_id,
  account_id: at.store.id,
  territory_id: at.territory.id,
  invoice_id: at.invoice.id,
  method: 'check',
  amount: 127.5,
  reference: '77',
  received_on: '2026-10-14',
  week_ending: '2026-10-16',
  received_by: at.rep.id,
})

test('a call signed, undone, raised and signed again, its ink cleared and given once more: goods and money count once', async () => {
  const { invoice, slip, rep } = at
  expect([invoice.document_no, slip.document_no, await books()]).toEqual(['VOD-000001', 'VOD-000002', [10, 'open']])
  expect(await sign([invoice, slip])).toBe(2)
  const check = payment()
  expect(await done(rep.client.from('rn_payments').insert(check).select())).toBe(1)
  await submit(invoice)
  expect(await books()).toEqual([4, 'open', '127.5 on VOD-000001'])
  await submit(slip)
  expect(await books()).toEqual([4, 'complete', '127.5 on VOD-000001'])

  for (const doc of [invoice, slip]) await cancel(doc)
  expect(await books()).toEqual([10, 'open', '127.5 on VOD-000001'])

  const again = await draftPaper(backend, at.store, at.call)
  await sign([again.invoice, again.slip])
  await rep.client.from('rn_payments').update({ invoice_id: again.invoice.id, amount: 120 }).eq('id', check.id)
  for (const doc of [again.invoice, again.slip]) await submit(doc)
  expect(await books()).toEqual([4, 'complete', '120 on VOD-000003'])

  const first = await read(again.invoice)
  expect(first).toMatchObject({ status: 'signed', doc_date: '2026-10-19', week_ending: '2026-10-23' })
  expect(await clear(again.invoice)).toBe(1)
  expect([(await read(again.invoice)).status, await books()]).toEqual(['issued', [4, 'open', '120 on VOD-000003']])
  await sign([again.invoice], mate)
  await submit(again.invoice, '2026-11-30')
  const { signed_at, signature_cleared_at, ...second } = await read(again.invoice)
  expect({ ...second, signed_at: first.signed_at, signature_cleared_at: null }).toEqual({
    ...first,
    signature_cleared_by: rep.id,
    signature_clears: 1,
  })
  expect(
    [Date.parse(signed_at), Date.parse(signature_cleared_at)].every(moment => moment > Date.parse(first.signed_at)),
  ).toBe(true)
  expect(await books()).toEqual([4, 'complete', '120 on VOD-000003'])
})

test('an act that is sent again, because its answer was lost, changes nothing more', async () => {
  const { invoice, slip, rep } = at
  const check = payment()
  const paid = rep.client.from('rn_payments')
  const acts: [name: string, act: () => Promise<string | number>, again: string | number][] = [
    ['sign', () => sign([invoice, slip]), 0],
    [
      'pay',
      () => done(paid.insert(check).select()),
      'duplicate key value violates unique constraint "rn_payments_pkey"',
    ],
    ['issue', () => issue(invoice), 0],
    ['hand over', () => handOver(invoice), 0],
    ['order', () => order(slip), 0],
    ['void', () => cancel(invoice), 0],
    ['void the slip', () => cancel(slip), 0],
    [
      'take back',
      () =>
        done(
          rep.client
            .from('rn_visits')
            .update({ carried_by_rep: true, status: 'open' })
            .eq('id', at.call.id)
            .select('id'),
        ),
      1,
    ],
  ]
  const standing = async () => [await books(), await read(invoice), await read(slip)]
  for (const [name, act, again] of acts) {
    expect([name, await act()]).toEqual([name, name === 'sign' ? 2 : 1])
    const after = await standing()
    expect([name, await act()]).toEqual([name, again])
    expect([name, await standing()]).toEqual([name, after])
  }
})

test('a delivery taken back leaves the van alone and the call open, and the tab that has it signed can’t submit it any more', async () => {
  const { invoice, slip, rep } = at
  for (const doc of [invoice, slip]) expect(await order(doc)).toBe(1)
  expect(await sign([invoice], mate)).toBe(1)
  const stale = await read(invoice)
  for (const doc of [invoice, slip]) expect(await cancel(doc)).toBe(1)
  await rep.client.from('rn_visits').update({ carried_by_rep: true, status: 'open' }).eq('id', at.call.id)
  expect(await handOver(stale, mate)).toBe(0)
  expect([await books(), (await read(invoice)).status]).toEqual([[10, 'open'], 'void'])
})

test('live paper keeps its call open whoever closes it, and a stop without a sale is over again once its paper is gone', async () => {
  const close = async (values: Row = {}) => {
    await mate.client
      .from('rn_visits')
      .update({ status: 'complete', ...values })
      .eq('id', at.call.id)
    return (await books())[1]
  }
  expect(await close()).toBe('open')
  await backend.sql('update rn_visit_lines set ordered = null where visit_id = $1', [at.call.id])
  expect(await close({ outcome: 'no_sale' })).toBe('open')
  await papers(at.rep).delete().in('id', [at.invoice.id, at.slip.id])
  expect((await books())[1]).toBe('complete')
  const plain = await aCall(backend, at.store)
  expect(
    await done(
      mate.client.from('rn_visits').update({ status: 'complete' }).eq('id', plain.id).select('id').eq('status', 'open'),
    ),
  ).toBe(1)
})

test('a count is saved while paper is being raised on its call', async () => {
  expect(await save(at.call)).toBe(0)
  // Takes the locks that new paper takes on its call, with half a second between them.
  const raising = backend.sql(`do $$ begin
    perform from rn_visits where id = '${at.call.id}' for key share;
    perform pg_sleep(0.5);
    perform from rn_visits where id = '${at.call.id}' for no key update;
  end $$`)
  await new Promise(resolve => setTimeout(resolve, 200))
  expect(await save(at.call)).toBe(0)
  await raising
})

test('three people at one call’s paper, all at once: stock, machines and the call always follow from what stands', async () => {
  const machine = await aRow(backend, 'rn_products', {
    distributor_id: at.distributor_id,
    part_no: 'M-1',
    kind: 'equipment',
  })
  const people = [at.rep, mate, await backend.login({ role: 'distributor_admin', distributor_id: at.distributor_id })]
  const any = <T>(list: T[]) => list[Math.floor(Math.random() * list.length)]!
  const raise = async (_: Row, by: Login) => {
    const { distributor_id, store, territory, call } = at
    const [id, kind] = [randomUUID(), any(['product', 'product', 'oem', 'credit'])]
    await papers(by).insert({
      id,
      distributor_id,
      account_id: store.id,
      territory_id: territory.id,
      visit_id: call.id,
      kind,
      doc_date: '2026-10-14',
    })
    const line = { distributor_id, invoice_id: id, unit_price: 20 }
    return done(
      by.client
        .from('rn_invoice_lines')
        .insert([
          { ...line, part_no: '002310', product_id: null, qty: kind === 'credit' ? -2 : 3 },
          { ...line, part_no: 'M-1', product_id: machine.id, qty: kind === 'product' ? 2 : 0 },
        ])
        .select('id'),
    )
  }
  /** Some acts are done in both ways: by single requests, and by the database function that does the whole act. */
  const whole = async (by: Login, name: string, asked: Row) => (await ask(by, name, asked)).message ?? 1
  const raiseWhole = (_: Row, by: Login) => {
    const { distributor_id, store, call } = at
    const p_docs = ['product', 'oem', 'credit'].map(kind => {
      const [id, qty] = [randomUUID(), kind === 'credit' ? -1 : any([1, 2, 3])]
      const line = { id: randomUUID(), distributor_id, invoice_id: id, part_no: '002310', qty, unit_price: 20 }
      return { head: { id, distributor_id, account_id: store.id, visit_id: call.id, kind }, lines: [line], ink: null }
    })
    return whole(by, 'rn_paper_raise', { p_visit: call.id, p_docs, p_save: { lines: [] } })
  }
  const signWhole = async ({ id }: Row, by: Login) => {
    const { data: paper } = await by.client.rpc('rn_paper', { p_id: id }, { get: true })
    if (!paper) return 0
    const p_ink = {
      ink_id: randomUUID(),
      signature: 'data:image/png;base64,AAAA',
      signed_at: now(),
      received_by: 'Pat',
    }
    const p_submit = { delivered_at: now(), delivered_by: by.id, doc_date: '2026-10-19', short: paper.short }
    const p_docs = paper.call.map((doc: Row) => ({ id: doc.id, mark: doc.mark }))
    return whole(by, 'rn_sign', { p_docs, p_ink, p_submit })
  }
  const signOne = (doc: Row, by: Login) => sign([doc], by)
  const remove = ({ id }: Row, by: Login) => done(papers(by).delete().eq('id', id).eq('status', 'draft').select('id'))
  const recount = ({ id }: Row, by: Login) =>
    done(
      by.client.from('rn_invoice_lines').update({ qty: 1 }).eq('invoice_id', id).eq('part_no', '002310').select('id'),
    )
  const acts = [
    save,
    raise,
    raise,
    signOne,
    signOne,
    signOne,
    issue,
    issue,
    handOver,
    handOver,
    handOver,
    order,
    clear,
    cancel,
    remove,
    recount,
    raiseWhole,
    raiseWhole,
    signWhole,
    signWhole,
    signWhole,
  ]
  for (let round = 0; round < 15; round++) {
    const { data: standing } = await papers(at.rep).select().eq('visit_id', at.call.id)
    const answers = await Promise.all(
      Array.from({ length: 12 }, () =>
        any<(doc: Row, by: Login) => Promise<string | number>>(acts)(
          any<Row>(standing!.length ? standing! : [at.invoice]),
          any(people),
        ),
      ),
    )
    expect(answers).not.toContain('deadlock detected')
    const wrong = await backend.sql(
      `
      select i.kind, i.status, m.moved::float, e.machines::int, l.sold::float, l.units::int
      from rn_invoices i,
      lateral (select coalesce(sum(qty), 0) as moved from rn_stock_moves where invoice_id = i.id) m,
      lateral (select count(*) as machines from rn_account_equipment where invoice_id = i.id) e,
      lateral (select coalesce(sum(qty), 0) as sold, coalesce(sum(qty) filter (where part_no = 'M-1'), 0) as units
               from rn_invoice_lines where invoice_id = i.id) l
      where i.visit_id = $1 and (
        -- A slip moves what the van has on its books, which the others may just be putting there.
        m.moved <> case when i.status in ('issued', 'signed') and i.ordered_at is null then -l.sold else 0 end and (i.kind <> 'oem' or m.moved <> 0)
        or e.machines <> case when i.delivered_at is not null and i.status <> 'void' then l.units else 0 end)`,
      [at.call.id],
    )
    const [call] = await backend.sql(
      `select status, coalesce(private.status_by_paper(id), 'open') as paper from rn_visits where id = $1`,
      [at.call.id],
    )
    expect([wrong, await wrongStock(backend), call!.status]).toEqual([[], [], call!.paper])
  }
})
