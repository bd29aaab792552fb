// What every write on the sheet shares: its message line, and that one is made at a time.
import { tell, whileOff, type Tone } from '../../page/index.ts'
import { $, rnSay } from '../../theme/index.ts'
import { isShowing } from '../views.ts'
import { drawControls } from './sheet.ts'

export function say(words: string, tone: Tone = 'bad'): void {
  tell('sheetMsg', words, tone)
  // Whoever has left the sheet by now takes it for done.
  if (words && tone === 'bad' && !isShowing('sheet')) void rnSay($('sheetTitle').textContent, words)
}

let underWay: Promise<unknown> = Promise.resolve()

/** Ends when nothing of a sheet is being written: until then no other load may take its place. */
export const written = (): Promise<unknown> => underWay

export async function writing(work: () => Promise<unknown>): Promise<void> {
  const act = whileOff($('v-sheet').querySelectorAll<HTMLButtonElement>('button[data-writes]:enabled'), work)
  underWay = act.catch(() => {})
  await act.finally(drawControls)
}
