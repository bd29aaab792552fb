// Only one act at a time saves on the sheet, and nothing is read meanwhile: the page could show what was read before the save.
import { holdFocus } from '../page/index.ts'
import { $ } from '../theme/index.ts'
import { changed } from './state.ts'

let act: Promise<unknown> | null = null
let write: Promise<unknown> | null = null

/** Whether something can be saved on the sheet now. */
export const isFree = (): boolean => !act && $('sheet').ariaBusy === 'false'

/** Resolves when no act is under way. */
export const acted = async (): Promise<void> => {
  while (act) await act
}

/** Resolves when no request is under way that saves something. */
export const written = async (): Promise<void> => {
  while (write) await write
}

/** Runs an act, from the press to its last message, with all that it saves and reads. Presses during another act are ignored. */
export async function acting(work: () => Promise<unknown>): Promise<void> {
  if (!isFree()) return
  const goOn = holdFocus()
  const mine = work()
  act = mine.catch(() => {})
  await changed('busy')
  await mine.finally(async () => {
    act = null
    await changed('busy')
    goOn()
  })
}

export async function writing<T>(work: () => PromiseLike<T>): Promise<T> {
  const mine = Promise.resolve(work())
  write = mine.catch(() => {})
  return mine.finally(() => {
    write = null
  })
}
