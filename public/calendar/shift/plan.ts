// Works out where the calls of the picked days would land. All of it is known before anything is written.
import { daysFrom, rnAddDays, rnToday } from '../../session/index.ts'
import { nextFree, storeDayKey } from '../series/dates.ts'
import { countsAsCall, type Account, type Call } from '../series/plan-changes.ts'

/** Where one of the picked calls goes. `call` and `account` are ids, `from` and `to` days. */
export interface Move {
  call: string
  account: string
  from: string
  to: string
  /** Whether somebody had placed the call by hand before. */
  was_pinned: boolean
}

/** What happens to the calls of the picked days if these are moved. */
export interface Shift {
  /** By how many days the calls are to move; below 0 if they move to earlier days. */
  delta: number
  /** 1 if the calls move to later days, and -1 if they move to earlier ones. */
  dir: 1 | -1
  /** The calls that can move, each with its new day. */
  moves: Move[]
  /** Calls that cannot move. */
  stuck: Call[]
  /**
   * How many calls land on another day than aimed at: because the store has a call there, because that day has passed, or because it is on a weekend.
   */
  slid: { booked: number; past: number; weekend: number }
}

/** What a move is planned from: a part of the page's record. */
interface Picked {
  /** The days whose calls are to move. */
  PICKED: Set<string>
  CALLS: Call[]
  ACCTS: Account[]
  SHOW_WEEKEND: boolean
}

/** Where the picked calls land if the day `grabbed` is dropped on the day `target`. Null if both are the same day. */
export function planShift(grabbed: string, target: string, page: Picked, today = rnToday()): Shift | null {
  /** By how many days the calls are to move. */
  const delta = daysFrom(grabbed, target)
  if (!delta) return null
  const dir = delta > 0 ? 1 : -1
  /** The stores' names, by id. */
  const names = new Map(page.ACCTS.map(({ id, name }) => [id, name]))
  const nameOf = ({ account_id }: Call) => names.get(account_id) ?? ''
  /** The days on which the stores have calls, each as a `storeDayKey`. */
  const taken = new Set(
    page.CALLS.filter(countsAsCall).map(({ account_id, planned_on }) => storeDayKey(account_id, planned_on)),
  )
  const shift: Shift = { delta, dir, moves: [], stuck: [], slid: { booked: 0, past: 0, weekend: 0 } }

  // Calls that move to later days are planned from the last day on, and calls that move to earlier days from the first. So each leaves its day before
  // another call of the store may need it.
  for (const day of [...page.PICKED].sort((a, b) => dir * b.localeCompare(a))) {
    const calls = page.CALLS.filter(({ planned_on, status }) => planned_on === day && status === 'planned')
    for (const call of calls.sort((a, b) => nameOf(a).localeCompare(nameOf(b)))) {
      const { id, account_id: account, pinned } = call
      /** The day to which the drag would bring the call. `to` is the one where it lands. */
      const aimed = rnAddDays(day, delta)
      const to = nextFree(aimed, dir, taken, account, page, today)
      if (!to) {
        shift.stuck.push(call)
        continue
      }
      if (to !== aimed)
        shift.slid[taken.has(storeDayKey(account, aimed)) ? 'booked' : aimed < today ? 'past' : 'weekend'] += 1
      taken.delete(storeDayKey(account, day))
      taken.add(storeDayKey(account, to))
      shift.moves.push({ call: id, account, from: day, to, was_pinned: pinned })
    }
  }
  return shift
}
