// The sheet of a load. Somebody fills it in while fetching the goods in the warehouse and signs it, and then a second person signs, too.
import { guardUnsavedWork, wireGridKeys, wireWheel } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { openDrop } from '../drop/open.ts'
import { page } from '../state.ts'
import { backToQueue, isShowing } from '../views.ts'
import { isAdding, wireAdditions } from './additions.ts'
import { wireDiscard } from './discard.ts'
import { hasUnsavedQtys, keepTyped } from './lines.ts'
import { readRiders } from './riders.ts'
import { savePulled } from './save.ts'
import { paintLine } from './sheet.ts'
import { wireSignatures } from './stamp.ts'
import { wireUndo } from './undo.ts'
import { withButtonsOff } from './writing.ts'

function takeTyped({ target }: Event): void {
  const box = target as HTMLInputElement
  const { id } = box.closest('tr')!.dataset
  const line = page.LINES.find(one => one.id === id)!
  line.pulled = box.value
  keepTyped(line)
  paintLine(line, box)
}

async function openRider(id: string): Promise<void> {
  await openDrop(id, 'sheetMsg')
  // If the load's sheet is still showing, the delivery could not be opened. Perhaps it no longer goes out with this load, so the load's deliveries
  // are read again.
  if (isShowing('sheet')) await readRiders(page.DOC!.id)
}

export function wireLoad(): void {
  // Two tables work as one spreadsheet: the load's lines, and below them those that were added after the ticket was written.
  $('pullSheet').addEventListener('input', takeTyped)
  wireGridKeys($('pullSheet'))
  wireWheel($('pullSheet'))
  for (const wire of [wireUndo, wireSignatures, wireDiscard, wireAdditions]) wire()
  $('sheetSave').addEventListener('click', () => void withButtonsOff(savePulled))
  guardUnsavedWork({ isDirty: () => hasUnsavedQtys() || isAdding() })
  $('sheetBack').addEventListener('click', backToQueue)
  $('sheetPrint').addEventListener('click', () => window.print())
  $('crumbSheet').addEventListener('click', event => {
    event.preventDefault()
    backToQueue()
  })
  $('ridersCard').addEventListener('click', ({ target }) => {
    const drop = (target as Element).closest<HTMLElement>('[data-drop]')?.dataset.drop
    if (drop) void openRider(drop)
  })
}
