// Dragging something over the page with a mouse, a pen or a finger.

export interface Point {
  x: number
  y: number
}

interface DragOptions {
  /** Elements that scroll, as the page does, when the pointer comes near their edges. */
  scrollers?: Element[]
  /** Called once a frame at most, when the pointer has moved or the page has scrolled under it. */
  onMove: (at: Point) => void
  /**
   * Called at the end. `isDropped`: the pointer was lifted, after a last `onMove`; false when the browser has ended the drag, for instance to scroll.
   */
  onEnd: (isDropped: boolean) => void
}

/** The page scrolls when the pointer is nearer to an edge than this, in pixels. */
const EDGE = 60

/** A coordinate that trails the pointer's by up to `EDGE` pixels: the difference tells which way the pointer has moved. */
const trailing = (trail: number, at: number) => Math.max(at - EDGE, Math.min(at + EDGE, trail))

/** Pixels to scroll in `ms` milliseconds: more, the nearer the edge is. None until the pointer has moved toward it, since a drag may begin there. */
function scrollStep(at: number, trail: number, low: number, high: number, ms: number): number {
  // How far the pointer is inside the zone at an edge, in pixels: below 0 at the left or upper edge.
  const depth = at < trail - 10 ? Math.min(0, at - low - EDGE) : at > trail + 10 ? Math.max(0, at - high + EDGE) : 0
  return (Math.max(-EDGE, Math.min(EDGE, depth)) * ms) / 64
}

/** The part of the window that no sticky header covers. */
export function uncoveredWindow(): DOMRect {
  const head = parseFloat(document.documentElement.style.getPropertyValue('--head')) || 0
  return new DOMRect(0, head, innerWidth, innerHeight - head)
}

/** Scrolls an element if the pointer is near its edge. Answers whether it has moved. */
function scroll(host: Element, at: Point, trail: Point, ms: number): boolean {
  const uncovered = uncoveredWindow()
  const { left, right, top, bottom } = host === document.scrollingElement ? uncovered : host.getBoundingClientRect()
  const x = scrollStep(at.x, trail.x, Math.max(left, uncovered.left), Math.min(right, uncovered.right), ms)
  const y = scrollStep(at.y, trail.y, Math.max(top, uncovered.top), Math.min(bottom, uncovered.bottom), ms)
  if (!x && !y) return false
  const { scrollLeft, scrollTop } = host
  host.scrollBy({ left: x, top: y, behavior: 'instant' })
  return host.scrollLeft !== scrollLeft || host.scrollTop !== scrollTop
}

/** Follows a pointer that is down until it is lifted. */
export function trackDrag(start: PointerEvent, { scrollers = [], onMove, onEnd }: DragOptions): void {
  // All that may scroll during the drag.
  const hosts = [...scrollers, document.scrollingElement!]
  let pointer = { x: start.clientX, y: start.clientY }
  // A point that follows the pointer at a distance, and so tells which way the pointer moves.
  let trail = pointer
  let hasMoved = false
  let lastFrame = performance.now()
  let frameRequest = requestAnimationFrame(step)
  const endOfDrag = new AbortController()

  /** Runs at each frame of the drag: scrolls if the pointer is near an edge, and calls `onMove`. */
  function step(now: number): void {
    const ms = Math.min(50, now - lastFrame)
    lastFrame = now
    if (hosts.some(host => scroll(host, pointer, trail, ms)) || hasMoved) onMove(pointer)
    hasMoved = false
    frameRequest = requestAnimationFrame(step)
  }
  function finish(isDropped: boolean): void {
    endOfDrag.abort()
    cancelAnimationFrame(frameRequest)
    if (isDropped) onMove(pointer)
    onEnd(isDropped)
  }
  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', hear: () => void) =>
    addEventListener(
      type,
      event => {
        if (event.pointerId !== start.pointerId) return
        if (type !== 'pointercancel') pointer = { x: event.clientX, y: event.clientY }
        hear()
      },
      { signal: endOfDrag.signal },
    )

  try {
    ;(start.target as Element).setPointerCapture(start.pointerId)
  } catch {
    // `setPointerCapture` throws if the pointer is up already, and that does no harm.
  }
  listen('pointermove', () => {
    trail = { x: trailing(trail.x, pointer.x), y: trailing(trail.y, pointer.y) }
    hasMoved = true
  })
  listen('pointerup', () => finish(true))
  listen('pointercancel', () => finish(false))
}
