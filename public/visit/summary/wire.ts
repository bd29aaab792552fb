// Handles presses on the summary's links and buttons outside its rows, for instance Save.
import { boxOf, tell, withButtonOff } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { isTyped } from '../draft.ts'
import { goToDoc } from '../paper/status.ts'
import { persist } from '../save/persist.ts'
import { page, whenChanged } from '../state.ts'
import { isShowing } from '../views.ts'
import { sumAction } from './action.ts'
import { wireMore } from './more.ts'
import { backToSheet, openSummary, savedWords, wireOpening } from './open.ts'
import { wireSummaryRows } from './typed.ts'

/** Saves the call from its summary. */
async function save(): Promise<void> {
  if (!boxOf('visitDate').value) {
    backToSheet()
    return tell('sheetMsg', 'A date of call is needed before this can be saved.')
  }
  const visit = page.VISIT
  // If the last line was just set to 0, the summary has given way to the sheet.
  const msg = isShowing('sum') ? 'sumMsg' : 'sheetMsg'
  const saved = await withButtonOff('sumSave', null, () => persist('open', msg, { tells: true }))
  // If the rep has typed on or gone elsewhere since pressing Save, the summary isn't drawn again, and no message is shown.
  const isLeft = () => page.VISIT !== visit || !isShowing('sum') || isTyped()
  if (!saved || saved.isHeld || isLeft()) return
  const { note, failed } = saved.paper
  const tone = failed ? 'bad' : 'ok'
  const isEmpty = await openSummary()
  if (isEmpty) return tell('sheetMsg', `Saved.${note}`, tone)
  if (isLeft()) return
  tell('sumMsg', note ? `Saved.${note}` : savedWords(), tone)
}

export function wireSummary(): void {
  wireSummaryRows()
  wireMore()
  wireOpening()
  whenChanged(['paper'], () => isShowing('sum') && sumAction())
  $('toSummary').addEventListener('click', () => void openSummary())
  // Ctrl+Enter opens the summary. With the Tab key, the rep would have to pass dozens of boxes to reach its button.
  $('v-sheet').addEventListener('keydown', event => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    $('toSummary').focus()
    $('toSummary').click()
  })
  $('sumBack').addEventListener('click', backToSheet)
  $('sumSave').addEventListener('click', () => void save())
  $('crumbSum').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toSheet')) return
    event.preventDefault()
    backToSheet()
  })
  for (const id of ['sumOnPaper', 'sumDocs', 'sheetPaper']) {
    $(id).addEventListener('click', event => {
      const doc = (event.target as Element).closest<HTMLElement>('[data-doc]')?.dataset.doc
      if (!doc) return
      event.preventDefault()
      goToDoc(doc)
    })
  }
}
