// The mouse wheel changes the number in the box in use by ones, never below 0. Over any other box it scrolls the page. A swipe on a
// trackpad sends wheel events, too, dozens of them. It scrolls the page wherever the pointer is.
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
      // A new value puts the caret behind it: 20 typed over 23 would make 2320.
      box.select()
    },
    { passive: false },
  )
}
