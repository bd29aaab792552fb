// A load ticket with unsaved changes comes back when the browser has dropped the page and loads it again.
import { backWords, keepUnsaved, tell } from '../../page/index.ts'
import { loadProducts } from '../parts.ts'
import { page } from '../state.ts'
import { asking } from '../views.ts'
import { loadDirty, markLoadSaved, savedTexts } from './leave.ts'
import { showLoad } from './show.ts'

const unsaved = keepUnsaved(
  () => page.ME && page.LOC && `${page.ME.id} ${page.LOC.id}`,
  () => {
    const { LOAD, LROWS } = page
    return LOAD && loadDirty()
      ? { load: { ...LOAD, linesShown: [...LOAD.linesShown] }, lines: LROWS, saved: savedTexts() }
      : null
  },
)

/** Shows the load ticket that was typed and not saved before the page was loaded again, if there is one. */
export async function showUnsaved(): Promise<void> {
  if (!unsaved.peek()) return
  const isWanted = asking()
  if ((await loadProducts()) || !isWanted()) return
  const { load, lines, saved } = unsaved.take()!
  page.LOAD = { ...load, linesShown: new Set(load.linesShown) }
  page.LROWS = lines
  showLoad()
  markLoadSaved(saved)
  tell('loadMsg', backWords(), 'busy')
}
