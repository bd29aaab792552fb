// Deletes a document that is still a draft: it has moved no goods, so no record of it is kept.
import { whyNot } from '../../data/index.ts'
import { client, withButtonOff } from '../../page/index.ts'
import { paymentWords, rnDocName, rnKindWord } from '../../session/index.ts'
import { $, capital, rnConfirm } from '../../theme/index.ts'
import { load } from '../list/read.ts'
import { page, type Doc } from '../state.ts'
import { backToList, originUrl } from '../leave.ts'
import { CHANGED, deleteOrVoid } from './clear.ts'
import { isLeft, readAgain, say, withDocLocked } from './open.ts'

async function delDoc(doc: Doc): Promise<void> {
  const { data, error } = await client
    .from('rn_payments')
    .select('amount, method, reference, moved_from')
    .eq('invoice_id', doc.id)
  if (isLeft(doc)) return
  if (error) return say(`Could not delete: ${error.message}`)
  /** The money that was taken on this document itself, in words. */
  const taken = paymentWords(data.filter(({ moved_from }) => !moved_from))
  // Money that was taken on another document, which is void now. When the draft is deleted, the money goes back there.
  const moved = paymentWords(data.filter(({ moved_from }) => moved_from))
  /** What the question says about a signature. */
  const ink = doc.signature
    ? ' The captured signature goes with it.'
    : doc.signed_on_paper
      ? ' The note that it was signed on paper goes with it.'
      : ''
  const isAgreed = await rnConfirm(
    `Delete this draft ${rnKindWord(doc.kind)}?\n\nIt was never submitted — nothing has moved, and no record is kept.${ink}${
      taken && ` So does ${taken} taken at signing — it comes off the check-in.`
    }${
      moved && ` ${capital(moved)} stays on the check-in: it was taken on the void document before this one.`
    } This cannot be undone.`,
  )
  if (!isAgreed) return
  const why = await withDocLocked(() => deleteOrVoid(doc))
  if (why === CHANGED) {
    await readAgain(doc)
    return say(page.SHOWING?.status === 'draft' ? CHANGED : 'This is no longer a draft — reloading it.')
  }
  if (why) return say(whyNot('Could not delete', why))
  const words = `Deleted the draft ${rnDocName(doc)}.`
  if (!originUrl()) await load()
  if (page.SHOWING?.id === doc.id) backToList(words)
  if (!page.SHOWING) say(words, 'ok')
}

export const wireDelete = (): void =>
  $('delDoc').addEventListener('click', () => void withButtonOff('delDoc', null, () => delDoc(page.SHOWING!)))
