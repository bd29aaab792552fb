// One box a row: Enter and the arrows go from one to the next, and no arrow changes a figure.
import { $ } from '../theme/index.ts'

export function walkBoxes(body: string): void {
  const rows = $(body)
  rows.addEventListener('focusin', ({ target }) => (target as HTMLInputElement).select())
  rows.addEventListener('keydown', event => {
    const step = { Enter: 1, ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const boxes = [...rows.querySelectorAll('input')]
    boxes[boxes.indexOf(event.target as HTMLInputElement) + step]?.focus()
  })
}
