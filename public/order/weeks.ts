// The three weeks ahead, each as a span from today to the end of that week. A van's stock is taken off what it needs for a span: with separate weeks,
// the same stock would be taken off three times.
import { daysFrom, rnAddDays, rnNextWeekEnd, rnToday } from '../session/index.ts'

/** The time from today to the end of one of the three weeks that a stock order covers. */
export interface Week {
  /** The first day: today, whichever of the three weeks it is. */
  from: string
  /** How many days lie between `from` and `end`, both included. */
  days: number
  /** The last day of the week. */
  end: string
  /** For instance "Wk 09/23". */
  label: string
}

export function weeks(from = rnToday()): Week[] {
  const firstEnd = rnNextWeekEnd(from)
  return [0, 7, 14].map(daysLater => {
    const end = rnAddDays(firstEnd, daysLater)
    return { from, days: daysFrom(from, end) + 1, end, label: `Wk ${end.slice(5).replace('-', '/')}` }
  })
}
