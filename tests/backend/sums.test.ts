// Sums that the database keeps for reports, held against the same sums added up anew.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type TestBackend } from './kit.ts'
import { aDistributor, aStore, aTerritory } from './make.ts'

let backend: TestBackend
let firm: string

beforeAll(async () => {
  backend = await testBackend()
  firm = String((await aDistributor(backend)).id)
  const territory = await aTerritory(backend, firm)
  for (let n = 0; n < 3; n++) await aStore(backend, territory)
})
afterAll(() => backend?.stop())

/** Each picks its rows by chance, since others are at work meanwhile. */
const any = (table: string) => `(select id from ${table} order by random() limit 1)`
const number = (upTo: number) => `floor(random() * ${upTo})::integer`

/** Runs these side by side, eight at a time. One in five is taken back when its work is done. */
async function atOnce(acts: string[], turns: number): Promise<void> {
  const act = async (nth: number) => {
    const work = acts[Math.floor(Math.random() * acts.length)]!
    const end = nth % 5 ? '' : `raise exception 'taken back';`
    await backend.sql(`do $$ begin ${work}; perform pg_sleep(random() * 0.01); ${end} end $$`).catch((error: Error) => {
      // Of two that wait for each other one is told so, and what one wants to write on can just have gone.
      if (!/^taken back|deadlock|foreign key/.test(error.message)) throw error
    })
  }
  for (let turn = 0; turn < turns; turn++) await Promise.all(Array.from({ length: 8 }, (_, nth) => act(nth)))
}

test('what documents come to stands as their lines say, whoever writes them at once', async () => {
  const line = (document: string) => `
    insert into rn_invoice_lines (distributor_id, invoice_id, part_no, qty, unit_price, unit_incentive)
    select '${firm}', id, 'K' || n, ${number(9)} - 2, case when random() < 0.8 then random() * 90 end, random() * 3
    from (select ${document} as id) d, generate_series(1, 1 + ${number(4)}) n where id is not null`
  const document = `
    insert into rn_invoices (distributor_id, account_id, kind, doc_date)
    select '${firm}', id, case when random() < 0.3 then 'oem' else 'product' end, '2026-03-02' from accounts order by random() limit 1`
  await backend.sql(document)
  await atOnce(
    [
      document,
      line(any('rn_invoices')),
      line(any('rn_invoices')),
      `update rn_invoice_lines set qty = ${number(9)}, unit_price = 7.77 where id in (select id from rn_invoice_lines order by random() limit 3)`,
      `update rn_invoice_lines set invoice_id = ${any('rn_invoices')} where id = ${any('rn_invoice_lines')}`,
      `delete from rn_invoice_lines where id = ${any('rn_invoice_lines')}`,
      `update rn_invoices set account_id = ${any('accounts')} where id = ${any('rn_invoices')}`,
      `delete from rn_invoices where id = ${any('rn_invoices')} and random() < 0.3`,
    ],
    40,
  )
  const wrong = await backend.sql(`
    select i.id, l.*, t.* from rn_invoices i
    cross join lateral (
      select sum(amount) as amount, sum(net_amount) as net, sum(incentive_amount) as incentive, sum(qty) as qty, count(*) as lines,
             count(*) filter (where unit_price is null) as unpriced
      from rn_invoice_lines where invoice_id = i.id) l
    left join rn_invoice_totals t on t.invoice_id = i.id
    where (t.account_id, t.amount, t.net_amount, t.incentive_amount, t.qty, t.lines, t.unpriced)
      is distinct from (i.account_id, l.amount, l.net, l.incentive, l.qty, l.lines, l.unpriced)`)
  expect(wrong).toEqual([])
  const [{ written }] = (await backend.sql(
    'select count(*)::integer as written from rn_invoice_totals where lines > 1',
  )) as [{ written: number }]
  expect(written).toBeGreaterThan(5)
})
