// What the Calendar page knows: one territory's plan, or what stands on the calendars of them all.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnToday, type ManagerGroup, type Notice as NoticeRow, type Profile, type Territory } from '../session/index.ts'
import { device } from '../theme/index.ts'
import type { Account, Call } from './series/work.ts'
import { spanOf, sundayOf } from './view/days.ts'

export type Settings = Row<'rn_account_settings'>
export type Note = Pick<Row<'rn_calendar_notes'>, 'id' | 'day' | 'body' | 'created_by' | 'created_by_name'>
export type TimeOff = Pick<
  Row<'rn_time_off'>,
  'id' | 'territory_id' | 'requested_by' | 'from_date' | 'to_date' | 'reason' | 'status' | 'decline_reason'
>
export type Notice = NoticeRow & Pick<Row<'rn_calendar_events'>, 'created_by' | 'created_by_name'>
type Person = Pick<Row<'profiles'>, 'id' | 'name' | 'email' | 'role' | 'territory_id'>

export const page = {
  ME: null as Partial<Profile> | null,
  /** The territory that is planned; none on the organisation's calendar. */
  TERR: null as Territory | null,
  /** Every territory at once. Known before any read goes out. */
  ORG: false,
  /** The territories that this login looks after. */
  MYTERRS: [] as Territory[],

  /** The territory's stores, by name. Retired ones are off the route. */
  ACCTS: [] as Account[],
  /** The names of those whose earlier calls are still on the days. */
  RETIRED: new Map<string, string>(),
  SETTINGS: new Map<string, Settings>(),
  /** They could not be read: nobody knows how often a store is called that is not among them. */
  SETTINGS_UNREAD: false,
  LASTVISIT: new Map<string, string | null>(),
  /** Of any status, from a year ago on. */
  CALLS: [] as Call[],
  /** Why the plan is not known as a whole. Nothing on it may be changed then: `mayPlan`. */
  UNREAD: null as string | null,
  /** Why nobody can say when the stores were last called. */
  VISITS_UNREAD: null as string | null,

  NOTES: [] as Note[],
  TIMEOFF: [] as TimeOff[],
  EVENTS: [] as Notice[],
  /** What of this could not be read anew, and why. What was known before still stands there. */
  MISSING: new Map<string, string>(),

  ORG_TERRS: [] as Territory[],
  ORG_PEOPLE: new Map<string, Person>(),
  ORG_GROUPS: [] as ManagerGroup[],
  /** The territories that a sales manager oversees, however many more there are to see. */
  ORG_OWN: [] as string[],

  /** Incentives paid, by store and week ending (`placeOf`), for the weeks that `SPIFFWEEKS` names. */
  SPIFFW: new Map<string, number>(),
  SPIFFWEEKS: '',

  SPAN: spanOf(device.read('rnSpan')),
  /** Changed by `focusOn` alone. */
  FOCUS: rnToday(),
  WEEK: sundayOf(rnToday()),
  SHOW_WEEKEND: device.read('rnWeekend') === '1',
  /** The day that is highlighted. */
  SEL: null as string | null,

  POOL_SORT: device.read('rnPoolSort') === 'az' ? 'az' : 'last',
  /** The pool lists the stores that were taken out of it. */
  SHOW_HIDDEN: false,

  /** Days are being picked, so that their calls can be moved. */
  PICKING: false,
  PICKED: new Set<string>(),
}

/** `view`: anything that the page draws from. `drawn`: days and cards stand anew, without what was bound to them. */
export const { changed, whenChanged } = changes<'view' | 'drawn'>()

let inHand: Promise<void> | null = null

/** A card is in somebody's hand: until it is let go, by the answer, nothing is drawn away from under it. */
export function takeInHand(): () => void {
  let done = () => {}
  inHand = new Promise(resolve => {
    done = resolve
  })
  return () => {
    inHand = null
    done()
  }
}

/** Draws the page from memory, at once. */
export const render = (): Promise<void> => (inHand ? inHand.then(render) : changed('view'))

export function focusOn(day: string): void {
  page.FOCUS = day
  page.WEEK = sundayOf(day)
}

export const accountWith = (id: string): Account | undefined => page.ACCTS.find(account => account.id === id)

/** Earlier calls stay behind when a store moves to another territory. */
export const nameOf = (id: string): string => accountWith(id)?.name ?? page.RETIRED.get(id) ?? '(gone)'

/** Weeks between two calls; 0 without a frequency. */
export const frequencyOf = (id: string): number => page.SETTINGS.get(id)?.call_frequency_weeks ?? 0
