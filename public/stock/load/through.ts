// The last day whose planned calls a load ticket is to supply. The rep chooses it in the box “Through”.
import { boxOf } from '../../page/index.ts'
import { daysFrom, rnNextWeekEnd, rnToday } from '../../session/index.ts'

export const throughDay = (): string => boxOf('loadThru').value || rnNextWeekEnd()

/** The days from today through the chosen one. A day that has passed becomes today. */
export function daysAhead(): { from: string; through: string; days: number } {
  const [from, asked] = [rnToday(), throughDay()]
  const through = asked < from ? from : asked
  boxOf('loadThru').value = through
  return { from, through, days: daysFrom(from, through) + 1 }
}
