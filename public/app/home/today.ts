// Works out the calls of today on one territory, from its planned calls and those that are open.
import { weekDay } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { monthDay } from '../figures.ts'

/** A call on the calendar. `sort`: its place among the calls of its day. */
export interface PlannedCall {
  account_id: string
  status: string
  planned_on: string
  sort: number | null
}
/** A call that was begun, and perhaps is finished already. */
export interface Visit {
  id: string
  account_id: string
  status: string
  visit_date: string
}
/** A document of an open call (`visit_id`). */
interface OpenCallPaper {
  visit_id: string | null
  status: string
  delivered_at: string | null
}

interface Account {
  id: string
  name: string
}

/** A line of the strip “Today”: a store, how its call stands, and the button that leads to the call. */
export interface Stop {
  account: Account
  /** How the call stands, in words, such as "in progress". If it is not begun: what of an earlier call is still open, or nothing. */
  state: string
  /** The color of `state`, as a CSS class. */
  tone: 'gold' | 'good' | ''
  /** What the button says. */
  act: 'Start' | 'Resume' | 'Open'
  /** Whether the call was planned for today and is begun. Its button is highlighted, so that the rep goes on with it. */
  main: boolean
  /** Whether an earlier call still waits for its delivery. The button then begins a new call, and leaves that one as it is. */
  isBeside?: boolean
}

/** What the strip “Today” shows. */
export interface Today {
  /** The calls planned for today, without those that were begun today and only wait for a delivery. */
  stops: Stop[]
  /** Open calls on stores that are not planned for today: the latest of each store, without those that only wait for a delivery. */
  carried: Stop[]
  /** Why `stops` is empty; null if it isn't. */
  note: string | null
}

/** The ids of calls that only wait for their delivery. They are open until the store signs for it, but the rep has nothing left to do. */
export function callsAwaitingDelivery(papers: OpenCallPaper[]): Set<string> {
  // The ids of the calls with a document that `wanted` accepts.
  const visitsOf = (wanted: (paper: OpenCallPaper) => boolean) =>
    new Set(papers.filter(wanted).flatMap(({ visit_id }) => visit_id ?? []))
  // Calls with a document that nobody has signed, and calls with one that was sent to the warehouse.
  const unsigned = visitsOf(({ status }) => status === 'draft' || status === 'issued')
  const sent = visitsOf(({ status, delivered_at }) => status === 'ordered' && !delivered_at)
  return new Set([...sent].filter(id => !unsigned.has(id)))
}

/** For example "Friday · 3 calls planned". */
export const todayHead = (today: string, stops: number): string =>
  `${weekDay(today, 'long')}${stops ? ` · ${counted(stops, 'call planned', 'calls planned')}` : ''}`

/** Works out what the strip “Today” shows. `awaitingDelivery`: the ids of calls that only wait for their delivery, and are left out. */
export function planToday(
  accounts: Account[],
  calls: PlannedCall[],
  visits: Visit[],
  awaitingDelivery: Set<string>,
  today: string,
): Today {
  const byId = new Map(accounts.map(account => [account.id, account]))
  // The latest open call of each store, by the store's id.
  const openVisits = new Map<string, Visit>()
  // The ids of stores where a call was finished today.
  const calledToday = new Set<string>()
  for (const visit of visits) {
    const other = openVisits.get(visit.account_id)
    if (visit.status !== 'open') {
      if (visit.visit_date === today) calledToday.add(visit.account_id)
    } else if (!other || visit.visit_date > other.visit_date) {
      openVisits.set(visit.account_id, visit)
    }
  }

  // Today's planned call of each store, by the store's id.
  const plannedToday = new Map<string, PlannedCall>()
  const sortOf = ({ sort }: PlannedCall) => Number(sort) || 0
  const name = ({ account_id }: PlannedCall) => byId.get(account_id)?.name ?? ''
  const inOrder = calls
    .filter(({ planned_on }) => planned_on === today)
    .sort((a, b) => sortOf(a) - sortOf(b) || name(a).localeCompare(name(b)))
  for (const call of inOrder) {
    if (byId.has(call.account_id) && !plannedToday.has(call.account_id)) plannedToday.set(call.account_id, call)
  }

  // How many of today's planned calls only wait for their delivery.
  let sentForDelivery = 0
  const stops = [...plannedToday.values()].flatMap((call): Stop[] => {
    const account = byId.get(call.account_id)!
    const visit = openVisits.get(account.id)
    const isSent = !!visit && awaitingDelivery.has(visit.id)
    // A delivery from an earlier day may be late, or the driver has forgotten to complete it. The call planned for today is due all the same.
    const isBeside = isSent && visit.visit_date < today
    if (isSent && !isBeside) {
      sentForDelivery += 1
      return []
    }
    if (visit && !isSent) {
      const since = visit.visit_date === today ? '' : ` since ${monthDay(visit.visit_date)}`
      return [{ account, state: `in progress${since}`, tone: 'gold', act: 'Resume', main: true }]
    }
    const isDone = call.status === 'done' || calledToday.has(account.id)
    const state = isBeside ? `order of ${monthDay(visit.visit_date)} not delivered yet` : ''
    return isDone
      ? [{ account, state: 'called', tone: 'good', act: 'Open', main: false, isBeside }]
      : [{ account, state, tone: '', act: 'Start', main: false, isBeside }]
  })

  const carried = [...openVisits.values()]
    .filter(({ id, account_id }) => byId.has(account_id) && !plannedToday.has(account_id) && !awaitingDelivery.has(id))
    .sort((a, b) => a.visit_date.localeCompare(b.visit_date))
    .map(({ account_id, visit_date }): Stop => {
      const state = `open since ${monthDay(visit_date)}`
      return { account: byId.get(account_id)!, state, tone: '', act: 'Resume', main: false }
    })

  return { stops, carried, note: stops.length ? null : whyNoStops(calls, sentForDelivery, today) }
}

function whyNoStops(calls: PlannedCall[], sentForDelivery: number, today: string): string {
  if (sentForDelivery === 1) return 'Nothing left today: the one call planned has been sent for delivery.'
  if (sentForDelivery) return `Nothing left today: all ${sentForDelivery} calls planned have been sent for delivery.`
  const laterCalls = calls.filter(({ planned_on, status }) => planned_on > today && status !== 'done')
  if (!laterCalls.length) return 'Nothing planned today, and nothing on the calendar ahead.'
  // The next day that has a call.
  const next = laterCalls.reduce(
    (first, { planned_on }) => (planned_on < first ? planned_on : first),
    laterCalls[0]!.planned_on,
  )
  const stores = new Set(laterCalls.filter(({ planned_on }) => planned_on === next).map(({ account_id }) => account_id))
  return `Nothing planned today. Next: ${weekDay(next)} — ${counted(stores.size, 'call')}.`
}
