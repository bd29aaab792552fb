// "Move calls…": while it is on, days are picked instead of looked at.
import { $ } from '../../theme/index.ts'
import { page, render } from '../state.ts'

export function shiftMode(on = !page.PICKING): Promise<void> {
  page.PICKING = on
  page.PICKED.clear()
  $('shiftBtn').textContent = on ? 'Done' : 'Move calls…'
  $('shiftBtn').classList.toggle('go', on)
  document.body.classList.toggle('picking', on)
  return render()
}
