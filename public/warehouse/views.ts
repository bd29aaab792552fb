// The page's views: the lists of loads and deliveries (`queue`), the sheet of a load, a delivery. From the last two, Back always leads to the lists,
// and from there off the page.
import { views } from '../page/index.ts'
import { rnScreenOpen, rnScreenShutAll } from '../theme/index.ts'

export type View = 'queue' | 'sheet' | 'drop'

/** Whether this page has added an entry to the browser's history, which Back will use up. */
let WH_PUSHED = false
/** On a small device: the card that filled the screen before a load or delivery was opened. */
let fullCard: HTMLElement | null = null

const warehouseViews = views<View>()
export const { isShowing } = warehouseViews
/** Whether an entry of the browser's history is the one that this page has added. */
const isOwnEntry = (state: unknown) => typeof state === 'object' && state !== null && 'rnWh' in state

export function show(view: View): void {
  if (view !== 'queue' && isShowing('queue')) {
    if (!WH_PUSHED) history.pushState({ rnWh: view }, '')
    WH_PUSHED = true
    fullCard = document.querySelector('.card.rnScreen')
    rnScreenShutAll()
  }
  warehouseViews.show(view)
  if (view !== 'queue' || !fullCard) return
  // `true`: the card's entry is in the browser's history already.
  rnScreenOpen(fullCard, true)
  fullCard = null
}

/** Shows the lists of loads and deliveries. The browser's history goes back, too, if this page has added an entry. */
export function backToQueue(): void {
  if (WH_PUSHED && isOwnEntry(history.state)) return history.back()
  WH_PUSHED = false
  show('queue')
}

export function wireViews(): void {
  addEventListener('popstate', () => {
    if (!WH_PUSHED) return
    WH_PUSHED = false
    show('queue')
  })
}
