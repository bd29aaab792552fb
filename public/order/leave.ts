// What somebody has made of the order stands nowhere but here until it is placed.
import { guard } from '../page/index.ts'
import { rnConfirm } from '../theme/index.ts'
import { page } from './state.ts'

export const typedLines = (): string =>
  JSON.stringify(page.LINES.filter(({ own }) => own).map(({ key, order }) => [key, order]))

/** What was typed of the order that was placed last. */
let placed = typedLines()
export const settle = (typed: string): void => {
  placed = typed
}

const ask = (): Promise<boolean> =>
  rnConfirm('Leave this stock order without placing it?\n\nThe quantities that you typed are kept nowhere else.', {
    ok: 'Leave without placing',
    cancel: 'Keep working',
    danger: true,
  })

export const wireLeave = (): void => guard({ isDirty: () => typedLines() !== placed, ask })
