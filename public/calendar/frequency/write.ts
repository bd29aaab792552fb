// Saves how often a store is called, and changes its planned calls to match. Calls that are still missing are added when the plan is next read.
import { refusal } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { CHANGED_WORDS } from '../change.ts'
import { withFrequency } from '../series/follow.ts'
import { callsOf, changeSeries } from '../series/move.ts'
import type { Call } from '../series/plan-changes.ts'
import { page } from '../state.ts'

/**
 * Saves a store's call frequency; `weeks` null takes it away. The new frequency runs from `pressed`, the call on whose card it was chosen, or else
 * from the same day as the old one. Answers why it was not saved; null when it was.
 */
export async function writeFrequency(account: string, weeks: number | null, pressed?: Call): Promise<string | null> {
  const own = callsOf(account)
  /** The store's planned calls, as they are to be after the save. */
  const calls = pressed ? withFrequency(own, page.SETTINGS.get(account), pressed, weeks, rnToday()) : own
  const answer = await changeSeries(account, weeks, (weeks && pressed?.planned_on) || null, calls)
  return answer.error || answer.data?.length ? refusal(answer) : CHANGED_WORDS
}
