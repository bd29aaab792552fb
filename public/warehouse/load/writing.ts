// What all saves on a load's sheet share: the message line, and that only one runs at a time.
import { tell, withControlsOff, type Tone } from '../../page/index.ts'
import { $, rnSay } from '../../theme/index.ts'
import { isShowing } from '../views.ts'
import { drawControls } from './sheet.ts'

/** Shows a message on the sheet of the load. */
export function say(words: string, tone: Tone = 'bad'): void {
  tell('sheetMsg', words, tone)
  // An error is also shown in a dialog if the person has left the sheet: they would take the act for done.
  if (words && tone === 'bad' && !isShowing('sheet')) void rnSay($('sheetTitle').textContent, words)
}

/** The last act that saves something on the sheet. It may still be running. */
let lastSave: Promise<unknown> = Promise.resolve()

/** Resolves when nothing on the sheet is being saved. Until then no other load may be opened. */
export const allSaved = (): Promise<unknown> => lastSave

/** Runs an act with all buttons disabled that save something on the sheet. */
export async function withButtonsOff(work: () => Promise<unknown>): Promise<void> {
  const act = withControlsOff($('v-sheet').querySelectorAll<HTMLButtonElement>('button[data-writes]:enabled'), work)
  lastSave = Promise.allSettled([lastSave, act])
  await act.finally(drawControls)
}

/** Like `withButtonsOff`, for an act that people begin by a key: it waits for the acts before it, whose buttons are disabled. */
export function inTurn(work: () => Promise<unknown>): Promise<void> {
  const act = lastSave.then(() => withButtonsOff(work))
  lastSave = act.catch(() => {})
  return act
}
