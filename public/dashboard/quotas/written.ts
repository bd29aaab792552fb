// What became of a year's quotas or of a workbook that were sent.
import { refusal, whyFailed } from '../../page/index.ts'
import { quotas } from './state.ts'
import { loadTerritory } from './territory.ts'

/** Why a write did not happen, or may have: each can be sent again. What shows is read again behind it, since something else may stand by now. */
export function failure(answer: Parameters<typeof refusal>[0] & { status: number }, rows = 1): string | null {
  const problem = answer.error ? whyFailed(answer) : refusal(answer, rows)
  const shown = quotas.PLAN?.fiscal_year ?? null
  if (problem !== null && answer.status) void loadTerritory(shown)
  else if (problem !== null) loadTerritory.later(shown)
  return problem
}
