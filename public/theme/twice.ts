// People press twice. The second half was meant for what stood there at the first, and not for whatever has come to that place since.

/** As far as a finger strays. Browsers also call it a double press where somebody quickly goes on to what stands beside it. */
const near = 24

/** The view, the card and the dialogs that are on the screen. */
const showing = () =>
  [...document.querySelectorAll('.view.on, .card.rnScreen:not(.rnScreenOut), dialog[open]')].map(({ id }) => id).join()

let first = { x: 0, y: 0, on: '' }

export function setUpTwice(): void {
  addEventListener(
    'click',
    event => {
      const { detail, clientX: x, clientY: y } = event
      if (detail === 1) first = { x, y, on: showing() }
      if (detail < 2 || Math.hypot(x - first.x, y - first.y) > near || showing() === first.on) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
