// Saves the order in which a day's calls are driven. A new order is drawn before it is saved, because the database never refuses one.
import { client } from '../../page/index.ts'
import { routeOf } from '../grid/route.ts'
import { loadAll } from '../load.ts'
import { fail } from '../message.ts'
import type { Call } from '../series/plan-changes.ts'
import { page, render } from '../state.ts'

/** The last save of the order in which a day's calls are driven. Resolves to whether it has worked. */
let lastWrite = Promise.resolve(true)

/**
 * Resolves when the last change in the order of a day's calls is saved: to true, or to false after an error, which the message line has shown by
 * then. A plan that is read before the save has ended may still have the old order.
 */
export const orderSaved = (): Promise<boolean> => lastWrite

async function saveOrder(calls: Pick<Call, 'id' | 'planned_on' | 'sort'>[]): Promise<boolean> {
  const updated_at = new Date().toISOString()
  const answers = await Promise.all(
    calls.map(({ id, planned_on, sort }) =>
      // oxlint-disable-next-line fieldhand/one-way -- numbers the calls of a day as they were dropped
      client
        .from('rn_planned_calls')
        .update({ sort, updated_at })
        .eq('id', id)
        .eq('planned_on', planned_on)
        .select('id'),
    ),
  )
  const error = answers.find(answer => answer.error)?.error
  // If the update of a call finds no row, somebody else has moved the call. That is no failure, but the plan has to be read again.
  if (!error && answers.every(({ data }) => data?.length)) return true
  await loadAll()
  if (error) fail(error)
  return !error
}

/** Numbers a day's calls as they are listed. Only numbers that change are written, or all of them with `always`. */
async function applyOrder(list: Call[], always = false): Promise<void> {
  const changed = list.filter((call, i) => always || call.sort !== i)
  if (!changed.length) return
  list.forEach((call, i) => {
    call.sort = i
  })
  await render()
  const rows = changed.map(({ id, planned_on, sort }) => ({ id, planned_on, sort }))
  // Without `catch`, an error thrown in one save would keep every later one from running.
  lastWrite = lastWrite
    .then(() => saveOrder(rows))
    .catch((error: Error) => {
      fail(error)
      return false
    })
}

/** Gives a call another place within its day. `position`: how many cards lie above the new place, counting the moved one if it was above it. */
export async function reorder(call: Call, position: number): Promise<void> {
  const route = routeOf(call.planned_on)
  /** The call's place in the day's order. `to` is its new place there. */
  const from = route.indexOf(call)
  const to = position > from ? position - 1 : position
  if (from >= 0 && to !== from) await applyOrder(route.toSpliced(from, 1).toSpliced(to, 0, call))
}

/**
 * Gives a call that was just put on a day its place in the day's order. The numbers of all calls of that day are saved, because a new row may have
 * the same number as another one.
 */
export async function settleAt(account: string, day: string, position: number): Promise<boolean> {
  const route = page.UNREAD ? [] : routeOf(day)
  const call = route.find(({ account_id }) => account_id === account)
  if (call) await applyOrder(route.filter(other => other !== call).toSpliced(position, 0, call), true)
  return orderSaved()
}
