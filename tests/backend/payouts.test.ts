// A week's money, told by everybody who tells it.
import { expect, test } from 'vitest'
import { adpOf, cashOf } from '../../public/checkin/period/sums.ts'
import { readTold, toldIn } from '../../public/dashboard/read.ts'
import { rnAddDays, rnSetWeekEnd, rnSnapWeekEnd } from '../../public/session/dates/dates.ts'
import { filedWithin } from '../../public/session/dates/filed.ts'
import { readPaid } from '../../public/session/documents/payouts.ts'
import { sum, totOf } from '../../public/session/figures.ts'
import { payRowsFrom, totalsOf } from '../../public/spiffs/bank/rows.ts'
import { entriesOf } from '../../public/spiffs/org/entries.ts'
import { readEveryPayout, readPayouts } from '../../public/spiffs/read.ts'
import { testBackend } from './kit.ts'

test('payouts page, bank paste, check-in and plain SQL agree on each week of a month, to the cent', async () => {
  const backend = await testBackend({ seeded: true })
  try {
    const { client } = await backend.person('ann')
    const [{ end }] = (await backend.sql('select max(week_ending)::text as end from rn_spiff_runs')) as [
      { end: string },
    ]
    const { data: territories } = await client.from('territories').select('id, name')
    const { data: accounts } = await client.from('accounts').select('id, name, archived_at, territory_id')
    const told: string[] = []
    for (const week of [0, 1, 2, 3, 4].map(k => rnAddDays(end, -7 * k))) {
      const everybody = await readEveryPayout(client, week)
      for (const { terr, rows, cash } of entriesOf(everybody.data.lines, territories!, accounts!, String)) {
        const ids = accounts!.filter(({ territory_id }) => territory_id === terr.id).map(({ id }) => id)
        const own = payRowsFrom((await readPayouts(client, week, ids)).data, String)
        const checkin = { spiff: (await readPaid(client, { list: [week] }, ids)).data }
        const [plain] = await backend.sql(
          `select coalesce(sum(paid) filter (where method <> 'cash'), 0)::float as bank, coalesce(sum(paid) filter (where method = 'cash'), 0)::float as cash
           from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id join accounts a on a.id = l.account_id
           where week_ending = $1 and a.territory_id is not distinct from $2`,
          [week, terr.id],
        )
        const pasted = sum(own.map(({ amt }) => amt.toFixed(2)))
        const { spiff, oem, rebate, all } = totalsOf(own)
        const figures = { page: all, pots: sum([spiff, oem, rebate]), everybody: totalsOf(rows).all, pasted }
        expect({ ...figures, checkin: adpOf(checkin) }, `${terr.name}, ${week}`).toEqual(
          Object.fromEntries([...Object.keys(figures), 'checkin'].map(name => [name, plain!.bank])),
        )
        expect([cash, cashOf(checkin)]).toEqual([plain!.cash, plain!.cash])
        told.push(...Object.entries({ spiff, oem, rebate, cash }).flatMap(([name, value]) => (value ? name : [])))
        if (!terr.id && all) told.push('no territory')
      }
    }
    // What is nowhere proves nothing.
    expect([...new Set(told)].sort()).toEqual(['cash', 'no territory', 'oem', 'rebate', 'spiff'])
  } finally {
    await backend.stop()
  }
})

test('after a change of the day that closes the week, everybody still counts payouts and sales in the week they were entered for, and once', async () => {
  const backend = await testBackend({ seeded: true })
  try {
    const { client } = await backend.person('ann')
    const filed = await backend.sql(
      `select week_ending::text as friday, sum(paid) filter (where method <> 'cash')::float as bank, sum(paid)::float as paid,
              (array_agg(r.account_id order by r.account_id))[1] as store,
              (select count(*)::int from rn_visits v where v.week_ending = r.week_ending and v.distributor_id = r.distributor_id) as calls
       from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id group by week_ending, r.distributor_id order by week_ending desc limit 3`,
    )
    for (const day of [4, 6, 0, 1, 2])
      for (const { friday, bank, paid, store, calls } of filed as {
        friday: string
        bank: number
        paid: number
        store: string
        calls: number
      }[]) {
        rnSetWeekEnd(day)
        const week = rnSnapWeekEnd(friday)
        const all = await readEveryPayout(client, week)
        const { data: home } = await client.rpc('rn_home_rollup', { p_week: week, p_today: week })
        const { data: card } = await client.rpc('rn_spiff_week', { p_account: store, p_week: week })
        const told = {
          page: sum(all.data.lines.map(line => line.paid)),
          others: sum((await readPaid(client, { list: [week] }, null)).data.map(line => line.paid)),
          called: totOf(
            toldIn({ list: [week] }, (await readTold(client, ...filedWithin({ list: [week] }), null)).data).weeks,
            'calls',
          ),
          home: (home as { spiff_paid: number }).spiff_paid,
          card: [...new Set((card as { runs: { week_ending: string }[] }).runs.map(run => run.week_ending))],
          // Turned in with its Friday, it is claimed in no later period.
          later: (await readPaid(client, { list: [week], start: rnAddDays(friday, 1), startKnown: true }, null)).data,
        }
        expect(told, `${friday} as ${week}`).toEqual({
          page: paid,
          others: paid,
          called: calls,
          home: bank,
          card: [friday],
          later: [],
        })
      }
  } finally {
    rnSetWeekEnd(5)
    await backend.stop()
  }
})
