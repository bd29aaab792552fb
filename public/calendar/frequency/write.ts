// A store's frequency, and what it makes of the calls that are planned already. The next load writes the others.
import { client, refusal } from '../../page/index.ts'
import { MOVED_ON } from '../change.ts'
import { changing } from '../drag/place.ts'
import { clearSeries } from '../series/anchor.ts'
import { isAnchored } from '../series/dates.ts'
import type { Account, Call } from '../series/work.ts'
import { page } from '../state.ts'
import { dowOf } from '../words.ts'

const now = () => new Date().toISOString()

/** What becomes of the pressed call. Where it no longer stands as it was seen, nothing else may be written. */
async function settle(call: Call | undefined, values: Partial<Call>): Promise<string | null> {
  if (!call) return null
  const answer = await changing(call, values)
  return answer.error || answer.data.length ? refusal(answer) : MOVED_ON
}

/** Answers why it was not done, or not done to its end: every step may be repeated. */
export async function writeFrequency(account: Account, weeks: number | null, pressed?: Call): Promise<string | null> {
  const { id: account_id, distributor_id } = account
  const call = pressed?.status === 'planned' ? pressed : undefined
  const day = weeks && pressed ? pressed.planned_on : null
  const steps = [
    async () =>
      refusal(
        await client
          .from('rn_account_settings')
          .upsert(
            {
              account_id,
              distributor_id,
              call_frequency_weeks: weeks,
              updated_at: now(),
              ...(day && { call_anchor: day, call_dow: dowOf(day) }),
            },
            { onConflict: 'account_id' },
          )
          .select('account_id'),
      ),
    async () => {
      const series = page.SETTINGS.get(account_id)
      return !weeks || day || (series && isAnchored(series))
        ? refusal(await clearSeries(account_id, call?.id), 0)
        : null
    },
  ]
  // Without a series to hold it, a call that nobody has taken out of it yet would go with the next load.
  steps.unshift(() => settle(call, weeks ? { pinned: true } : { rule_date: null, pinned: true }))
  if (weeks && call) steps.push(() => settle(call, { rule_date: call.planned_on, pinned: false }))
  for (const step of steps) {
    const why = await step()
    if (why) return why
  }
  return null
}
