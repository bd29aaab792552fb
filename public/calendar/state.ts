// What the Calendar page knows: one territory's plan, or the notices and time off of all territories.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnToday, type ManagerGroup, type Notice as NoticeRow, type Profile, type Territory } from '../session/index.ts'
import { device } from '../theme/index.ts'
import type { Account, Call } from './series/plan-changes.ts'
import { spanOf, sundayOf } from './view/days.ts'

/** A store's settings. They also say how often the store is called, and from which day its series runs. */
export type Settings = Row<'rn_account_settings'>
export type Note = Pick<Row<'rn_calendar_notes'>, 'id' | 'day' | 'body' | 'created_by' | 'created_by_name'>
/** A request for days off, and what was decided. */
export type TimeOff = Pick<
  Row<'rn_time_off'>,
  'id' | 'territory_id' | 'requested_by' | 'from_date' | 'to_date' | 'reason' | 'status' | 'decline_reason'
>
/** A notice that the distributor puts on the reps' calendars. */
export type Notice = NoticeRow & Pick<Row<'rn_calendar_events'>, 'created_by' | 'created_by_name'>
type Person = Pick<Row<'profiles'>, 'id' | 'name' | 'email' | 'role' | 'territory_id'>

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The territory whose calendar is shown; null on the calendar of all territories. */
  TERR: null as Territory | null,
  /** Whether this is the calendar of all territories. Known before anything is read. */
  ORG: false,
  /** The territories that this login looks after. */
  MYTERRS: [] as Territory[],

  /** Whether the stores and their calls have been read. Before that, an empty page doesn't mean that there are none. */
  KNOWN: false,
  /** The territory's stores, sorted by name, without the retired ones. */
  ACCTS: [] as Account[],
  /** The names of retired stores that still have calls on the calendar, by id. */
  RETIRED: new Map<string, string>(),
  /** The settings of each store, by the store's id. */
  SETTINGS: new Map<string, Settings>(),
  /** Whether the settings could not be read. A store that is missing in `SETTINGS` may then have a call frequency all the same. */
  SETTINGS_UNREAD: false,
  /** The day of each store's last call, by the store's id. */
  LASTVISIT: new Map<string, string | null>(),
  /** Planned calls of any status, from a year ago on. */
  CALLS: [] as Call[],
  /** Why the plan could not be read as a whole. Until it can, nothing on it may be changed (`mayPlan`). */
  UNREAD: null as string | null,
  /** Why the days of the stores' last calls could not be read. */
  VISITS_UNREAD: null as string | null,

  /** The notes that people have left on days of this territory. */
  NOTES: [] as Note[],
  /** The requests for days off, also those that nobody has decided yet. */
  TIMEOFF: [] as TimeOff[],
  /** The notices that the distributor has put on the calendar. */
  EVENTS: [] as Notice[],
  /** What could not be read, in words ("the notes"), with the reason. The page keeps what it read of that before. */
  MISSING: new Map<string, string>(),

  /** The territories, on the calendar of all territories. Empty on the calendar of a single one. */
  ORG_TERRS: [] as Territory[],
  /** The distributor's people, by id. Only read for the calendar of all territories. */
  ORG_PEOPLE: new Map<string, Person>(),
  /** The territories of each sales manager: a notice can be for all of them. */
  ORG_GROUPS: [] as ManagerGroup[],
  /** The ids of the territories that the signed-in person oversees as a sales manager. The calendar may show others, too. */
  ORG_OWN: [] as string[],

  /** Incentives paid, by store and week ending (`storeDayKey`), for the weeks that `SPIFFWEEKS` names. */
  SPIFFW: new Map<string, number>(),
  /** The payout weeks whose incentives were read into `SPIFFW`: their last days, as one text. */
  SPIFFWEEKS: '',

  /** How much shows at once: a day, some weeks, or a month. */
  SPAN: spanOf(device.read('rnSpan')),
  /** A day of the week or month on the screen. Only `focusOn` sets it, together with `WEEK`. */
  FOCUS: rnToday(),
  /** The Sunday on or before `FOCUS`, which is a day on the screen. */
  WEEK: sundayOf(rnToday()),
  SHOW_WEEKEND: device.read('rnWeekend') === '1',
  /** The day that is highlighted. */
  SEL: null as string | null,

  /** How the list of stores beside the days (the pool) is sorted. `az`: by name. `last`: by the day of the last call. */
  POOL_SORT: device.read('rnPoolSort') === 'az' ? 'az' : 'last',
  /** Whether the list of stores beside the days (the pool) shows the hidden ones, instead of the others. */
  SHOW_HIDDEN: false,

  /** Whether somebody is picking days, to move their calls. */
  PICKING: false,
  /** The days that were picked, to move their calls. */
  PICKED: new Set<string>(),
}

/** The page's events. `view`: something has changed that the page draws. `drawn`: the days and their cards were drawn, and are new elements. */
export const { changed, whenChanged } = changes<'view' | 'drawn'>()

/** Ends when the press on the calendar is over; null if there is none. */
let pressUnderWay: Promise<void> | null = null

/**
 * Holds back all drawing while a press on the calendar lasts: the card under the finger would be replaced. Answers a function that lets the page draw
 * again.
 */
export function holdDrawing(): () => void {
  let done = () => {}
  pressUnderWay = new Promise(resolve => {
    done = resolve
  })
  return () => {
    pressUnderWay = null
    done()
  }
}

/** Draws the page from what it knows: at once, or after a press that is under way (`holdDrawing`). */
export const render = (): Promise<void> => (pressUnderWay ? pressUnderWay.then(render) : changed('view'))

/** Chooses the day, the week or the month that shows. It draws nothing. */
export function focusOn(day: string): void {
  page.FOCUS = day
  page.WEEK = sundayOf(day)
}

export const accountWith = (id: string): Account | undefined => page.ACCTS.find(account => account.id === id)

/** A store's name. A store that has moved to another territory leaves its earlier calls here, and reads "(gone)". */
export const nameOf = (id: string): string => accountWith(id)?.name ?? page.RETIRED.get(id) ?? '(gone)'

/** Weeks between two calls; 0 without a frequency. */
export const frequencyOf = (id: string): number => page.SETTINGS.get(id)?.call_frequency_weeks ?? 0
