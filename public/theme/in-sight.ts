// When the keyboard moves the focus to something that is covered by a fixed bar, the page scrolls until it shows.

/** The elements around a box that scroll, from the inside out. */
export function* scrollersOf(box: Element): Generator<Element> {
  for (let host = box.parentElement; host && host !== document.body; host = host.parentElement) {
    if (host.scrollHeight > host.clientHeight && /auto|scroll/.test(getComputedStyle(host).overflowY)) yield host
  }
}

/** Moves a box on the screen by scrolling whatever it lies in, from the inside out. */
export function scrollAround(box: Element, distance: number): void {
  for (const host of distance ? scrollersOf(box) : []) {
    const from = host.scrollTop
    host.scrollTop += distance
    distance -= host.scrollTop - from
  }
  if (distance) window.scrollBy(0, distance)
}

/** The place of the fixed bar, the header for instance, that covers a box at the height `y` of the window. Null if none covers it there. */
function barOver(box: Element, y: number): DOMRect | null {
  const { left, width } = box.getBoundingClientRect()
  for (
    let part = document.elementFromPoint(left + width / 2, y);
    part && !part.contains(box) && !box.contains(part);
    part = part.parentElement
  ) {
    // The first cell of a row may stay in place while the table scrolls sideways. It counts as no bar: scrolling up or down wouldn't uncover the box.
    const isOfRow = part.closest('tr')?.contains(box)
    if (!isOfRow && /sticky|fixed/.test(getComputedStyle(part).position)) return part.getBoundingClientRect()
  }
  return null
}

/** Scrolls until no fixed bar covers the box any more. */
function uncover(box: Element): void {
  const { top, bottom } = box.getBoundingClientRect()
  const bar = barOver(box, top + 1) ?? barOver(box, bottom - 1)
  if (!bar) return
  /** Whether the bar is at the top of the window, and not at its foot. */
  const isHead = bar.top + bar.bottom < innerHeight
  scrollAround(box, isHead ? top - bar.bottom - 8 : bottom - bar.top + 8)
}

export function setUpSight(): void {
  // Whether a bar covers the element is looked up one frame later, because the browser itself scrolls to the element only after this event.
  document.addEventListener(
    'focusin',
    ({ target }) =>
      void requestAnimationFrame(() => {
        if (target === document.activeElement && (target as Element).matches(':focus-visible'))
          uncover(target as Element)
      }),
  )
}
