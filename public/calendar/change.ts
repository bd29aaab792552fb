// Changes of the plan. One is over, and the plan read again, before the next begins: that looks at what has become of the calls.
import { rnLoading } from '../theme/index.ts'
import { numbered } from './drag/order.ts'
import { loadAll } from './load.ts'
import { fail, say } from './message.ts'
import { page } from './state.ts'

/** What came back of a write that asks for its rows. */
export interface Answer {
  data: unknown[] | null
  error: { message: string } | null
  status: number
}

export const MOVED_ON = 'That has changed in the meantime. This is how it stands now.'

let last: Promise<unknown> = Promise.resolve()

export function inTurn<T>(act: () => Promise<T>): Promise<T> {
  const next = last.then(
    () => act(),
    () => act(),
  )
  last = next
  return next
}

/** The bar at the top moves for as long as it takes. */
export async function atWork<T>(work: () => Promise<T>): Promise<T> {
  rnLoading(true)
  try {
    return await work()
  } finally {
    rnLoading(false)
  }
}

/**
 * Writes, and reads the plan again unless the write was refused. Answers whether it holds; where it does not, it says why. `shows` looks for
 * it on the plan: the answer may have been lost, or the browser has sent it twice and the second one found nothing left to do.
 */
export const change = (write: () => PromiseLike<Answer>, shows: () => boolean): Promise<boolean> =>
  atWork(async () => {
    const { data, error, status } = await write()
    if (error && status) {
      fail(error)
      return false
    }
    await numbered()
    await loadAll()
    if (data?.length || (!page.UNREAD && shows())) return true
    if (error) fail(error)
    else say(MOVED_ON, 'bad')
    return false
  })
