// Many people press everything twice. The second half of a double-click lies where the first one did, on whatever stands there by then: what
// has come in between was not meant.

/** Something else stands on the screen than at the last press that began anew; a page that has just come is all new. */
let hasTurned = true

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
  document.addEventListener(
    'click',
    event => {
      // A key presses by itself.
      if (!event.detail) return
      const isHalf = isSecond(event)
      last = event
      if (!isHalf) hasTurned = false
      else if (hasTurned) {
        event.preventDefault()
        event.stopImmediatePropagation()
      }
    },
    true,
  )
}
