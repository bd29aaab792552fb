// Reads the data for a territory's Home. The same territory may be drawn in two places, moments apart: both share each answer.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client, planAhead, waitBriefly } from '../../page/index.ts'
import { readPayoutLines, RN_UNSIGNED, rnCheckinWeek, rnPayWeek, rnToday } from '../../session/index.ts'
import { notRetired, page, type Store, type Territory } from '../state.ts'

/** Requests that are under way or were answered a moment ago, by the key that callers give them. */
const sharedAnswers = new Map<string, Promise<unknown>>()
for (const change of ['rn-data-again', 'rn-outbox-sent'] as const) addEventListener(change, () => sharedAnswers.clear())

/** Callers with the same key share one request, while it is under way and for a moment afterwards. */
function shared<T>(key: string, make: () => Promise<T>): Promise<T> {
  const running = sharedAnswers.get(key) as Promise<T> | undefined
  if (running) return running
  const read = make()
  sharedAnswers.set(key, read)
  const forget = () => setTimeout(() => sharedAnswers.delete(key), 1500)
  read.then(forget, forget)
  return read
}

const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id)

/**
 * The documents of open calls. They tell which calls only wait for a delivery from the warehouse. Those of a call are left out if the rep still has
 * to bill something of it.
 */
const readPapers = (territory: Territory, accounts: Store[]) =>
  shared(`papers|${territory.id}`, async () => {
    const [papers, owing] = await Promise.all([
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
      client.rpc('rn_calls_owing', { p_territory: territory.id }, { get: true }),
    ])
    return {
      ...papers,
      data: papers.data.filter(({ visit_id }) => !owing.data?.includes(visit_id!)),
      error: papers.error ?? owing.error,
    }
  })

/** Calls `read` once the calls that repeat are on the calendar for the weeks ahead, but doesn't wait long for that. */
const afterPlanning = <T>(territory: Territory, read: () => Promise<T>): Promise<T> =>
  shared(`ahead|${territory.id}`, () => waitBriefly(planAhead(territory.id))).then(read)

/** Planned calls from today on, the calls that are open or were made today, and the documents of open calls. */
export const readToday = (territory: Territory, accounts: Store[]) =>
  shared(`today|${territory.id}`, () => {
    const today = rnToday()
    return Promise.all([
      afterPlanning(territory, () =>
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

/** Reads which parts lie on these vans: a row for each part. */
const readOnHand = (vans: { id: string }[]) =>
  forIds(idsOf(vans), some =>
    rnFetchAll(
      () => client.from('rn_stock_on_hand').select('on_hand').in('location_id', some).gt('on_hand', 0),
      ['location_id', 'part_no'],
    ),
  )

/** Reads the figures for the badges of a territory's tiles. */
export const readFigures = (territory: Territory, accounts: Store[]) =>
  shared(`badges|${territory.id}`, () => {
    const storeIds = idsOf(accounts)
    // Arrived special orders count only for these stores: nobody calls on retired ones any more.
    const activeStoreIds = idsOf(notRetired(accounts))
    // A request for the territory's check-in sheets that isn't sent yet: each use adds which sheets it wants.
    const checkinSheets = () =>
      client.from('rn_week_checkins').select('week_ending, submitted_at').eq('territory_id', territory.id)
    return Promise.all([
      readOnHand(page.VANS?.get(territory.id) ?? []),
      afterPlanning(territory, () =>
        forIds(storeIds, some =>
          rnFetchAll(() =>
            client.from('rn_planned_calls').select('id, planned_on').in('account_id', some).eq('status', 'planned'),
          ),
        ),
      ),
      forIds(storeIds, some =>
        rnFetchAll(() => client.from('rn_visits').select('id').in('account_id', some).eq('status', 'open')),
      ),
      forIds(storeIds, some =>
        rnFetchAll(() =>
          client.from('rn_invoices').select('id, status').in('account_id', some).in('status', RN_UNSIGNED),
        ),
      ),
      readPayoutLines(client, { list: [rnPayWeek()] }, storeIds),
      // The week that the Check-in page opens on. On the third day of a week, that is still the last one, while payouts are in the new one already.
      checkinSheets().eq('week_ending', rnCheckinWeek()).maybeSingle(),
      checkinSheets().not('submitted_at', 'is', null).order('week_ending', { ascending: false }).limit(1).maybeSingle(),
      readPapers(territory, accounts),
      // Special orders that have arrived and are on no invoice yet, each with its undecided requests to turn it down.
      forIds(activeStoreIds, some =>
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
