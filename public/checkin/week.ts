// The week ending that the page shows: typed, or reached by the arrows. These lead to the nearest week that any territory has turned in or, if there
// is none, one week further.
import { tell, weekBox } from '../page/index.ts'
import { rnCheckinWeek, rnPeriodStep, takeLinkedWeek } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { unsavedWeek } from './cover/unsaved.ts'
import { load } from './load.ts'
import { mayShowWeek } from './save/leave.ts'
import { page } from './state.ts'

/** Shows a week, unless the person stays to save what they have typed. */
export let showWeek: (week: string) => Promise<void>

export function wireWeek(): void {
  showWeek = weekBox($('weekBar'), $('sub'), {
    load: week => {
      if (week !== page.WEEK) for (const line of ['saveMsg', 'roaMsg']) tell(line, '')
      return load(week)
    },
    step: rnPeriodStep,
    mayLeave: mayShowWeek,
  })
}

/** Shows the week that the page opens with: the one in which something is typed and not saved, or else that of the link, or else the current one. */
export const showFirstWeek = (): Promise<void> => showWeek(unsavedWeek() ?? takeLinkedWeek() ?? rnCheckinWeek())
