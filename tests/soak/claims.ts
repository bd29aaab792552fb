// Check-in sheets of a territory at random, by the requests that pages send: payouts are counted, corrected and moved, expenses typed, and sheets
// turned in and reopened. Each dollar that the rep is owed has to be claimed by one turned-in sheet, and what happens on one sheet may change no
// other. The functions of the check-in page say what a sheet claims.
import { randomUUID } from 'node:crypto'
import { carriedFrom, carriedTotal, ringsDue, takenAlong } from '../../public/checkin/cover/carried.ts'
import { periodOf } from '../../public/session/dates/periods.ts'
import { readSheet } from '../../public/checkin/period/read.ts'
import { page, type Receipt, type Sheet } from '../../public/checkin/state.ts'
import { filedWithin, rnLoadPeriods, rnLoadWeekEnd, sum, toCents, totOf } from '../../public/session/index.ts'
import { ask } from '../backend/acts.ts'
import type { TestBackend } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Answer, type Row } from '../backend/make.ts'
import { dice, luckBy } from './dice.ts'

const weeks = ['2026-09-04', '2026-09-11', '2026-09-18', '2026-09-25']
/** Turned in at the end, to claim all that is left. */
const last = '2026-10-02'

async function rowsOf(work: Answer): Promise<Row[]> {
  const { data, error } = await work
  if (error) throw new Error(error.message)
  return data ?? []
}

/** Answers how many acts there were; throws with all of them where a dollar is missing, or stands twice. */
export async function playClaims(backend: TestBackend, seed: number, steps: number): Promise<number> {
  const { below, oneOf } = luckBy(dice(seed))
  const log: string[] = []

  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, periods_began_on: '2026-08-29' })
  const { id: territory_id, ...north } = await aTerritory(backend, distributor_id)
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id })
  const stores = [1, 2].map(() => aStore(backend, { ...north, id: territory_id }))
  const ids = (await Promise.all(stores)).map(({ id }) => id as string)
  const sheets = () => rep.client.from('rn_week_checkins')
  await rnLoadWeekEnd(rep.client, distributor_id)

  /** What each turned-in sheet claims (`total`), and how much the rep has typed into its box "Rings" beyond the cash that was due (`beside`). */
  const told = new Map<string, { total: number; beside: number }>()

  /**
   * Puts a week's sheet onto the page, and answers what it claims. `due` is the cash that the rep has paid out, and `rings` what the box for that
   * says.
   */
  async function show(week: string) {
    await rnLoadPeriods(rep.client, distributor_id)
    const PER = periodOf(week, territory_id)
    const DATA = await readSheet(rep.client, PER, territory_id, week)
    const all = (await rowsOf(sheets().select().eq('territory_id', territory_id))) as Sheet[]
    const receipts = (await rowsOf(rep.client.from('rn_week_checkin_items').select())) as Receipt[]
    const of = (sheet?: Sheet) => receipts.filter(({ checkin_id }) => checkin_id === sheet?.id)
    const own = all.find(({ week_ending }) => week_ending === week)
    const CARRIED = takenAlong(all, week, filedWithin(PER)[0]).map(sheet => carriedFrom(sheet, of(sheet)))
    Object.assign(page, { WEEK: week, PER, DATA, SHEET: own ?? null, ITEMS: of(own), CARRIED })
    const due = ringsDue(DATA.spiff)
    const rings = own?.submitted_at ? Number(own.exp_rings) : (own?.exp_rings ?? due)
    return {
      id: own?.id,
      due,
      rings,
      total: toCents(sum([rings, own?.exp_gas, totOf(of(own), 'amount'), carriedTotal()])),
    }
  }

  const save = (week_ending: string, values: Row = {}): Promise<Row[]> =>
    rowsOf(
      sheets()
        .upsert({ distributor_id, territory_id, week_ending, ...values }, { onConflict: 'territory_id,week_ending' })
        .select(),
    )

  async function turnIn(week: string): Promise<string> {
    await save(week)
    const { id: p_sheet, due, rings, total } = await show(week)
    await rowsOf(rep.client.rpc('rn_sheet_turn_in', { p_sheet: p_sheet!, p_total: total, p_cash: due }) as never)
    const isClaimed = !!page.SHEET!.claim_week
    told.set(week, { total, beside: isClaimed ? 0 : sum([rings, -due]) })
    return `${week} with ${total}`
  }

  /** Types expenses into a sheet. One that was turned in claims them, too. */
  async function spend(week: string, values: Row): Promise<string> {
    const before = await show(week)
    await save(week, values)
    const now = await show(week)
    const one = told.get(week)
    const more = page.SHEET!.claim_week ? 0 : now.rings - before.rings
    if (one) told.set(week, { total: now.total, beside: one.beside + more })
    return `${JSON.stringify(values)} in ${week}`
  }

  /** `often`: how often an act is drawn, compared with the others. */
  const acts: [often: number, act: (week: string) => Promise<string>][] = [
    [
      6,
      async week => {
        const [store, qty] = [oneOf(ids), below(5)]
        const { lines } = await ask(rep, 'rn_spiff_week', { p_account: store, p_week: week })
        const [claimed, open] = [true, false].map(is => lines.filter((line: Row) => !!line.claimed_on === is))
        const p_lines = ['card', 'cash'].map((method, i) => {
          const paid =
            qty * (4 + i) -
            totOf(
              claimed.filter((line: Row) => line.method === method),
              'paid',
            )
          return { id: randomUUID(), payee_name: 'Pat', payout_type: 'Spiff', method, qty: 1, earned: paid, paid }
        })
        const { moved } = await ask(rep, 'rn_spiff_save', {
          p_run: { account_id: store, week_ending: week, run_date: week },
          p_lines: p_lines.filter(({ paid }) => paid),
          p_seen: [open.map(({ id }: Row) => id)],
          p_kept: claimed.map(({ id }: Row) => id),
        })
        if (moved !== false) throw new Error('Counts were not saved.')
        return `${qty} counted in ${week}`
      },
    ],
    [
      1,
      async week => {
        const runs = await rowsOf(
          rep.client.from('rn_spiff_runs').select('*, rn_spiff_lines(id)').neq('week_ending', week),
        )
        const run = runs[below(runs.length)]
        if (!run) return 'nothing to move'
        const p_lines = run.rn_spiff_lines.map(({ id }: Row) => id)
        const to = { p_run: run.id, p_seen: run.updated_at, p_lines, p_stay: [], p_week: week }
        await ask(rep, 'rn_spiff_move', to)
        return `${run.week_ending} moved to ${week}`
      },
    ],
    [3, week => spend(week, { exp_gas: below(5) + 0.25 })],
    [2, week => spend(week, { exp_rings: 7 * below(5) })],
    [5, async week => (told.has(week) ? 'closed already' : turnIn(week))],
    [
      3,
      async week => {
        if (!told.delete(week)) return 'open already'
        await rowsOf(
          sheets().update({ submitted_at: null }).eq('territory_id', territory_id).eq('week_ending', week).select(),
        )
        return `${week} reopened`
      },
    ],
  ]
  const all = acts.flatMap(([often, act]) => Array.from({ length: 2 * often }, () => act))

  async function check(): Promise<void> {
    for (const [week, { total }] of told) {
      const now = await show(week)
      if (now.total !== total) throw new Error(`The sheet of ${week} claimed ${total}, and says ${now.total} by now.`)
    }
  }
  try {
    for (let i = 0; i < steps; i++) {
      const what = await oneOf(all)(oneOf(weeks)).catch((error: Error) => {
        if (error.message.startsWith('These expenses are claimed with')) return error.message
        throw error
      })
      log.push(what)
      await check()
    }
    // An open sheet before a turned-in one has to be turned in itself. Whatever is still open after that, the last sheet claims.
    const left = (await rowsOf(sheets().select().eq('territory_id', territory_id).order('week_ending'))) as Sheet[]
    const closed = [...told.keys()].sort().at(-1) ?? ''
    for (const { week_ending, submitted_at, claim_week } of left)
      if (!submitted_at && !claim_week && week_ending < closed) log.push(await turnIn(week_ending))
    log.push(await turnIn(last))
    await check()
    const [owed] = await backend.sql(
      `select (select coalesce(sum(paid), 0) from rn_spiff_lines where distributor_id = $1 and method = 'cash')::float as cash,
              (select coalesce(sum(exp_gas), 0) from rn_week_checkins where distributor_id = $1)::float as spent`,
      [distributor_id],
    )
    const claimed = [...told.values()]
    const [is, should] = [totOf(claimed, 'total'), sum([owed!.cash, owed!.spent, totOf(claimed, 'beside')])]
    if (toCents(is) !== toCents(should)) throw new Error(`The rep is owed ${should}, and the sheets claim ${is}.`)
  } catch (error) {
    throw new Error([...log, String(error)].join('\n'), { cause: error })
  }
  return steps
}
