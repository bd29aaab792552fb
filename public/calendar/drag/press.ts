// What a press on the calendar turns into: a tap, a swipe that scrolls the page, or a drag.
import { carry, type Point } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { takeInHand } from '../state.ts'

/** How long a finger or a pen has to hold still before it can drag, in milliseconds. */
const HOLD_MS = 280
/** How far a finger or a pen may move until then, in pixels. Farther, it scrolls the page. */
const HOLD_SLOP = 8
/** A press that has moved so many pixels becomes a drag. */
const START = 5

export interface Grip {
  /** Called when a finger or a pen has held still for long enough. Where there is no `hold`, they drag at once, as a mouse does. */
  hold?: () => void
  take: () => void
  over: (at: Point) => void
  drop: () => void
  /** Called at the end of every press, before `drop`: takes the marks off the page. */
  leave: () => void
}

/** A finger holds a card: the page must not scroll under it. */
let isHeld = false
/** The press was no tap: it was held, or has moved. If the browser sends a click after it, that is ignored. */
let isSpent = false
let pointer = ''

export function press(start: PointerEvent, { hold, take, over, drop, leave }: Grip): void {
  const waits = !!hold && start.pointerType !== 'mouse'
  const letGo = takeInHand()
  const ended = new AbortController()
  const timer = waits ? setTimeout(arm, HOLD_MS) : 0
  let isArmed = !waits

  function arm(): void {
    isArmed = isHeld = isSpent = true
    hold!()
    try {
      navigator.vibrate(15)
    } catch {
      // Not every device can vibrate.
    }
  }
  function stop(): void {
    clearTimeout(timer)
    ended.abort()
  }
  function finish(): void {
    stop()
    isHeld = false
    leave()
    // Drawing starts again only after the click that follows, which needs the card that was pressed.
    setTimeout(letGo)
  }
  function move({ clientX: x, clientY: y }: PointerEvent): void {
    const way = Math.hypot(x - start.clientX, y - start.clientY)
    if (!isArmed && way > HOLD_SLOP) {
      isSpent = true
      finish()
    }
    if (!isArmed || way < START) return
    isSpent = true
    stop()
    take()
    over({ x, y })
    carry(start, {
      along: [$('grid')],
      over,
      end(isDropped) {
        finish()
        if (isDropped) drop()
      },
    })
  }

  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', hear: (event: PointerEvent) => void) =>
    addEventListener(
      type,
      event => {
        if (event.pointerId === start.pointerId) hear(event)
      },
      { signal: ended.signal },
    )
  listen('pointermove', move)
  listen('pointerup', finish)
  listen('pointercancel', finish)
}

export function wirePresses(): void {
  addEventListener(
    'pointerdown',
    event => {
      if (!event.isPrimary) return
      isSpent = false
      pointer = event.pointerType
    },
    true,
  )
  addEventListener(
    'click',
    event => {
      // A click from the keyboard has a `detail` of 0, and is no part of this press.
      if (!isSpent || !event.detail) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
  const plan = $('plan')
  // This listener is there from the start: when a touch begins, the browser decides whether its scrolling can be prevented at all.
  plan.addEventListener(
    'touchmove',
    event => {
      if (isHeld) event.preventDefault()
    },
    { passive: false },
  )
  plan.addEventListener('contextmenu', event => {
    if (pointer !== 'mouse' && (event.target as Element).closest('.call, .acct')) event.preventDefault()
  })
}
