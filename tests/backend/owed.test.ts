import { afterAll, beforeAll, expect, test } from 'vitest'
import { owedCases } from '../owed.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aCall, aCounter, aDocument, aRow, aTerritory, aVan, type Counter } from './make.ts'

let backend: TestBackend
let at: Counter
let otherVan: string
const products: Record<string, string> = {}

beforeAll(async () => {
  backend = await testBackend()
  at = await aCounter(backend)
  otherVan = (await aVan(backend, await aTerritory(backend, at.distributor_id))).id
  for (const [part_no, more] of Object.entries({ A: {}, B: {}, Q: { oem: 'Northfield' }, S: { special_order: true } }))
    products[part_no] = (await aRow(backend, 'rn_products', { distributor_id: at.distributor_id, part_no, ...more })).id
})
afterAll(() => backend?.stop())

// The page works out the same cases in `tests/rules/owed.test.ts`.
test.each(Object.entries(owedCases))('a call owes %s', async (_, { order, paper = [], requests = [], owes }) => {
  const { distributor_id, store, rep } = at
  await backend.sql('delete from rn_special_orders where distributor_id = $1', [distributor_id])
  const call = await aCall(backend, store)
  const line = (part_no: string) => ({ distributor_id, part_no, product_id: products[part_no] })
  // One part is written in two ways where it stands on two lines.
  for (const [sort, [part, ordered]] of order.entries())
    await aRow(backend, 'rn_visit_lines', {
      ...line(part),
      part_no: ordered < 0 || order.slice(0, sort).some(([before]) => before === part) ? `0${part}` : part,
      visit_id: call.id,
      ordered,
      sort,
    })
  const docs: string[] = []
  for (const { kind = 'product', status = 'signed', again = false, lines } of paper) {
    const { id } = await aDocument(backend, store, { visit_id: call.id, kind, again })
    for (const [part, qty, qty_asked = null] of lines)
      await aRow(backend, 'rn_invoice_lines', { ...line(part), invoice_id: id, qty, qty_asked })
    await backend.sql('update rn_invoices set status = $2 where id = $1', [id, status])
    docs.push(id)
  }
  const sale = await aDocument(backend, store, { visit_id: (await aCall(backend, store)).id })
  const isFinished = requests.some(([, , lies]) => lies?.startsWith('sold'))
  for (const [qty, status, lies] of requests) {
    const { id: special_order_id } = await aRow(backend, 'rn_special_orders', {
      ...line('S'),
      account_id: store.id,
      visit_id: call.id,
      requested_by: rep.id,
      qty,
      ...(status === 'declined' && { declined_at: '2026-03-02' }),
      ...(status === 'fulfilled' && { approved_at: '2026-03-02', fulfilled_at: '2026-03-02' }),
      ...(lies?.startsWith('billed') && { invoice_id: docs[0] }),
      ...(lies?.endsWith('away') && { van_id: otherVan }),
      ...(lies?.startsWith('sold') && {
        visit_id: null,
        invoice_id: sale.id,
        invoiced_at: lies === 'sold since' ? '2099-01-01' : '2026-03-02',
      }),
    })
    if (lies === 'unwanted' || lies === 'kept')
      await aRow(backend, 'rn_special_order_turndowns', {
        distributor_id,
        account_id: store.id,
        special_order_id,
        requested_by: rep.id,
      })
    if (lies === 'kept') await backend.sql('update rn_visits set heard_until = now() where id = $1', [call.id])
  }
  const free = docs.filter((_id, i) => paper[i]!.free)
  await backend.sql(`update rn_visits set status = $2 where id = $1`, [call.id, isFinished ? 'complete' : 'open'])
  const left = await backend.sql(
    `select case when awaited then 'ask ' else '' end || trim_scale(qty) || ' ' || ltrim(l.part_no, '0') as words
     from private.owed($1, $2) o join rn_visit_lines l on l.id = o.line where qty <> 0 order by l.sort, awaited`,
    [call.id, free],
  )
  expect(left.map(({ words }) => words).join(', ')).toBe(owes)
})
