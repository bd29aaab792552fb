// What stores paid their people in a week has to be the same on every page and in the database.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { adpOf, cashOf } from '../../public/checkin/period/sums.ts'
import { readSales, salesIn } from '../../public/dashboard/read.ts'
import { rnAddDays, rnSetWeekEnd, rnSnapWeekEnd } from '../../public/session/dates/dates.ts'
import { filedWithin } from '../../public/session/dates/filed.ts'
import { readPayoutLines } from '../../public/session/documents/payouts.ts'
import { sum, totOf } from '../../public/session/figures.ts'
import { payRowsFrom, totalsOf } from '../../public/spiffs/bank/rows.ts'
import { entriesOf } from '../../public/spiffs/org/entries.ts'
import { readCash, readCopies, readEveryPayout, readPayouts } from '../../public/spiffs/read.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from './make.ts'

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
      const [everybody, tokens] = await Promise.all([readEveryPayout(client, week), readCash(client, week)])
      for (const { terr, rows, cash } of entriesOf(
        everybody.data.lines,
        tokens.data,
        territories!,
        accounts!,
        String,
      )) {
        const ids = accounts!.filter(({ territory_id }) => territory_id === terr.id).map(({ id }) => id)
        const own = payRowsFrom((await readPayouts(client, week, ids)).data, String)
        const checkin = { spiff: (await readPayoutLines(client, { list: [week] }, ids)).data }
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
    // If the demonstration lacked one of these kinds, the test would prove nothing about it.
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
          others: sum((await readPayoutLines(client, { list: [week] }, null)).data.map(line => line.paid)),
          called: totOf(
            salesIn({ list: [week] }, (await readSales(client, ...filedWithin({ list: [week] }), null)).data).weeks,
            'calls',
          ),
          home: (home as { spiff_paid: number }).spiff_paid,
          card: [...new Set((card as { runs: { week_ending: string }[] }).runs.map(run => run.week_ending))],
          // A payout that was turned in with its Friday is in no later period.
          later: (await readPayoutLines(client, { list: [week], start: rnAddDays(friday, 1), startKnown: true }, null))
            .data,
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

describe('what the bank has had', () => {
  const [last, week, next] = ['2026-10-02', '2026-10-09', '2026-10-16'] as const
  let backend: TestBackend
  let north: Row, south: Row, alder: Row, pat: Row, bo: Row
  let rae: Login, sam: Login, ann: Login, bob: Login

  beforeAll(async () => {
    backend = await testBackend()
  })
  afterAll(() => backend?.stop())
  beforeEach(async () => {
    const { id: distributor_id } = await aDistributor(backend)
    north = await aTerritory(backend, distributor_id)
    south = await aTerritory(backend, distributor_id)
    const rep = (name: string, territory_id: string) =>
      backend.login({ role: 'fieldhand', distributor_id, territory_id, name })
    const admin = (name: string) => backend.login({ role: 'distributor_admin', distributor_id, name })
    ;[rae, sam, ann, bob] = await Promise.all([rep('Rae', north.id), rep('Sam', south.id), admin('Ann'), admin('Bob')])
    alder = await aStore(backend, north, { name: 'Alder' })
    pat = await aPerson(alder, 'Pat')
    bo = await aPerson(await aStore(backend, south, { name: 'Birch' }), 'Bo')
  })

  const aPerson = (
    { id: account_id, distributor_id }: Row,
    name: string,
    account_number: string | null = '5555 4444',
  ) => aRow(backend, 'rn_account_employees', { distributor_id, account_id, name, kind: 'advisor', account_number })
  /** Pays as the Incentives card does: the new amount replaces the one that was there. */
  async function pays(
    { account_id, id: employee_id, name: payee_name }: Row,
    paid: number,
    week_ending: string = week,
  ) {
    const line = { id: randomUUID(), employee_id, payee_name, payout_type: 'Spiff', method: 'card', earned: paid, paid }
    const { data } = await ann.client
      .rpc('rn_spiff_week', { p_account: account_id, p_week: week_ending })
      .throwOnError()
    const { lines } = data as { lines: Row[] }
    const others = lines.filter(one => one.employee_id !== employee_id).map(({ id }) => id)
    await ann.client
      .rpc('rn_spiff_save', {
        p_run: { account_id, week_ending, run_date: week_ending },
        p_lines: paid ? [line] : [],
        p_seen: [lines.map(({ id }) => id).filter(id => !others.includes(id))],
        p_kept: others,
      })
      .throwOnError()
  }
  async function moves({ account_id, id }: Row, from: string, p_week: string, paid?: number) {
    const { data } = await ann.client.rpc('rn_spiff_week', { p_account: account_id, p_week: from }).throwOnError()
    const { runs, lines } = data as { runs: Row[]; lines: Row[] }
    const { run_id: p_run } = lines.find(one => one.employee_id === id && one.paid === (paid ?? one.paid))!
    const [own, others] = [true, false].map(isOwn =>
      lines.flatMap(line => (line.run_id === p_run && (line.employee_id === id) === isOwn ? line.id : [])),
    ) as [string[], string[]]
    const p_seen = runs.find(run => run.id === p_run)!.updated_at
    await ann.client.rpc('rn_spiff_move', { p_run, p_seen, p_lines: own, p_stay: others, p_week }).throwOnError()
  }
  const copies = ({ client }: Login, territories: (Row | null)[], p_week: string = week) =>
    client.rpc('rn_payouts_copied', { p_week, p_lists: territories.map(one => ({ territory_id: one && one.id })) })
  /**
   * Who has copied the bank's list, in words. `Ann Pat 79 now 129`: Ann's copy has Pat with 79, and the list has him with 129 now. `with` and a week:
   * the payout was copied with the list of that week.
   */
  async function told({ client }: Login, { id }: Row, of: string = week) {
    const { data } = await readCopies(client, of, id)
    return data
      .map(({ by, is_here, list_week, name, was, earlier, now }) =>
        [
          by,
          ...(name
            ? [
                name,
                was,
                ...(earlier ? [`earlier ${earlier}`] : []),
                !is_here ? `with ${list_week ?? 'another'}` : was === now ? 'still' : `now ${now}`,
              ]
            : []),
        ].join(' '),
      )
      .sort()
  }

  test('is told as each has copied it, whoever reads it', async () => {
    await pays(pat, 79)
    await copies(ann, [north, south, null]).throwOnError()
    // Without this, the rep could send the list to the bank a second time, and everybody would be paid twice.
    expect(await told(rae, north)).toEqual(['Ann'])
    await pays(pat, 129)
    await pays(await aPerson(alder, 'Late'), 5)
    await pays(await aPerson(alder, 'No card', null), 6)
    const all = () => Promise.all([rae, ann, bob].map(one => told(one, north)))
    const anns = ['Ann', 'Ann Late 0 now 5', 'Ann Pat 79 now 129']
    expect(await all()).toEqual([anns, anns, anns])
    await copies(rae, [north]).throwOnError()
    // The two entries show whose copy is the same as the list now.
    const both = [...anns, 'Rae', 'Rae Late 5 still', 'Rae Pat 129 still']
    expect(await all()).toEqual([both, both, both])
    await copies(ann, [north, south]).throwOnError()
    await copies(ann, [north, south]).throwOnError()
    const same = ['Ann', 'Rae']
    expect(await all()).toEqual([same, same, same])
  })

  test('is told, too, where a copy had somebody with less than the one before, or without a card', async () => {
    await pays(pat, 20)
    await copies(rae, [north]).throwOnError()
    await copies(ann, [north]).throwOnError()
    const card = 'update rn_account_employees set account_number = $2 where id = $1'
    await backend.sql(card, [pat.id, null])
    await copies(ann, [north]).throwOnError()
    const taken = ['Ann', 'Ann Pat 0 earlier 20 still', 'Rae', 'Rae Pat 20 now 0']
    expect(await told(bob, north)).toEqual(taken)
    await backend.sql(card, [pat.id, '4444 5555'])
    // Ann has copied the list twice, and only once with Pat. Nobody here can know which copy the bank has had.
    expect(await told(bob, north)).toEqual(['Ann', 'Ann Pat 0 earlier 20 now 20', 'Rae', 'Rae Pat 20 still'])
    await copies(ann, [north]).throwOnError()
    await pays(pat, 6)
    await copies(ann, [north]).throwOnError()
    await pays(pat, 0)
    await copies(ann, [north]).throwOnError()
    expect(await told(bob, north)).toEqual(taken)
    await pays(pat, 8)
    expect(await told(ann, north)).toEqual(['Ann', 'Ann Pat 0 earlier 20 now 8', 'Rae', 'Rae Pat 20 now 8'])
    await copies(ann, [north]).throwOnError()
    await pays(pat, 30)
    expect(await told(ann, north)).toEqual(['Ann', 'Ann Pat 8 earlier 20 now 30', 'Rae', 'Rae Pat 20 now 30'])
    await copies(ann, [north]).throwOnError()
    expect(await told(ann, north)).toEqual(['Ann', 'Ann Pat 30 still', 'Rae', 'Rae Pat 20 now 30'])
  })

  test('goes along with payouts that are moved to another week, and back, corrected or not', async () => {
    await pays(pat, 10)
    await copies(rae, [north]).throwOnError()
    await pays(pat, 12)
    await moves(pat, week, next)
    // The office has copied neither of the two lists, and only the office knows whether the bank has had the rep's copy.
    expect([await told(rae, north), await told(ann, north, next)]).toEqual([[], [`Rae Pat 10 with ${week}`]])
    await copies(ann, [north], next).throwOnError()
    const both = ['Ann', 'Ann Pat 12 still', `Rae Pat 10 with ${week}`]
    expect([await told(ann, north, next), await told(rae, north, next)]).toEqual([both, both])
    await pays(pat, 3, last)
    await copies(rae, [north], last).throwOnError()
    await moves(pat, next, last)
    expect([await told(rae, north, last), await told(rae, north, next)]).toEqual([
      [`Ann Pat 12 with ${next}`, 'Rae', 'Rae Pat 13 now 15'],
      [],
    ])
  })

  test('stays with what it was paid for, when a run that came in later goes back', async () => {
    await pays(pat, 10)
    await copies(ann, [north]).throwOnError()
    await pays(pat, 7, next)
    await copies(rae, [north], next).throwOnError()
    await moves(pat, next, week)
    expect(await told(ann, north)).toEqual(['Ann', 'Ann Pat 10 now 17', `Rae Pat 7 with ${next}`])
    await moves(pat, week, next, 7)
    expect([await told(bob, north), await told(bob, north, next)]).toEqual([['Ann'], ['Rae']])
    await copies(ann, [north], next).throwOnError()
    await moves(pat, next, week)
    await moves(pat, week, next, 7)
    expect([await told(bob, north), await told(bob, north, next)]).toEqual([['Ann'], ['Ann', 'Rae']])
  })

  test('is told also when its person has been taken off the store’s people', async () => {
    await pays(pat, 10)
    await copies(ann, [north]).throwOnError()
    await pays(pat, 0)
    await rae.client.from('rn_account_employees').delete().eq('id', pat.id).throwOnError()
    expect(await told(ann, north)).toEqual(['Ann', 'Ann Pat 10 now 0'])
  })

  test('stays with the store that is kept, where its own was a copy of that', async () => {
    await pays(pat, 10)
    await copies(ann, [north, south]).throwOnError()
    await pays(pat, 0)
    const kept = { p_id: alder.id, p_copy_of: bo.account_id }
    await ann.client.rpc('rn_account_delete', kept).throwOnError()
    expect(await told(ann, south)).toEqual(['Ann', 'Ann Pat 10 now 0'])
  })

  test('goes along with a store that is moved', async () => {
    await pays(pat, 20)
    await pays(bo, 5)
    await copies(rae, [north]).throwOnError()
    await backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, alder.id])
    const raes = ['Rae Pat 20 with another']
    expect([await told(sam, south), await told(ann, south), await told(rae, north)]).toEqual([raes, raes, []])
    await copies(sam, [south]).throwOnError()
    expect([await told(sam, south), await told(rae, north)]).toEqual([[...raes, 'Sam', 'Sam Pat 20 still'], []])
  })

  test('is what the database knows, whatever a page sends', async () => {
    const held = await aPerson(alder, 'No card', 'pending')
    await pays(pat, 10)
    await pays(held, 7)
    const send = async ({ client }: Login, list: Row, p_week: string = week) =>
      (await client.rpc('rn_payouts_copied', { p_week, p_lists: [list] as never })).error?.message
    const changed = 'The payouts have changed since they were read. Look at them as they are now, and copy again.'
    expect([
      await send(rae, { territory_id: south.id }),
      await send(rae, { territory_id: north.id, total: 10 }),
      await send(rae, { territory_id: north.id, payouts: 'none' }, '2027-01-01'),
      await send(rae, { territory_id: null, payouts: [null] }),
      await send(rae, { territory_id: north.id, total: 17, payouts: [{ key: 'Bo', payee: bo.id, amt: 5 }] }),
    ]).toEqual(['That territory is outside your reach.', changed, undefined, undefined, undefined])
    expect(await readCopies(ann.client, '2027-01-01')).toMatchObject({ error: null, data: [] })
    await pays(pat, 11)
    expect(await told(ann, north)).toEqual(['Rae', 'Rae Pat 10 now 11'])
  })
})
