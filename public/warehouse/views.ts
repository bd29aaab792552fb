// The queue, one load or one delivery, of which one shows. However deep somebody goes, one Back leads to the queue, and the next one away.
import { views } from '../page/index.ts'
import { rnScreenOpen, rnScreenShutAll } from '../theme/index.ts'

export type View = 'queue' | 'sheet' | 'drop'

/** The history stands on an entry that this page has made. */
let WH_PUSHED = false
/** The card that filled the screen of a small device when somebody went on from it. */
let screen: HTMLElement | null = null

const own = views<View>()
export const { isShowing } = own
const isOwn = (state: unknown) => typeof state === 'object' && state !== null && 'rnWh' in state

export function show(view: View): void {
  if (view !== 'queue' && isShowing('queue')) {
    if (!WH_PUSHED) history.pushState({ rnWh: view }, '')
    WH_PUSHED = true
    screen = document.querySelector('.card.rnScreen')
    rnScreenShutAll()
  }
  own.show(view)
  if (view !== 'queue' || !screen) return
  // Its own entry is the one that the history stands on now.
  rnScreenOpen(screen, true)
  screen = null
}

export function backToQueue(): void {
  if (WH_PUSHED && isOwn(history.state)) return history.back()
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
