// Opens the page for the person who has signed in: with the list of the territory, or with the document that the address names.
import { isForReps, isOthersTerritory, settleTerritory, tell, yourLogin } from '../page/index.ts'
import { rnParam, rnTakeArrivalMessage, rnUndoTake, type Profile } from '../session/index.ts'
import { $, html } from '../theme/index.ts'
import { drawHanded, openDoc, paperRead, say } from './doc/open.ts'
import { undoSubmit } from './doc/undo.ts'
import { loadLetterhead } from './letterhead.ts'
import { listRead, load } from './list/read.ts'
import { page, show } from './state.ts'

/**
 * Says that the territories could not be read, without which the page can't tell whose documents to list. Loads the page again when the signal is
 * back.
 */
function startLater(why: string): void {
  $('listEmpty').hidden = false
  $('listEmpty').textContent = `Could not load: ${why}`
  show('list')
  addEventListener('rn-data-again', () => location.reload(), { once: true })
}

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!isForReps(role, html`Invoices are for reps and distributor admins. ${yourLogin(role)}`)) return
  // After Submit, the rep may press Undo for a short time. Whether that time is over is checked before anything is read, so that a slow line doesn't
  // use it up. `rnUndoTake` also ends the offer, so that it works once.
  const undo = rnParam('undo')
  const mayUndo = !!undo && rnUndoTake(undo)
  const wanted = rnParam('t') ?? territory_id
  const letterhead = distributor_id && loadLetterhead(distributor_id)
  // The list is requested before it is known whether the address names a real territory.
  if (wanted) listRead.begin(wanted)
  const isBarred = wanted ? isOthersTerritory(wanted, me) : false
  const document = rnParam('i')
  if (document) paperRead.begin(document)
  page.TERR = await settleTerritory(me, wanted, {
    page: 'invoice.html',
    what: 'Invoices are raised against the calls of one territory',
    unread: startLater,
  })
  if (!page.TERR) return
  page.IS_OTHERS = await isBarred
  await letterhead
  if (document) await drawHanded(document)
  await Promise.all([load(), document && openDoc(document)])
  if (!document) show('list')
  if (mayUndo && page.SHOWING?.id === document) await undoSubmit((rnParam('more') ?? '').split(',').filter(Boolean))
  else if (mayUndo) say('Nothing was undone: the document could not be opened. Void it from its own page.')
  const message = rnTakeArrivalMessage()
  if (message) tell(page.SHOWING ? 'arrive' : 'listSub', message, 'ok')
}
