// The three weeks ahead, each as a span from today to the end of that week. A van's stock is taken off what it needs for a span: with separate weeks,
// the same stock would be taken off three times.
import { daysFrom, rnAddDays, rnNextWeekEnd, rnToday } from '../session/index.ts'

export interface Week {
  from: string
  days: number
  end: string
  label: string
}

export function weeks(from = rnToday()): Week[] {
  const first = rnNextWeekEnd(from)
  return [0, 7, 14].map(later => {
    const end = rnAddDays(first, later)
    return { from, days: daysFrom(from, end) + 1, end, label: `Wk ${end.slice(5).replace('-', '/')}` }
  })
}
