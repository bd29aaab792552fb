// The date box for the week whose payouts show.
import { weekBox } from '../page/index.ts'
import { rnAddDays, rnPayWeek, takeLinkedWeek } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { load } from './load.ts'
import { page } from './state.ts'

/** Puts a week into the date box, and reads its payouts. */
let showWeek: (week: string) => Promise<void>

/**
 * Reads a week. The browser's history keeps which one, because the page may be loaded anew: by Back, while somebody corrects one store after the other,
 * or when it was open overnight.
 */
function loadAndNote(week: string): Promise<void> {
  history.replaceState({ ...(history.state as object | null), week, present: rnPayWeek() }, '')
  return load(week)
}

/** The week that this page showed before a Back or a reload; undefined if the present week has changed since. */
function weekLeft(): string | undefined {
  const { week, present } = (history.state ?? {}) as { week?: string; present?: string }
  return present === rnPayWeek() ? week : undefined
}

export function wireWeek(): void {
  showWeek = weekBox($('weekBar'), $('sub'), { load: loadAndNote, step: (week, by) => rnAddDays(week, 7 * by) })
  // The week is read again when the person comes back to this tab: payouts may have been corrected in another one, and what is copied here gets paid.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && page.WEEK && $('payouts').ariaBusy !== 'true') void load(page.WEEK)
  })
}

export const showFirstWeek = (): Promise<void> => showWeek(takeLinkedWeek() ?? weekLeft() ?? rnPayWeek())
