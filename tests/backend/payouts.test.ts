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
import { testBackend, type Login } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory } from './make.ts'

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

test('what was copied for the bank is noted by whoever works the territory, the last copy in place of the one before', async () => {
  const backend = await testBackend()
  try {
    const { id: distributor_id } = await aDistributor(backend)
    const [north, south] = [await aTerritory(backend, distributor_id), await aTerritory(backend, distributor_id)]
    const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: String(north.id) })
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    const copy = async ({ client }: Login, territories: unknown[], amt: number) => {
      const p_lists = territories.map(territory_id => ({ territory_id, payouts: [{ key: 'Bo', amt }] })) as never
      return (await client.rpc('rn_payouts_copied', { p_week: '2026-10-09', p_lists })).error?.message
    }
    const had = async ({ client }: Login) =>
      (await client.from('rn_payout_copies').select('territory_id, payouts')).data!.map(
        ({ territory_id, payouts }) => `${territory_id} ${(payouts as { amt: number }[])[0]!.amt}`,
      )
    expect([await copy(admin, [north.id, south.id, null], 5), await copy(rep, [north.id, null], 6)]).toEqual([
      undefined,
      undefined,
    ])
    expect(await copy(rep, [south.id], 7)).toBe('That territory is outside your reach.')
    expect((await had(admin)).sort()).toEqual([`${north.id} 6`, `${south.id} 5`, 'null 5'].sort())
    expect(await had(rep)).toEqual([`${north.id} 6`])
  } finally {
    await backend.stop()
  }
})

test('what was copied for the bank goes along with a store that is moved, and back, and stands in the last copy alone', async () => {
  const backend = await testBackend()
  try {
    const { id: distributor_id } = await aDistributor(backend)
    const [north, south] = [await aTerritory(backend, distributor_id), await aTerritory(backend, distributor_id)]
    const people = [await aStore(backend, north), await aStore(backend, south)].map(({ id: account_id }) =>
      aRow(backend, 'rn_account_employees', { distributor_id, account_id, name: 'Pat', kind: 'advisor' }),
    )
    const [pat, bo] = await Promise.all(people)
    const { client } = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    const copy = (by: Login['client'], territory_id: string, paid: Record<string, number>) => {
      const payouts = Object.entries(paid).map(([payee, amt]) => ({ payee, amt }))
      return by.rpc('rn_payouts_copied', { p_week: '2026-10-09', p_lists: [{ territory_id, payouts }] }).throwOnError()
    }
    const had = async (by = admin.client) => {
      const { data } = await by.rpc('rn_payouts_had', { p_week: '2026-10-09' }).throwOnError()
      const amounts = (territory: string) =>
        data
          .find(({ territory_id }: { territory_id: string }) => territory_id === territory)
          ?.payouts.map(({ amt }: { amt: number }) => amt)
          .sort()
      return [amounts(north.id), amounts(south.id)]
    }
    const moveTo = (territory_id: string) =>
      admin.client.from('accounts').update({ territory_id }).eq('id', pat!.account_id).throwOnError()
    await copy(admin.client, north.id, { [pat!.id]: 20 })
    expect(await had(client)).toEqual([undefined, undefined])
    // Nobody has copied the south yet, and its rep would pay Pat again.
    await moveTo(south.id)
    expect(await had(client)).toEqual([undefined, [20]])
    await moveTo(north.id)
    await copy(client, south.id, { [bo!.id]: 5 })
    await moveTo(south.id)
    expect([await had(), await had(client)]).toEqual([
      [[], [20, 5]],
      [undefined, [20, 5]],
    ])
    await copy(client, south.id, { [bo!.id]: 5, [pat!.id]: 27 })
    expect(await had()).toEqual([[], [27, 5]])
    await moveTo(north.id)
    expect(await had()).toEqual([[27], [5]])
  } finally {
    await backend.stop()
  }
})
