// Whether a year's quotas, or the weeks of a workbook, were saved.
import { whyNot } from '../../data/index.ts'
import { refusal } from '../../page/index.ts'
import { quotas } from './state.ts'
import { loadTerritory } from './territory.ts'

/**
 * Why a write failed, or may have failed; null when it has worked. After a failure the year on the page is read again, because it may have changed
 * meanwhile.
 */
export function whyNotSaved(answer: Parameters<typeof refusal>[0] & { status: number }, rows = 1): string | null {
  const problem = refusal(answer, rows)
  const shown = quotas.PLAN?.fiscal_year ?? null
  if (problem !== null && answer.status) void loadTerritory(shown)
  else if (problem !== null) loadTerritory.later(shown)
  return problem && whyNot('', problem)
}
