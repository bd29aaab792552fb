// Wires the buttons that save something on the check-in sheet, and disables them while nothing can be saved.
import { $ } from '../../theme/index.ts'
import { sheetWasRead } from '../period/reading.ts'
import { page, whenChanged } from '../state.ts'
import { maySaveNow, runAct } from '../writing.ts'
import { wireClose } from './close.ts'
import { wireLeave } from './leave.ts'
import { wireRoa } from './roa.ts'
import { saveSheet } from './sheet.ts'

/**
 * Enables and disables the buttons. A sheet that could not be read can't be saved, and one whose figures could not all be read can't be turned in.
 */
function enableButtons(): void {
  const { DATA, UNREAD, ORG } = page
  const maySave = maySaveNow() && !!DATA && sheetWasRead(UNREAD)
  const off = { save: !maySave, turnIn: !maySave || !!UNREAD.length, reopen: !maySave, roaAdd: !maySaveNow() }
  for (const [id, isOff] of Object.entries(off)) {
    const button = document.getElementById(id) as HTMLButtonElement | null
    if (button) button.disabled = isOff
  }
  for (const button of $('roaRows').querySelectorAll('button')) button.disabled = !maySaveNow()
  $('save').hidden = ORG
}

export function wireSave(): void {
  for (const wire of [wireClose, wireRoa, wireLeave]) wire()
  $('save').addEventListener('click', () => void runAct(saveSheet))
  whenChanged(['sheet', 'org', 'busy'], enableButtons)
}
