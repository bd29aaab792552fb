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
/** Notes that an order was placed. `typed`: the quantities that were typed for it, as text (`typedLinesText`). */
export const notePlaced = (typed: string): void => {
  placedLinesText = typed
}

const ask = (): Promise<boolean> =>
  rnConfirm('Leave this stock order without placing it?\n\nThe quantities that you typed will be lost.', {
    ok: 'Leave without placing',
    cancel: 'Keep working',
    danger: true,
  })

/** Whether the order that was placed last had this quantity of a part. */
const isPlaced = (key: string, order: string) => placedLinesText.includes(JSON.stringify([key, order]))

/** The lines whose typed quantities are not ordered yet. */
export const linesToOrder = (): OrderLine[] => page.LINES.filter(({ own, key, order }) => own && !isPlaced(key, order))
/** The keys of the lines that were taken off since the last order. */
export const keysTakenOff = (): string[] => [...takenOff].filter(key => !isPlaced(key, '0'))

/** Whether quantities are typed that weren't ordered. */
const isTyped = (): boolean => linesToOrder().length > 0 || keysTakenOff().length > 0

export const wireLeave = (): void => guardUnsavedWork({ isDirty: isTyped, ask })
