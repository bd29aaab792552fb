// Up to which day the calls ahead count.
import { boxOf } from '../../page/index.ts'
import { rnAddDays, rnMidday, rnPayWeek, rnToday } from '../../session/index.ts'

/** The week that ends after today: whoever loads on its last day loads for the next one. */
export function loadThruDefault(): string {
  const [today, end] = [rnToday(), rnPayWeek(rnToday())]
  return end > today ? end : rnAddDays(end, 7)
}

export const throughDay = (): string => boxOf('loadThru').value || loadThruDefault()

/** From today through that day; one that has passed becomes today. */
export function daysAhead(): { from: string, through: string, days: number } {
  const [from, asked] = [rnToday(), throughDay()]
  const through = asked < from ? from : asked
  boxOf('loadThru').value = through
  return { from, through, days: Math.round((rnMidday(through).getTime() - rnMidday(from).getTime()) / 86_400_000) + 1 }
}
