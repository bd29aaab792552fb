// The thin bar under the header that shows while something is being read. It appears only if that takes a while, and goes on from page to page.
import { showAboveAll } from './above.ts'
import { addStyle, element, html } from './html.ts'
import css from './load-bar.css?inline'
import { parsed, tab } from './storage.ts'

/** How long the bar takes to fill to its end (`rnBarFinish`), or to leave at the right edge (`rnBarFly`). */
const RN_BAR_FINISH_MS = 300
const RN_BAR_FLY_MS = 130
const RN_BAR_FLY_EASE = 'cubic-bezier(.55,0,1,.45)'

/** How many reads this page is waiting for. */
export let RN_LOADS = 0
/** What the bar is doing now. */
let RN_BAR: 'idle' | 'running' | 'finishing' = 'idle'

/** Whether the bar can be seen. For the first moment it runs unseen, because most reads are over by then. */
let isShown = false
/** The timers of the bar's next steps. */
let timers: number[] = []
/** The animation frame in which the bar is to be put under the header. */
let frame = 0
/** The timer that ends the bar a moment after the last read, and not at once, because another read often follows. */
let settleTimer: number | undefined
/** Lets the code go on that waits until the bar has left the screen (`rnBarFly`); null if none waits. */
let endFly: (() => void) | null = null
/** The control that was last pressed. If a read begins soon after that, it turns busy. */
let lastPress: { control: Element; at: number } | null = null

/** Plans one of the bar's next steps, which `cancelSteps` can cancel. */
const schedule = (ms: number, step: () => void) => void timers.push(window.setTimeout(step, ms))

/** Cancels what is still planned for the bar. Code that waits for `rnBarFly` goes on at once. */
function cancelSteps(): void {
  cancelAnimationFrame(frame)
  timers.forEach(clearTimeout)
  timers = []
  endFly?.()
  endFly = null
}

const theBar = () => document.getElementById('rnLoadBar')
const fillOf = (bar: HTMLElement) => bar.firstElementChild as HTMLElement
/** How far the bar has come, in percent. Reading the style needs no layout of the page. */
const progress = (bar: HTMLElement) => 100 * Number.parseFloat(getComputedStyle(fillOf(bar)).scale)

function makeBar(): HTMLElement {
  addStyle('rnLoadCss', css)
  const bar = element(html`<div id="rnLoadBar"><div class="fill"></div><div class="tip"></div></div>`)
  showAboveAll(bar)
  return bar
}

/** Moves the bar by `scale`, which the browser does beside the page's own work: for a `width` it would lay out and paint the page at every frame. */
function putFill(bar: HTMLElement, percent: number, transition: string): void {
  const [fill, tip] = bar.children as unknown as HTMLElement[]
  fill!.style.transition = tip!.style.transition = transition
  fill!.style.scale = `${percent / 100} 1`
  tip!.style.translate = `${percent}%`
}

/** Sets how much of the bar is filled, without an animation. Reading the style makes the next animation start from there. */
function setFill(bar: HTMLElement, percent: number): void {
  putFill(bar, percent, 'none')
  progress(bar)
}

const moveFill = (bar: HTMLElement, percent: number, ms: number, ease: string) =>
  putFill(bar, percent, `scale ${ms}ms ${ease}, translate ${ms}ms ${ease}`)

const freezeFill = (bar: HTMLElement) => setFill(bar, progress(bar))

function resetBar(bar: HTMLElement): void {
  RN_BAR = 'idle'
  isShown = false
  setFill(bar, 0)
}

/** Call it with true before each read that a screen needs, and with false after it, whatever comes of the read. */
export function rnLoading(on: boolean): void {
  RN_LOADS = Math.max(0, RN_LOADS + (on ? 1 : -1))
  clearTimeout(settleTimer)
  settleTimer = RN_LOADS
    ? undefined
    : window.setTimeout(() => {
        settleTimer = undefined
        if (!window.rnArrived) rnBarFinish()
        for (const go of idleWaiters.splice(0)) go()
      }, 80)
  if (RN_LOADS) rnBarStart()
  if (on && lastPress?.control.isConnected && performance.now() - lastPress.at < 1500)
    lastPress.control.classList.add('rnBusy')
  if (!RN_LOADS) for (const busy of document.querySelectorAll('.rnBusy')) busy.classList.remove('rnBusy')
  window.rnArrived?.(RN_LOADS)
}

/** The functions that end the waits of `whenIdle`. */
const idleWaiters: (() => void)[] = []
/** Resolves when the page no longer waits for any read. Reads in the background wait for this. */
export const whenIdle = (): Promise<void> =>
  RN_LOADS || settleTimer ? new Promise(go => void idleWaiters.push(go)) : Promise.resolve()

/** Starts the bar. `from`: how much of it is filled already, in percent. `now`: it shows at once, and not only if the reads take a while. */
export function rnBarStart(from = 0, now = false): void {
  if (RN_BAR === 'running') return
  const bar = theBar() ?? makeBar()
  cancelSteps()
  /** How much of the bar is filled at the beginning, in percent. */
  const start = Math.max(from, RN_BAR === 'finishing' ? progress(bar) : 0)
  // The bar first runs to 70 %. If it goes on from near there or from farther right, it runs 6 % on instead, so that it never moves back.
  const firstStop = Math.min(100, Math.max(70, start + 6))
  RN_BAR = 'running'
  let placeBar: (() => void) | null = () => {
    placeBar = null
    const header = document.querySelector('body > header')
    bar.style.top = `${Math.max(0, Math.round(header?.getBoundingClientRect().bottom ?? 0))}px`
    setFill(bar, start)
    moveFill(bar, firstStop, 1100, 'cubic-bezier(.15,.75,.3,1)')
  }
  const show = () => {
    // The reads may be over already: then the bar ends without having shown.
    if (settleTimer) return schedule(80, show)
    placeBar?.()
    bar.classList.add('on')
    isShown = true
  }
  if (now || isShown) show()
  else {
    // The header is measured only when the effect of the press shows, because measuring makes the browser lay out the page.
    frame = requestAnimationFrame(() => schedule(0, () => placeBar?.()))
    schedule(120, show)
  }
  schedule(1150, () => moveFill(bar, Math.max(94, firstStop), 9000, 'cubic-bezier(.1,.6,.2,1)'))
}

/** Fills the bar to its end, and answers how many milliseconds that takes. */
export function rnBarFinish(): number {
  const bar = theBar()
  if (!bar || RN_BAR !== 'running') return 0
  cancelSteps()
  if (!isShown) {
    resetBar(bar)
    return 0
  }
  RN_BAR = 'finishing'
  freezeFill(bar)
  moveFill(bar, 100, RN_BAR_FINISH_MS, 'cubic-bezier(.3,.7,.4,1)')
  schedule(RN_BAR_FINISH_MS + 120, () => bar.classList.remove('on'))
  schedule(RN_BAR_FINISH_MS + 380, () => resetBar(bar))
  return RN_BAR_FINISH_MS
}

/** Sends the bar to the right edge and removes it there. Resolves at that moment, to show the screen that was waited for. */
export function rnBarFly(): Promise<void> {
  const bar = theBar()
  if (!bar || RN_BAR !== 'running' || !isShown) {
    rnBarFinish()
    return Promise.resolve()
  }
  cancelSteps()
  RN_BAR = 'finishing'
  freezeFill(bar)
  moveFill(bar, 100, RN_BAR_FLY_MS, RN_BAR_FLY_EASE)
  return new Promise(resolve => {
    endFly = resolve
    schedule(RN_BAR_FLY_MS, () => {
      bar.style.transition = 'none'
      bar.classList.remove('on')
      resetBar(bar)
      requestAnimationFrame(() => {
        bar.style.transition = ''
      })
      cancelSteps()
    })
  })
}

/** Continues the previous page's bar where it had stopped. */
export function pickUpBar(betweenPages: boolean): void {
  /** Where the previous page's bar had stopped, in percent (`p`), and when (`t`). */
  const carried = parsed<{ p: number; t: number }>(tab.read('rn.bar'))
  tab.remove('rn.bar')
  const percent = carried && Date.now() - carried.t < 3000 ? carried.p : 0
  if (percent > 0 || betweenPages) rnBarStart(Math.max(12, percent), true)
}

/** Whether a press was meant for a busy button. Such a button takes none, so the press reaches what lies under it. */
function isOnBusy({ detail, target, clientX, clientY }: MouseEvent): boolean {
  if (!detail) return false
  return [...document.querySelectorAll('.rnBusy')].some(busy => {
    const { left, right, top, bottom } = busy.getBoundingClientRect()
    const isOver = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom
    return isOver && target !== busy && (target as Element).contains(busy)
  })
}

/** Starts the bar when somebody leaves for another page of this application. */
function onNavigate({ destination, navigationType, downloadRequest, hashChange }: NavigateEvent): void {
  if (destination.sameDocument || hashChange || navigationType === 'reload' || downloadRequest !== null) return
  if (new URL(destination.url).origin !== location.origin) return
  rnBarStart(0, true)
  // If no other page has come after four seconds, this one has stayed, and the bar ends unless something is being read.
  schedule(4000, () => {
    if (!RN_LOADS) rnBarFinish()
  })
}

export function setUpLoadBar(): void {
  document.addEventListener(
    'click',
    event => {
      if (isOnBusy(event)) {
        event.preventDefault()
        return event.stopImmediatePropagation()
      }
      const control = (event.target as Element).closest('button, .btn, tr.click, tr[data-a], .tile')
      // Keypad keys, and the arrows in `.case`, type a number: they never turn busy, because the next press follows at once.
      if (control && !control.closest('.rn-keypad, .case')) lastPress = { control, at: performance.now() }
    },
    true,
  )
  // Older browsers don't report that a page is being left: there the bar begins only with the next page's own reads.
  window.navigation?.addEventListener('navigate', onNavigate)
  addEventListener('pagehide', () => {
    const bar = theBar()
    if (bar && RN_BAR === 'running')
      tab.write('rn.bar', JSON.stringify({ p: Math.min(90, Math.round(progress(bar))), t: Date.now() }))
  })
  // The browser's Back may show the page as it was left, with its bar still running. If the page is reading nothing, the bar is ended here.
  addEventListener('pageshow', event => {
    if (event.persisted && !RN_LOADS) void rnBarFly()
  })
}
