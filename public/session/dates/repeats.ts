// Which days a notice on the calendar covers, also when it repeats, and which territories each sales manager oversees.
import type { Row } from '../../data/index.ts'
import { rnAddDays, rnIsoOf, rnMidday, rnToday } from './dates.ts'
import { usDay } from '../figures.ts'

/** A notice on the calendar. */
type Event = Row<'rn_calendar_events'>
/** How often a notice is repeated, and until when. */
type Repeating = Pick<Event, 'repeat' | 'repeat_until'>

export const RN_REPEAT_WORDS: Record<string, string> = {
  weekly: 'every week',
  biweekly: 'every 2 weeks',
  monthly: 'every month',
}

/** How a notice repeats, in words: “every 2 weeks until 3/6/2026”. Empty if it doesn't. */
export function rnRepeatWords(notice: Repeating | null | undefined): string {
  if (!notice?.repeat) return ''
  return `${RN_REPEAT_WORDS[notice.repeat]}${notice.repeat_until ? ` until ${usDay(notice.repeat_until)}` : ''}`
}

/** How many days `last` is after `first`. */
export const daysFrom = (first: string, last: string): number =>
  Math.round((rnMidday(last).getTime() - rnMidday(first).getTime()) / 86_400_000)

/** The first days of those repetitions of a notice that could include this day. */
function startsBefore(day: string, first: string, repeat: string): string[] {
  if (repeat !== 'monthly') {
    const step = repeat === 'weekly' ? 7 : 14
    return [rnAddDays(first, Math.floor(daysFrom(first, day) / step) * step)]
  }
  // Each repetition is worked out from the notice's first day, not from the repetition before. So a notice of the 31st is on the last day of
  // February, and on the 31st again in March.
  const [year, month] = day.split('-').map(Number) as [number, number]
  return [month, month - 1].map(ending => {
    const start = new Date(year, ending, 0, 12)
    start.setDate(Math.min(start.getDate(), Number(first.slice(8))))
    return rnIsoOf(start)
  })
}

export function rnNoticeCovers(notice: Pick<Event, 'from_date' | 'to_date'> & Repeating, day: string): boolean {
  const { from_date: first, to_date: last, repeat, repeat_until: until } = notice
  if (day >= first && day <= last) return true
  if (!repeat || day < first) return false
  /** How many days after its first day the notice ends. */
  const span = daysFrom(first, last)
  return startsBefore(day, first, repeat).some(
    start => start > first && (!until || start <= until) && start <= day && day <= rnAddDays(start, span),
  )
}

/** A sales manager's name, and the ids of their territories. */
export interface ManagerGroup {
  name: string
  ids: string[]
}

/** The territories that each sales manager oversees today, as far as they are among `territories`. */
export function rnManagerGroups(
  profiles: Pick<Row<'profiles'>, 'id' | 'name' | 'email' | 'role' | 'territory_id'>[],
  assignments: Pick<Row<'role_assignments'>, 'person_id' | 'role' | 'scope_id' | 'ends_on'>[],
  territories: { id: string }[],
): ManagerGroup[] {
  const today = rnToday()
  const offeredIds = new Set(territories.map(({ id }) => id))
  return profiles
    .filter(({ role }) => role === 'sales_manager')
    .map(({ id, name, email, territory_id }) => {
      /** The manager's assignments that haven't ended, each to one territory. */
      const covered = assignments.filter(
        ({ person_id, role, ends_on }) =>
          person_id === id && role === 'sales_manager' && (!ends_on || ends_on >= today),
      )
      const ids = new Set([...covered.map(({ scope_id }) => scope_id), territory_id ?? ''])
      return { name: name || email || '', ids: [...ids].filter(id => offeredIds.has(id)) }
    })
    .filter(({ ids }) => ids.length)
}
