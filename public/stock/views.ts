// What is on board, or one of the three sheets, of which one shows.
import { views } from '../page/index.ts'

type View = 'hand' | 'count' | 'xfer' | 'load'

const own = views<View>()
export const { isShowing, asking } = own

/** What a view has to put away before another one shows. */
const leaving = new Map<View, () => void>()
export const whenLeaving = (view: View, act: () => void): void => void leaving.set(view, act)

export function show(view: View): void {
  for (const [one, act] of leaving) if (one !== view && isShowing(one)) act()
  own.show(view)
}
