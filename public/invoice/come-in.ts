// Opens the page for the person who has signed in: with the list of a territory's documents, or with the document that the address names.
import { isOthersTerritory, mayUseRepPage, reloadWithSignal, settleTerritory, tell, yourLogin } from '../page/index.ts'
import { rnParam, rnTakeArrivalMessage, rnUndoTake, type Profile } from '../session/index.ts'
import { $, html } from '../theme/index.ts'
import { drawHanded, openDoc, paperRead, say } from './doc/open.ts'
import { undoSubmit } from './doc/undo.ts'
import { loadLetterhead } from './letterhead.ts'
import { listRead, load } from './list/read.ts'
import { sayKept } from './sign/unsaved.ts'
import { page, show } from './state.ts'

/**
 * Says that the territories could not be read, without which the page can't tell whose documents to list. Loads the page again when the signal is
 * back.
 */
function reloadLater(why: string): void {
  $('listEmpty').hidden = false
  $('listEmpty').textContent = `Could not load: ${why}`
  show('list')
  reloadWithSignal()
}

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!mayUseRepPage(role, html`Invoices are for reps and distributor admins. ${yourLogin(role)}`)) return
  // After Submit, the rep may press Undo for a short time. Whether that time is over is checked before anything is read, so that a slow line doesn't
  // use it up. `rnUndoTake` also ends the offer, so that it works once.
  const undo = rnParam('undo')
  const mayUndo = !!undo && rnUndoTake(undo)
  const territoryId = rnParam('t') ?? territory_id
  /** The reading of the letterhead, which has to end before a document is drawn. */
  const letterhead = distributor_id && loadLetterhead(distributor_id)
  // To save time, the list of documents is requested before it is known whether the address names a real territory.
  if (territoryId) listRead.begin(territoryId)
  /** Whether the territory is another rep's, so that this login can't see its documents. */
  const isBarred = territoryId ? isOthersTerritory(territoryId, me) : false
  /** The id of the document that the address names; null if the list is to show. */
  const documentId = rnParam('i')
  if (documentId) paperRead.begin(documentId)
  page.TERR = await settleTerritory(me, territoryId, {
    page: 'invoice.html',
    what: 'Invoices are raised against the calls of one territory',
    unread: reloadLater,
  })
  if (!page.TERR) return
  page.IS_OTHERS = await isBarred
  await letterhead
  if (documentId) await drawHanded(documentId)
  await Promise.all([load(), documentId && openDoc(documentId)])
  if (!documentId) show('list')
  sayKept()
  if (mayUndo && page.SHOWING?.id === documentId) await undoSubmit((rnParam('more') ?? '').split(',').filter(Boolean))
  else if (mayUndo) say('Nothing was undone: the document could not be opened. Void it from its own page.')
  const message = rnTakeArrivalMessage()
  if (message) tell(page.SHOWING ? 'arrive' : 'listSub', message, 'ok')
}
