// The page's views: the stock on hand, the count sheet, a transfer, and the load ticket.
import { views } from '../page/index.ts'

type View = 'hand' | 'count' | 'xfer' | 'load'

const own = views<View>()
export const { isShowing, asking } = own

/** What has to be done before another view takes the place of this one. */
const leaving = new Map<View, () => void>()
export const whenLeaving = (view: View, act: () => void): void => void leaving.set(view, act)

export function show(view: View): void {
  for (const [one, act] of leaving) if (one !== view && isShowing(one)) act()
  own.show(view)
}
