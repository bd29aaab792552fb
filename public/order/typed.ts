// What is typed and pressed in the order's lines.
import { grid } from '../page/index.ts'
import { $, assign } from '../theme/index.ts'
import { ordered, type OrderLine } from './lines.ts'
import { page } from './state.ts'
import { keepOff } from './suggest.ts'
import { OPENWHY, paintLine, render, rowOf } from './table.ts'

const lineAt = (target: EventTarget | null): OrderLine | undefined => {
  const key = (target as Element).closest<HTMLElement>('[data-id]')?.dataset.id
  return page.LINES.find(line => line.key === key)
}

/** Takes a line off the order, until the next press on Suggest. */
function drop(line: OrderLine): void {
  keepOff(line.key)
  page.LINES = page.LINES.filter(other => other !== line)
  render()
}

/** A line of 0 is taken off only when its box is left: the 0 may be the beginning of another number. */
function left(box: HTMLInputElement): void {
  const line = lineAt(box)
  if (line && !ordered(line)) drop(line)
}

function typed(line: OrderLine, order: string): void {
  assign(line, { order, own: true })
  paintLine(line)
}

function pressed({ target }: Event): void {
  const line = lineAt(target)
  const button = (target as Element).closest('button')
  if (!line || !button) return
  const qty = button.dataset.rnCase
  if (qty) {
    if (!Number(qty)) return drop(line)
    rowOf(line)!.querySelector('input')!.value = qty
    return typed(line, qty)
  }
  if (!OPENWHY.delete(line.key)) OPENWHY.add(line.key)
  button.setAttribute('aria-expanded', String(OPENWHY.has(line.key)))
  button.parentElement!.querySelector('.reason')!.toggleAttribute('hidden', !OPENWHY.has(line.key))
}

export function wireLines(): void {
  const rows = $('orderRows')
  grid(rows, { left })
  rows.addEventListener('input', ({ target }) => {
    const line = lineAt(target)
    if (line) typed(line, (target as HTMLInputElement).value)
  })
  rows.addEventListener('click', pressed)
  $('oq').addEventListener('input', render)
}
