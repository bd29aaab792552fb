// What stands on the days besides the calls. It is read for a year to either side, and anew after a change of its own.
import { isLive, type Reading } from '../data/index.ts'
import { newest, type Load } from '../page/index.ts'
import { rnAddDays } from '../session/index.ts'
import { page, render } from './state.ts'

/** The first and the last day that it is read for. */
export const yearAround = (): [string, string] => [rnAddDays(page.WEEK, -366), rnAddDays(page.WEEK, 366)]

/** Whoever reads more than this draws it all together, and reads it again himself where that failed. */
type LoadKept = Load<['draw'?]>

/** What was known stays when it can't be read anew, and the page says so. */
export const keeping = <Row>(
  what: string,
  read: (draws?: 'draw') => Promise<Reading & { data: Row[] }>,
  keep: (rows: Row[]) => void,
): LoadKept =>
  newest(read, async (answer, draws) => {
    if (answer.error) page.MISSING.set(what, answer.error.message)
    else {
      page.MISSING.delete(what)
      keep(answer.data)
    }
    if (draws) await render()
    return !draws || isLive(answer)
  })
