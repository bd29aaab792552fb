// Reads the data for a territory's Home. The same territory may be drawn in two places, moments apart: both share each answer.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client, planAhead, waitBriefly } from '../../page/index.ts'
import { readPaid, RN_UNSIGNED, rnPayWeek, rnToday } from '../../session/index.ts'
import { notRetired, page, type Store, type Territory } from '../state.ts'

const sharedAnswers = new Map<string, Promise<unknown>>()
addEventListener('rn-data-again', () => sharedAnswers.clear())

/** Callers with the same key share one request, while it is under way and for a moment afterwards. */
function once<T>(key: string, make: () => Promise<T>): Promise<T> {
  const known = sharedAnswers.get(key) as Promise<T> | undefined
  if (known) return known
  const read = make()
  sharedAnswers.set(key, read)
  const forget = () => setTimeout(() => sharedAnswers.delete(key), 1500)
  read.then(forget, forget)
  return read
}

const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id)

/** The documents of open calls. They tell which calls only wait for a delivery from the warehouse. */
const readPapers = (territory: Territory, accounts: Store[]) =>
  once(`papers|${territory.id}`, () =>
    forIds(idsOf(accounts), some =>
      rnFetchAll(() =>
        client
          .from('rn_invoices')
          .select('id, visit_id, status, delivered_at, rn_visits!inner(id)')
          .in('rn_visits.account_id', some)
          .eq('rn_visits.status', 'open')
          .neq('status', 'void'),
      ),
    ),
  )

const whenPlanned = <T>(territory: Territory, read: () => Promise<T>): Promise<T> =>
  once(`ahead|${territory.id}`, () => waitBriefly(planAhead(territory.id))).then(read)

export const readToday = (territory: Territory, accounts: Store[]) =>
  once(`today|${territory.id}`, () => {
    const today = rnToday()
    return Promise.all([
      whenPlanned(territory, () =>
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
      readPapers(territory, accounts),
    ])
  })

const readOnHand = (vans: { id: string }[]) =>
  forIds(idsOf(vans), some =>
    rnFetchAll(
      () => client.from('rn_stock_on_hand').select('on_hand').in('location_id', some).gt('on_hand', 0),
      ['location_id', 'part_no'],
    ),
  )

export const readFigures = (territory: Territory, accounts: Store[]) =>
  once(`badges|${territory.id}`, () => {
    const stores = idsOf(accounts)
    // Retired stores are left out, as on the Visits page.
    const onRoute = idsOf(notRetired(accounts))
    const week = rnPayWeek(rnToday())
    const sheets = () =>
      client.from('rn_week_checkins').select('week_ending, submitted_at').eq('territory_id', territory.id)
    return Promise.all([
      readOnHand(page.VANS?.get(territory.id) ?? []),
      whenPlanned(territory, () =>
        forIds(stores, some =>
          rnFetchAll(() =>
            client.from('rn_planned_calls').select('id, planned_on').in('account_id', some).eq('status', 'planned'),
          ),
        ),
      ),
      forIds(onRoute, some =>
        rnFetchAll(() => client.from('rn_visits').select('id').in('account_id', some).eq('status', 'open')),
      ),
      forIds(stores, some =>
        rnFetchAll(() =>
          client.from('rn_invoices').select('id, status').in('account_id', some).in('status', RN_UNSIGNED),
        ),
      ),
      readPaid(client, { list: [week] }, stores),
      sheets().eq('week_ending', week).maybeSingle(),
      sheets().not('submitted_at', 'is', null).order('week_ending', { ascending: false }).limit(1).maybeSingle(),
      readPapers(territory, accounts),
      // Special orders that have arrived and are on no invoice yet, each with its undecided requests to turn it down.
      forIds(onRoute, some =>
        rnFetchAll(() =>
          client
            .from('rn_special_orders')
            .select('id, rn_special_order_turndowns(status)')
            .eq('rn_special_order_turndowns.status', 'requested')
            .in('account_id', some)
            .eq('status', 'fulfilled')
            .is('refused_at', null)
            .is('invoiced_at', null),
        ),
      ),
    ])
  })
