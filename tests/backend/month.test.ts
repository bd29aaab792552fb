// Plays a month of a rep's work. Every page that adds it up has to come to the same as plain SQL.
import { randomUUID } from 'node:crypto'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { periodOf } from '../../public/session/dates/periods.ts'
import { readSheet } from '../../public/checkin/period/read.ts'
import { adpOf, cashOf, roasOf } from '../../public/checkin/period/sums.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import { appFigures } from '../../public/dashboard/quotas/app.ts'
import { reckon } from '../../public/dashboard/quotas/reckon.ts'
import { planWeeks, type Plan } from '../../public/dashboard/quotas/years.ts'
import { readSales, salesIn } from '../../public/dashboard/read.ts'
import { weekSales } from '../../public/dashboard/sales.ts'
import { forgetFigures, monthsOf } from '../../public/history/figures.ts'
import { mergeLive } from '../../public/history/live.ts'
import {
  filedWithin,
  rnAddDays,
  rnLoadPeriods,
  rnPayWeek,
  rnPeriodFor,
  rnSetWeekEnd,
  totOf,
} from '../../public/session/index.ts'
import { aShop, ask, now, press, raise, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aRow, said, type Row } from './make.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
afterEach(() => void rnSetWeekEnd(5))

/** A call whose paper is signed and handed over, money on account, and a payout to somebody in the store. */
async function work(at: Shop, day: string, qty: number): Promise<void> {
  const { rep, store, distributor_id } = at
  const week_ending = rnPayWeek(day)
  const asked = press(at, rep, { '002310': qty })
  Object.assign(asked.p_save!.visit, { visit_date: day, week_ending })
  Object.assign(asked.p_save!.lines[0], { lost_qty: qty, lost_unit_value: 20 })
  for (const { head } of asked.p_docs) Object.assign(head, { doc_date: day, week_ending })
  const { docs } = await raise(rep, asked)
  const { doc, mark } = await ask(rep, 'rn_paper', { p_id: docs[0].id })
  const signed = await ask(rep, 'rn_sign', {
    p_docs: [{ id: doc.id, mark }],
    p_ink: { ink_id: randomUUID(), signed_on_paper: true, signed_at: now(), received_by: 'Pat' },
    p_submit: { delivered_at: now(), delivered_by: rep.id, doc_date: day, week_ending },
  })
  expect(signed.paper.doc.status).toBe('signed')
  await pay(at, day, qty)
  const line = {
    payee_name: 'Pat',
    staff_group: 'advisor',
    paid_for: 'service',
    payout_type: 'Spiff',
    funded_by: 'account',
  }
  const saved = await ask(rep, 'rn_spiff_save', {
    p_run: { account_id: store.id, week_ending, run_date: day },
    p_lines: ['card', 'cash'].map((method, i) => ({
      ...line,
      id: randomUUID(),
      column_id: randomUUID(),
      method,
      qty,
      unit_value: 4 + i,
      earned: qty * (4 + i),
      paid: qty * (4 + i),
    })),
    p_seen: [[]],
    p_kept: [],
  })
  expect(saved.message).toBeUndefined()
  const hung = { distributor_id, account_id: store.id }
  const loan = { ...hung, agreement_date: day, jurisdiction: 'UT', terms_title: '', terms_body: '' }
  const { id: agreement_id } = await aRow(backend, 'rn_equipment_agreements', loan)
  await aRow(backend, 'rn_account_equipment', { ...hung, part_no: 'P', agreement_id })
}

const pay = ({ rep, store, distributor_id, territory }: Shop, received_on: string, amount: number) =>
  said(
    rep.client
      .from('rn_payments')
      .insert({
        distributor_id,
        account_id: store.id,
        territory_id: territory.id,
        method: 'check',
        amount,
        received_on,
        week_ending: rnPayWeek(received_on),
        received_by: rep.id,
      })
      .select(),
  )

const turnIn = ({ rep, distributor_id, territory }: Shop, week_ending: string) =>
  said(
    rep.client
      .from('rn_week_checkins')
      .insert({ distributor_id, territory_id: territory.id, week_ending, submitted_at: now(), submitted_by: rep.id })
      .select(),
  )

test.each([
  ['an ordinary month', '2026-09-04', 5],
  ['over a turn of the year', '2025-12-12', 5],
  ['when weeks end a day earlier from the middle on', '2026-09-04', 4],
  ['when weeks end two days later from the middle on', '2026-09-04', 0],
])('%s', async (_, before, day) => {
  const at = await aShop(backend, { periods_began_on: rnAddDays(before, 1) })
  const { rep, store, distributor_id, territory } = at
  await backend.sql('update rn_stock_moves set qty = 1000 where distributor_id = $1', [distributor_id])
  const closes: string[] = []
  for (const n of [1, 2, 3, 4]) {
    if (n === 3) {
      await backend.sql('update rn_distributor_settings set week_ends_on = $2 where distributor_id = $1', [
        distributor_id,
        day,
      ])
      rnSetWeekEnd(day)
    }
    const last = closes.at(-1) ?? before
    // The day after the week's end still belongs to that week. Its sheet is turned in, so the next one has this money.
    if (n > 1) await pay(at, rnAddDays(last, 1), 0.1)
    const end = rnPayWeek(rnAddDays(last, 5))
    await work(at, end, n)
    expect(await turnIn(at, end)).toMatchObject({ week_ending: end })
    closes.push(end)
  }

  await rnLoadPeriods(rep.client, distributor_id)
  for (const end of closes) {
    const period = rnPeriodFor(end, territory.id)
    const sheet = await readSheet(rep.client, period, territory.id)
    const { rows } = salesRows(sheet, new Map(), new Map())
    const [plain] = await backend.sql(
      `with paid as (select paid, method from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id
                     where r.account_id = $1 and run_date between $2 and $3)
       select (select sum(l.amount)::float from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
               where i.account_id = $1 and doc_date between $2 and $3) as billed,
              (select sum(amount)::float from rn_payments where account_id = $1 and received_on between $2 and $3) as on_account,
              (select sum(paid)::float from paid where method = 'card') as bank,
              (select sum(paid)::float from paid where method = 'cash') as cash,
              (select sum(lost_qty)::float from rn_visits v join rn_visit_lines l on l.visit_id = v.id
               where v.account_id = $1 and visit_date between $2 and $3) as lost,
              (select count(*)::int from rn_equipment_agreements where account_id = $1 and agreement_date between $2 and $3) as loans`,
      [store.id, period.start, period.end],
    )
    expect(
      {
        billed: totOf(rows, 'amt'),
        on_account: totOf(roasOf(sheet), 'amount'),
        bank: adpOf(sheet),
        cash: cashOf(sheet),
        lost: totOf(sheet.lost, 'lost_qty'),
        loans: sheet.agree.length,
      },
      `${period.start} to ${period.end}`,
    ).toEqual(plain)
  }

  // The tracker and its quotas by week, the report by calendar month.
  const plan = { first_week_ending: rnAddDays(before, 7), weeks: 5, quota: 1 } as Plan
  const weeks = planWeeks(plan)
  const { data } = await readSales(rep.client, ...filedWithin({ list: weeks }), territory.id)
  const app = appFigures(data, [{ id: store.id, name: '', territory_id: territory.id }], new Map()).get(territory.id)!
  const live = await rep.client.rpc('rn_report_live_months', { p_with_test: true })
  mergeLive(live.data)
  forgetFigures()
  const months = await backend.sql<{ year: number; month: number; net: number }>(
    `select extract(year from doc_date)::int as year, extract(month from doc_date)::int as month, sum(l.net_amount)::float as net
     from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id where i.account_id = $1 group by 1, 2`,
    [store.id],
  )
  for (const { year, month, net } of months) expect(monthsOf(year, () => true, 'purchases')[month - 1]).toBe(net)
  const net = totOf(months, 'net')
  expect(totOf(weekSales(salesIn({ list: weeks }, data).weeks), 'regNet')).toBe(net)
  expect(reckon(plan, { stored: new Map(), app }, '2027-01-01', [1, 0, 0, 0]).sales.sales).toBe(net)
})

test('weeks that are turned in, reopened, paid late and moved leave every dollar on one sheet', async () => {
  const at = await aShop(backend)
  const { rep, store, distributor_id, territory } = at
  await backend.sql("update territories set periods_began_on = '2026-09-05' where id = $1", [territory.id])
  const [first, second, third] = ['2026-09-11', '2026-09-18', '2026-09-25'] as const

  /** Saves somebody's payouts of a week as the Incentives card does: what a sheet has claimed stays as it is. */
  async function count(week: string, cash: number, card = 0): Promise<void> {
    const { lines } = await ask(rep, 'rn_spiff_week', { p_account: store.id, p_week: week })
    const line = { payee_name: 'Pat', staff_group: 'advisor', paid_for: 'service', payout_type: 'Spiff', qty: 1 }
    const own = [
      { ...line, id: randomUUID(), method: 'cash', paid: cash },
      { ...line, id: randomUUID(), method: 'card', paid: card },
    ]
    const saved = await ask(rep, 'rn_spiff_save', {
      p_run: { account_id: store.id, week_ending: week, run_date: week },
      p_lines: own.filter(({ paid }) => paid),
      p_kept: lines.map(({ id }: { id: string }) => id),
    })
    expect(saved.moved, JSON.stringify(saved)).toBe(false)
  }
  async function move(from: string, to: string): Promise<void> {
    const { runs, lines } = await ask(rep, 'rn_spiff_week', { p_account: store.id, p_week: from })
    const p_lines = lines.map(({ id }: { id: string }) => id).sort()
    const asked = { p_run: runs[0].id, p_seen: runs[0].updated_at, p_lines, p_stay: [], p_week: to }
    expect(await ask(rep, 'rn_spiff_move', asked)).toBe(null)
  }
  const reopen = (week: string) =>
    said(
      rep.client
        .from('rn_week_checkins')
        .update({ submitted_at: null, submitted_by: null })
        .eq('territory_id', territory.id)
        .eq('week_ending', week)
        .select(),
    )

  /** Cash and bank of each sheet, the open one last; no payout stands on two of them, and none is missing. */
  async function sheets(): Promise<[cash: number, bank: number][]> {
    const closes = (await rnLoadPeriods(rep.client, distributor_id)).map(({ week_ending }) => week_ending).sort()
    const all = await Promise.all(
      [...closes, '2026-10-02'].map(end => readSheet(rep.client, periodOf(end, territory.id), territory.id)),
    )
    const [{ paid }] = (await backend.sql('select sum(paid)::float as paid from rn_spiff_lines where account_id = $1', [
      store.id,
    ])) as [{ paid: number }]
    expect(
      totOf(
        all.flatMap(({ spiff }) => spiff),
        'paid',
      ),
    ).toBe(paid)
    return all.map(sheet => [cashOf(sheet), adpOf(sheet)])
  }

  await count(first, 50, 8)
  await turnIn(at, first)
  // The first week is turned in. What is counted in it after that stands on the next sheet.
  await count(first, 3, 2)
  const both = [
    [50, 8],
    [3, 2],
  ]
  expect(await sheets()).toEqual(both)
  // Payouts that the first sheet has claimed stay on it, even if they are moved to another week.
  await move(first, second)
  expect(await sheets()).toEqual(both)
  const stale = await ask(rep, 'rn_spiff_save', {
    p_run: { account_id: store.id, week_ending: second, run_date: second },
    p_lines: [],
    p_seen: [
      (await ask(rep, 'rn_spiff_week', { p_account: store.id, p_week: second })).lines.map((line: Row) => line.id),
    ],
  })
  expect(stale.moved).toBe(true)

  await count(second, 20)
  await turnIn(at, third)
  expect(await sheets()).toEqual([
    [50, 8],
    [23, 2],
    [0, 0],
  ])
  // The second week was closed with the third one. When it is turned in by itself, its payouts are claimed already.
  await turnIn(at, second)
  expect(await sheets()).toEqual([
    [50, 8],
    [0, 0],
    [23, 2],
    [0, 0],
  ])
  // A request can't take payouts off the sheet that has claimed them.
  await rep.client.from('rn_spiff_lines').update({ claimed_on: null }).eq('account_id', store.id).throwOnError()
  const claimed = await backend.sql(
    `select c.week_ending::text as sheet, sum(paid)::float as cash from rn_spiff_lines l join rn_week_checkins c on c.id = claimed_on
    where account_id = $1 and method = 'cash' group by 1 order by 1`,
    [store.id],
  )
  expect(claimed).toEqual([
    { sheet: first, cash: 50 },
    { sheet: third, cash: 23 },
  ])
  for (const week of [first, second, third]) await reopen(week)
  const [open] = await sheets()
  expect(open).toEqual([73, 10])
})
