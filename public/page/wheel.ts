// The mouse wheel changes the number in the box in use by ones, never below 0. Over any other box it scrolls the page.
import { tidy } from '../session/index.ts'
import { numberIn } from './controls.ts'

export function wireWheel(body: HTMLElement): void {
  body.addEventListener(
    'wheel',
    event => {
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
      box.value = tidy(Math.max(0, (numberIn(box.value) ?? 0) - Math.sign(event.deltaY)))
      box.dispatchEvent(new Event('input', { bubbles: true }))
    },
    { passive: false },
  )
}
