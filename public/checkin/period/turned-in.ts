// Finds out whether another device has turned in or reopened a sheet since this page has read which weeks are turned in.
import { isLive, type ReadResult } from '../../data/index.ts'
import { RN_SHEETS, rnAddDays, type CheckinPeriod } from '../../session/index.ts'

/** A territory's sheet for a week. `submitted_at`: when it was turned in; null while it is open. */
interface SheetState {
  territory_id: string
  week_ending: string
  submitted_at: string | null
}

/** The week endings that a period depends on: those that it covers, and the day before it begins. */
export const weeksAround = ({ start, list }: CheckinPeriod): string[] => [rnAddDays(start, -1), ...list]

/** The sheets that are turned in, as one text to be compared. */
const turnedIn = (sheets: SheetState[]): string =>
  sheets
    .flatMap(({ territory_id, week_ending, submitted_at }) => (submitted_at ? `${territory_id} ${week_ending}` : []))
    .sort()
    .join()

/** Whether another device has turned in or reopened one of the weeks `near` since this page read them into `RN_SHEETS`. */
export const hasChangedSince = (
  near: string[],
  sheets: ReadResult & { data: SheetState[] | null },
  territory?: string,
): boolean =>
  isLive(sheets) &&
  turnedIn(sheets.data!.filter(({ week_ending }) => near.includes(week_ending))) !==
    turnedIn(
      (RN_SHEETS ?? []).filter(
        sheet => near.includes(sheet.week_ending) && (!territory || sheet.territory_id === territory),
      ),
    )
