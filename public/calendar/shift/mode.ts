// After a press on "Move calls…", people pick days by pressing them, and can then move the calls of these days.
import { $ } from '../../theme/index.ts'
import { page, render } from '../state.ts'

/** Begins or ends the picking of days. */
export function shiftMode(on = !page.PICKING): Promise<void> {
  page.PICKING = on
  page.PICKED.clear()
  $('shiftBtn').textContent = on ? 'Done' : 'Move calls…'
  $('shiftBtn').classList.toggle('go', on)
  document.body.classList.toggle('picking', on)
  return render()
}
