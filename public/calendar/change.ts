// Changes of the plan run one at a time, and each ends by reading the plan again: the next one has to see where the calls are.
import { rnLoading } from '../theme/index.ts'
import { orderSaved } from './drag/order.ts'
import { loadAll } from './load.ts'
import { fail, say } from './message.ts'
import { page } from './state.ts'

/** The answer to a write that asks for the rows it has written. */
export interface Answer {
  data: unknown[] | null
  error: { message: string } | null
  /** The HTTP status; 0 if nothing answered. */
  status: number
}

export const CHANGED_WORDS = 'That has changed in the meantime. This is how it stands now.'

/** The change that was begun last. The next one waits for it. */
let lastAct: Promise<unknown> = Promise.resolve()

/** Runs `act` once all changes that were begun before have ended. */
export function inTurn<T>(act: () => Promise<T>): Promise<T> {
  const next = lastAct.then(
    () => act(),
    () => act(),
  )
  lastAct = next
  return next
}

export async function withLoadingBar<T>(work: () => Promise<T>): Promise<T> {
  rnLoading(true)
  try {
    return await work()
  } finally {
    rnLoading(false)
  }
}

/**
 * Runs a write, then reads the plan again unless the write was refused. Answers whether the change was made, and tells the person why not. Where no
 * row came back, `isOnPlan` looks for the change on the plan: the answer may have been lost, or the browser has sent the write twice and the second one
 * found nothing left to change.
 */
export const changePlan = (write: () => PromiseLike<Answer>, isOnPlan: () => boolean): Promise<boolean> =>
  withLoadingBar(async () => {
    const { data, error, status } = await write()
    if (error && status) {
      fail(error)
      return false
    }
    await orderSaved()
    await loadAll()
    if (data?.length || (!page.UNREAD && isOnPlan())) return true
    if (error) fail(error)
    else say(CHANGED_WORDS, 'bad')
    return false
  })
