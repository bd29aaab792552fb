// Many people press everything twice. The second half of a double-click lies where the first one did, on whatever stands there by then: what
// has come in between was not meant.

/** Something else stands on the screen than at the last press that began anew; a page that has just come is all new. */
let hasTurned = true

/** Called by whatever takes the place of what was pressed: a dialog, a view, a list whose rows move up. */
export const turned = (): void => {
  hasTurned = true
}

export function setUpDoubles(): void {
  document.addEventListener(
    'click',
    event => {
      if (event.detail === 1) hasTurned = false
      if (event.detail < 2 || !hasTurned) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
