// Turning down a special order that has arrived and that its store doesn't want any more. Wherever the goods are, this makes a request, which may
// need approval.
import { tidy } from '../session/index.ts'
import { rnSay } from '../theme/index.ts'
import { client } from './client.ts'

/** Special orders of one part, for one store. */
interface Unwanted {
  ids: string[]
  part_no: string
  qty: number
  account_id: string
  distributor_id: string
}

/** The request to close one special order. `status`: `requested`, or `approved` if it needed no approval. */
export interface TurnDown {
  special_order_id: string
  status: string
  requested_at: string
}

/**
 * Asks why, and requests that the orders be closed. `first`: words for what else happens at once. `offline`: what to do if there is no signal. Null
 * if the person went back, or if the request failed, which they have been told.
 */
export async function turnDown(
  { ids, part_no, qty, account_id, distributor_id }: Unwanted,
  me: string,
  { first = '', offline = 'Try again when you are back in signal.' } = {},
): Promise<TurnDown | null> {
  const reason = prompt(
    `Turn down the special order: ${tidy(qty)} × ${part_no}?\n\n${first}Closing the order may need approval in Requests.\n\nWhy? (optional)`,
    '',
  )
  if (reason === null) return null
  const turndownsTable = () => client.from('rn_special_order_turndowns')
  const request = (orders: string[]) =>
    turndownsTable()
      .insert(
        orders.map(special_order_id => ({
          special_order_id,
          account_id,
          distributor_id,
          requested_by: me,
          reason: reason.trim() || null,
        })),
      )
      .select('special_order_id, status, requested_at')
  let answer = await request(ids)
  // An order that is turned down already, by a lost first try or on another device, makes the request fail: then only the others are requested.
  if (answer.error && answer.status) {
    const existing = await turndownsTable()
      .select('special_order_id, status, requested_at')
      .in('special_order_id', ids)
      .in('status', ['requested', 'approved'])
    // The ids of the special orders that are turned down already.
    const turnedDown = new Set(existing.data?.map(({ special_order_id }) => special_order_id))
    const rest = ids.filter(id => !turnedDown.has(id))
    if (turnedDown.size) answer = rest.length ? await request(rest) : existing
  }
  const { data, error, status } = answer
  if (data?.[0]) return data[0]
  if (status) await rnSay('Not turned down', error?.message)
  else await rnSay('No signal', `Turning a special order down is a request, so it needs a signal. ${offline}`)
  return null
}
