// The weeks that were turned in, as this page knew them when it opened.
import { isLive, type Reading } from '../../data/index.ts'
import { RN_SHEETS, rnAddDays, rnPeriodFor, weeksOf, type CheckinPeriod } from '../../session/index.ts'

interface Close {
  territory_id: string
  week_ending: string
  submitted_at: string | null
}

export interface SheetPeriod extends CheckinPeriod {
  /** The sheet of a later week that was turned in without this one. */
  later?: string
}

/**
 * The period of a territory's sheet. A week before the first one belongs to none, and is turned in alone. A turned-in sheet keeps the days that
 * it was turned in for, whatever is reopened beneath it.
 */
export function periodOf(week: string, territory: string): SheetPeriod {
  const period = rnPeriodFor(week, territory)
  if (week < period.start) return { ...period, start: week, end: week, weeks: 1, list: [week], startKnown: false }
  const { end, start } = period
  const since = RN_SHEETS?.find(sheet => sheet.territory_id === territory && sheet.week_ending === end)?.covers_since
  // A week between them that is turned in by itself takes along what is open before it.
  if (!since || since === start || (week >= since && week < end)) return period
  return week < since
    ? { ...period, end: week, ...weeksOf(start, week), later: end }
    : { ...period, before: undefined, ...weeksOf(since, end), startKnown: since !== rnAddDays(end, -3) }
}

/** The week endings that a period hangs on: its own, and the close before it. */
export const closesOf = ({ start, list }: CheckinPeriod): string[] => [rnAddDays(start, -1), ...list]

const turnedIn = (sheets: Close[]): string =>
  sheets
    .flatMap(({ territory_id, week_ending, submitted_at }) => (submitted_at ? `${territory_id} ${week_ending}` : []))
    .sort()
    .join()

/** Whether another device has turned in or reopened one of these weeks since. */
export const hasMoved = (near: string[], sheets: Reading & { data: Close[] | null }, territory?: string): boolean =>
  isLive(sheets) &&
  turnedIn(sheets.data!.filter(({ week_ending }) => near.includes(week_ending))) !==
    turnedIn(
      (RN_SHEETS ?? []).filter(
        sheet => near.includes(sheet.week_ending) && (!territory || sheet.territory_id === territory),
      ),
    )
