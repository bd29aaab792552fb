// Tables that are typed into like a spreadsheet: drawn anew, they leave the box in use where it is, with its caret and its keypad.
import { assign, draw, type Markup } from '../theme/index.ts'

function patchCell(cell: Element, next: Element): void {
  const [box, nextBox] = [cell.querySelector('input'), next.querySelector('input')]
  cell.className = next.className
  if (!box || !nextBox) {
    if (cell.innerHTML !== next.innerHTML) cell.replaceChildren(...next.childNodes)
    return
  }
  box.checked = nextBox.checked
  assign(box, { className: nextBox.className, title: nextBox.title })
  // What is being typed counts once the box is left.
  if (box === document.activeElement) return
  // As written: a number box of its own would drop the "3." that is being typed.
  const value = nextBox.getAttribute('value') ?? box.value
  if (box.value !== value) box.value = value
}

/** Puts these rows in order from `place` on, and moves only those that stand elsewhere. */
function arrange(body: Element, rows: Element[], from: Element | null): void {
  let place = from
  for (const row of rows) {
    if (row === place) place = place.nextElementSibling
    else body.insertBefore(row, place)
  }
}

/** Each row carries its id as `data-id`. A row that stays is the same element; the one that holds the focus is never moved. */
export function drawRows(body: HTMLElement, markup: Markup): void {
  const host = document.createElement('tbody')
  draw(host, markup)
  const old = new Map([...body.children].map(row => [(row as HTMLElement).dataset.id, row]))
  const rows = [...host.children].map(next => {
    const there = old.get((next as HTMLElement).dataset.id)
    if (!there || there.children.length !== next.children.length) return next
    ;[...there.children].forEach((cell, i) => patchCell(cell, next.children[i]!))
    return there
  })
  const stay = new Set(rows)
  for (const row of old.values()) if (!stay.has(row)) row.remove()
  const held = rows.findIndex(row => row.contains(document.activeElement))
  arrange(body, rows.slice(0, Math.max(held, 0)), body.firstElementChild)
  arrange(body, rows.slice(held + 1), held < 0 ? body.firstElementChild : rows[held]!.nextElementSibling)
}
