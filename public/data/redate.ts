// Moves what a wrong clock has dated to the right day: a call, its paper, its signatures and its money.

/** In held work, the fields with a day, and those with a time. */
const dateFields = ['visit_date', 'doc_date', 'received_on']
const timeFields = ['updated_at', 'signed_at', 'delivered_at']
/**
 * Fields that hold the times of earlier saves of a call. Those stay as they are, because the server compares them with the times that it has stored.
 */
const keptFields = ['known', 'strays']

const aDay = 86_400_000
const dayNumber = (date: string): number => Date.parse(date) / aDay
export const daysBetween = (from: string, to: string): number => dayNumber(to) - dayNumber(from)

/** The week's end under which work is booked once its day moves from `was` to `day`. A week that somebody has chosen stays. */
function weekFor(week: string, was: string, day: string): string {
  // The week of a day usually ends between two days before that day and four days after it. Any other week was chosen by somebody.
  const first = dayNumber(was) - 2
  if (dayNumber(week) < first || dayNumber(week) > first + 6) return week
  const from = dayNumber(day) - 2
  return new Date((from + ((((dayNumber(week) - from) % 7) + 7) % 7)) * aDay).toISOString().slice(0, 10)
}

/** How the dates and times in a held job are moved. */
export interface DateShift {
  /** The wrong day: what is dated on it moves to `day`. */
  was: string
  day: string
  /** By how many milliseconds each timestamp is moved. */
  by: number
  /** The latest time that a moved timestamp may get: now. */
  latest: number
  /** Whether a time is right already, and stays. */
  isRight?: (moment: number) => boolean
}

/** Moves all dates and times in a held job, however deep they lie. */
export function redate<T>(held: T, shift: DateShift): T {
  if (Array.isArray(held)) return held.map((one: unknown) => redate(one, shift)) as T
  if (!held || typeof held !== 'object') return held
  /** `was`: the wrong day. `day`: the right one. `by`: by how many milliseconds times are moved, unless they are right already (`isRight`). */
  const { was, day, by, latest, isRight } = shift
  const row = held as Record<string, unknown>
  /** Whether this record is dated on the wrong day. Then its week may change, too. */
  const isMoved = dateFields.some(name => row[name] === was)
  const movedTime = (moment: string) =>
    // The microseconds stay, because they tell saves apart.
    new Date(Math.min(Date.parse(moment) + (isRight?.(Date.parse(moment)) ? 0 : by), latest))
      .toISOString()
      .slice(0, 23) + (/\d{3}Z$/.exec(moment.slice(23))?.[0] ?? 'Z')
  const redatedValue = (name: string, value: unknown): unknown => {
    if (keptFields.includes(name)) return value
    if (dateFields.includes(name)) return value === was ? day : value
    if (timeFields.includes(name) && value) return movedTime(value as string)
    if (name === 'week_ending') return isMoved && value ? weekFor(value as string, was, day) : value
    return redate(value, shift)
  }
  return Object.fromEntries(Object.entries(row).map(([name, value]) => [name, redatedValue(name, value)])) as T
}
