// What a territory sold in a week has to be the same on every page and in the database.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { oemRows } from '../../public/checkin/oem/rows.ts'
import { readSheet } from '../../public/checkin/period/read.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import { soldParts, totals, type ShelfLine } from '../../public/dashboard/account/sold.ts'
import { soldTotals, type SoldPart } from '../../public/dashboard/cards/sold-rows.ts'
import { appFigures } from '../../public/dashboard/quotas/app.ts'
import { priceSlips, readOldCalls, readSales } from '../../public/dashboard/read.ts'
import { cardsOf } from '../../public/dashboard/runsheets.ts'
import { byTerritory, countedSlips, salesOf, slipSales, weeksOf } from '../../public/dashboard/sales.ts'
import { spanWeeks } from '../../public/dashboard/span.ts'
import { rnFetchAll } from '../../public/data/index.ts'
import { filedWithin, rnInternalRead, sum, totOf } from '../../public/session/index.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend({ seeded: true })
})
afterAll(() => backend?.stop())

/** Completed documents by territory and week, and the old calls of the weeks that the Runsheets still have. */
const plain = `
  with doc as (
    select a.territory_id, i.week_ending, i.kind, l.amount, l.net_amount, l.qty * (p.price + coalesce(p.incentive, 0)) as oem, l.qty * p.price as net,
           exists (select from rn_history_visits h where h.account_id = a.id and h.visit_date between greatest($1::date - 6, i.week_ending) and $2) as old
    from rn_invoices i
    join accounts a on a.id = i.account_id
    join rn_invoice_lines l on l.invoice_id = i.id
    left join rn_account_settings s on s.account_id = a.id
    left join lateral (
      select price, incentive from rn_price_list_items where price_list_id = s.price_list_id and product_id = l.product_id
      order by effective_from > i.doc_date, abs(i.doc_date - effective_from) limit 1) p on true
    where i.week_ending between $1 and $2 and (i.signed_at is not null or i.signed_on_paper) and i.delivered_at is not null
      and i.status <> 'void' and i.voided_at is null and s.internal_kind is null
  ), told as (
    select territory_id, week_ending, old, amount as reg, net_amount as reg_net, 0 as oem, 0 as oem_net from doc where kind <> 'oem'
    union all select territory_id, week_ending, old, 0, 0, oem, net from doc where kind = 'oem'
    union all select territory_id, visit_date + (12 - extract(dow from visit_date)::integer) % 7, null, greatest(cost, cost_incentive), cost, 0, 0
    from rn_history_visits where territory_id is not null and visit_date between $1::date - 6 and $2
  )
  select territory_id, week_ending::text as week, coalesce(bool_or(old), false) as overlaps, count(*) filter (where old is null)::integer as cards,
         coalesce(sum(reg) filter (where old is not true), 0)::float as reg, coalesce(sum(reg_net) filter (where old is not true), 0)::float as "regNet",
         coalesce(sum(oem) filter (where old is not true), 0)::float as oem, coalesce(sum(oem_net) filter (where old is not true), 0)::float as "oemNet",
         coalesce(sum(reg_net) filter (where old is not null), 0)::float as own, coalesce(sum(oem_net) filter (where old is not null), 0)::float as "ownOem"
  from told group by 1, 2`

test('sales tracker, check-in, quota tracker and plain SQL agree on what each territory sold, to the cent', async () => {
  const { client } = await backend.person('ann')
  const weeks = spanWeeks('26')
  const { data: territories } = await client.from('territories').select('id, name').order('name')
  const { data: accounts } = await client.from('accounts').select('id, name, territory_id')
  const internal = new Map((await rnInternalRead(client)).data.map(one => [one.account_id, one.internal_kind!]))
  const ACCTS = accounts!.filter(({ id }) => !internal.has(id))
  const names = new Map(ACCTS.map(({ id, name }) => [id, name]))

  const [{ data: DATA }, old] = await Promise.all([
    readSales(client, ...filedWithin({ list: weeks }), null),
    readOldCalls(client, weeks, {}),
  ])
  const CARDS = cardsOf(old.data, weeks)
  const slips = new Map((await priceSlips(client, DATA.slips, new Map())).values)
  const counted = countedSlips({ ACCTS, DATA, CARDS })
  const tracked = appFigures(DATA, ACCTS, slips)
  const asked = await backend.sql(plain, [weeks[0], weeks.at(-1)])

  const seen = { weeks: 0, cards: 0, overlaps: 0 }
  for (const book of byTerritory(territories!, ACCTS)) {
    const shown = weeksOf(weeks, salesOf(book, counted, slips, { DATA, CARDS }))
    for (const { week, reg, regNet, oem, oemNet } of shown) {
      const told = asked.find(row => row.territory_id === book.terr.id && row.week === week)
      if (!told) {
        expect([reg, regNet, oem, oemNet]).toEqual([0, 0, 0, 0])
        continue
      }
      const app = tracked.get(book.terr.id ?? '')?.get(week)
      expect(
        { reg, regNet, oem, oemNet, own: app?.sales ?? 0, ownOem: app?.oem_sales ?? 0 },
        `${book.terr.name}, ${week}`,
      ).toEqual({
        reg: told.reg,
        regNet: told.regNet,
        oem: told.oem,
        oemNet: told.oemNet,
        own: told.own,
        ownOem: told.ownOem,
      })
      seen.weeks++
      seen.cards += told.cards
      seen.overlaps += Number(told.overlaps)
    }

    // The sheet of the last full week
    const { week: end, reg, regNet, oemNet } = shown.at(-2)!
    const period = { end, start: end, weeks: 1, list: [end], open: false, startKnown: true }
    const own = await readSheet(client, period, book.terr.id!)
    const { rows } = salesRows(own, names, internal)
    expect([totOf(rows, 'amt'), totOf(rows, 'net'), oemRows(own, names).val], book.terr.name).toEqual([
      reg,
      regNet,
      oemNet,
    ])
  }
  // A figure that is 0 everywhere would prove nothing.
  expect(Math.min(...Object.values(seen))).toBeGreaterThan(0)
  const sold = slipSales(counted, slips)
  expect(totOf(sold, 'oem')).toBeGreaterThan(totOf(sold, 'oemNet'))
})

test('an account’s page and the database agree on what left its shelf', async () => {
  const { client } = await backend.person('ann')
  // In January, the new year has hardly any figures yet.
  const year = new Date(Date.now() - 100 * 86_400_000).getFullYear()
  const { data: accounts } = await client.from('accounts').select('id, name').order('name').limit(12)
  const measured: number[] = []
  for (const { id, name } of accounts!) {
    const { data } = await client.rpc('rn_sold_vs_restocked_json', { p_year: year, p_accounts: [id] })
    const [lines, prices] = await Promise.all([
      rnFetchAll(() =>
        client
          .from('rn_visit_lines')
          .select('id, part_no, counted, ordered, delivered, rn_visits!inner(visit_date, week_ending)')
          .eq('rn_visits.account_id', id)
          .gte('rn_visits.visit_date', `${year}-01-01`)
          .lte('rn_visits.visit_date', `${year}-12-31`),
      ),
      client.from('rn_account_pricing').select('part_no, total_service, revenue_per_container').eq('account_id', id),
    ])
    const names = (await client.rpc('rn_shelf_names', { p_account: id, p_year: year })).data as Record<string, string>
    const parts = soldParts(
      (lines.data as unknown as ShelfLine[]).map(line => ({ ...line, part_no: names[line.part_no]! })),
      new Map(
        prices.data!.map(({ part_no, total_service, revenue_per_container }) => [
          names[part_no!]!,
          { service: Number(total_service), container: Number(revenue_per_container) },
        ]),
      ),
    )
    const { shelves, ...asked } = soldTotals(data as SoldPart[])
    expect(totals(parts), name).toEqual(asked)
    measured.push(shelves)
  }
  expect(sum(measured)).toBeGreaterThan(100)
})
