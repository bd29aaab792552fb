// The page's views: the stock on hand, the count sheet, a transfer, and the load ticket.
import { views } from '../page/index.ts'

type View = 'hand' | 'count' | 'xfer' | 'load'

const stockViews = views<View>()
// `asking` answers a function that tells later whether the rep has asked for no other view (`page/views.ts`).
export const { isShowing, asking } = stockViews

/** What has to be done before another view takes the place of this one. */
const leaveActs = new Map<View, () => void>()
/** Has `act` called before another view takes the place of this one. */
export const whenLeaving = (view: View, act: () => void): void => void leaveActs.set(view, act)

export function show(view: View): void {
  for (const [one, act] of leaveActs) if (one !== view && isShowing(one)) act()
  stockViews.show(view)
}
