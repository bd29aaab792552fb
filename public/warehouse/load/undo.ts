// The link that a verify leaves for ten seconds takes it back, on a page of its own.
import { client } from '../../page/index.ts'
import { rnParam, rnUndoTake } from '../../session/index.ts'
import { rnSay } from '../../theme/index.ts'
import { loadQueue } from '../queue/read.ts'
import { page } from '../state.ts'
import { openDoc } from './open.ts'
import { say } from './writing.ts'

/** The load that this page was opened for. */
let asked: string | null = null

/** Before anything is read: whoever pressed in time does not lose it to a slow line. */
export function wireUndo(): void {
  const [id, token] = [rnParam('unverify'), rnParam('undo')]
  if (!id) return
  // Loading the page again shall not do it again.
  history.replaceState(history.state, '', location.pathname)
  if (rnUndoTake(token)) asked = id
}

export async function takeBackVerify(): Promise<void> {
  const id = asked
  if (!id) return
  asked = null
  const { data, error } = await client
    .from('rn_stock_docs')
    .update({ verified_by: null })
    .eq('id', id)
    .eq('status', 'draft')
    .select('id')
  await loadQueue()
  // Without an answer the load itself knows.
  const there = page.UNREAD ? undefined : page.QUEUE.find(load => load.id === id)
  const isUndone = data?.length || (error && there?.status === 'draft' && !there.verified_at)
  // Nothing else waits for whoever reads it.
  if (!isUndone)
    return void rnSay('Not undone', error?.message ?? 'The load has moved on since — it may have been received.')
  await openDoc(id)
  say('Undone — it is pulled, not verified.', 'ok')
}
