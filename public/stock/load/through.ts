// Up to which day the calls ahead count.
import { boxOf } from '../../page/index.ts'
import { daysFrom, rnNextWeekEnd, rnToday } from '../../session/index.ts'

export const throughDay = (): string => boxOf('loadThru').value || rnNextWeekEnd()

/** From today through that day; one that has passed becomes today. */
export function daysAhead(): { from: string; through: string; days: number } {
  const [from, asked] = [rnToday(), throughDay()]
  const through = asked < from ? from : asked
  boxOf('loadThru').value = through
  return { from, through, days: daysFrom(from, through) + 1 }
}
