// One box a row: Enter and the arrows go from one to the next, and no arrow changes a figure.
import { $ } from '../theme/index.ts'

export function walkBoxes(body: string): void {
  const rows = $(body)
  const isBox = (target: EventTarget | null): target is HTMLInputElement => target instanceof HTMLInputElement
  rows.addEventListener('focusin', ({ target }) => {
    if (isBox(target)) target.select()
  })
  rows.addEventListener('keydown', event => {
    const step = { Enter: 1, ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step || !isBox(event.target)) return
    event.preventDefault()
    const boxes = [...rows.querySelectorAll('input')]
    boxes[boxes.indexOf(event.target) + step]?.focus()
  })
}
