// A store's frequency, and what it makes of the calls that are planned already. The next load writes the others.
import { client, refusal } from '../../page/index.ts'
import { clearSeries } from '../series/anchor.ts'
import { isAnchored } from '../series/dates.ts'
import type { Account, Call } from '../series/work.ts'
import { page } from '../state.ts'
import { dowOf } from '../words.ts'

const now = () => new Date().toISOString()

/** The pressed call begins the series, or stays behind as one of its own. */
const settle = ({ id, planned_on }: Call, repeats: boolean) =>
  client
    .from('rn_planned_calls')
    .update({ rule_date: repeats ? planned_on : null, pinned: !repeats, updated_at: now() })
    .eq('id', id)
    .eq('planned_on', planned_on)
    .eq('status', 'planned')
    .select('id')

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
  const own = async () => (call ? refusal(await settle(call, !!weeks), 0) : null)
  // Without a series to hold it, a call that nobody has taken out of it yet would go with the next load.
  steps.splice(weeks ? 2 : 0, 0, own)
  for (const step of steps) {
    const why = await step()
    if (why) return why
  }
  return null
}
