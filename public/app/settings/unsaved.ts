// What was typed on the forms for the distributor's settings and not saved comes back when the browser has dropped the page and loads it again.
import type { ReadResult } from '../../data/index.ts'
import { backWords, keepUnsaved, tell, typeAgain, unlockForm, unsavedBoxes } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { whyClosed } from './row.ts'

/** Calls `act` once the form shows. If work came back to a hidden form, the page would ask about something that nobody sees. */
export function whenShown(form: string, act: () => void): void {
  new ResizeObserver((_, observer) => {
    if (!$(form).checkVisibility()) return
    observer.disconnect()
    act()
  }).observe($(form))
}

/**
 * Lets people type in a form that is filled with these readings, and puts back what they had typed there before. `redraw`: draws what follows from
 * the form's boxes.
 */
export function openForm(form: string, readings: ReadResult[], redraw = () => {}): void {
  if (!unlockForm(form, whyClosed(), ...readings)) return
  const names = new Set([...$(form).querySelectorAll<HTMLInputElement>('[name]')].map(({ name }) => name))
  const readUnsaved = () => {
    const boxes = unsavedBoxes(form, [...names])
    return boxes.length ? boxes : null
  }
  const unsaved = keepUnsaved(() => `${page.ME!.id} ${form}`, readUnsaved)
  whenShown(form, () => {
    const typed = unsaved.take()
    if (!typed) return
    typeAgain(form, typed)
    redraw()
    if (readUnsaved()) tell(`${form}Msg`, backWords(), 'busy')
  })
}
