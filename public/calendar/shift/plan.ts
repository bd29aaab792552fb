// Where the calls of the days that are cleared would land. Nothing is written before all of it is known.
import { daysFrom, rnAddDays, rnToday } from '../../session/index.ts'
import { nextFree, placeOf } from '../series/dates.ts'
import { stands, type Account, type Call } from '../series/work.ts'

export interface Move {
  call: string
  account: string
  from: string
  to: string
  was_pinned: boolean
}

export interface Shift {
  /** In days; later is more than 0. */
  delta: number
  dir: 1 | -1
  moves: Move[]
  /** Calls that cannot move. */
  stuck: Call[]
  /** How many land elsewhere than aimed at: because the store is called there already, because that day has passed, and off a weekend. */
  slid: { booked: number; past: number; weekend: number }
}

interface Picked {
  PICKED: Set<string>
  CALLS: Call[]
  ACCTS: Account[]
  SHOW_WEEKEND: boolean
}

/** None for the same day. */
export function planShift(grabbed: string, target: string, page: Picked, today = rnToday()): Shift | null {
  const delta = daysFrom(grabbed, target)
  if (!delta) return null
  const dir = delta > 0 ? 1 : -1
  const names = new Map(page.ACCTS.map(({ id, name }) => [id, name]))
  const nameOf = ({ account_id }: Call) => names.get(account_id) ?? ''
  const taken = new Set(page.CALLS.filter(stands).map(({ account_id, planned_on }) => placeOf(account_id, planned_on)))
  const shift: Shift = { delta, dir, moves: [], stuck: [], slid: { booked: 0, past: 0, weekend: 0 } }

  // Whichever goes first leaves its day to the next call of the same store.
  for (const day of [...page.PICKED].sort((a, b) => dir * b.localeCompare(a))) {
    const calls = page.CALLS.filter(({ planned_on, status }) => planned_on === day && status === 'planned')
    for (const call of calls.sort((a, b) => nameOf(a).localeCompare(nameOf(b)))) {
      const { id, account_id: account, pinned } = call
      const aimed = rnAddDays(day, delta)
      const to = nextFree(aimed, dir, taken, account, page, today)
      if (!to) {
        shift.stuck.push(call)
        continue
      }
      if (to !== aimed)
        shift.slid[taken.has(placeOf(account, aimed)) ? 'booked' : aimed < today ? 'past' : 'weekend'] += 1
      taken.delete(placeOf(account, day))
      taken.add(placeOf(account, to))
      shift.moves.push({ call: id, account, from: day, to, was_pinned: pinned })
    }
  }
  return shift
}
