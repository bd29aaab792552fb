// Redraws tables while somebody types in them: the box in use stays the same element, with its caret and its keypad.
import { numberIn } from '../session/index.ts'
import { assign, draw, type Markup } from '../theme/index.ts'
import { isUnread } from './controls.ts'

/** Makes a cell look like the newly drawn one (`next`). A box in it stays the same element. */
function patchCell(cell: Element, next: Element): void {
  const [box, nextBox] = [cell.querySelector('input'), next.querySelector('input')]
  cell.className = next.className
  if (!box || !nextBox) {
    if (cell.innerHTML !== next.innerHTML) cell.replaceChildren(...next.childNodes)
    return
  }
  box.checked = nextBox.checked
  assign(box, { className: nextBox.className, title: nextBox.title })
  // A box that has the focus isn't changed. What was typed there is taken over when the person leaves the box.
  if (box === document.activeElement) return
  // A box that is drawn without a value keeps what is typed in it. So does one that is drawn blank because its text is no number, such as 12+3.
  const value = nextBox.getAttribute('value') ?? box.value
  if (box.value !== value && (value || !isUnread(box))) box.value = value
}

/** The names of the elements between `host` and a box in it. They tell whether the box has the same place in two drawings. */
function pathTo(box: Element, host: Element): string {
  const tagNames = []
  for (let at: Element | null = box; at && at !== host; at = at.parentElement) tagNames.push(at.tagName)
  return tagNames.join()
}

/** Replaces everything in `old` but the box and its parents by what is in `next`. */
function replaceAround(old: Element, next: Element, box: Element, newBox: Element): void {
  // The child of `old` in which the box is, and the one of `next` in its place.
  const [inner, counterpart] = [old, next].map((host, i) =>
    [...host.children].find(one => one.contains([box, newBox][i]!))!,
  )
  for (const side of ['previousSibling', 'nextSibling'] as const) while (inner![side]) inner![side].remove()
  const nodes = [...next.childNodes]
  const at = nodes.indexOf(counterpart!)
  inner!.before(...nodes.slice(0, at))
  inner!.after(...nodes.slice(at + 1))
  if (inner === box)
    return void assign(box as HTMLElement, { className: newBox.className, title: (newBox as HTMLElement).title })
  for (const { name, value } of counterpart!.attributes) inner!.setAttribute(name, value)
  replaceAround(inner!, counterpart!, box, newBox)
}

/** Whether two boxes hold the same number: somebody who has typed 8 keeps that when 8.00 is on file. */
const isSameNumber = (one: string, other: string) =>
  one === other || (numberIn(one) !== null && numberIn(one) === numberIn(other))

/**
 * Redraws `host` around the box in use, which `selector` finds in the page and in the new markup. The box and its parents stay the same elements: a
 * new box would lose the keypad and what is being typed. Answers false, and draws nothing, if the new markup lacks the box or has another value in
 * it.
 */
export function drawAround(host: HTMLElement, markup: Markup, selector: string): boolean {
  const next = document.createElement('div')
  draw(next, markup)
  const [box, newBox] = [host, next].map(one => one.querySelector<HTMLInputElement>(selector))
  if (!box || !newBox || !isSameNumber(box.value, newBox.value) || pathTo(box, host) !== pathTo(newBox, next))
    return false
  replaceAround(host, next, box, newBox)
  return true
}

/** Puts these rows in order, starting at the row `from`, and moves only those that are out of place. */
function arrange(body: Element, rows: Element[], from: Element | null): void {
  let place = from
  for (const row of rows) {
    if (row === place) place = place.nextElementSibling
    else body.insertBefore(row, place)
  }
}

/**
 * Draws a table's rows again. Each row carries its id as `data-id`. A row that stays is the same element; the one that holds the focus is never
 * moved.
 */
export function drawRows(body: HTMLElement, markup: Markup): void {
  const host = document.createElement('tbody')
  draw(host, markup)
  const oldRows = new Map([...body.children].map(row => [(row as HTMLElement).dataset.id, row]))
  const rows = [...host.children].map(next => {
    const there = oldRows.get((next as HTMLElement).dataset.id)
    if (!there || there.children.length !== next.children.length) return next
    ;[...there.children].forEach((cell, i) => patchCell(cell, next.children[i]!))
    return there
  })
  const stay = new Set(rows)
  for (const row of oldRows.values()) if (!stay.has(row)) row.remove()
  const focusedRow = rows.findIndex(row => row.contains(document.activeElement))
  arrange(body, rows.slice(0, Math.max(focusedRow, 0)), body.firstElementChild)
  arrange(
    body,
    rows.slice(focusedRow + 1),
    focusedRow < 0 ? body.firstElementChild : rows[focusedRow]!.nextElementSibling,
  )
}
