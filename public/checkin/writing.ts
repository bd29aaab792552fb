// Only one act at a time may save something on the sheet. The sheet isn't read during a save, or the page could show what was there before the save.
import { rememberFocus } from '../page/index.ts'
import { $ } from '../theme/index.ts'
import { changed } from './state.ts'

/** The act that is under way, such as turning in the sheet; null if there is none. */
let runningAct: Promise<unknown> | null = null
/** The request that is saving something just now; null if there is none. */
let runningSave: Promise<unknown> | null = null

/** Whether something can be saved on the sheet now. */
export const maySaveNow = (): boolean => !runningAct && $('sheet').ariaBusy === 'false'

/** Resolves when no act is under way. */
export const actsDone = async (): Promise<void> => {
  while (runningAct) await runningAct
}

/** Resolves when no request is under way that saves something. */
export const savesDone = async (): Promise<void> => {
  while (runningSave) await runningSave
}

/** Runs an act, such as turning in the sheet: all that a press saves, reads and says. Presses during another act are ignored. */
export async function runAct(work: () => Promise<unknown>): Promise<void> {
  if (!maySaveNow()) return
  const restoreFocus = rememberFocus()
  const mine = work()
  runningAct = mine.catch(() => {})
  await changed('busy')
  await mine.finally(async () => {
    runningAct = null
    await changed('busy')
    restoreFocus()
  })
}

/** Runs a request that saves something. The sheet isn't read before it has ended. */
export async function runSave<T>(work: () => PromiseLike<T>): Promise<T> {
  const mine = Promise.resolve(work())
  runningSave = mine.catch(() => {})
  return mine.finally(() => {
    runningSave = null
  })
}
