// The page's views: the stock on hand, the count sheet, a transfer, and the load ticket.
import { views } from '../page/index.ts'

type View = 'hand' | 'count' | 'xfer' | 'load'

const stockViews = views<View>()
// `asking` is called when the rep asks for a view that is read first. It answers a function that tells later whether the rep still waits for that
// view.
export const { isShowing, asking } = stockViews

/** For each view that needs it: what has to be done before another view takes its place. */
const leaveActs = new Map<View, () => void>()
/** Has `act` called before another view takes the place of `view`. */
export const whenLeaving = (view: View, act: () => void): void => void leaveActs.set(view, act)

export function show(view: View): void {
  for (const [one, act] of leaveActs) if (one !== view && isShowing(one)) act()
  stockViews.show(view)
}
