// Reads the Visits list again, or shows it as it was left.
import { rnOutboxDrainNext } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { rnPushView } from '../../session/index.ts'
import { loadHeld } from '../held/jobs.ts'
import { page } from '../state.ts'
import { asking, show } from '../views.ts'
import { warmQuietly } from '../warm.ts'
import { loadList } from './load.ts'
import { renderPick } from './pick.ts'

/** Reads and draws the Visits list, and the work that is held on this device. */
export async function loadAll(): Promise<void> {
  // `loadAll` also runs after held work was sent, and the rep may still be choosing a territory then.
  if (!page.TERR) return
  await Promise.all([loadList(), loadHeld()])
  renderPick()
  warmQuietly()
}

/** Shows the Visits list. A call that is still being opened doesn't come up any more. */
export function showPick(): void {
  asking()
  page.READONLY = false
  tell('pickMsg', '')
  renderPick()
  show('pick')
  warmQuietly()
  void rnOutboxDrainNext('left the sheet').catch(() => {})
}

/** Shows the Visits list, and gives it an entry in the browser's history. */
export function backToPick(): void {
  rnPushView({ t: page.TERR?.id })
  showPick()
}
