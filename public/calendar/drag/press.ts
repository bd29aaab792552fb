// What becomes of a press: a tap, a swipe that scrolls the page, or something that is carried.
import { carry, type Point } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { takeInHand } from '../state.ts'

/** So long a finger or a pen holds still before it may carry. */
const HOLD_MS = 280
/** Moved farther before that, it scrolls. */
const HOLD_SLOP = 8
/** Moved so far, it carries. */
const START = 5

export interface Grip {
  /** Where it is given, a finger or a pen has to hold still first. It is told that it has. */
  hold?: () => void
  take: () => void
  over: (at: Point) => void
  drop: () => void
  /** Before it is dropped, and whatever else comes of the press: all marks go. */
  leave: () => void
}

/** A finger holds something: the page must not scroll under it. */
let isHeld = false
/** The press was no tap, though the browser may make a click of it. */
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
      // Not every device can.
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
    // A click still finds the card that was pressed.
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
      // The keyboard's clicks count none.
      if (!isSpent || !event.detail) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
  const plan = $('plan')
  // Browsers ask before a touch begins whether somebody may refuse it.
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
