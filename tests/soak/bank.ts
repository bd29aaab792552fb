// Payouts of several weeks at random. They are counted, corrected both ways, deleted and moved, people lose their cards, and stores change their
// territory. Meanwhile the office pastes lists of payouts for the bank, each less what the page says was copied before. In the end the bank has to
// have paid everybody what they are due, once.
import { randomUUID } from 'node:crypto'
import { sum, totOf } from '../../public/session/figures.ts'
import type { EarlierCopy } from '../../public/spiffs/state.ts'
import { grouped } from '../../public/theme/index.ts'
import { ask } from '../backend/acts.ts'
import type { Login, TestBackend } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { dice, luckBy } from './dice.ts'

const weeks = ['2026-09-04', '2026-09-11', '2026-09-18']

/**
 * Answers how many acts there were; throws with all of them where somebody was paid twice, or not at all. Usually a rep copies the same lists only to
 * look at them. With `isTogether` the rep pastes them for the bank, too, and each of the two takes off what either has copied. No payouts are moved
 * to another week or territory then: from sums, nobody can tell which of the two has had those paid.
 */
export async function playBank(backend: TestBackend, seed: number, steps: number, isTogether = false): Promise<number> {
  const throws = dice(seed)
  const { oneOf } = luckBy(throws)
  const log: string[] = []

  const { id: distributor_id } = await aDistributor(backend)
  const territories = await Promise.all([1, 2].map(() => aTerritory(backend, distributor_id)))
  const office = await backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  const [north] = territories as [Row, Row]
  const rep = await backend.login({ role: 'sales_manager', distributor_id, territory_id: north.id, name: 'Rae' })
  const payers = isTogether ? [office, rep] : [office]
  const stores = await Promise.all([0, 1, 1].map(i => aStore(backend, territories[i]!)))
  const people = await Promise.all(
    stores.flatMap(({ id: account_id }) =>
      ['Pat', 'Sam'].map(name => {
        const person = { distributor_id, account_id, name, kind: 'advisor', account_number: '5555 4444' }
        return aRow(backend, 'rn_account_employees', person)
      }),
    ),
  )

  const nameOf = (person: Row | EarlierCopy) => `${person.account_id} ${person.name}`
  /** What the bank has paid each person so far. */
  const bank = new Map(people.map(person => [nameOf(person), 0]))

  /** The payouts of a store and week change. `least`: what each person has to be due afterwards, at least. */
  async function count(
    week: string,
    store = oneOf(stores),
    least: (person: string) => number = () => 0,
  ): Promise<string> {
    const { lines } = await ask(office, 'rn_spiff_week', { p_account: store.id, p_week: week })
    const paid = people.flatMap(({ id, account_id, name }) => {
      const before = lines.filter((line: Row) => line.employee_id === id)
      const more = throws() < 0.2 ? -10 : Math.floor(throws() * 7) - 2
      const amount = Math.max(totOf(before, 'paid') + more, least(nameOf({ account_id, name })))
      const line = { id: randomUUID(), employee_id: id, payee_name: name, payout_type: 'Spiff', method: 'card' }
      return account_id === store.id && amount ? { ...line, earned: amount, paid: amount } : []
    })
    const p_seen = [lines.map(({ id }: Row) => id)]
    const p_run = { account_id: store.id, week_ending: week, run_date: week }
    await ask(office, 'rn_spiff_save', { p_run, p_lines: paid, p_seen })
    return `${store.id}: ${paid.map(line => `${line.payee_name} ${line.paid}`).join()} in ${week}`
  }

  async function move(p_week: string): Promise<string> {
    const runs = office.client.from('rn_spiff_runs').select('*, rn_spiff_lines(id)').neq('week_ending', p_week)
    const { data } = await runs.order('id').throwOnError()
    if (!data.length) return 'nothing to move'
    const { id, week_ending, updated_at, account_id, rn_spiff_lines: lines } = oneOf(data)
    const all = lines.map(({ id: line }: Row) => line)
    const some = throws() < 0.5 ? 1 : all.length
    const to = { p_run: id, p_seen: updated_at, p_lines: all.slice(0, some), p_stay: all.slice(some), p_week }
    await ask(office, 'rn_spiff_move', to)
    return `${account_id}: ${some} of ${all.length} from ${week_ending} to ${p_week}`
  }

  async function moveStore(): Promise<string> {
    const [{ id }, to] = [oneOf(stores), oneOf(territories)]
    await office.client.from('accounts').update({ territory_id: to.id }).eq('id', id).throwOnError()
    return `${id} to ${to.id}`
  }

  /** What somebody reads on a week's list of a territory: how much each person is due (`now`), and how much of it was copied before (`had`). */
  async function read(who: Login, p_week: string, place: Row): Promise<{ person: string; now: number; had: number }[]> {
    const told = (await ask(who, 'rn_payouts_told', { p_week, p_territory: place.id })) as EarlierCopy[]
    const paid = await backend.sql(
      `select l.account_id, e.name, sum(paid)::float as now from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id
       join accounts a on a.id = l.account_id join rn_account_employees e on e.id = l.employee_id
       where a.territory_id = $1 and week_ending = $2 and account_number is not null group by 1, 2`,
      [place.id, p_week],
    )
    /** What each person has copied. */
    const copies = [
      ...grouped(
        told.filter(one => one.is_own || isTogether),
        ({ by }) => by,
      ).values(),
    ]
    return people.map(nameOf).map(person => {
      const now = paid.find(one => nameOf(one) === person)?.now ?? 0
      const had = copies.map(copy => {
        const own = copy.filter(one => nameOf(one) === person)
        // A copy of the whole list names only people who are due another amount now.
        const isNamed = own.length > 0 || !copy.some(one => one.name === null)
        return isNamed ? sum(own.map(({ was, earlier }) => earlier ?? was)) : now
      })
      return { person, now, had: Math.max(0, ...had) }
    })
  }

  /** A list goes to the bank, less what was copied before. Where that was too much, the bank takes no money back. */
  async function paste(p_week: string, place = oneOf(territories), who = office): Promise<string> {
    for (const { person, now, had } of await read(who, p_week, place))
      bank.set(person, sum([bank.get(person), Math.max(0, now - had)]))
    await ask(who, 'rn_payouts_copied', { p_week, p_lists: [{ territory_id: place.id }] })
    return `${p_week} ${place.id} pasted by ${who === office ? 'the office' : 'the rep'}`
  }

  /** Null: the person has no card, and so is on no list for the bank. */
  async function setCard({ id, name }: Row, account_number: string | null): Promise<string> {
    await office.client.from('rn_account_employees').update({ account_number }).eq('id', id).throwOnError()
    return `${id} ${name}: card ${account_number}`
  }

  /** Raises what people are due to what the bank has had for them. Only so can both be the same in the end. */
  async function settle(week: string): Promise<string[]> {
    const had = await backend.sql(
      `select h.account_id, e.name, sum(amount)::float as amount from private.bank_had h join rn_account_employees e on e.id = person_id
       where copied_by = any ($1) and week_ending = $2 group by 1, 2, copied_by`,
      [payers.map(({ id }) => id), week],
    )
    const least = (person: string) => Math.max(0, ...had.flatMap(one => (nameOf(one) === person ? one.amount : [])))
    const said: string[] = []
    for (const store of stores) said.push(await count(week, store, least))
    return said
  }

  /** The rep copies a list without paying from it. */
  async function copy(p_week: string): Promise<string> {
    await ask(rep, 'rn_payouts_copied', { p_week, p_lists: [{ territory_id: north.id }] })
    return `${p_week} copied by the rep`
  }

  const acts: ((week: string) => Promise<string>)[] = [
    week => count(week),
    week => count(week),
    week => count(week),
    ...(isTogether ? [(week: string) => paste(week, north, rep)] : [move, move, move, moveStore, copy]),
    () => setCard(oneOf(people), oneOf([null, '5555 4444', '5555 4444'])),
    week => paste(week),
    week => paste(week),
  ]
  try {
    for (let i = 0; i < steps; i++) log.push(await oneOf(acts)(oneOf(weeks)))
    for (const person of people) log.push(await setCard(person, '5555 4444'))
    for (const week of weeks) {
      log.push(...(await settle(week)))
      for (const place of territories) log.push(await paste(week, place))
    }
    const due = await backend.sql(
      'select account_id, payee_name as name, sum(paid)::float as paid from rn_spiff_lines where distributor_id = $1 group by 1, 2',
      [distributor_id],
    )
    for (const [name, got] of bank) {
      const paid = due.find(one => nameOf(one) === name)?.paid ?? 0
      if (got !== paid) throw new Error(`${name} is due ${paid}, and the bank has paid ${got}.`)
    }
  } catch (error) {
    throw new Error([...log, String(error)].join('\n'), { cause: error })
  }
  return steps
}
