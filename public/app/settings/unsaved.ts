// What was typed on the forms for the distributor's settings and not saved comes back when the browser has dropped the page and loads it again.
import type { ReadResult } from '../../data/index.ts'
import { backWords, keepUnsaved, tell, typeAgain, unlockForm, unsavedBoxes } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { whyClosed } from './row.ts'

/** Lets people type in a form that is filled with these readings, and puts back what they had typed there before. */
export function openForm(form: string, ...readings: ReadResult[]): void {
  if (!unlockForm(form, whyClosed(), ...readings)) return
  const names = new Set([...$(form).querySelectorAll<HTMLInputElement>('[name]')].map(({ name }) => name))
  const readUnsaved = () => {
    const boxes = unsavedBoxes(form, [...names])
    return boxes.length ? boxes : null
  }
  const typed = keepUnsaved(() => `${page.ME!.id} ${form}`, readUnsaved).take()
  if (!typed) return
  typeAgain(form, typed)
  if (readUnsaved()) tell(`${form}Msg`, backWords(), 'busy')
}
