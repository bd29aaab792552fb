// The week ending whose payouts show.
import { weekBox } from '../page/index.ts'
import { rnAddDays, rnPayWeek } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { load } from './load.ts'

let showWeek: (week: string) => Promise<void>

export function wireWeek(): void {
  showWeek = weekBox($('weekBar'), $('sub'), { load, step: (week, by) => rnAddDays(week, 7 * by) })
}

export const showFirstWeek = (): Promise<void> => showWeek(rnPayWeek())
