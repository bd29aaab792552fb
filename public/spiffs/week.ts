// The date box for the week whose payouts show.
import { weekBox } from '../page/index.ts'
import { rnAddDays, rnPayWeek } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { load } from './load.ts'
import { page } from './state.ts'

/** Puts a week into the date box, and reads its payouts. */
let showWeek: (week: string) => Promise<void>

export function wireWeek(): void {
  showWeek = weekBox($('weekBar'), $('sub'), { load, step: (week, by) => rnAddDays(week, 7 * by) })
  // The week is read again when the person comes back to this tab: payouts may have been corrected in another one, and what is copied here gets paid.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && page.WEEK && $('payouts').ariaBusy !== 'true') void load(page.WEEK)
  })
}

export const showFirstWeek = (): Promise<void> => showWeek(rnPayWeek())
