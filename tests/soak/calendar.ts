// A year of one store's calls, which its rep moves, skips and takes back at random. The play keeps a list of its own of when each call should be, and
// compares the plan with that every day.
import { newCall, shiftSeries, type Planned } from '../../public/calendar/series/follow.ts'
import { planChanges, type Call } from '../../public/calendar/series/plan-changes.ts'
import { rnAddDays } from '../../public/session/index.ts'
import { dice } from './dice.ts'

const begin = '2026-09-28'
const end = '2027-09-28'
const account = { id: 'A', name: 'Alpha', distributor_id: 'D' }

interface Due {
  /** The day on which the store's series wants the call. */
  rhythm: string
  /** The day for which it is planned; null while it is skipped. */
  day: string | null
}

/** Answers how many changes the rep made. Throws on the first day on which the plan differs from the list, with the last changes. */
export function playCalendar(seed: number): number {
  const roll = dice(seed)
  const upTo = (n: number) => Math.floor(roll() * n)
  const weeks = [1, 1, 2, 4, 6][upTo(5)]!
  const series = { call_frequency_weeks: weeks, call_anchor: begin, call_dow: 1 }
  let calls: Planned[] = []
  let list: Due[] = [{ rhythm: begin, day: begin }]
  let today = begin
  const told: string[] = []

  /** Adds and drops calls as the page does whenever it is opened. */
  const load = () => {
    const plan = calls.map(call => ({ ...call, account_id: 'A' }) as Call)
    const { add, drop, unpin } = planChanges(
      { accounts: [account], settings: new Map([['A', series]]), calls: plan },
      today,
    )
    const isAmong = (some: Call[], { id }: Planned) => some.some(call => call.id === id)
    calls = calls
      .filter(call => !isAmong(drop, call))
      .map(call => (isAmong(unpin, call) ? { ...call, pinned: false } : call))
      .concat(add.map(({ day }) => newCall(day)))
  }
  const change = (call: Planned, values: Partial<Planned>) => {
    calls = calls.map(other => (other === call ? { ...call, ...values } : other))
  }

  /** The list after a call has moved to another day. Unless it moves `alone`, all later calls follow it. */
  const moved = (from: string, day: string, alone: boolean): Due[] => {
    const next = list.filter(due => due.rhythm > from && due.rhythm >= today && due.day !== from)
    return list.flatMap(due => {
      const nth = next.indexOf(due) + 1
      const rhythm = rnAddDays(day, nth * 7 * weeks)
      if (due.day === from) return { rhythm: alone ? due.rhythm : day, day }
      // A skipped call that was before the moved one, and would be after it now, is forgotten.
      if (alone || !nth) return alone || due.day || due.rhythm < day ? due : []
      return { rhythm, day: due.day === due.rhythm ? rhythm : due.day }
    })
  }
  /** Whether no two calls would be on the same day. */
  const isClear = (some: Due[]) =>
    [some.map(due => due.day ?? due), some.map(due => due.rhythm)].every(days => new Set(days).size === days.length)

  for (; today < end; today = rnAddDays(today, 1)) {
    const horizon = rnAddDays(today, 84)
    list.sort((a, b) => a.rhythm.localeCompare(b.rhythm))
    for (let last = list.at(-1)!.rhythm; last < rnAddDays(horizon, 100);) {
      last = rnAddDays(last, 7 * weeks)
      list.push({ rhythm: last, day: last })
    }
    load()
    const upToHorizon = (days: (string | null)[]) =>
      days
        .flatMap(day => (day && day <= horizon ? day : []))
        .sort()
        .join(' ')
    const planned = upToHorizon(calls.map(({ planned_on, status }) => (status === 'skipped' ? null : planned_on)))
    const wanted = upToHorizon(list.map(({ day }) => day))
    if (planned !== wanted)
      throw new Error(
        [`Calendar ${seed}, every ${weeks} weeks:`, ...told.slice(-5), `planned ${planned}`, `wanted  ${wanted}`].join(
          '\n  ',
        ),
      )

    const open = calls.filter(call => call.status !== 'done' && call.planned_on >= today && call.planned_on <= horizon)
    const call = open[upTo(open.length)]
    if (!call || upTo(3)) continue
    const from = call.planned_on
    const day = rnAddDays(from, upTo(15) - 7)
    const act = call.status === 'skipped' ? 'back' : ['alone', 'following', 'off'][upTo(3)]!
    const after = moved(from, day, act === 'alone')
    if (act === 'off' || act === 'back') {
      const isOff = act === 'off'
      list = list.map(due => {
        const isMeant = isOff ? due.day === from : !due.day && due.rhythm === call.rule_date
        return isMeant ? { ...due, day: isOff ? null : from } : due
      })
      change(call, isOff ? { status: 'skipped' } : { status: 'planned', pinned: true })
    } else if (day < today || !isClear(after)) continue
    else if (act === 'following') {
      calls = shiftSeries(calls, series, call, day, today)
      series.call_anchor = day
      list = after
    } else if (calls.some(({ planned_on }) => planned_on === day)) continue
    else {
      change(call, { planned_on: day, pinned: true })
      list = after
    }
    told.push(`${today}: ${from} ${act}${act === 'alone' || act === 'following' ? ` to ${day}` : ''}`)
  }
  return told.length
}
