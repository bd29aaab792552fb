// Pay periods: each runs from the day after one turned-in check-in sheet to the week ending of the next.
import { rnFetchAll, type Client } from '../../data/index.ts'
import { rnAddDays, rnDayAfter, rnIsRealDate, rnSnapWeekEnd } from './dates.ts'

/** A territory's check-in sheet. `submitted_at`: when it was turned in; null since it was reopened. */
interface SubmittedSheet {
  territory_id: string
  /** The last day of the sheet, which may cover several weeks. */
  week_ending: string
  submitted_at: string | null
  /** The id of the person who turned the sheet in. */
  submitted_by: string | null
  /** The first day that the sheet was turned in for. */
  covers_since: string | null
  /** The later week whose sheet has claimed what stands on this one, or null. */
  claim_week: string | null
}

/** A pay period: the weeks of one check-in sheet. */
export interface CheckinPeriod {
  /** The week ending that closes the period. While the period is open, this is the week ending that was asked about. */
  end: string
  /** The period's first day. */
  start: string
  /** How many weeks the period has. */
  weeks: number
  /** The week endings that the period covers, oldest first. */
  list: string[]
  /** Whether the period's check-in sheet still has to be turned in. */
  open: boolean
  /** Whether it is known on which day the period began. If not, all of its first week counts. */
  startKnown: boolean
  /** The week ending of the sheet that was turned in before this period. */
  before?: string | undefined
}

/** The distributor's check-in sheets that are turned in; null until they were first read. */
export let RN_SHEETS: SubmittedSheet[] | null = null
/** The day on which the first pay period began, if it is the same for all territories; otherwise null. */
export let RN_PERIODS_BEGAN: string | null = null
/** By territory, the day on which its first pay period began. It counts only if the distributor has set no common day. */
let periodStarts = new Map<string, string>()
/** Check-in sheets that were turned in and reopened. Once turned in again, each covers the same days as before. */
let reopened: SubmittedSheet[] = []
/** Why the check-in sheets could not be read; null if they were. Without them every pay period looks open, so none may be closed then. */
export let RN_SHEETS_ERROR: string | null = null

/** Reads the check-in sheets and the days on which pay periods began. Answers the sheets that are turned in. */
export async function rnLoadPeriods(
  client: Client | null | undefined,
  distributorId: string | null | undefined,
): Promise<SubmittedSheet[]> {
  if (!client || !distributorId) return RN_SHEETS ?? []
  const [sheetsAnswer, settingsAnswer, territoriesAnswer] = await Promise.all([
    rnFetchAll(
      () =>
        client
          .from('rn_week_checkins')
          .select('territory_id, week_ending, claim_week, submitted_at, submitted_by, covers_since')
          .eq('distributor_id', distributorId)
          .not('covers_since', 'is', null),
      // Not by id: the sheets of some years fill several pages, and pages by id are read one after another.
      ['territory_id', 'week_ending'],
    ),
    client
      .from('rn_distributor_settings')
      .select('periods_began_on')
      .eq('distributor_id', distributorId)
      .maybeSingle()
      .then(
        answer => answer,
        (cause: unknown) => ({ data: null, error: { message: String(cause) } }),
      ),
    rnFetchAll(() => client.from('territories').select('id, periods_began_on').eq('distributor_id', distributorId)),
  ])
  RN_SHEETS = sheetsAnswer.error ? [] : sheetsAnswer.data.filter(({ submitted_at }) => submitted_at)
  reopened = sheetsAnswer.data.filter(({ submitted_at }) => !submitted_at)
  // All three reads are needed: without the day on which the periods began, for instance, the first period would be only a week long.
  RN_SHEETS_ERROR = (sheetsAnswer.error ?? settingsAnswer.error ?? territoriesAnswer.error)?.message ?? null
  RN_PERIODS_BEGAN = settingsAnswer.data?.periods_began_on ?? null
  periodStarts = new Map(territoriesAnswer.data.map(({ id, periods_began_on }) => [id, periods_began_on!]))
  return RN_SHEETS
}

/** The week endings of the sheets that were turned in, in one territory or in all. */
const turnedInDays = (territoryId?: string | null): string[] =>
  [
    ...new Set(
      (RN_SHEETS ?? [])
        .filter(sheet => !territoryId || sheet.territory_id === territoryId)
        .map(sheet => sheet.week_ending),
    ),
  ].sort()

/**
 * The sheets of a territory that were reopened below a later one that stays turned in. What they claim is on no other sheet, so they have to be
 * turned in again.
 */
export const sheetsToTurnInAgain = (territoryId: string): SubmittedSheet[] =>
  reopened.filter(
    ({ territory_id, week_ending, claim_week }) =>
      territory_id === territoryId && !claim_week && turnedInDays(territoryId).some(day => day > week_ending),
  )

/**
 * The day on which the first pay period began. The distributor may have set one day for all territories; otherwise each territory has its own.
 * Without `territoryId`, the earliest of these counts.
 */
const firstDayOf = (territoryId?: string | null): string | undefined =>
  RN_PERIODS_BEGAN ?? (territoryId ? periodStarts.get(territoryId) : [...periodStarts.values()].sort()[0])

/** The pay period that a week belongs to. Without `territoryId`, a period ends wherever any territory has turned in a sheet. */
export function rnPeriodFor(weekEnding: string, territoryId?: string | null): CheckinPeriod {
  /** This week alone, for a period whose first day is not known. */
  const oneWeek = { start: weekEnding, weeks: 1, list: [weekEnding], startKnown: false }
  // An address may hold something that is no date, and counting the weeks before that would never end.
  if (!rnIsRealDate(weekEnding)) return { end: weekEnding, open: true, ...oneWeek }
  /** The last days of the sheets that were turned in, the earliest first. */
  const turnedIn = turnedInDays(territoryId)
  /** The end of the sheet with which the week was turned in; undefined while the week is open. */
  const closingDay = turnedIn.find(day => day >= weekEnding)
  const end = closingDay ?? weekEnding
  const open = !closingDay
  /** The week ending of the last sheet that was turned in before this period. */
  const before = turnedIn.findLast(day => day < end)
  const start = before ? rnDayAfter(before) : firstDayOf(territoryId)
  if (!start || start > end) return { end, open, ...oneWeek }
  return { end, open, startKnown: true, before, ...weeksOf(start, end) }
}

/** The week endings from a period's first day to its end. */
function weeksOf(start: string, end: string): Pick<CheckinPeriod, 'start' | 'weeks' | 'list'> {
  const list: string[] = []
  for (let day = end; day >= start; day = rnAddDays(day, -7)) list.unshift(day)
  return { start, weeks: list.length, list }
}

export interface SheetPeriod extends CheckinPeriod {
  /** If a later sheet was turned in without the week that was asked about: that sheet's week ending. */
  later?: string
}

/**
 * The pay period that a week belongs to. If its check-in sheet was turned in, the period has the days that the sheet was turned in for; otherwise it
 * begins after the last sheet that was turned in.
 */
function periodAsTurnedIn(week: string, territory: string): SheetPeriod {
  const period = rnPeriodFor(week, territory)
  if (week < period.start) return { ...period, start: week, end: week, weeks: 1, list: [week], startKnown: false }
  const { end, start } = period
  /** The first day that the period's sheet was turned in for. */
  const since = RN_SHEETS?.find(sheet => sheet.territory_id === territory && sheet.week_ending === end)?.covers_since
  // A week between `since` and `end` can be turned in by itself, and takes along the open weeks before it.
  if (!since || since === start || (week >= since && week < end)) return period
  return week < since
    ? { ...period, end: week, ...weeksOf(start, week), later: end }
    : { ...period, before: undefined, ...weeksOf(since, end), startKnown: since !== rnAddDays(end, -3) }
}

/**
 * The pay period that a territory's check-in sheet covers. A week before the first period belongs to none, and is turned in alone. A turned-in sheet
 * keeps its days, also when an earlier sheet is reopened. A reopened sheet covers all its days again, even if weeks among them were turned in by
 * themselves: the sheets of those weeks don't have what counts on the reopened one.
 */
export function periodOf(week: string, territory: string): SheetPeriod {
  const period = periodAsTurnedIn(week, territory)
  const { start, end, startKnown } = period
  const isTurnedIn = RN_SHEETS?.some(sheet => sheet.territory_id === territory && sheet.week_ending === week)
  /** The first day of the earliest reopened sheet in this period; undefined if there is none. */
  const [since] = reopened
    .filter(sheet => sheet.territory_id === territory && sheet.week_ending >= start && sheet.week_ending <= week)
    .map(({ covers_since }) => covers_since!)
    .sort()
  if (!startKnown || isTurnedIn || !since || since >= start) return period
  return { ...period, before: turnedInDays(territory).findLast(day => day < since), ...weeksOf(since, end) }
}

/**
 * The week ending before `date` (`dir` is below 0) or after it: the nearest one for which any territory has turned in a sheet. If there is none, a
 * week further, on the weekday that closes weeks now.
 */
export function rnPeriodStep(date: string, dir: number): string {
  const turnedIn = turnedInDays()
  return (
    (dir < 0 ? turnedIn.findLast(day => day < date) : turnedIn.find(day => day > date)) ??
    rnSnapWeekEnd(rnAddDays(date, dir < 0 ? -7 : 7))
  )
}

/** The words before a period's end date. */
export function rnPeriodLabel(period?: CheckinPeriod | null): string {
  if (!period) return 'Week ending'
  const words = period.weeks === 1 ? 'week ending' : `${period.weeks} weeks ending`
  if (period.open) return `Open — ${words}`
  return period.weeks === 1 ? 'Week ending' : words
}
