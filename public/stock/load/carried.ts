// Reads the orders that the rep brings to the stores in person, so that the lines of a suggested load can say which store has ordered the part.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnMidday } from '../../session/index.ts'
import { tidy } from '../figures.ts'
import { keyOf, prodOf } from '../parts.ts'
import { page } from '../state.ts'

/** The orders that the rep brings to the stores in person. */
export interface CarriedOrders {
  /** How many calls have orders that the rep brings in person. */
  calls: number
  /** Which store has ordered how many of a part, in words, by normalized part number. */
  parts: Map<string, string>
  /** Why the orders that the rep brings could not all be read; null if they were. */
  unread: string | null
}

/** The stores of the van's territory. */
export const readStores = () =>
  rnFetchAll(() => client.from('accounts').select('id, name').eq('territory_id', page.TERR!.id))

const shortDate = (date: string) => rnMidday(date).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })

/** Reads the orders of the territory's stores that the rep brings in person. */
export async function carriedDemand(): Promise<CarriedOrders> {
  // The rep brings the orders of few calls in person, so such calls are read for all territories. Then only those at this territory's stores are
  // kept.
  const [stores, allCalls] = await Promise.all([
    readStores(),
    rnFetchAll(() =>
      client.from('rn_visits').select('id, account_id, visit_date').eq('status', 'open').eq('carried_by_rep', true),
    ),
  ])
  const names = new Map(stores.data.map(({ id, name }) => [id, name]))
  // The calls whose orders the rep brings, by id.
  const visits = new Map(
    allCalls.data.filter(({ account_id }) => names.has(account_id)).map(visit => [visit.id, visit]),
  )
  const lines = await forIds([...visits.keys()], some =>
    rnFetchAll(() => client.from('rn_visit_lines').select('visit_id, part_no, ordered').in('visit_id', some)),
  )
  const parts: CarriedOrders['parts'] = new Map()
  for (const { visit_id, part_no, ordered } of lines.data) {
    const qty = Number(ordered)
    if (!(qty > 0) || prodOf(part_no)?.isSpecial) continue
    const { account_id, visit_date } = visits.get(visit_id)!
    const why = `${names.get(account_id) || 'an account'} ordered ${tidy(qty)} on ${shortDate(visit_date)} — you are carrying it`
    const before = parts.get(keyOf(part_no))
    parts.set(keyOf(part_no), before ? `${before} · ${why}` : why)
  }
  return { calls: visits.size, parts, unread: (stores.error ?? allCalls.error ?? lines.error)?.message ?? null }
}
