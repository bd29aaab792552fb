// Handles what is typed and pressed in the lines of the stock order.
import { checkRows, isUnread, whyNoNumber, wireGridKeys } from '../page/index.ts'
import { $, assign } from '../theme/index.ts'
import { ordered, type OrderLine } from './lines.ts'
import { page } from './state.ts'
import { noteTakenOff } from './suggest.ts'
import { OPENWHY, paintLine, render, rowOf } from './table.ts'

/** The order line in whose row something was typed or pressed. */
const lineAt = (target: EventTarget | null): OrderLine | undefined => {
  const key = (target as Element).closest<HTMLElement>('[data-id]')?.dataset.id
  return page.LINES.find(line => line.key === key)
}

/** Names the first part whose quantity can't be read, as a sentence. Undefined if there is none. */
export const whyUnread = (): string | undefined =>
  page.LINES.map(({ part_no, order }) => whyNoNumber(`The quantity of ${part_no}`, order, 0)).find(Boolean)

/** Takes a line off the order, until the order is computed again. */
function takeOff(line: OrderLine): void {
  noteTakenOff(line.key)
  page.LINES = page.LINES.filter(other => other !== line)
  render()
}

/** A line of 0 is taken off only when its box is left: the 0 may be the beginning of another number. */
function onBoxDone(box: HTMLInputElement): void {
  const line = lineAt(box)
  if (line && !ordered(line) && !isUnread(box)) takeOff(line)
}

/** Sets a line's quantity. From now on it stays when the order is computed again. */
function takeTyped(line: OrderLine, order: string): void {
  assign(line, { order, own: true })
  paintLine(line)
}

function onPress({ target }: Event): void {
  const line = lineAt(target)
  const button = (target as Element).closest('button')
  if (!line || !button) return
  // The quantity that a button for whole cases sets. Other buttons have none.
  const qty = button.dataset.rnCase
  if (qty) {
    if (!Number(qty)) return takeOff(line)
    rowOf(line)!.querySelector('input')!.value = qty
    return takeTyped(line, qty)
  }
  if (!OPENWHY.delete(line.key)) OPENWHY.add(line.key)
  button.setAttribute('aria-expanded', String(OPENWHY.has(line.key)))
  button.parentElement!.querySelector('.reason')!.toggleAttribute('hidden', !OPENWHY.has(line.key))
}

export function wireLines(): void {
  checkRows(whyUnread)
  const rows = $('orderRows')
  wireGridKeys(rows, { onBoxDone })
  rows.addEventListener('input', ({ target }) => {
    const line = lineAt(target)
    if (line) takeTyped(line, (target as HTMLInputElement).value)
  })
  rows.addEventListener('click', onPress)
  $('oq').addEventListener('input', render)
}
