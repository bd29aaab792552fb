// From the person who has signed in to the territory's list, or to the document that the address names.
import { client, noAccess, tell } from '../page/index.ts'
import {
  rnCanWork,
  rnNav,
  rnParam,
  rnPickTerritory,
  rnTakeArrivalMessage,
  rnUndoTake,
  type Profile,
} from '../session/index.ts'
import { $, html } from '../theme/index.ts'
import { openDoc, say } from './doc/open.ts'
import { undoSubmit } from './doc/undo.ts'
import { loadLetterhead } from './letterhead.ts'
import { beginList, load } from './list/read.ts'
import { page } from './state.ts'
import { show } from './views.ts'

const ofStores = ['manager', 'advisor', 'parts']

/** Without its territories nobody can say whose documents these are. */
function startLater(why: string): void {
  $('listEmpty').hidden = false
  $('listEmpty').textContent = `Could not load: ${why}`
  show('list')
  addEventListener('rn-data-again', () => location.reload(), { once: true })
}

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  if (ofStores.includes(role ?? '')) return location.replace('history.html')
  if (!rnCanWork(role)) {
    return noAccess(html`<p>Invoices are for reps and distributor admins. Your login is <b>${role ?? 'unknown'}</b>.</p>
      <p><a class="btn" href="app.html">Back</a></p>`)
  }
  // Pressed in time; how long the reading takes is not the person's doing. Asking spends the offer, also for somebody who only passes by.
  const undo = rnParam('undo')
  const mayUndo = !!undo && rnUndoTake(undo)
  const wanted = rnParam('t') ?? territory_id
  const letterhead = distributor_id && loadLetterhead(distributor_id)
  if (wanted) beginList(wanted)
  const { data: territories, error } = await client.from('territories').select('id, name').order('name')
  page.TERR = territories?.find(({ id }) => id === wanted) ?? null
  rnNav('invoice.html', role, page.TERR?.id, territory_id)
  if (error) return startLater(error.message)
  if (!page.TERR) {
    rnPickTerritory(territories, 'invoice.html', 'Invoices are raised against the calls of one territory')
    return
  }
  await letterhead
  await load()
  const document = rnParam('i')
  if (document) await openDoc(document)
  else show('list')
  if (mayUndo && page.SHOWING?.id === document) await undoSubmit((rnParam('more') ?? '').split(',').filter(Boolean))
  else if (mayUndo) say('Nothing was undone: the document could not be opened. Void it from its own page.')
  const message = rnTakeArrivalMessage()
  if (message) tell(page.SHOWING ? 'arrive' : 'listSub', message, 'ok')
}
