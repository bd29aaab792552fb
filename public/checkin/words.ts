// How the page names the week or the period that a check-in sheet covers, and the person who turns it in.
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

/** What a sentence calls the time that a sheet covers: "week", or "period" if it is several weeks. */
export const pWord = (period: CheckinPeriod): string => (period.weeks > 1 ? 'period' : 'week')

/** The name on the sheet: of the person who has turned it in, or until then of the one who fills it in. */
export const nameOnSheet = ({ SHEET, ME }: Pick<typeof page, 'SHEET' | 'ME'>): string =>
  (SHEET?.submitted_at ? SHEET.submitted_name : ME && ownName(ME)) ?? ''

/** The week ending of a later sheet that is turned in already, whether or not that sheet covers this week, too. Null if there is none. */
export const closedBy = ({ startKnown, end, later }: SheetPeriod, week: string): string | null =>
  later ?? (startKnown && week < end ? end : null)

/**
 * The later week whose sheet was turned in for this week, too. Null if there is none, or if this week's own sheet was saved or reopened after the
 * later one was turned in.
 */
export const turnedInWith = ({ PER, SHEET, WEEK }: Pick<typeof page, 'PER' | 'SHEET' | 'WEEK'>): string | null =>
  SHEET ? SHEET.claim_week : closedBy(PER!, WEEK)

/** For the sheet of a running week: a link to the last week that is over, if that is still to be turned in. */
export function openWeekLink({ open, list }: CheckinPeriod, week: string): Markup | null {
  const last = rnLastWeekEnd()
  if (!open || week <= rnToday() || !list.includes(last)) return null
  return html`<a href="#" data-week="${last}">The week ending ${usDate(last)} is still to be turned in ›</a>`
}

/** Which period the sheet of this week covers. */
export function periodSub(period: CheckinPeriod, week: string): Markup {
  // `open`: whether the sheet still has to be turned in. If so, `startKnown` is false only before the first period. `weeks`: how many weeks it has.
  const { startKnown, weeks, open, start, end } = period
  const span = !startKnown
    ? open &&
      html` · <span class="gold">the first period begins after this week, so this is being read as a single week.</span>`
    : weeks > 1
      ? ` (${usDate(start)} – ${usDate(end)})`
      : open && ' (open — it moves to the next week end if nothing is submitted)'
  return html`${rnPeriodLabel(period)} <b>${usDate(week)}</b>${span}`
}
