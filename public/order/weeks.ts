// The three weeks ahead. Each window begins today: a forecast answers what the calls inside it need, so separate weeks would not add up.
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
