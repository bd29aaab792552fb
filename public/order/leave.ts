// Asks before somebody leaves a stock order that isn't placed: its typed quantities are not on file.
import { guardUnsavedWork } from '../page/index.ts'
import { rnConfirm } from '../theme/index.ts'
import type { OrderLine } from './lines.ts'
import { page } from './state.ts'
import { takenOff } from './suggest.ts'

/** The quantities that somebody has typed, as text to compare. Lines that were taken off have 0. */
export const typedLinesText = (): string =>
  JSON.stringify([
    ...page.LINES.filter(({ own }) => own).map(({ key, order }) => [key, order]),
    ...[...takenOff].map(key => [key, '0']),
  ])

/** The typed quantities of the order that was placed last. */
let placedLinesText = typedLinesText()
/** Whether the order that was placed last had this quantity of a part. */
const isPlaced = (key: string, order: string) => placedLinesText.includes(JSON.stringify([key, order]))

/** Notes that an order was placed. `typed`: the quantities that were typed for it, as text (`typedLinesText`). */
export function notePlaced(typed: string): void {
  placedLinesText = typed
  for (const key of takenOff) if (isPlaced(key, '0')) takenOff.delete(key)
}

const ask = (): Promise<boolean> =>
  rnConfirm('Leave this stock order without placing it?\n\nWhat you changed on it will be lost.', {
    ok: 'Leave without placing',
    cancel: 'Keep working',
    danger: true,
  })

/** The lines whose typed quantities are not ordered yet. */
export const linesToOrder = (): OrderLine[] => page.LINES.filter(({ own, key, order }) => own && !isPlaced(key, order))

/** Whether somebody has changed the order since one was placed. */
const isTyped = (): boolean => linesToOrder().length > 0 || takenOff.size > 0

export const wireLeave = (): void => guardUnsavedWork({ isDirty: isTyped, ask })
