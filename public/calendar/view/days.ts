// Which days the calendar shows, and how they are laid out.
import { RN_DAYS, rnAddDays, rnIsoOf, rnMidday, rnPayWeek } from '../../session/index.ts'
import { dowOf, shortDay, weekdayOf } from '../words.ts'

/** How much shows at once: a day, one, two or four weeks, a month. */
const SPANS = ['day', '1', '2', '4', 'month'] as const
type Span = (typeof SPANS)[number]

export interface View {
  /** How much shows at once: a day, some weeks, or a month. */
  SPAN: Span
  /** The day that is shown. In a view of weeks or of a month: a day in its first week, or in the month. */
  FOCUS: string
  SHOW_WEEKEND: boolean
}

export const spanOf = (value: string | null): Span => SPANS.find(span => span === value) ?? '1'

export const sundayOf = (day: string): string => rnAddDays(day, -dowOf(day))

const monthOf = (day: string) => day.slice(0, 7)

/** The first day of this day's month, or of the month that comes `monthsLater` months later. */
function monthStart(day: string, monthsLater = 0): string {
  const date = rnMidday(day)
  return rnIsoOf(new Date(date.getFullYear(), date.getMonth() + monthsLater, 1, 12))
}

/** Every day of the view, hidden weekends too. */
export function viewDays({ SPAN, FOCUS }: View): string[] {
  if (SPAN === 'day') return [FOCUS]
  const isMonth = SPAN === 'month'
  const first = sundayOf(isMonth ? monthStart(FOCUS) : FOCUS)
  // A month is filled up to whole weeks.
  const end = isMonth ? monthStart(FOCUS, 1) : rnAddDays(first, Number(SPAN) * 7)
  const days = []
  for (let day = first; day < end || dowOf(day); day = rnAddDays(day, 1)) days.push(day)
  return days
}

export const isWeekend = (day: string): boolean => dowOf(day) % 6 === 0

/** The days that are drawn. */
export const shownDays = (view: View): string[] =>
  viewDays(view).filter(day => view.SHOW_WEEKEND || view.SPAN === 'day' || !isWeekend(day))

export function viewLabel({ SPAN, FOCUS }: View, days: string[]): string {
  if (SPAN === 'day') return `${weekdayOf(FOCUS)}, ${shortDay(FOCUS)}`
  if (SPAN === 'month') return rnMidday(FOCUS).toLocaleDateString('en-US', { month: 'long', year: 'numeric' })
  const range = `${shortDay(days[0]!)} — ${shortDay(days.at(-1)!)}`
  return SPAN === '1' ? `Week of ${range}` : `${range}, ${SPAN} weeks`
}

/** In how many columns the days are drawn. */
export const viewCols = ({ SPAN, SHOW_WEEKEND }: View): number =>
  SPAN === 'day' ? 1 : SHOW_WEEKEND ? RN_DAYS.length : 5

/** How high a day's box is at least, in pixels, by how much shows at once. */
const minHeights: Record<Span, number> = { day: 320, 1: 190, 2: 150, 4: 116, month: 116 }
/** How high a day's box is at least, in pixels. */
export const dayMin = ({ SPAN }: View): number => minHeights[SPAN]

/** False for the days of other months that fill up the weeks of a month. In any other view, all days count. */
export const inMonth = ({ SPAN, FOCUS }: View, day: string): boolean =>
  SPAN !== 'month' || monthOf(day) === monthOf(FOCUS)

/** The day to show (`FOCUS`) after a press on one of the two arrows. A view of several weeks moves by a single week, too. */
export function nextFocus({ SPAN, FOCUS }: View, direction: 1 | -1): string {
  if (SPAN === 'month') return monthStart(FOCUS, direction)
  return rnAddDays(FOCUS, SPAN === 'day' ? direction : 7 * direction)
}

/**
 * The ends of all payout weeks that have days in the view. Payout weeks end on the weekday that the distributor has set, the calendar's weeks on
 * Saturday.
 */
export const weekEndsInView = (view: View): string[] => [...new Set(viewDays(view).map(day => rnPayWeek(day)))].sort()
