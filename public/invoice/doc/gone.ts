// Says why a document could not be signed or submitted: this login can't see it any more.
import { client, whoMay } from '../../page/index.ts'
import { rnSay } from '../../theme/index.ts'
import type { Doc } from '../state.ts'

/** Tells the rep why the document was not signed or not submitted (`intent`). */
export async function sayGone({ id, account_id }: Doc, intent: 'signed' | 'submitted'): Promise<void> {
  // Without `paper`: it would ask who may make invoices, and signing doesn't need that right.
  const { data } = await client.rpc('rn_who_sends', { p_held: [{ id, account_id }] })
  // The names of the store's present reps and managers. Missing if the signed-in person is one of them: then the document itself was deleted.
  const names = (data as Record<string, string[] | null> | null)?.[id]
  const why = !data
    ? 'The document can no longer be read: it was deleted, or its store has moved.'
    : names
      ? `Its store has moved to another territory. ${whoMay(names)} can have it ${intent}.`
      : 'The document was deleted.'
  await rnSay(`Not ${intent}`, `${why}${intent === 'signed' ? ' Nothing of this signature was kept.' : ''}`)
}
