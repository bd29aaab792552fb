// A load ticket that is being worked on comes back when the browser has dropped the page and loads it again.
import { backWords, client, keepUnsaved, tell, withViewLocked } from '../../page/index.ts'
import { loadProducts } from '../parts.ts'
import { page } from '../state.ts'
import { asking, isShowing } from '../views.ts'
import { loadDirty, markLoadSaved, savedTexts } from './leave.ts'
import { readLines } from './open.ts'
import { isOnFile, savedAfterAll } from './save.ts'
import { showLoad } from './show.ts'

/** Whether the rep is leaving the page. Ticks are then given up without a question, so they must not come back. */
let isLeaving = false
/** Whether the ticket has unsaved changes, or lines that the rep has ticked while the goods go on the van. */
const isBegun = () => loadDirty() || (isShowing('load') && !isLeaving && page.LROWS.some(({ checked }) => checked))

const unsaved = keepUnsaved(
  () => page.ME && page.LOC && `${page.ME.id} ${page.LOC.id}`,
  () => {
    const { LOAD, LROWS } = page
    // `load` is read only once the work is taken. If another version of the page has kept it in another form, that fails once, and not at every start.
    return LOAD && isBegun()
      ? { id: LOAD.id, load: { ...LOAD, linesShown: [...LOAD.linesShown] }, lines: LROWS, saved: savedTexts() }
      : null
  },
)

addEventListener('pagehide', () => {
  isLeaving = true
})
addEventListener('pageshow', () => {
  isLeaving = false
})

/** Shows the load ticket that was worked on before the page was loaded again, if there is one. */
export async function showUnsavedLoad(): Promise<void> {
  const before = unsaved.peek()
  if (!before) return
  const isWanted = asking()
  // The rep can't begin another ticket meanwhile: once that was saved, this one would still come back, and its goods would be requested twice.
  const [ticket, onFile, catalogueError] = await withViewLocked('v-hand', () =>
    Promise.all([
      client.from('rn_stock_docs').select('status').eq('id', before.id).maybeSingle(),
      readLines(before.id),
      loadProducts(),
    ]),
  )
  if (catalogueError || !isWanted()) return
  const { load, lines, saved } = unsaved.take()!
  // The rep may have pressed Receive or Save, and gone to another application at once.
  if (ticket.data && ticket.data.status !== 'draft') return tell('stockMsg', 'This load is already on your van.')
  page.LOAD = { ...load, linesShown: new Set(load.linesShown) }
  page.LROWS = lines
  if (ticket.data && onFile.data && !lines.some(({ checked }) => checked) && isOnFile(page.LOAD, onFile.data))
    return tell('stockMsg', savedAfterAll(onFile.data.length), 'ok')
  showLoad()
  markLoadSaved(saved)
  tell('loadMsg', backWords(), 'busy')
}
