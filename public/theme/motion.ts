// Movement between screens. A new page hides its content until its reads are in, so that one finished screen follows another.
import { isApple } from './heads.ts'
import { addStyle } from './html.ts'
import { pickUpBar, RN_LOADS, rnBarFinish, rnBarFly } from './load-bar.ts'
import { device } from './storage.ts'
import { highlightTab } from './tabs.ts'
import { afterLoad, slideIn, watchAddress, watchDialogs, watchViews } from './watchers.ts'

/** How long it takes until a new view or card is in its place. */
export const RN_MOTION_MS = 230
const RN_MOTION_EASE = 'cubic-bezier(.2,.8,.2,1)'

/** What can be animated: going from page to page, changing the view of a page, and opening a dialog. */
const animationKinds = ['pages', 'views', 'dialogs'] as const
type AllowedAnimations = Record<(typeof animationKinds)[number], boolean>

/** Which animations a stored setting allows; null when nothing may move. */
export function allowedAnimations(stored: string | null): AllowedAnimations | null {
  const setting = stored || 'on'
  if (setting === 'off' || setting === 'tripped') return null
  const named = setting.split(',')
  return Object.fromEntries(
    animationKinds.map(kind => [kind, setting === 'on' || named.includes(kind)]),
  ) as AllowedAnimations
}

/** Whether the person has asked for as little motion as possible, in the settings of the device. */
export const prefersNoMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/**
 * Whether two page starts in a row have never finished. Animations are then turned off: they may be the cause, and would also break the page on which
 * people can turn them off. Otherwise this start is counted until it has finished. Tabs that open in the background don't count: nothing moves there,
 * and several may open at once.
 */
function hasFailedTwice(): boolean {
  if (document.hidden) return false
  /** How many page starts in a row have never finished. */
  const strikes = Number(device.read('rn.motion.boot')) || 0
  if (strikes >= 2) {
    device.write('rn.motion', 'tripped')
    device.remove('rn.motion.boot')
    return true
  }
  device.write('rn.motion.boot', String(strikes + 1))
  const finished = () => device.remove('rn.motion.boot')
  afterLoad(3000, finished)
  addEventListener('pagehide', finished)
  return false
}

// Each animation names only its start: if a transform stayed on an element, everything fixed inside it would be placed by that element. The heads of
// tables don't stick to the top while their view slides in: in Safari, such a head sometimes stayed invisible. There, the boxes around tables don't
// scroll meanwhile, either: sometimes such a box stayed empty until a tap.
const style = ({ pages, dialogs }: AllowedAnimations) => `
@media (prefers-reduced-motion: no-preference) {
  @keyframes rnSlideIn { from { transform: translateX(5%); opacity: .35; } }
  @keyframes rnRise { from { transform: translateY(26px); opacity: 0; } }
  .view.rnViewIn, .wrap.rnViewIn { animation: rnSlideIn ${RN_MOTION_MS}ms ${RN_MOTION_EASE}; }
  :root:has(.rnViewIn), body:has(.rnViewIn) { overflow-x: clip; }
  :is(.rnArriving, .rnViewIn) thead { position: static !important; }
  ${isApple() ? ':is(.rnArriving, .rnViewIn) .scroll { overflow: hidden !important; }' : ''}
  .rnRiseIn${dialogs ? ', :is(.modal, .ask).on > :first-child' : ''} { animation: rnRise ${Math.round(RN_MOTION_MS * 0.85)}ms ${RN_MOTION_EASE}; }
  ${
    pages
      ? `
  @keyframes rnOldOut { to { opacity: 0; } }
  ::view-transition-old(root) { z-index: 1; animation: rnOldOut ${Math.round(RN_MOTION_MS * 0.45)}ms ease-in forwards; }
  ::view-transition-new(root) { animation: none; }
  @media screen { .rnArriving .wrap { visibility: hidden; } }`
      : ''
  }
}`

/** Skips the browser's transition between pages. The stylesheet always asks for it, because the browser looks there before any script has run. */
function skipPageTransitions(): void {
  for (const moment of ['pageswap', 'pagereveal'] as const) {
    addEventListener(moment, ({ viewTransition }) => {
      viewTransition?.ready.catch(() => {})
      viewTransition?.skipTransition()
    })
  }
}

export function setUpMotion(): void {
  const allowed = allowedAnimations(device.read('rn.motion'))
  if (!allowed?.pages) skipPageTransitions()
  if (!allowed || hasFailedTwice()) return
  const hidesContent = allowed.pages && !prefersNoMotion()
  /** The browser's transition from the previous page to this one; null if there is none. */
  let transition: ViewTransition | null = null
  addEventListener(
    'pagereveal',
    event => {
      if (!allowed.pages) return
      transition = event.viewTransition
      // The transition is cut short on purpose when the content comes in: that is no error.
      transition?.ready.catch(() => {})
      pickUpBar(!!transition)
      // The load bar may go on from the previous page. If this page doesn't hide its content until its reads are in (`rnArrived`), and reads nothing,
      // nothing else would end that bar.
      if (!window.rnArrived)
        afterLoad(500, () => {
          if (!RN_LOADS) rnBarFinish()
        })
    },
    { once: true },
  )
  addStyle('rnMotion', style(allowed))
  if (hidesContent) hideUntilRead(() => transition)
  if (allowed.views) {
    watchAddress()
    afterLoad(700, () => {
      watchViews()
      if (allowed.dialogs) watchDialogs()
    })
  }
}

/** Hides the content of a page that has just opened until its reads are over. */
function hideUntilRead(transition: () => ViewTransition | null): void {
  const root = document.documentElement
  /** The timer that shows the content a moment after the last read, and not at once, because another read may follow. */
  let settling: number | undefined
  let isRevealed = false

  const reveal = () => {
    if (isRevealed) return
    isRevealed = true
    delete window.rnArrived
    void rnBarFly()
    root.classList.remove('rnArriving')
    dispatchEvent(new Event('rn-arrived'))
    transition()?.skipTransition()
    const content = document.querySelector('.wrap')
    if (content && !document.querySelector('.view.rnViewIn')) slideIn(content)
  }

  root.classList.add('rnArriving')
  window.rnArrived = loads => {
    clearTimeout(settling)
    if (!loads) settling = window.setTimeout(reveal, 60)
  }
  afterLoad(500, () => {
    if (!RN_LOADS) reveal()
  })
  addEventListener('pageshow', event => {
    if (!event.persisted) return
    reveal()
    if (ownTab?.parentElement) highlightTab(ownTab.parentElement, tab => tab === ownTab)
    ownTab = null
  })
  // After six seconds the content shows even if reads are still missing, because a blank page is worse than one without an animation.
  setTimeout(reveal, 6000)
  // This listener is on the window, so that it runs last: a page may ask first whether somebody really leaves it.
  addEventListener('click', highlightTappedTab)
}

/** The tab of this page. Back may show the page again as it was left, with the tapped tab highlighted: then this one is highlighted again. */
let ownTab: Element | null = null

/** Highlights the tab that was tapped: the browser keeps a picture of this page on the screen until the next one shows. */
function highlightTappedTab(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>('nav a[href]')
  if (!link || event.defaultPrevented || link.target || event.ctrlKey || event.metaKey || event.shiftKey) return
  const bar = link.parentElement!
  if (!ownTab?.isConnected) ownTab = bar.querySelector('a.on')
  highlightTab(bar, tab => tab === link)
}
