// Saves how often a store is called, and changes its planned calls to match. Calls that are still missing are added when the plan is next read.
import { isLive, NO_SIGNAL } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { CHANGED_WORDS } from '../change.ts'
import { withFrequency } from '../series/follow.ts'
import { callsOf, changeSeries } from '../series/move.ts'
import type { Call } from '../series/plan-changes.ts'
import { page } from '../state.ts'

/** Reads whether the store has this frequency, and its series runs from `day`. If `day` is null, the series may run from any day. */
async function isOnFile(account: string, weeks: number | null, day: string | null): Promise<boolean> {
  const answer = await client
    .from('rn_account_settings')
    .select('call_frequency_weeks, call_anchor')
    .eq('account_id', account)
    .maybeSingle()
  return isLive(answer) && answer.data?.call_frequency_weeks === weeks && (!day || answer.data.call_anchor === day)
}

/**
 * Saves a store's call frequency; `weeks` null takes it away. The new frequency runs from `pressed`, the call on whose card it was chosen, or else
 * from the same day as the old one. Answers why it was not saved; null when it was.
 */
export async function writeFrequency(account: string, weeks: number | null, pressed?: Call): Promise<string | null> {
  const own = callsOf(account)
  // The plan may have been read again since the dialog was opened. The call has to be there still, on the day that the dialog names.
  const call = own.find(({ id, planned_on }) => id === pressed?.id && planned_on === pressed.planned_on)
  if (pressed && !call) return CHANGED_WORDS
  /** The store's planned calls, as they are to be after the save. */
  const calls = call ? withFrequency(own, page.SETTINGS.get(account), call, weeks, rnToday()) : own
  const day = (weeks && call?.planned_on) || null
  const answer = await changeSeries(account, weeks, day, calls)
  if (!answer.status) return (await isOnFile(account, weeks, day)) ? null : NO_SIGNAL
  return answer.error || answer.data?.length ? refusal(answer) : CHANGED_WORDS
}
