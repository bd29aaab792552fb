// Asks before somebody leaves a stock order that isn't placed: its typed quantities are not on file.
import { guardUnsavedWork } from '../page/index.ts'
import { rnConfirm } from '../theme/index.ts'
import type { OrderLine } from './lines.ts'
import { page } from './state.ts'

/** The quantities that somebody has typed, as text to compare. */
export const typedLinesText = (): string =>
  JSON.stringify(page.LINES.filter(({ own }) => own).map(({ key, order }) => [key, order]))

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

/** The lines whose typed quantities are not ordered yet. */
export const linesToOrder = (): OrderLine[] =>
  page.LINES.filter(({ own, key, order }) => own && !placedLinesText.includes(JSON.stringify([key, order])))

/** Whether quantities are typed that weren't ordered. */
const isTyped = (): boolean => typedLinesText() !== placedLinesText

export const wireLeave = (): void => guardUnsavedWork({ isDirty: isTyped, ask })
