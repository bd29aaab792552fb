// Saves and deletes corrected prices. Nobody overwrites or deletes a correction that they haven't seen.
import { client, confirmChange, deleteRefusal, refusal } from '../../../page/index.ts'
import type { Correction } from '../../state.ts'

const CHANGED_WORDS = 'somebody else has just corrected this price. Press again to go ahead.'
/** The table of corrected prices, for a request. */
const corrections = () => client.from('rn_history_price_adjust')

/** There is one correction for each dealer, product and year. */
const onConflict = 'distributor_id,territory_code,dealer_name,product_code,year'

/** Saves a corrected price. Answers why that failed, or null; `CHANGED_WORDS` if the correction on file is no longer the one that was `seen`. */
export async function saveCorrection(written: Correction, seen: Correction | undefined): Promise<string | null> {
  const asked = seen
    ? // oxlint-disable-next-line fieldhand/one-way -- replaces the correction that was seen, and no other
      corrections().update(written).eq('id', seen.id).eq('adjusted_at', seen.adjusted_at).select()
    : corrections().upsert(written, { onConflict, ignoreDuplicates: true }).select()
  /** Reads the correction as it was just sent, to see whether it is on file. */
  const mine = () => corrections().select().eq('id', written.id).eq('adjusted_at', written.adjusted_at)
  const answer = await confirmChange(await asked, mine)
  return !answer.error && !answer.data?.length ? CHANGED_WORDS : refusal(answer)
}

/** Deletes a corrected price. Answers why that failed, or null; `CHANGED_WORDS` if somebody has changed the correction since this page read it. */
export async function clearCorrection({ id, adjusted_at }: Correction): Promise<string | null> {
  // oxlint-disable-next-line fieldhand/one-way -- deletes the correction that was seen, and no other
  const asked = await corrections().delete().eq('id', id).eq('adjusted_at', adjusted_at).select('id')
  const problem = await deleteRefusal(asked, 1, () =>
    corrections().select('id').eq('id', id).eq('adjusted_at', adjusted_at),
  )
  if (problem || asked.data?.length) return problem
  const { data } = await corrections().select('id').eq('id', id)
  return data?.length ? CHANGED_WORDS : null
}
