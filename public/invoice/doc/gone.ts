// Somebody signs or submits, and by now this login can't see the document.
import { client, whoMay } from '../../page/index.ts'
import { rnSay } from '../../theme/index.ts'
import type { Doc } from '../state.ts'

/** `done`: what was meant. */
export async function sayGone({ id, account_id }: Doc, done: 'signed' | 'submitted'): Promise<void> {
  const { data } = await client.rpc('rn_who_sends', { p_held: [{ id, account_id, paper: true }] })
  // Of a store that this login works nobody is named.
  const names = (data as Record<string, string[] | null> | null)?.[id]
  const why = !data
    ? 'The document can no longer be read: it was deleted, or its store has moved.'
    : names
      ? `Its store has moved to another territory. ${whoMay(names)} can have it ${done}.`
      : 'The document was deleted meanwhile.'
  await rnSay(`Not ${done}`, `${why}${done === 'signed' ? ' Nothing of this signature was kept.' : ''}`)
}
