// Asks before somebody leaves a stock order that isn't placed: its typed quantities are kept nowhere else.
import { guardUnsavedWork } from '../page/index.ts'
import { rnConfirm } from '../theme/index.ts'
import { page } from './state.ts'

/** The quantities that somebody has typed, as text to compare. */
export const typedLines = (): string =>
  JSON.stringify(page.LINES.filter(({ own }) => own).map(({ key, order }) => [key, order]))

/** The typed quantities of the order that was placed last. */
let placedLines = typedLines()
/** Notes that an order was placed. `typed`: the quantities that were typed for it, as text (`typedLines`). */
export const notePlaced = (typed: string): void => {
  placedLines = typed
}

const ask = (): Promise<boolean> =>
  rnConfirm('Leave this stock order without placing it?\n\nThe quantities that you typed will be lost.', {
    ok: 'Leave without placing',
    cancel: 'Keep working',
    danger: true,
  })

export const wireLeave = (): void => guardUnsavedWork({ isDirty: () => typedLines() !== placedLines, ask })
