// Sets call frequencies from what is on file.
import { lots, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { grouped } from '../../theme/index.ts'
import { estimateFrequency } from './estimate.ts'

interface Filled {
  set: { id: string; weeks: number; calls: number }[]
  thin: string[]
  error?: string
}

/** Sets what nobody has set, and never replaces what somebody has. */
export async function fillFrequency(accounts: string[]): Promise<Filled> {
  const [set, thin]: [Filled['set'], string[]] = [[], []]
  const failed = (error: { message: string }): Filled => ({ set: [], thin, error: error.message })
  const without = new Set<string>()
  for (const some of lots(accounts)) {
    const { data, error } = await client
      .from('rn_account_settings')
      .select('account_id, call_frequency_weeks')
      .in('account_id', some)
    if (error) return failed(error)
    for (const row of data) if (row.call_frequency_weeks === null) without.add(row.account_id)
  }
  const wanted = accounts.filter(id => without.has(id))
  const dates = new Map<string, string[]>()
  for (const some of lots(wanted)) {
    const { data, error } = await rnFetchAll(() =>
      client.from('rn_visits').select('id, account_id, visit_date').in('account_id', some),
    )
    if (error) return failed(error)
    for (const [id, visits] of grouped(data, visit => visit.account_id))
      dates.set(
        id,
        visits.map(({ visit_date }) => visit_date),
      )
  }
  for (const id of wanted) {
    const found = estimateFrequency(dates.get(id) ?? [])
    if (found) set.push({ id, ...found })
    else thin.push(id)
  }
  for (const [weeks, those] of grouped(set, one => one.weeks)) {
    for (const some of lots(those.map(({ id }) => id))) {
      const { error } = await client
        .from('rn_account_settings')
        .update({ call_frequency_weeks: weeks, updated_at: new Date().toISOString() })
        .in('account_id', some)
        .is('call_frequency_weeks', null)
      if (error) return failed(error)
    }
  }
  return { set, thin }
}
