// Works out the calls of today on one territory, from its planned calls and those that are open.
import { weekDay } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { monthDay } from '../figures.ts'

export interface PlannedCall {
  account_id: string
  status: string
  planned_on: string
  sort: number | null
}
export interface Visit {
  id: string
  account_id: string
  status: string
  visit_date: string
}
interface SentPaper {
  visit_id: string | null
  status: string
  delivered_at: string | null
}

interface Account {
  id: string
  name: string
}

export interface Stop {
  account: Account
  state: string
  tone: 'gold' | 'good' | ''
  act: 'Start' | 'Resume' | 'Open'
  /** Whether the call was planned for today and is begun. Its button is highlighted, so that the rep goes on with it. */
  main: boolean
}

export interface Today {
  stops: Stop[]
  /** Open calls on stores that are not planned for today. */
  carried: Stop[]
  /** Why `stops` is empty; null if it isn't. */
  note: string | null
}

/** The ids of calls that only wait for their delivery. They are open until the store signs for it, but the rep has nothing left to do. */
export function withWarehouse(papers: SentPaper[]): Set<string> {
  const visitsOf = (wanted: (paper: SentPaper) => boolean) =>
    new Set(papers.filter(wanted).flatMap(({ visit_id }) => visit_id ?? []))
  const unsigned = visitsOf(({ status }) => status === 'draft' || status === 'issued')
  const sent = visitsOf(({ status, delivered_at }) => status === 'ordered' && !delivered_at)
  return new Set([...sent].filter(id => !unsigned.has(id)))
}

export const todayHead = (today: string, stops: number): string =>
  `${weekDay(today, 'long')}${stops ? ` · ${counted(stops, 'call planned', 'calls planned')}` : ''}`

export function planToday(
  accounts: Account[],
  calls: PlannedCall[],
  visits: Visit[],
  away: Set<string>,
  today: string,
): Today {
  const byId = new Map(accounts.map(account => [account.id, account]))
  const open = new Map<string, Visit>()
  const called = new Set<string>()
  for (const visit of visits) {
    const known = open.get(visit.account_id)
    if (visit.status !== 'open') {
      if (visit.visit_date === today) called.add(visit.account_id)
    } else if (!known || visit.visit_date > known.visit_date) {
      open.set(visit.account_id, visit)
    }
  }

  const plan = new Map<string, PlannedCall>()
  const sortOf = ({ sort }: PlannedCall) => Number(sort) || 0
  const name = ({ account_id }: PlannedCall) => byId.get(account_id)?.name ?? ''
  const inOrder = calls
    .filter(({ planned_on }) => planned_on === today)
    .sort((a, b) => sortOf(a) - sortOf(b) || name(a).localeCompare(name(b)))
  for (const call of inOrder) {
    if (byId.has(call.account_id) && !plan.has(call.account_id)) plan.set(call.account_id, call)
  }

  let sent = 0
  const stops = [...plan.values()].flatMap((call): Stop[] => {
    const account = byId.get(call.account_id)!
    const visit = open.get(account.id)
    if (visit && away.has(visit.id)) {
      sent += 1
      return []
    }
    if (visit) {
      const since = visit.visit_date === today ? '' : ` since ${monthDay(visit.visit_date)}`
      return [{ account, state: `in progress${since}`, tone: 'gold', act: 'Resume', main: true }]
    }
    const isDone = call.status === 'done' || called.has(account.id)
    return isDone
      ? [{ account, state: 'called', tone: 'good', act: 'Open', main: false }]
      : [{ account, state: '', tone: '', act: 'Start', main: false }]
  })

  const carried = [...open.values()]
    .filter(({ id, account_id }) => byId.has(account_id) && !plan.has(account_id) && !away.has(id))
    .sort((a, b) => a.visit_date.localeCompare(b.visit_date))
    .map(({ account_id, visit_date }): Stop => {
      const state = `open since ${monthDay(visit_date)}`
      return { account: byId.get(account_id)!, state, tone: '', act: 'Resume', main: false }
    })

  return { stops, carried, note: stops.length ? null : whyNone(calls, sent, today) }
}

function whyNone(calls: PlannedCall[], sent: number, today: string): string {
  if (sent === 1) return 'Nothing left today: the one call planned has been sent for delivery.'
  if (sent) return `Nothing left today: all ${sent} calls planned have been sent for delivery.`
  const ahead = calls.filter(({ planned_on, status }) => planned_on > today && status !== 'done')
  if (!ahead.length) return 'Nothing planned today, and nothing on the calendar ahead.'
  const next = ahead.reduce((first, { planned_on }) => (planned_on < first ? planned_on : first), ahead[0]!.planned_on)
  const stores = new Set(ahead.filter(({ planned_on }) => planned_on === next).map(({ account_id }) => account_id))
  return `Nothing planned today. Next: ${weekDay(next)} — ${counted(stores.size, 'call')}.`
}
