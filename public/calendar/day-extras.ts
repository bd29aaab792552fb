// Loads what the days show besides calls: notices, notes and time off.
import { isLive, type ReadResult } from '../data/index.ts'
import { newest, type NewestRead } from '../page/index.ts'
import { rnAddDays } from '../session/index.ts'
import { page, render } from './state.ts'

/** The first and the last day to read: a year before and after the week on the screen. */
export const yearAround = (): [string, string] => [rnAddDays(page.WEEK, -366), rnAddDays(page.WEEK, 366)]

/**
 * A function that reads notices, notes or time off. With 'draw' it also draws the page, and repeats a read that has failed. Without 'draw' its caller
 * does both, because the caller reads other things, too.
 */
type LoadExtras = NewestRead<['draw'?]>

/** Makes the function that reads notices, notes or time off. If a read fails, the page keeps what it has and says that `what` could not be read. */
export const extrasLoader = <Row>(
  what: string,
  read: (draws?: 'draw') => Promise<ReadResult & { data: Row[] }>,
  store: (rows: Row[]) => void,
): LoadExtras =>
  newest(read, async (answer, draws) => {
    if (answer.error) page.MISSING.set(what, answer.error.message)
    else {
      page.MISSING.delete(what)
      store(answer.data)
    }
    if (draws) await render()
    return !draws || isLive(answer)
  })
