import { afterAll, beforeAll, expect, test } from 'vitest'
import { sum, totOf } from '../../public/checkin/figures.ts'
import { oemRows } from '../../public/checkin/oem/rows.ts'
import { readEverybody, readSheet } from '../../public/checkin/period/read.ts'
import type { PeriodReading } from '../../public/checkin/period/reading.ts'
import { sliceFor, sliceWeek } from '../../public/checkin/period/slices.ts'
import { adpOf, cashOf, roasOf } from '../../public/checkin/period/sums.ts'
import { salesRows } from '../../public/checkin/sales/rows.ts'
import { rnAddDays } from '../../public/session/dates/dates.ts'
import { rnInternalRead } from '../../public/session/documents/documents.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from './make.ts'

let backend: TestBackend
let distributor_id: string, north: Row, south: Row
let rep: Login, mate: Login, keeper: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id)
  south = await aTerritory(backend, distributor_id)
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
})
afterAll(() => backend?.stop())

const sheets = (by: Login) => by.client.from('rn_week_checkins')
const items = (by: Login) => by.client.from('rn_week_checkin_items')
const save = (by: Login, values: Row) =>
  sheets(by)
    .upsert(
      { distributor_id, territory_id: north.id, week_ending: '2026-03-06', ...values },
      { onConflict: 'territory_id,week_ending' },
    )
    .select()
    .single()

test('a turned-in sheet stays turned in while it is corrected, and everybody who works reads it', async () => {
  const refused = "This territory's sheet is not yours to fill in."
  const { data: sheet } = await save(rep, { ending_mileage: 48210.5, exp_gas: 62.1 })
  expect(sheet).toMatchObject({ submitted_at: null, exp_auto: null })
  const [receipt] = (
    await items(rep).insert({ distributor_id, checkin_id: sheet.id, description: 'Tape', amount: 4.99 }).select()
  ).data!
  expect(receipt).toMatchObject({ kind: 'misc', sort: 0 })
  for (const by of [mate, keeper])
    expect([(await sheets(by).select()).data, (await items(by).select()).data]).toEqual([[], []])

  const turnIn = (submitted_by: string) =>
    sheets(rep).update({ submitted_at: '2026-03-07T01:00:00Z', submitted_by }).eq('id', sheet.id).select()
  expect((await turnIn(mate.id)).error?.message).toBe('This can only be recorded under your own login.')
  expect((await turnIn(rep.id)).data).toHaveLength(1)
  expect((await save(rep, { exp_gas: 70 })).data).toMatchObject({
    id: sheet.id,
    ending_mileage: 48210.5,
    exp_gas: 70,
    submitted_by: rep.id,
  })

  expect([(await sheets(mate).select('id')).data, (await items(mate).select('id')).data]).toEqual([
    [{ id: sheet.id }],
    [{ id: receipt.id }],
  ])
  expect((await sheets(keeper).select()).data).toEqual([])
  expect((await save(mate, { exp_gas: 0 })).error?.message).toBe(refused)
  expect((await sheets(mate).update({ submitted_at: null }).eq('id', sheet.id)).error?.message).toBe(refused)
  expect((await sheets(mate).update({ territory_id: south.id }).eq('id', sheet.id)).error?.message).toBe(refused)
  expect((await sheets(rep).update({ week_ending: '2026-03-13' }).eq('id', sheet.id)).error?.message).toBe(
    'A sheet stays with its week.',
  )
  const mistyped = { week_ending: '9999-12-31', submitted_at: '2026-03-07T01:00:00Z', submitted_by: rep.id }
  expect((await save(rep, mistyped)).error?.message).toBe('12/31/9999 is more than a year ahead — check the year.')
  expect((await items(mate).insert({ distributor_id, checkin_id: sheet.id })).error?.message).toBe(refused)
  expect((await items(mate).delete().eq('id', receipt.id).select()).data).toEqual([])
  expect((await sheets(rep).delete().eq('id', sheet.id).select()).data).toEqual([])
  expect((await items(rep).delete().eq('id', receipt.id).select()).data).toHaveLength(1)

  // A turned-in sheet outlives its territory.
  await backend.sql('delete from territories where id = $1', [north.id])
  expect((await sheets(mate).select('id')).data).toEqual([{ id: sheet.id }])
})

test('a week stays one when another day closes the weeks: its sheet is reopened and turned in again', async () => {
  const { id: territory_id } = await aTerritory(backend, distributor_id)
  const by = await backend.login({ role: 'fieldhand', distributor_id, territory_id })
  const begin = async (week_ending: string) => (await save(by, { territory_id, week_ending }).throwOnError()).data.id
  const turn = async (id: string, submitted_at: string | null) => {
    const { data, error } = await sheets(by).update({ submitted_at }).eq('id', id).select('id')
    return error?.message ?? data?.length
  }
  const [first, second] = [await begin('2026-10-09'), await begin('2026-10-16')]
  for (const id of [first, second]) expect(await turn(id, '2026-10-17T15:00:00Z')).toBe(1)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, week_ends_on: 6 })
  try {
    for (const at of [null, '2026-10-24T15:00:00Z']) expect(await turn(second, at)).toBe(1)
    expect(await turn(await begin('2026-10-21'), '2026-10-24T15:00:00Z')).toBe('No week ends on 10/21/2026.')
  } finally {
    await backend.sql('delete from rn_distributor_settings where distributor_id = $1', [distributor_id])
  }
})

test('a period has its week endings and nothing beside them, and knows the older documents that were paid in it', async () => {
  const territory = await aTerritory(backend, distributor_id)
  const store = await aStore(backend, territory)
  const by = await backend.login({ role: 'distributor_admin', distributor_id })
  const old = await aDocument(backend, store)
  await backend.sql(`update rn_invoices set document_no = 'N-7' where id = $1`, [old.id])
  for (const week_ending of ['2026-10-02', '2026-10-09', '2026-10-16']) {
    await aDocument(backend, store, { week_ending, doc_date: '2026-10-01' })
    await aRow(backend, 'rn_payments', {
      distributor_id,
      account_id: store.id,
      week_ending,
      received_on: '2026-10-01',
      method: 'check',
      amount: 5,
      invoice_id: week_ending === '2026-10-02' ? old.id : '00000000-0000-4000-8000-00000000dead',
    })
  }
  // The first week lies before the period. The second one ends a day early: it was typed wrong, or weeks ended on Thursdays then.
  for (const week_ending of ['2026-09-25', '2026-10-08'])
    await aDocument(backend, store, { week_ending, doc_date: '2026-10-01' })
  const hung = { distributor_id, account_id: store.id }
  const agreement = (values: Row) =>
    aRow(backend, 'rn_equipment_agreements', {
      ...hung,
      jurisdiction: 'UT',
      terms_title: '',
      terms_body: '',
      ...values,
    })
  for (const agreement_date of ['2026-09-25', '2026-09-26', '2026-10-09', '2026-10-10']) {
    const { id: agreement_id } = await agreement({ agreement_date })
    await aRow(backend, 'rn_account_equipment', { ...hung, part_no: 'P', agreement_id })
  }
  // An agreement that nobody has signed, and whose only machine was deleted.
  await agreement({ agreement_date: '2026-10-01' })
  const period = {
    start: '2026-09-26',
    end: '2026-10-09',
    weeks: 2,
    list: ['2026-10-02', '2026-10-09'],
    open: true,
    startKnown: true,
  }
  const d = await readSheet(by.client, period, territory.id)
  expect(d.allInv.map(({ week_ending }) => week_ending!).sort()).toEqual([...period.list, '2026-10-09'])
  expect(d.agree.map(({ agreement_date }) => agreement_date).sort()).toEqual(['2026-09-26', '2026-10-09'])
  expect(d.pays.map(({ week_ending, docNo, docGone }) => `${week_ending} ${docGone ? 'gone' : docNo}`).sort()).toEqual([
    '2026-10-02 N-7',
    '2026-10-09 gone',
  ])
  expect([d.done, d.unread]).toEqual([[], []])
  // The distributor's weeks end on Thursdays from then on. The first one is shorter, and what was lent on Friday 10/09 stands on the sheet before.
  const next = { ...period, start: '2026-10-10', end: '2026-10-15', weeks: 1, list: ['2026-10-15'] }
  const { agree } = await readSheet(by.client, next, territory.id)
  expect(agree.map(({ agreement_date }) => agreement_date)).toEqual(['2026-10-10'])
})

test('a lost sale that is written down after the turn-in stands on the next sheet, one from before stays on its own', async () => {
  const territory = await aTerritory(backend, distributor_id)
  const store = await aStore(backend, territory)
  const by = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  const call = await aCall(backend, store, { visit_date: '2026-10-15', week_ending: '2026-10-16' })
  const lines = () => by.client.from('rn_visit_lines')
  const lose = (part_no: string) => lines().insert({ distributor_id, visit_id: call.id, part_no, lost_qty: 2 })
  await lose('early')
  const sheet = { territory_id: territory.id, week_ending: '2026-10-16', submitted_by: by.id }
  expect((await save(by, { ...sheet, submitted_at: '2026-10-17T15:00:00Z' })).error).toBeNull()
  await lose('late')
  await lines().update({ lost_qty: 3 }).eq('visit_id', call.id)

  const lostIn = async (start: string, end: string, { territory_id } = store, who = by) => {
    const period = { start, end, weeks: 1, list: [end], open: true, startKnown: true }
    const { lost } = await readSheet(who.client, period, territory_id)
    return lost.map(({ part_no, lost_qty }) => `${lost_qty} ${part_no}`)
  }
  expect(await lostIn('2026-10-10', '2026-10-16')).toEqual(['2 early'])
  expect(await lostIn('2026-10-17', '2026-10-23')).toEqual(['3 late'])

  // The distributor's weeks end on Sundays from then on. What was lost in the two days after the last turned-in week stands on the next sheet.
  const place = await aTerritory(backend, distributor_id)
  await aRow(backend, 'rn_week_checkins', {
    ...sheet,
    distributor_id,
    territory_id: place.id,
    submitted_at: new Date(),
  })
  const other = await aStore(backend, place)
  const next = await aCall(backend, other, { visit_date: '2026-10-17', week_ending: '2026-10-18' })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: next.id, part_no: 'next', lost_qty: 1 })
  const boss = await backend.login({ role: 'distributor_admin', distributor_id })
  expect(await lostIn('2026-10-10', '2026-10-16', other, boss)).toEqual([])
  expect(await lostIn('2026-10-17', '2026-10-25', other, boss)).toEqual(['1 next'])
})

test('a month of a sheet comes to what plain SQL says of it, for each territory and for all together', async () => {
  const demo = await testBackend({ seeded: true })
  try {
    const client = (await demo.person('ann')).client
    const [{ end }] = (await demo.sql(`select max(week_ending)::text as end from rn_visits`)) as [{ end: string }]
    const list = [4, 3, 2, 1, 0].map(k => rnAddDays(end, -7 * k))
    const period = { end, start: rnAddDays(list[0]!, -6), weeks: 5, list, open: true, startKnown: true }
    const internal = new Map((await rnInternalRead(client)).data.map(row => [row.account_id, row.internal_kind!]))

    function figures(d: PeriodReading) {
      const sales = salesRows(d, new Map(), internal)
      const slips = oemRows(d, new Map())
      return {
        unread: d.unread,
        calls: d.visits.length,
        billed: totOf(sales.rows, 'amt'),
        share: totOf(sales.rows, 'net'),
        incentive: totOf(sales.rows, 'inc'),
        thrown: sales.internal.amt,
        adp: adpOf(d),
        cash: cashOf(d),
        taken: totOf(d.pays, 'amount'),
        on_account: totOf(roasOf(d), 'amount'),
        oem_units: slips.qty,
        oem_value: slips.val,
        machines: totOf(d.machines, 'cost'),
        lost: totOf(d.lost, 'lost_qty'),
      }
    }

    const plain = await demo.sql(
      `
      with mine as (select a.id, a.territory_id, s.internal_kind is not null as own, s.price_list_id
                    from accounts a left join rn_account_settings s on s.account_id = a.id where a.distributor_id = $2),
      doc as (select i.*, m.territory_id as now_on, m.own, m.price_list_id from rn_invoices i join mine m on m.id = i.account_id
              where week_ending = any ($1) and status <> 'void' and voided_at is null and delivered_at is not null and (signed_at is not null or signed_on_paper)),
      sale as (select now_on, own, sum(amount) as amount, sum(net_amount) as net, sum(incentive_amount) as inc from doc
               join rn_invoice_lines l on l.invoice_id = doc.id where kind <> 'oem' group by now_on, own, coalesce(visit_id, doc.id) having sum(amount) > 0)
      select t.id, array[]::text[] as unread,
        (select count(*) from rn_visits v join mine m on m.id = v.account_id where m.territory_id = t.id and week_ending = any ($1)) as calls,
        (select sum(amount) from sale where now_on = t.id and not own) as billed,
        (select sum(net) from sale where now_on = t.id and not own) as share,
        (select sum(inc) from sale where now_on = t.id and not own) as incentive,
        (select sum(amount) from sale where now_on = t.id and own) as thrown,
        paid.adp, paid.cash, taken.taken, taken.on_account, slips.*,
        (select sum(cost) from rn_account_equipment e join rn_equipment_agreements g on g.id = e.agreement_id join mine m on m.id = g.account_id
         where m.territory_id = t.id and g.agreement_date between $1[1] - 6 and $1[5]) as machines,
        (select sum(lost_qty) from rn_visit_lines l join rn_visits v on v.id = l.visit_id join mine m on m.id = v.account_id
         where m.territory_id = t.id and v.week_ending = any ($1)) as lost
      from territories t
      cross join lateral (select sum(paid) filter (where method is distinct from 'cash') as adp, sum(paid) filter (where method = 'cash') as cash
        from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id join mine m on m.id = l.account_id
        where m.territory_id = t.id and r.week_ending = any ($1)) paid
      cross join lateral (select sum(amount) as taken, sum(amount) filter (where invoice_id is null) as on_account
        from rn_payments p join mine m on m.id = p.account_id where m.territory_id = t.id and week_ending = any ($1)) taken
      cross join lateral (select sum(l.qty) as oem_units, sum(l.qty * c.price) as oem_value
        from doc join rn_invoice_lines l on l.invoice_id = doc.id
        left join rn_current_prices c on c.price_list_id = doc.price_list_id and c.product_id = l.product_id
        where kind = 'oem' and now_on = t.id) slips
      where t.distributor_id = $2`,
      [list, '00000000-0000-4000-8000-000000000001'],
    )

    const numbers = ({ unread, ...row }: Row) => ({
      unread,
      ...Object.fromEntries(Object.entries(row).map(([name, value]) => [name, Number(value)])),
    })
    const everybody = await readEverybody(client, period)
    const all: Row = {}
    for (const { id: territory, ...row } of plain) {
      const accounts = await demo.sql<{ id: string }>('select id from accounts where territory_id = $1', [territory])
      const ids = accounts.map(({ id }) => id)
      const sheet = await readSheet(client, period, territory)
      expect(figures(sheet)).toEqual(numbers(row))
      expect(figures({ ...sliceFor(everybody, new Set(ids)), lost: sheet.lost })).toEqual(numbers(row))
      for (const [name, value] of Object.entries(numbers(row)))
        all[name] = name === 'unread' ? [] : sum([all[name], value as number])
    }
    // A store without a territory is on nobody's sheet, but its people were paid.
    const [{ stray }] = (await demo.sql(
      `select sum(paid)::float as stray from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id join accounts a on a.id = l.account_id
       where a.territory_id is null and week_ending = any ($1)`,
      [list],
    )) as [{ stray: number }]
    expect(figures(everybody)).toEqual({ ...all, adp: all.adp + stray, lost: 0 })
    expect(
      totOf(
        list.flatMap(week => salesRows(sliceWeek(everybody, week), new Map(), internal).rows),
        'amt',
      ),
    ).toBe(all.billed)
    // A figure that is 0 everywhere would prove nothing.
    expect(Object.entries(all).filter(([, value]) => value === 0)).toEqual([])
  } finally {
    await demo.stop()
  }
})
