// The button "Move calls…" turns this mode on: a press on a day then picks it, and its calls can be moved.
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
