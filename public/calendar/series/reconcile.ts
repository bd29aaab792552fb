// Brings the planned calls in line with the series and the visits. Every step may be repeated: what fails is done at the next load.
import { isLive as isAnswered, lots, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { page, type Settings } from '../state.ts'
import { anchorSeries } from './anchor.ts'
import { madeCalls, openCalls, type Visit } from './made.ts'
import { seedsOf, workOf, type Call, type Plan } from './work.ts'

const now = () => new Date().toISOString()
const calls = () => client.from('rn_planned_calls')

/** A frequency that was set without a day to start from runs from the store's first call. */
async function adoptAnchors({ accounts, settings, calls: plan }: Plan<Settings>): Promise<void> {
  for (const seed of seedsOf({ accounts, settings, calls: plan })) {
    const { account_id, planned_on } = seed
    const { data } = await anchorSeries(
      accounts.find(({ id }) => id === account_id)!,
      planned_on,
    )
    if (!data?.length) continue
    settings.set(account_id, data[0]!)
    if (seed.rule_date) continue
    await calls().update({ rule_date: planned_on, updated_at: now() }).eq('id', seed.id).eq('planned_on', planned_on)
    seed.rule_date = planned_on
  }
}

/** Asked for by store: a visit keeps the territory that it was made in. */
async function visitsFor(open: Call[], today: string): Promise<Visit[]> {
  const stores = [...new Set(open.map(({ account_id }) => account_id))]
  const answers = await Promise.all(
    lots(stores).map(some =>
      rnFetchAll(() =>
        client
          .from('rn_visits')
          .select('id, account_id, visit_date')
          .in('account_id', some)
          .gte('visit_date', open[0]!.planned_on)
          .lte('visit_date', today),
      ),
    ),
  )
  return answers.flatMap(answer => (isAnswered(answer) ? answer.data : []))
}

/**
 * For a plan that was read whole, and just now: what it does not show is taken for missing. Answers whether anything was written. Rows that
 * somebody else has moved or called meanwhile are theirs.
 */
export async function reconcile(plan: Plan<Settings>): Promise<boolean> {
  const today = rnToday()
  await adoptAnchors(plan)
  const { add, drop, unpin } = workOf(plan, today)
  const open = openCalls(plan, today)
  const made = open.length ? madeCalls(open, plan.calls, await visitsFor(open, today)) : []

  for (const some of lots(unpin)) {
    await calls()
      .update({ pinned: false })
      .in(
        'id',
        some.map(({ id }) => id),
      )
      .in(
        'planned_on',
        some.map(({ planned_on }) => planned_on),
      )
  }
  if (add.length) {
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
    await calls().upsert(rows, { onConflict: 'account_id,planned_on', ignoreDuplicates: true })
  }
  for (const some of lots(drop)) {
    await calls()
      .delete()
      .in(
        'id',
        some.map(({ id }) => id),
      )
      .eq('pinned', false)
      .eq('status', 'planned')
  }
  for (const { call, visit } of made) {
    await calls()
      .update({ status: 'done', visit_id: visit.id, updated_at: now() })
      .eq('id', call.id)
      .eq('status', 'planned')
      .eq('planned_on', call.planned_on)
  }
  return !!(unpin.length || add.length || drop.length || made.length)
}
