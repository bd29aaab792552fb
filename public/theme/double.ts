// Many people press everything twice. The second half of a double-click lies where the first one did, on whatever stands there by then: what
// has come in between was not meant.

/** Something else stands on the screen than when the last press began; a page that has just come is all new. */
let hasTurned = true
/** The same, of the time between the last two presses. */
let isNew = true

/** Called by whatever takes the place of what was pressed: a dialog, a view, a list whose rows move up. */
export const turned = (): void => {
  hasTurned = true
}

let last = { timeStamp: -Infinity, clientX: 0, clientY: 0 }

/** Not every tablet counts taps: there time and place tell. */
const isSecond = ({ detail, pointerType, timeStamp, clientX, clientY }: PointerEvent): boolean =>
  detail > 1 ||
  (pointerType === 'touch' &&
    timeStamp - last.timeStamp < 350 &&
    Math.hypot(clientX - last.clientX, clientY - last.clientY) < 20)

export function setUpDoubles(): void {
  // Not every press ends in a click: a finger may have been held.
  document.addEventListener(
    'pointerdown',
    () => {
      isNew = hasTurned
      hasTurned = false
    },
    true,
  )
  document.addEventListener(
    'click',
    event => {
      // A key presses by itself.
      if (!event.detail) return
      const isHalf = isSecond(event)
      last = event
      if (!isHalf || !isNew) return
      // Some press three times.
      turned()
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
