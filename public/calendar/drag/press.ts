// What a press on the calendar turns into: a tap, a swipe that scrolls the page, or a drag.
import { trackDrag, type Point } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { holdDrawing } from '../state.ts'

/** How long a finger or a pen has to hold still before it can drag, in milliseconds. */
const HOLD_MS = 280
/** How far a finger or a pen may move while it has to hold still, in pixels. If it moves farther, it scrolls the page. */
const HOLD_SLOP = 8
/** A press that has moved so many pixels becomes a drag. */
const DRAG_START = 5

export interface PressHandlers {
  /** Called when a finger or a pen has held still for long enough. Where there is no `onHold`, they drag at once, as a mouse does. */
  onHold?: () => void
  onDragStart: () => void
  onMove: (at: Point) => void
  /** Called when the drag ends with a drop. If it is broken off, only `onEnd` is called. */
  onDrop: () => void
  /** Called at the end of every press, before `onDrop`: removes the card's floating copy, and the marks on the card and where it would land. */
  onEnd: () => void
}

/** Whether a finger or a pen holds a card. The page must not scroll under it then. */
let isHeld = false
/** Whether the press is no tap, because it was held or has moved. If the browser sends a click after it, that is ignored. */
let isNoTap = false
/** What the last press was made with: "mouse", "touch" or "pen". */
let pointerType = ''

export function trackPress(start: PointerEvent, { onHold, onDragStart, onMove, onDrop, onEnd }: PressHandlers): void {
  /** Whether the pointer has to hold still for a while before it can drag. */
  const mustHold = !!onHold && start.pointerType !== 'mouse'
  const resumeDrawing = holdDrawing()
  /** Takes the listeners of this press off the page when it is over. */
  const listeners = new AbortController()
  const timer = mustHold ? setTimeout(allowDrag, HOLD_MS) : 0
  /** Whether the press becomes a drag when it moves, and doesn't scroll the page. */
  let mayDrag = !mustHold

  function allowDrag(): void {
    mayDrag = isHeld = isNoTap = true
    onHold!()
    try {
      navigator.vibrate(15)
    } catch {
      // `vibrate` fails on devices that can't do it, and that doesn't matter.
    }
  }
  function stop(): void {
    clearTimeout(timer)
    listeners.abort()
  }
  function finish(): void {
    stop()
    isHeld = false
    onEnd()
    // Drawing starts again only after the click that follows, which needs the card that was pressed.
    setTimeout(resumeDrawing)
  }
  function move({ clientX: x, clientY: y }: PointerEvent): void {
    const distance = Math.hypot(x - start.clientX, y - start.clientY)
    if (!mayDrag && distance > HOLD_SLOP) {
      isNoTap = true
      finish()
    }
    if (!mayDrag || distance < DRAG_START) return
    isNoTap = true
    stop()
    onDragStart()
    onMove({ x, y })
    trackDrag(start, {
      scrollers: [$('grid')],
      onMove,
      onEnd(isDropped) {
        finish()
        if (isDropped) onDrop()
      },
    })
  }

  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', handle: (event: PointerEvent) => void) =>
    addEventListener(
      type,
      event => {
        if (event.pointerId === start.pointerId) handle(event)
      },
      { signal: listeners.signal },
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
      isNoTap = false
      pointerType = event.pointerType
    },
    true,
  )
  addEventListener(
    'click',
    event => {
      // A click from the keyboard has a `detail` of 0, and never ends a drag, so it always counts.
      if (!isNoTap || !event.detail) return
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
    if (pointerType !== 'mouse' && (event.target as Element).closest('.call, .acct')) event.preventDefault()
  })
}
