// The warehouse's part of a delivery: marking it as pulled, and noting what was short before anybody signs for it.
import { whyNot } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { pulledColumns } from '../pulled.ts'
import { page } from '../state.ts'
import { nameOf } from './draw.ts'
import { CHANGED_WORDS, noteSaved, readAfterAct, removeLater, say, sayFailed, withDropLocked } from './open.ts'
import { rnShortPick } from './short-pick.ts'

/** Marks a delivery as pulled. If it is marked already, takes that back. */
export async function pullDelivery(): Promise<void> {
  const { id, pulled_at, pulled_by: pullerBefore } = page.DROP!
  // Who has pulled the delivery, once this is saved; null if the mark is taken back.
  const pulled_by = pulled_at ? null : page.ME!.id!
  // oxlint-disable-next-line fieldhand/one-way -- marks a delivery as pulled, or takes that back
  const change = client
    .from('rn_delivery_queue')
    .update(pulled_by ? pulledColumns(page.DROPLINES, pulled_by) : { pulled_by })
    .eq('id', id)
    .eq('status', 'ordered')
  const { data, error, status } = await withDropLocked(async () =>
    (pullerBefore ? change.eq('pulled_by', pullerBefore) : change.is('pulled_by', null)).select(
      'id, pulled_at, pulled_by',
    ),
  )
  if (error && status) return say(id, `Could not record it: ${error.message}`)
  const [pulledRow] = data ?? []
  if (pulledRow) await noteSaved(id, { ...pulledRow, pulled_by_name: pulled_by && (page.ME!.name ?? null) })
  else if (!error) say(id, CHANGED_WORDS)
  await readAfterAct(id)

  // If an answer was lost, now or at an earlier press, the delivery on file tells whether the mark was saved.
  /** The delivery that is on the screen by now, perhaps another one. */
  const now = page.DROP
  const isAsWanted = !page.DROP_UNREAD && now?.id === id && now.status === 'ordered' && now.pulled_by === pulled_by
  if (pulledRow || isAsWanted) say(id, pulled_by ? 'Marked pulled.' : 'Pull taken back.', 'ok')
  else if (error) sayFailed(id, whyNot('Could not record it', error.message))
  else removeLater(CHANGED_WORDS)
}

/** Notes which parts the warehouse was short of. */
export async function shortPick(): Promise<void> {
  const delivery = page.DROP!
  const { id } = delivery
  const picked = await rnShortPick(client, id, {
    label: `${nameOf(delivery)} — ${delivery.ship_to_name}`,
    isPulled: !!delivery.pulled_at,
  })
  if (!picked) return
  if ('error' in picked) return say(id, picked.error)
  await readAfterAct(id)
  const { printed_at } = page.DROP?.id === id ? page.DROP : delivery
  const reminder = printed_at ? ' Correct the printed copy, or print it again.' : ''
  say(id, picked.n ? `Short pick recorded: ${picked.said}.${reminder}` : 'Note saved.', 'ok')
}
