// How the page speaks of the weeks it covers.
import {
  ownName,
  rnLastWeekEnd,
  rnPeriodLabel,
  rnToday,
  type CheckinPeriod,
  type SheetPeriod,
} from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { usDate } from './figures.ts'
import type { page } from './state.ts'

/** What a sentence calls the span. The paper's own labels say "week ending" whatever it is. */
export const pWord = (period: CheckinPeriod): string => (period.weeks > 1 ? 'period' : 'week')

/** A sheet is theirs who has turned it in, until then whoever fills it in. */
export const nameOnSheet = ({ SHEET, ME }: Pick<typeof page, 'SHEET' | 'ME'>): string =>
  (SHEET?.submitted_at ? SHEET.submitted_name : ME && ownName(ME)) ?? ''

/** The turned-in sheet of a later week, whether that was turned in for this one, too, or not. */
export const closedBy = ({ startKnown, end, later }: SheetPeriod, week: string): string | null =>
  later ?? (startKnown && week < end ? end : null)

/** The later week that this one was turned in with. A sheet that was saved or reopened since is on none. */
export const turnedInWith = ({ PER, SHEET, WEEK }: Pick<typeof page, 'PER' | 'SHEET' | 'WEEK'>): string | null =>
  SHEET ? SHEET.claim_week : closedBy(PER!, WEEK)

/** Leads from a week that still runs to the last one that is over, where nobody has turned that in. */
export function stillOpen({ open, list }: CheckinPeriod, week: string): Markup | null {
  const last = rnLastWeekEnd()
  if (!open || week <= rnToday() || !list.includes(last)) return null
  return html`<a href="#" data-week="${last}">The week ending ${usDate(last)} is still to be turned in ›</a>`
}

/** Which period the sheet of this week covers. */
export function periodSub(period: CheckinPeriod, week: string): Markup {
  const { startKnown, weeks, open, start, end } = period
  const span = !startKnown
    ? open &&
      html` · <span class="gold">nothing has been submitted yet and no start date is set, so this is being read as a single week.</span>`
    : weeks > 1
      ? ` (${usDate(start)} – ${usDate(end)})`
      : open && ' (open — it moves to the next week end if nothing is submitted)'
  return html`${rnPeriodLabel(period)} <b>${usDate(week)}</b>${span}`
}
