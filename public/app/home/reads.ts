// What a territory's Home asks the backend. Two grids of one territory may be drawn moments apart: they share every read.
import { isLive, lots, rnFetchAll, type Reading } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnPayWeek, rnToday } from '../../session/index.ts'
import type { Store, Territory } from '../state.ts'
import { withWarehouse } from './today.ts'

const out = new Map<string, Promise<unknown>>()

/** One read for all who ask under the same key while it is out, and for a moment after. */
function once<T>(key: string, make: () => Promise<T>): Promise<T> {
  const known = out.get(key) as Promise<T> | undefined
  if (known) return known
  const read = make()
  out.set(key, read)
  const forget = () => setTimeout(() => out.delete(key), 1500)
  read.then(forget, forget)
  return read
}

interface Answer<T> extends Reading {
  data: T[]
}

/** Every row for these ids, in as many requests as their number needs. */
async function forIds<T>(ids: string[], read: (some: string[]) => Promise<Answer<T>>): Promise<Answer<T>> {
  const answers = await Promise.all(lots(ids).map(read))
  const error = answers.find(answer => answer.error)?.error ?? null
  return { data: answers.flatMap(({ data }) => data), error, statusText: answers.every(isLive) ? '' : 'cached' }
}

const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id)

/** Which of these open visits have all their papers with the warehouse. Unread, none has. */
export async function sentForDelivery(visitIds: string[]): Promise<Set<string>> {
  if (!visitIds.length) return new Set()
  const { data, error } = await once(`sent|${[...visitIds].sort().join(',')}`, () =>
    forIds(visitIds, some =>
      rnFetchAll(() =>
        client
          .from('rn_invoices')
          .select('id, visit_id, status, delivered_at')
          .in('visit_id', some)
          .neq('status', 'void'),
      ),
    ),
  )
  return error ? new Set() : withWarehouse(data)
}

export const readToday = (territory: Territory, accounts: Store[]) =>
  once(`today|${territory.id}`, () => {
    const today = rnToday()
    return Promise.all([
      forIds(idsOf(accounts), some =>
        rnFetchAll(() =>
          client
            .from('rn_planned_calls')
            .select('id, account_id, status, planned_on, sort')
            .in('account_id', some)
            .gte('planned_on', today)
            .neq('status', 'skipped'),
        ),
      ),
      forIds(idsOf(accounts), some =>
        rnFetchAll(() =>
          client
            .from('rn_visits')
            .select('id, account_id, status, visit_date')
            .in('account_id', some)
            .or(`status.eq.open,visit_date.eq.${today}`),
        ),
      ),
    ])
  })

export const readFigures = (territory: Territory, accounts: Store[]) =>
  once(`badges|${territory.id}`, () => {
    const stores = idsOf(accounts)
    const week = rnPayWeek(rnToday())
    const sheets = () =>
      client.from('rn_week_checkins').select('week_ending, submitted_at').eq('territory_id', territory.id)
    return Promise.all([
      client.from('rn_stock_locations').select('id').eq('territory_id', territory.id).eq('kind', 'territory'),
      forIds(stores, some =>
        rnFetchAll(() =>
          client.from('rn_planned_calls').select('id, planned_on').in('account_id', some).eq('status', 'planned'),
        ),
      ),
      forIds(stores, some =>
        rnFetchAll(() => client.from('rn_visits').select('id').in('account_id', some).eq('status', 'open')),
      ),
      forIds(stores, some =>
        rnFetchAll(() =>
          client
            .from('rn_invoices')
            .select('id, status')
            .in('account_id', some)
            .in('status', ['draft', 'ordered', 'issued']),
        ),
      ),
      forIds(stores, some =>
        rnFetchAll(() =>
          client
            .from('rn_spiff_lines')
            .select('id, paid, method, rn_spiff_runs!inner(id)')
            .eq('rn_spiff_runs.week_ending', week)
            .in('rn_spiff_runs.account_id', some),
        ),
      ),
      sheets().eq('week_ending', week).maybeSingle(),
      sheets().not('submitted_at', 'is', null).order('week_ending', { ascending: false }).limit(1).maybeSingle(),
    ])
  })

export const readOnHand = (territory: Territory, locations: { id: string }[]) =>
  once(`hand|${territory.id}`, () =>
    rnFetchAll(
      () => client.from('rn_stock_on_hand').select('on_hand').in('location_id', idsOf(locations)).gt('on_hand', 0),
      ['location_id', 'part_no'],
    ),
  )

/** Special orders that have come in and stand on no invoice yet. */
export const readArrived = (territory: Territory, accounts: Store[]) =>
  once(`arrived|${territory.id}`, () =>
    forIds(idsOf(accounts), some =>
      rnFetchAll(() =>
        client
          .from('rn_special_orders')
          .select('id')
          .in('account_id', some)
          .eq('status', 'fulfilled')
          .is('invoiced_at', null),
      ),
    ),
  )
