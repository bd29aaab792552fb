// Corrects the planned calls: they have to match how often each store is called, and which visits were made. Every step may be repeated: what fails
// is done when the plan is next read.
import { batches, isLive, RN_BEGUN, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { page, type Settings } from '../state.ts'
import { dowOf } from '../words.ts'
import { madeCalls, openCalls, type Visit } from './made.ts'
import { planChanges, seedsOf, type Call, type Plan, type PlanChanges } from './plan-changes.ts'

const nowText = () => new Date().toISOString()
const callsTable = () => client.from('rn_planned_calls')

/** Makes a store's series run from `day`. Writes nothing if the store has no call frequency any more. */
const anchorSeries = (account: string, day: string) =>
  // oxlint-disable-next-line fieldhand/one-way -- starts a series
  client
    .from('rn_account_settings')
    .update({ call_anchor: day, call_dow: dowOf(day), updated_at: nowText() })
    .eq('account_id', account)
    .gt('call_frequency_weeks', 0)
    .select()

/** Gives a first day to each series that has a frequency, but no day to run from: the day of the store's first planned call. */
async function adoptAnchors({ accounts, settings, calls }: Plan<Settings>): Promise<void> {
  for (const firstCall of seedsOf({ accounts, settings, calls })) {
    const { account_id, planned_on } = firstCall
    const { data } = await anchorSeries(account_id, planned_on)
    if (!data?.length) continue
    settings.set(account_id, data[0]!)
    if (firstCall.rule_date) continue
    // oxlint-disable-next-line fieldhand/one-way -- makes a planned call the first one of its series
    await callsTable()
      .update({ rule_date: planned_on, updated_at: nowText() })
      .eq('id', firstCall.id)
      .eq('planned_on', planned_on)
    firstCall.rule_date = planned_on
  }
}

/**
 * The visits that may belong to planned calls for which none is known yet. They are read by store, because a visit keeps the territory that it was
 * made in, even when its store moves to another one. A visit that was opened for arrived goods, and that nobody has begun, doesn't count.
 */
export async function visitsFor(plan: Pick<Plan, 'accounts' | 'calls'>): Promise<Visit[]> {
  const today = rnToday()
  /** The planned calls up to today for which no visit is known yet. */
  const open = openCalls(plan, today)
  const storeIds = [...new Set(open.map(({ account_id }) => account_id))]
  const answers = await Promise.all(
    batches(storeIds).map(some =>
      rnFetchAll(() =>
        client
          .from('rn_visits')
          .select('id, account_id, visit_date')
          .in('account_id', some)
          .gte('visit_date', open[0]!.planned_on)
          .lte('visit_date', today)
          .or(RN_BEGUN),
      ),
    ),
  )
  return answers.flatMap(answer => (isLive(answer) ? answer.data : []))
}

/**
 * The writes that bring the planned calls in line with the stores' series and visits. They can all run at once: none needs what another one writes.
 */
function writesOf({ add, drop, unpin }: PlanChanges, made: ReturnType<typeof madeCalls>): PromiseLike<unknown>[] {
  const idsOf = (some: Call[]) => some.map(({ id }) => id)
  /** The calls that are missing on the plan, as rows for the database. */
  const rows = add.map(({ account, day }) => ({
    distributor_id: account.distributor_id,
    territory_id: page.TERR!.id,
    account_id: account.id,
    planned_on: day,
    rule_date: day,
    pinned: false,
    status: 'planned',
    created_by: page.ME!.id,
  }))
  return [
    ...batches(unpin).map(some =>
      // oxlint-disable-next-line fieldhand/one-way -- the calls are back on their series' own days
      callsTable()
        .update({ pinned: false })
        .in('id', idsOf(some))
        .in(
          'planned_on',
          some.map(({ planned_on }) => planned_on),
        ),
    ),
    ...(rows.length
      ? [callsTable().upsert(rows, { onConflict: 'account_id,planned_on', ignoreDuplicates: true })]
      : []),
    ...batches(drop).map(some =>
      // oxlint-disable-next-line fieldhand/one-way -- calls that the series doesn't want any more
      callsTable().delete().in('id', idsOf(some)).eq('pinned', false).eq('status', 'planned'),
    ),
    ...made.map(({ call, visit }) =>
      // oxlint-disable-next-line fieldhand/one-way -- a visit has made the call
      callsTable()
        .update({ status: 'done', visit_id: visit.id, updated_at: nowText() })
        .eq('id', call.id)
        .eq('status', 'planned')
        .eq('planned_on', call.planned_on),
    ),
  ]
}

/**
 * Brings the planned calls in line with the series and the visits. `plan` has to be complete and fresh: a call that it doesn't show is taken for
 * missing. Answers whether anything was written, so that the calls have to be read again.
 */
export async function reconcile(plan: Plan<Settings>, visits: Visit[]): Promise<boolean> {
  const today = rnToday()
  await adoptAnchors(plan)
  const writes = writesOf(planChanges(plan, today), madeCalls(openCalls(plan, today), plan.calls, visits))
  await Promise.all(writes)
  return writes.length > 0
}
