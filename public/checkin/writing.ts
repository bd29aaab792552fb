// One act at a time writes to the sheet, and nothing is read meanwhile: what was read before a write would be drawn after it.
import { holdFocus } from '../page/index.ts'
import { $ } from '../theme/index.ts'
import { changed } from './state.ts'

let act: Promise<unknown> | null = null
let write: Promise<unknown> | null = null

/** Whether the sheet that is drawn may be written to just now. */
export const isFree = (): boolean => !act && $('sheet').ariaBusy === 'false'

/** Comes back when no act is under way. */
export const acted = async (): Promise<void> => {
  while (act) await act
}

/** Comes back when no request is out that changes something. */
export const written = async (): Promise<void> => {
  while (write) await write
}

/** From a press to the last word about it, with all that is written and read on the way. A press beside another one is none. */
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
