// The mouse wheel changes the number in the box in use by ones, never below 0. Over any other box it scrolls the page. A swipe on a
// trackpad sends wheel events, too, dozens of them. It scrolls the page wherever the pointer is.
import { numberIn, tidy } from '../session/index.ts'
import { isUnread } from './controls.ts'

/** Changes the number in a box by one. What is typed then replaces it: 20 typed over 23 would otherwise make 2320. */
function step(box: HTMLInputElement, by: number): void {
  if (isUnread(box)) return
  box.value = tidy(Math.max(0, (numberIn(box.value) ?? 0) + by))
  box.dispatchEvent(new Event('input', { bubbles: true }))
  box.select()
}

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
      event.preventDefault()
      // With Ctrl, the wheel is meant for the size of the page.
      if (event.ctrlKey) return
      if (isSwipe) scrollBy(0, event.deltaY)
      else step(box, -Math.sign(event.deltaY))
    },
    { passive: false },
  )
}

/** Has the arrows beside a number change it. They are a picture at the end of its box (`stock.css`). */
export function wireArrows(body: HTMLElement): void {
  body.addEventListener('click', ({ target, offsetX, offsetY }) => {
    if (!(target instanceof HTMLInputElement) || target.dataset.rnKeypad !== undefined) return
    if (offsetX > target.clientWidth - 22) step(target, offsetY < target.clientHeight / 2 ? 1 : -1)
  })
}
