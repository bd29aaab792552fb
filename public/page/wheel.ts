// The mouse wheel changes the number in the box in use by ones, never below 0. Over any other box it scrolls the page. A swipe on a
// trackpad sends wheel events, too, dozens of them. It scrolls the page wherever the pointer is. What is typed after the wheel or an arrow in the box
// replaces the number: 20 typed over 23 would otherwise make 2320.
import { tidy } from '../session/index.ts'
import { numberIn } from './controls.ts'

export function wireWheel(body: HTMLElement): void {
  let lastAt = 0
  let isSwipe = false
  body.addEventListener(
    'wheel',
    event => {
      // A swipe begins with a few pixels, a notch of the wheel mostly with 50 or more. On a Mac, a slow wheel passes for a swipe.
      if (event.timeStamp - lastAt > 200) isSwipe = Math.abs(event.deltaY) < 40
      lastAt = event.timeStamp
      const box = event.target
      if (
        !(box instanceof HTMLInputElement) ||
        box.type === 'checkbox' ||
        box !== document.activeElement ||
        box.readOnly ||
        !event.deltaY
      )
        return
      // Otherwise the browser itself would change a number that has arrows.
      event.preventDefault()
      // With Ctrl, the wheel is meant for the size of the page.
      if (event.ctrlKey) return
      if (isSwipe) return scrollBy(0, event.deltaY)
      box.value = tidy(Math.max(0, (numberIn(box.value) ?? 0) - Math.sign(event.deltaY)))
      box.dispatchEvent(new Event('input', { bubbles: true }))
      box.select()
    },
    { passive: false },
  )
  wireArrows(body)
}

/** Has digits go into the box whose arrow was pressed last. Firefox leaves the focus in the box that had it before. */
function wireArrows(body: HTMLElement): void {
  /** The box that an arrow is changing, or has changed last. */
  let changed: EventTarget | null = null
  body.addEventListener('input', event => {
    const { isTrusted, target, inputType } = event
    // For an arrow, Firefox reports a replaced text, and other browsers say nothing of how the number was changed.
    changed = isTrusted && (!inputType || inputType === 'insertReplacementText') ? target : null
  })
  body.addEventListener('click', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || target !== changed) return
    changed = null
    target.focus()
    target.select()
  })
}
