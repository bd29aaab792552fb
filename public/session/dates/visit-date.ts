// Checks whether a call's date and its week ending fit together, and proposes the right ones if not: people often mistype the year.
import { rnAddDays, rnIsRealDate, rnIsWeekEnd, rnMidday, rnToday } from './dates.ts'

/** What is wrong with a call's date and week (`why`), and the right ones; null where nobody can tell. `options`: two ways to put it right. */
export interface VisitDateVerdict {
  date: string | null
  week_ending: string | null
  why: string
  options?: { date: string; week_ending: string }[]
}

type Day = string | null | undefined

const daysBetween = (from: string, to: string) =>
  Math.round((rnMidday(to).getTime() - rnMidday(from).getTime()) / 86_400_000)

/** Whether the day of a call and its week ending are near enough to belong together. */
const fits = (date: string, weekEnding: string) => {
  const days = daysBetween(date, weekEnding)
  return days >= -14 && days <= 60
}

const withYear = (date: string, year: number) => String(year).padStart(4, '0') + date.slice(4)

/** Null when the two dates fit. Otherwise what is wrong, and the right dates where they can be told. */
export function rnVisitDateCheck(date: Day, weekEnding: Day, today: string = rnToday()): VisitDateVerdict | null {
  if (!date) return null
  /** The latest date that a call can have. */
  const latest = rnAddDays(today, 7)
  /** Whether a call can have been on this day. */
  const inRange = (day: Day): day is string => rnIsRealDate(day) && day! >= '2015-01-01' && day! <= latest
  if (inRange(date) && (!weekEnding || (inRange(weekEnding) && fits(date, weekEnding)))) return null

  /** The year of the week ending. */
  const year = Number((weekEnding ?? '').slice(0, 4))
  /** The call's date with another year, so that it fits its week. */
  const rightDate = inRange(weekEnding)
    ? [year, year - 1, year + 1].map(y => withYear(date, y)).find(day => inRange(day) && fits(day, weekEnding))
    : undefined
  const visitYear = Number(date.slice(0, 4))
  /** The week ending with another year, so that it fits the call's date. */
  const rightWeek =
    weekEnding && inRange(date)
      ? [visitYear, visitYear + 1, visitYear - 1]
          .map(y => withYear(weekEnding, y))
          .find(day => inRange(day) && rnIsWeekEnd(day) && fits(date, day))
      : undefined

  if (rightDate && rightWeek && rnIsRealDate(weekEnding) && rnIsWeekEnd(weekEnding)) {
    return {
      date: null,
      week_ending: null,
      why: 'the date and its week ending disagree, and either could be the typo',
      options: [
        { date: rightDate, week_ending: weekEnding! },
        { date, week_ending: rightWeek },
      ],
    }
  }
  if (rightWeek) return { date, week_ending: rightWeek, why: 'the week ending’s year' }
  if (rightDate) return { date: rightDate, week_ending: weekEnding!, why: 'the date’s year' }
  return {
    date: null,
    week_ending: null,
    why: weekEnding
      ? 'the date and its week ending do not agree'
      : 'a date no call could have, and no week ending to read it from',
  }
}
