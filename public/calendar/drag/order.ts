// The order in which a day's calls are driven. No rule depends on it, so it is drawn at once and written afterwards.
import { client } from '../../page/index.ts'
import { routeOf } from '../grid/route.ts'
import { loadAll } from '../load.ts'
import { fail } from '../message.ts'
import type { Call } from '../series/work.ts'
import { page, render } from '../state.ts'

let writing = Promise.resolve(true)

/** Comes back when every number has been written, or has failed and said so. A plan that is read before holds some of them only. */
export const numbered = (): Promise<boolean> => writing

async function write(calls: Pick<Call, 'id' | 'planned_on' | 'sort'>[]): Promise<boolean> {
  const updated_at = new Date().toISOString()
  const answers = await Promise.all(
    calls.map(({ id, planned_on, sort }) =>
      client
        .from('rn_planned_calls')
        .update({ sort, updated_at })
        .eq('id', id)
        .eq('planned_on', planned_on)
        .select('id'),
    ),
  )
  const error = answers.find(answer => answer.error)?.error
  // One that somebody has moved meanwhile needs no number here.
  if (!error && answers.every(({ data }) => data?.length)) return true
  await loadAll()
  if (error) fail(error)
  return !error
}

/** Numbers a day's calls as they are listed. Those that had their number already are written only where they all are. */
async function applyOrder(list: Call[], always = false): Promise<void> {
  const changed = list.filter((call, i) => always || call.sort !== i)
  if (!changed.length) return
  list.forEach((call, i) => {
    call.sort = i
  })
  await render()
  const rows = changed.map(({ id, planned_on, sort }) => ({ id, planned_on, sort }))
  writing = writing.then(() => write(rows))
}

/** The card itself was counted when its new position was. */
export async function reorder(call: Call, position: number): Promise<void> {
  const route = routeOf(call.planned_on)
  const from = route.indexOf(call)
  const to = position > from ? position - 1 : position
  if (from >= 0 && to !== from) await applyOrder(route.toSpliced(from, 1).toSpliced(to, 0, call))
}

/** For a call that has just come to a day: its row may be a new one, with a number that another call has as well. */
export async function settleAt(account: string, day: string, position: number): Promise<boolean> {
  const route = page.UNREAD ? [] : routeOf(day)
  const call = route.find(({ account_id }) => account_id === account)
  if (call) await applyOrder(route.filter(other => other !== call).toSpliced(position, 0, call), true)
  return numbered()
}
