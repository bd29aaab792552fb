// After a load was verified, an Undo link is offered for ten seconds. It opens this page again, which takes the verification back.
import { client } from '../../page/index.ts'
import { rnParam, rnUndoTake } from '../../session/index.ts'
import { rnSay } from '../../theme/index.ts'
import { loadQueue } from '../queue/read.ts'
import { page } from '../state.ts'
import { openDoc } from './open.ts'
import { say } from './writing.ts'

/** The load whose verification this page was opened to take back. */
let toUndo: string | null = null

/** Checks the Undo link before the page reads anything: on a slow connection, the link would run out while the page reads. */
export function wireUndo(): void {
  const [id, token] = [rnParam('unverify'), rnParam('undo')]
  if (!id) return
  // Reloading the page must not undo again.
  history.replaceState(history.state, '', location.pathname)
  if (rnUndoTake(token)) toUndo = id
}

export async function takeBackVerify(): Promise<void> {
  const id = toUndo
  if (!id) return
  toUndo = null
  // oxlint-disable-next-line fieldhand/one-way -- takes back a verification
  const { data, error } = await client
    .from('rn_stock_docs')
    .update({ verified_by: null })
    .eq('id', id)
    .eq('status', 'draft')
    .select('id')
  await loadQueue()
  // Without an answer, the list of loads tells whether the verification was taken back.
  const there = page.UNREAD ? undefined : page.QUEUE.find(load => load.id === id)
  const isUndone = data?.length || (error && there?.status === 'draft' && !there.verified_at)
  // Not awaited: the rest of the page is not to wait until somebody closes this message.
  if (!isUndone)
    return void rnSay('Not undone', error?.message ?? 'The load has moved on since — it may have been received.')
  await openDoc(id)
  say('Undone — it is pulled, not verified.', 'ok')
}
