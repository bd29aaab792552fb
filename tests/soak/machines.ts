// A store's machines at random, by three people at the same moment: machines are lent and collected, with and without paper, returns are taken back,
// machines deleted, and paper is printed, signed and cleared of its signature. Each machine has to be in one place, and signed paper has to list what
// was signed for.
import { randomUUID } from 'node:crypto'
import type { Login, TestBackend } from '../backend/kit.ts'
import { inkOf } from '../ink.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, aWarehouse, wrongStock, type Row } from '../backend/make.ts'
import { dice } from './dice.ts'

const day = '2026-10-09'
/** Refusals that are right when somebody else was quicker. */
const isExpected = /stays on it|nothing to sign for|stands at the store again/

/** All machines that the store has or had, with their agreements and their receipts for returns. */
interface Register {
  machines: Row[]
  agreements: Row[]
  receipts: Row[]
}
/** An act in words, and the request that does it. */
type Act = [words: string, press: () => PromiseLike<{ data: any; error: { message: string } | null }>] // oxlint-disable-line typescript/no-explicit-any

/** Answers how many acts there were; throws with all of them where a rule is broken. */
export async function playMachines(backend: TestBackend, seed: number, turns: number): Promise<number> {
  const throws = dice(seed)
  const oneOf = <T>(list: readonly T[]): T | undefined => list[Math.floor(throws() * list.length)]
  const log: string[] = []
  let signatures = 0

  const { id: distributor_id } = await aDistributor(backend)
  const territory = await aTerritory(backend, distributor_id)
  const places = [(await aVan(backend, territory)).id, (await aWarehouse(backend, distributor_id)).id, null]
  const { id: p_account } = await aStore(backend, territory)
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: p_account, state: 'CO' })
  await aRow(backend, 'rn_equipment_terms', { distributor_id, jurisdiction: 'CO', title: 'Loan', body: 'One.' })
  const { id: product_id } = await aRow(backend, 'rn_products', { distributor_id, part_no: '937', kind: 'equipment' })
  const people: Login[] = []
  for (const role of ['fieldhand', 'fieldhand', 'distributor_admin'])
    people.push(
      await backend.login({ role, distributor_id, ...(role === 'fieldhand' && { territory_id: territory.id }) }),
    )

  /** Machines that came from a van or the warehouse, and not from outside. */
  const fromStock = new Set<string>()
  /** What each paper listed when it was first read with its signature. */
  const signed = new Map<string, string>()

  /** Draws what somebody does who sees this; undefined where that isn't possible. */
  function act({ machines, agreements, receipts }: Register, { client }: Login): Act | undefined {
    const here = oneOf(machines.filter(({ removed_on }) => !removed_on))
    const back = oneOf(machines.filter(({ removed_on }) => removed_on))
    const papers = [...agreements, ...receipts]
    const paper = oneOf(papers.filter(({ signature }) => !signature))
    const inked = oneOf(papers.filter(({ signature }) => signature))
    const tableOf = ({ jurisdiction }: Row) => (jurisdiction ? 'rn_equipment_agreements' : 'rn_equipment_returns')
    const acts: (() => Act | undefined)[] = [
      () => {
        const machine = { id: randomUUID(), part_no: '937', product_id, cost: 100, placed_on: day }
        const p_from = oneOf(places)
        if (p_from) fromStock.add(machine.id)
        const agreement = throws() < 0.6 && { p_agreement: { id: randomUUID(), agreement_date: day } }
        const given = { p_account, p_machines: [machine], p_from, ...agreement }
        return ['place', () => client.rpc('rn_equipment_place', given)]
      },
      () => {
        if (!here) return
        const p_machines = [{ id: here.id, returned_condition: oneOf(['good', 'unusable']) }]
        const given = { p_account, p_machines, p_on: day, p_receipt: oneOf([randomUUID(), null]) }
        return [`collect ${here.id}`, () => client.rpc('rn_equipment_collect', given)]
      },
      () => here && [`delete ${here.id}`, () => client.rpc('rn_equipment_delete', { p_account, p_machine: here.id })],
      () => {
        const given = { p_account, p_machine: back?.id, p_seen: back?.removed_on }
        return back && [`undo ${back.id}`, () => client.rpc('rn_equipment_undo', given)]
      },
      () => {
        if (!paper) return
        const p_seen = machines
          .filter(({ agreement_id, return_id }) => [agreement_id, return_id].includes(paper.id))
          .map(({ id, cost, returned_condition }) => (paper.jurisdiction ? { id, cost } : { id, returned_condition }))
        const p_ink = { signature: inkOf(signatures++ % 130), signed_name: 'Sam' }
        return [`sign ${paper.id}`, () => client.rpc('rn_equipment_sign', { p_paper: paper.id, p_seen, p_ink })]
      },
      () => {
        const off = { signature: null, signed_on_paper: false }
        return inked && [`clear ${inked.id}`, () => client.from(tableOf(inked)).update(off).eq('id', inked.id)]
      },
      () => {
        const out = { status: 'issued', printed_at: `${day}T18:00:00Z` }
        const press = () => client.from(tableOf(paper!)).update(out).eq('id', paper!.id).eq('status', 'draft')
        return paper && throws() < 0.3 ? [`print ${paper.id}`, press] : undefined
      },
    ]
    return oneOf(acts)!()
  }

  async function check({ machines, agreements, receipts }: Register): Promise<void> {
    const moved = await backend.sql(
      `select equipment_id as id, sum(qty)::int as qty from rn_stock_moves where distributor_id = $1 group by 1`,
      [distributor_id],
    )
    const movesOf = new Map(moved.map(({ id, qty }) => [id, qty]))
    // A deleted machine leaves movements without its id. They have to cancel out.
    if (movesOf.get(null)) throw new Error(`Deleted machines have left ${movesOf.get(null)} in stock.`)
    for (const { id, removed_on } of machines) {
      const should = (fromStock.has(id) ? -1 : 0) + (removed_on ? 1 : 0)
      if ((movesOf.get(id) ?? 0) !== should) throw new Error(`${id} has moved ${movesOf.get(id)} and not ${should}.`)
    }
    for (const { id, signature, undone = [] } of [...agreements, ...receipts]) {
      if (!signature) signed.delete(id)
      else {
        const on = machines.filter(({ agreement_id, return_id }) => [agreement_id, return_id].includes(id))
        const lines = [...on, ...undone].map(one =>
          JSON.stringify([one.id, one.cost, one.return_id === id && one.returned_condition]),
        )
        const listed = lines.sort().join()
        if (lines.length === 0 || (signed.get(id) ?? listed) !== listed)
          throw new Error(`Signed paper ${id} lists ${listed}, and listed ${signed.get(id)}.`)
        signed.set(id, listed)
      }
    }
    const wrong = await wrongStock(backend)
    if (wrong.length) throw new Error(`What is kept differs from the movements: ${JSON.stringify(wrong)}`)
  }

  const read = async () => (await people[0]!.client.rpc('rn_equipment', { p_account }, { get: true })).data as Register
  let count = 0
  try {
    for (let turn = 0, register = await read(); turn < turns; turn++) {
      const acts = [1, 2, 3].flatMap(() => {
        const one = act(register, oneOf(people)!)
        return one ? [one] : []
      })
      count += acts.length
      const answers = await Promise.all(acts.map(([, press]) => press()))
      log.push(acts.map(([words], i) => `${words}${answers[i]!.error ? ': no' : ''}`).join(' | '))
      const refused = answers.find(({ error }) => error && !isExpected.test(error.message))
      if (refused) throw new Error(refused.error!.message)
      register = await read()
      await check(register)
    }
  } catch (error) {
    throw new Error([`Machines ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return count
}
