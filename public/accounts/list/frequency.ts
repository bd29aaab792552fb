// Estimates how often stores are called on, from their past calls, and saves that.
import { batches, isLive, NO_SIGNAL, RN_BEGUN, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { grouped } from '../../theme/index.ts'
import { estimateFrequency } from './estimate.ts'

interface FillResult {
  /** The accounts that were given a call frequency: how many weeks apart calls are, and how many past calls tell so. */
  set: { id: string; weeks: number; calls: number }[]
  /** The ids of the accounts whose calls are too few for an estimate, or too far apart. */
  thin: string[]
  /** Why the frequencies could not be estimated or saved. */
  error?: string
}

/** For stores that have no call frequency yet: estimates from their past calls how many weeks apart calls are, and saves that. */
export async function fillFrequency(accounts: string[]): Promise<FillResult> {
  // The accounts for which a frequency was estimated, and the ids of those for which none could be.
  const [estimated, withoutEstimate]: [FillResult['set'], string[]] = [[], []]
  const failedWith = (error: { message: string } | null): FillResult => ({
    set: [],
    thin: withoutEstimate,
    error: error?.message ?? NO_SIGNAL,
  })
  // The ids of the accounts that still have no frequency: somebody may have set one since the page read its list.
  const lacksFrequency = new Set<string>()
  for (const accountIds of batches(accounts)) {
    const settings = await client
      .from('rn_account_settings')
      .select('account_id, call_frequency_weeks')
      .in('account_id', accountIds)
    if (!isLive(settings)) return failedWith(settings.error)
    for (const row of settings.data ?? []) if (row.call_frequency_weeks === null) lacksFrequency.add(row.account_id)
  }
  const accountsToFill = accounts.filter(id => lacksFrequency.has(id))
  // By account: the days of its calls.
  const dates = new Map<string, string[]>()
  for (const accountIds of batches(accountsToFill)) {
    const callsAnswer = await rnFetchAll(() =>
      client.from('rn_visits').select('id, account_id, visit_date').in('account_id', accountIds).or(RN_BEGUN),
    )
    // The device's older copy won't do: once set, a frequency is not estimated again.
    if (!isLive(callsAnswer)) return failedWith(callsAnswer.error)
    for (const [id, visits] of grouped(callsAnswer.data, visit => visit.account_id))
      dates.set(
        id,
        visits.map(({ visit_date }) => visit_date),
      )
  }
  for (const id of accountsToFill) {
    const found = estimateFrequency(dates.get(id) ?? [])
    if (found) estimated.push({ id, ...found })
    else withoutEstimate.push(id)
  }
  const savedIds = new Set<string>()
  for (const [weeks, sameWeeks] of grouped(estimated, one => one.weeks)) {
    for (const accountIds of batches(sameWeeks.map(({ id }) => id))) {
      // oxlint-disable-next-line fieldhand/one-way -- fills in blank frequencies only
      const { data, error } = await client
        .from('rn_account_settings')
        .update({ call_frequency_weeks: weeks, updated_at: new Date().toISOString() })
        .in('account_id', accountIds)
        .is('call_frequency_weeks', null)
        .select('account_id')
      if (error) return failedWith(error)
      for (const row of data) savedIds.add(row.account_id)
    }
  }
  return { set: estimated.filter(({ id }) => savedIds.has(id)), thin: withoutEstimate }
}
