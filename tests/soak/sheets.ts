// Check-in sheets of several territories at random. Stores buy, pay, pay their people, borrow machines, move to other territories and are deleted as
// copies, while sheets are turned in and reopened. Every dollar has to stand on one sheet, and a turned-in sheet has to stay as it was.
import { randomUUID } from 'node:crypto'
import { rnAddDays, totOf } from '../../public/session/index.ts'
import type { TestBackend } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { dice, luckBy } from './dice.ts'

/**
 * Fridays. The play adds `late` to them, so in its other state the weeks end on the Sundays
 * 2026-09-06, 2026-09-13 and 2026-09-20.
 */
const weeks = ['2026-09-04', '2026-09-11', '2026-09-18']
/** Refusals that are right. */
const isExpected =
  /exist only there|claimed with the week|Reopen that one first|never changed back|cannot become|Void it instead|No week ends on|turned in already/

/**
 * What stands on each sheet, turned in or open: sums of sales, payments, payouts and lent machines. Cash payouts count only if that very sheet has
 * claimed them.
 */
const standing = `
  select place as territory, sheet.week_ending::text as week, what, sum(amount)::float as amount
  from (
    select d.account_id, d.week_ending as week, 'sold' as what, times * amount as amount, null::uuid as claimed_on
    from rn_sheet_documents d join rn_invoice_lines l on l.invoice_id = d.id
    where status <> 'void' and signed_on_paper and delivered_at is not null
    union all select account_id, week_ending, 'taken', amount, null from rn_payments
    union all select account_id, week_ending, case method when 'cash' then method else 'bank' end, paid, claimed_on from rn_sheet_payouts
    union all select account_id, sheet_date + 3, 'lent', 1, null from rn_equipment_agreements) filed
  join accounts a on a.id = account_id
  cross join private.sheet_of(account_id, week) place
  -- Days may be covered by a later sheet, too. They belong to the one that was turned in for their own week.
  left join lateral (
    select id, week_ending from rn_week_checkins c
    where territory_id = place and submitted_at is not null
      and week between private.filed_since(c) and week_ending + 3 order by week_ending limit 1) sheet on true
  where a.distributor_id = $1 and week >= private.periods_began(place) and (what <> 'cash' or claimed_on is not distinct from sheet.id)
  group by 1, 2, 3 order by 3`

/** The same sums by the answers that were stored with turned-in sheets. People read those. */
const kept = `
  select territory_id as territory, week_ending::text as week, what, sum(amount)::float as amount
  from private.sheet_readings join rn_week_checkins c on c.id = sheet_id
  cross join lateral (
    select 'taken' as what, (p ->> 'amount')::numeric as amount from jsonb_array_elements(reading -> 'pays') p
    union all select 'bank', (p ->> 'paid')::numeric from jsonb_array_elements(reading -> 'spiff') p where p ->> 'method' <> 'cash'
    union all select 'lent', 1 from jsonb_array_elements(reading -> 'agree')) told
  where c.distributor_id = $1 group by 1, 2, 3`

/** For each turned-in sheet, the cash that its rep has paid out (`due`), and the expenses that it claims (`claimed`). */
const spent = `
  select territory_id as territory, week_ending::text as week, private.rings_due(c)::float as due, (
    select sum(coalesce(exp_rings, 0) + coalesce(exp_gas, 0))::float from rn_week_checkins
    where id = c.id and claim_week is null or territory_id = c.territory_id and claim_week = c.week_ending) as claimed
  from rn_week_checkins c where distributor_id = $1 and submitted_at is not null`

/** All sales that have to stand on sheets. If a signature is cleared after its sheet was turned in, that sheet still counts the sale (`off_week`). */
const sold = `
  select coalesce(sum(amount), 0)::float as amount from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
  where i.distributor_id = $1 and status <> 'void' and delivered_at is not null and (signed_on_paper or off_week is not null)`

/** Where an act happens. */
interface On {
  /**
   * The store's row as it was read just before the act, with `began` added: the later of the two
   * days on which the periods of its own territory and of `territory` began.
   */
  store: Row
  /**
   * Drawn apart from the store, so it need not be the one that the store is in. Acts on sheets go
   * by it, acts on goods and money by the store.
   */
  territory: string
  week: string
}
/** May answer more about the act, for the log. */
type Act = (on: On) => Promise<unknown>

/** Answers how many acts there were; throws with all of them where a dollar is missing or stands twice, or a turned-in sheet has changed. */
export async function playSheets(backend: TestBackend, seed: number, steps: number): Promise<number> {
  // All chances come from this one row of throws, so a seed repeats a play only while the number
  // and order of the throws stay as they are. A throw added anywhere changes all that follows it.
  const throws = dice(seed)
  const { below, oneOf } = luckBy(throws)
  const log: string[] = []

  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aRow(backend, 'rn_equipment_terms', { distributor_id, jurisdiction: 'CO', title: 'Loan', body: 'One.' })
  await aGrant(backend, distributor_id, 'distributor_admin', 'invoice')
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  // Acts go through this client mostly, as requests of a logged-in admin. `backend` lays down what
  // has to be there beforehand.
  const { client } = admin
  const territories: string[] = []
  const addTerritory = async (values: Row = {}): Promise<string> => {
    const { id } = await aTerritory(backend, distributor_id, values)
    territories.push(id)
    return id
  }
  // The periods of these two begin before the first of the `weeks`, so they rule out no week. A
  // territory that is added later gets no such day here.
  for (let i = 0; i < 2; i++) await addTerritory({ periods_began_on: '2026-08-29' })
  const stores: string[] = []
  /** All stores have the same call. Otherwise none could be deleted as a copy of another. */
  const addStore = async () => {
    // Stores alternate between the first two territories. One that replaces a deleted copy is
    // added while one store is left, so 1 % 2 puts it in the second territory.
    const store = await aStore(backend, { id: territories[stores.length % 2], distributor_id })
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, state: 'CO' })
    const { id: visit_id } = await aCall(backend, store)
    await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id, part_no: 'K7', counted: 1 })
    stores.push(store.id)
  }
  for (let i = 0; i < 2; i++) await addStore()

  /** What all sheets together have to say, besides sales. */
  const done = { taken: 0, bank: 0, cash: 0, lent: 0 }
  /** What each turned-in sheet said when it was first read after that. */
  const told = new Map<string, string>()

  const write = async (table: string, id: string, values: Row): Promise<void> => {
    await client.from(table).update(values).eq('id', id).throwOnError()
  }
  /** Now and then a request is sent twice, as by somebody who got no answer and presses again. */
  const press = async (name: string, args: object): Promise<Row | null> => {
    // The answer and any error of the first sending are dropped; the second has to succeed. Both
    // carry the very same arguments, ids included, and the callers count the act once in `done`. A
    // function that did its work twice would therefore show up in `check`.
    if (throws() < 0.15) await client.rpc(name, args)
    return (await client.rpc(name, args).throwOnError()).data
  }
  const sheetOf = async ({ territory: territory_id, week: week_ending }: On): Promise<string> => {
    const its = { distributor_id, territory_id, week_ending }
    // Takes the sheet of that territory and week if there is one, and makes it otherwise. The
    // update names just the key columns, so a sheet that is there keeps its expenses and its
    // `submitted_at`.
    const sheets = client.from('rn_week_checkins').upsert(its, { onConflict: 'territory_id,week_ending' })
    return (await sheets.select('id').single().throwOnError()).data.id
  }
  async function pay({ store, week: week_ending }: On, invoice_id: string | null = null): Promise<void> {
    const amount = 1 + below(30)
    const at = { distributor_id, account_id: store.id, invoice_id, received_on: week_ending, week_ending }
    await client
      .from('rn_payments')
      .insert({ ...at, method: 'check', amount })
      .throwOnError()
    // Counted after the insert, because a refused payment throws before this line and must not be
    // expected on any sheet.
    done.taken += amount
  }

  /** How many days after Friday weeks end: 0 or 2. */
  let late = 0
  // The first number is how many times an act stands in `all`. The numbers add up to 54, so
  // `moved` has 8 entries of 54 and `given back` has one. An act that changes payments, payouts or
  // lent machines has to change `done` by the same amount, as `check` compares the two. Sales need
  // no count here, because `sold` reads them from the invoices.
  const acts: [often: number, words: string, act: Act][] = [
    [
      6,
      'sold',
      async on => {
        const dates = { doc_date: on.week, week_ending: on.week }
        const { id: invoice_id } = await aDocument(backend, on.store, { status: 'issued', ...dates })
        const line = { part_no: 'K7', qty: 1, unit_price: 1 + below(50) }
        await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id, ...line })
        // Invoices left unsigned do not count as sales yet; a later act may sign them. If signing
        // is refused, the invoice stays as issued and the payment below is not made.
        if (throws() < 0.8) await write('rn_invoices', invoice_id, { signed_on_paper: true, status: 'signed' })
        if (throws() < 0.5) await pay(on, invoice_id)
      },
    ],
    [
      6,
      'signed late, cleared or void',
      async ({ store }) => {
        const papers = await backend.sql('select id from rn_invoices where account_id = $1', [store.id])
        const ink = { signed_on_paper: true }
        // Drawn before it is known whether the store has any invoice, so the log names the change
        // even where there was none to write it to.
        const to = oneOf([{ status: 'void' }, { signed_on_paper: false }, ink, { ...ink, status: 'signed' }])
        if (papers.length) await write('rn_invoices', oneOf(papers).id, to)
        return JSON.stringify(to)
      },
    ],
    [2, 'paid', pay],
    [
      1,
      'weeks end on another day',
      async () => {
        // Goes back and forth between 0 and 2. The day follows from it: (5 + 0) % 7 is 5, Friday,
        // and (5 + 2) % 7 is 0, Sunday. Later steps choose their weeks by `late`, so it has to
        // agree with the setting.
        late = 2 - late
        const ends = { week_ends_on: (5 + late) % 7 }
        await client.from('rn_distributor_settings').update(ends).eq('distributor_id', distributor_id).throwOnError()
      },
    ],
    [
      1,
      'given back',
      async ({ store }) => {
        const waiting = await client.from('rn_waiting_money').select('id').eq('account_id', store.id).throwOnError()
        // Not sent by `press`, which keeps the second answer alone: the answer is the amount that
        // has to be taken off `done`.
        const { data } = await client.rpc('rn_money_back', { p_ids: waiting.data.map(({ id }) => id) }).throwOnError()
        done.taken -= data
      },
    ],
    [
      5,
      'counted',
      async ({ store: { id: account_id }, week: week_ending }) => {
        const { lines } = (await press('rn_spiff_week', { p_account: account_id, p_week: week_ending }))!
        // Lines that a sheet has claimed stay as they are. The free ones are replaced by what is
        // saved below.
        const [claimed, free] = [true, false].map(is => lines.filter((line: Row) => !!line.claimed_on === is))
        const p_lines = ['card', 'cash'].flatMap(method => {
          const of = (some: Row[]) =>
            totOf(
              some.filter(line => line.method === method),
              'paid',
            )
          // The draw is the new total of this method, and the new line makes up the difference to
          // what is claimed, so it may be negative. With 5 claimed, 3 free and a draw of 2, `paid`
          // is -3. `done` changes by -3 - 3 = -6, from 8 to 2, which is the draw. Where the
          // difference is 0 no line is written, but the free lines go all the same.
          const paid = below(9) - of(claimed)
          done[method === 'cash' ? method : 'bank'] += paid - of(free)
          return paid ? [{ id: randomUUID(), payee_name: 'Pat', payout_type: 'Spiff', method, earned: paid, paid }] : []
        })
        // `p_seen` is a list that holds one list of ids, while `p_kept` is a plain list of them.
        const [p_seen, p_kept] = [[free.map(({ id }: Row) => id)], claimed.map(({ id }: Row) => id)]
        const p_run = { account_id, week_ending, run_date: week_ending }
        const saved = await press('rn_spiff_save', { p_run, p_lines, p_seen, p_kept })
        // This message is not among the expected refusals, so it ends the play. When `press` sends
        // the save twice, the second one still names the free lines that the first has replaced,
        // and must not be answered with `moved`.
        if (saved!.moved) throw new Error('Counts were not saved.')
      },
    ],
    [
      3,
      'counts moved',
      async ({ store, week: p_week }) => {
        const runs = client.from('rn_spiff_runs').select('*, rn_spiff_lines(id)').eq('account_id', store.id)
        // Any run of the store in another week will do. Its lines come over to the week of this
        // act, and `done` stays as it is, since moving them neither adds nor removes money.
        const [run] = (await runs.neq('week_ending', p_week).throwOnError()).data
        if (!run) return
        const ids = run.rn_spiff_lines.map(({ id }: Row) => id)
        // Either one line moves or all do. Of three, one moves and two are named in `p_stay`, or
        // three move and none stays.
        const some = throws() < 0.5 ? 1 : ids.length
        const [p_lines, p_stay] = [ids.slice(0, some), ids.slice(some)]
        await press('rn_spiff_move', { p_run: run.id, p_seen: run.updated_at, p_lines, p_stay, p_week })
        return `${some} of ${ids.length} from ${run.week_ending}`
      },
    ],
    [
      2,
      'lent',
      async ({ store: { id: p_account }, week: day }) => {
        // The ids are made before `press`, so a repeated request names the same machine and
        // agreement and may count as one loan only. They do not come from the seed, so they differ
        // when a play is repeated.
        const p_machines = [{ id: randomUUID(), part_no: '937', placed_on: day }]
        const p_agreement = { id: randomUUID(), agreement_date: day }
        await press('rn_equipment_place', { p_account, p_machines, p_from: null, p_agreement })
        done.lent++
      },
    ],
    [
      2,
      'deleted as a copy',
      async ({ store: { id: p_id } }) => {
        const proof = await press('rn_account_delete', { p_id, p_copy_of: oneOf(stores.filter(id => id !== p_id)) })
        // An answer means that the store was not deleted, so it stays in the list.
        if (proof) return 'not one'
        // Taken out first, so that no later act picks it, and then replaced, because the next
        // deletion needs another store to name. `done` is untouched: what the copy had paid, paid
        // out or borrowed must still stand on sheets.
        stores.splice(stores.indexOf(p_id), 1)
        await addStore()
      },
    ],
    [
      8,
      'moved',
      async ({ store }) => {
        await write('accounts', store.id, { territory_id: oneOf(territories.filter(id => id !== store.territory_id)) })
      },
    ],
    [
      1,
      'moved to a new territory',
      async ({ store }) => {
        // Happens once in a play at most. From then on there are three territories, and the act
        // does nothing.
        if (territories.length < 3) await write('accounts', store.id, { territory_id: await addTerritory() })
      },
    ],
    [8, 'turned in', async on => write('rn_week_checkins', await sheetOf(on), { submitted_at: new Date() })],
    [
      7,
      'reopened',
      async ({ territory }) => {
        const sheets = client.from('rn_week_checkins').select().eq('territory_id', territory)
        const closed = (await sheets.not('submitted_at', 'is', null).order('week_ending').throwOnError()).data
        if (!closed.length) return
        const one = oneOf(closed as Row[])
        await press('rn_sheet_reopen', { p_sheet: one.id, p_seen: one.submitted_at })
        // An open sheet may change, so its next turning in starts with a new first reading. This
        // has to follow the request: if reopening is refused, the sheet is still bound to what it
        // said.
        told.delete(`${territory} ${one.week_ending}`)
        return one.week_ending
      },
    ],
    [
      2,
      'spent',
      async on => {
        await write('rn_week_checkins', await sheetOf(on), { exp_gas: below(9) })
        // Expenses are part of what `check` remembers. A refused write throws before this line,
        // and then the old reading still holds.
        told.delete(`${on.territory} ${on.week}`)
      },
    ],
  ]
  const all = acts.flatMap(([often, ...act]) => Array.from({ length: often }, () => act))

  async function check(): Promise<void> {
    // The queries run side by side, which is fine as no act is under way. Their order has to match
    // the names on the left. `sold` gives one row even without any sales.
    const [stands, sheets, [real], copies] = (await Promise.all(
      [standing, spent, sold, kept].map(text => backend.sql(text, [distributor_id])),
    )) as [Row[], Row[], [Row], Row[]]
    // The keys are the values of `what` in `standing`; a key that is missing there would add up to
    // nothing.
    const should = { sold: real.amount, ...done }
    for (const [what, sum] of Object.entries(should)) {
      const is = totOf(
        stands.filter(row => row.what === what),
        'amount',
      )
      if (is !== sum) throw new Error(`${what}: it was ${sum}, and all sheets together say ${is}.`)
    }
    for (const { territory, week, what, amount } of copies) {
      // A sum without a row counts as 0, so a stored reading that still tells of money which has
      // left the sheet fails here.
      const now = stands.find(row => row.territory === territory && row.week === week && row.what === what)?.amount ?? 0
      if (now !== amount)
        throw new Error(`The sheet ${territory} ${week} keeps ${amount} ${what}, and ${now} stands there.`)
    }
    for (const { territory, week, ...more } of sheets) {
      const its = stands.filter(row => row.territory === territory && row.week === week)
      // The sums come sorted by `what`, so equal sheets give equal text, such as
      // [["sold",40],["taken",10],{"due":0,"claimed":0}]. If 5 more were taken for that week, the
      // text would differ and the play would end.
      const now = JSON.stringify([...its.map(row => [row.what, row.amount]), more])
      const name = `${territory} ${week}`
      // At the first reading there is nothing to compare with, so the sheet is compared with
      // itself and passes.
      const before = told.get(name) ?? now
      if (now !== before) throw new Error(`The sheet ${name} said ${before}, and says ${now} by now.`)
      told.set(name, now)
    }
  }
  try {
    for (let i = 0; i < steps; i++) {
      const [words, act] = oneOf(all)
      const territory = oneOf(territories)
      // Read anew at each step, because earlier acts may have moved the store. `began` is text, so
      // it compares with the weeks as a string: if it is 2026-09-08, the week of 2026-09-04 drops
      // out.
      const [store] = (await backend.sql(
        'select *, greatest(private.periods_began(territory_id), private.periods_began($2))::text as began from accounts where id = $1',
        [oneOf(stores), territory],
      )) as [Row]
      // Whatever happens before the first period of a territory stands on no sheet.
      const week = oneOf(weeks.map(friday => rnAddDays(friday, late)).filter(one => one >= store.began))
      // A skipped step is neither logged nor checked, so the answer may be lower than `steps`.
      if (!week) continue
      // An expected refusal becomes the last word of the log line, and the check follows all the
      // same, since a refused act must not leave the sums wrong either. Any other error leaves
      // before the act is logged, so the log then ends with the act before it.
      const what = await act({ store, territory, week }).catch((error: Error) => {
        if (isExpected.test(error.message)) return error.message
        throw error
      })
      log.push([words, store.id, territory, week, what].join(' '))
      await check()
    }
  } catch (error) {
    throw new Error([`Sheets ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return log.length
}
