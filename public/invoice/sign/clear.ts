// Clears the signature of a document. The database keeps a record of that.
import { whyNot } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { isInked } from '../../session/index.ts'
import { rnConfirm } from '../../theme/index.ts'
import { CHANGED } from '../doc/clear.ts'
import { isLeft, readAgain, say } from '../doc/open.ts'
import { page, type Doc } from '../state.ts'

export async function clearSign(doc: Doc): Promise<void> {
  const question = doc.signed_on_paper
    ? 'Clear this? It says the printed copy was signed in ink.'
    : 'Clear the signature?'
  /** The document with its payments, as the list of the call's documents has it. */
  const own = page.PAPER?.call.find(({ id }) => id === doc.id)
  /** Whether the week of its payment is turned in, so that the next signature can't correct the payment. */
  const isTurnedIn = !own?.payment && own?.booked.some(({ moved_from }) => !moved_from)
  const remedy =
    "The payment's week is turned in, so signing again doesn't change the payment. To correct it, first reopen that week under Check-in."
  if (
    !(await rnConfirm(
      `${question}\n\nThe clearing is recorded, the document goes back to where it was, and signing again is a fresh act ` +
        `— a signature is never replaced in place.${isTurnedIn ? `\n\n${remedy}` : ''}`,
      { ok: 'Clear' },
    ))
  )
    return
  /** The change that takes the signature off the document. */
  const ink = doc.signed_on_paper ? { signed_on_paper: false } : { signature: null }
  // oxlint-disable-next-line fieldhand/one-way -- clears the signature that was shown, and no other
  const answer = await client
    .from('rn_invoices')
    .update(ink)
    .eq('id', doc.id)
    .eq('signed_at', doc.signed_at!)
    .select('id')
  const { error, status } = answer
  if (error && status) return say(`Could not clear: ${error.message}`)
  await readAgain(doc)
  // An earlier press may have cleared the signature, and only its answer got lost.
  const isCleared = !refusal(answer) || (page.SHOWING?.id === doc.id && !isInked(page.SHOWING))
  if (!isCleared) say(error ? whyNot('Could not clear', error.message) : CHANGED)
  else if (!isLeft(doc)) say('Signature cleared.', 'ok')
}
