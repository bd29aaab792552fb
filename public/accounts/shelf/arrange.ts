// The order of the lines is the order that the rep walks along the store's shelf. Sorting and dragging write it, unsaved until the save.
import { $ } from '../../theme/index.ts'
import { renumber, shelf, type Line } from './lines.ts'
import { num } from './pricing.ts'

const letters = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** A new arrangement of the same lines; what has no value goes last. */
export function sortedBy(lines: Line[], key: 'part_no' | 'service_label' | 'par'): Line[] {
  const text = (line: Line) => String(line[key] ?? '').trim()
  const level = (line: Line) => num(line.par) ?? Infinity
  if (key === 'par') return lines.toSorted((a, b) => (level(a) === level(b) ? 0 : level(a) - level(b)))
  return lines.toSorted((a, b) => Number(!text(a)) - Number(!text(b)) || letters.compare(text(a), text(b)))
}

/** Moved down, a line lands behind the one it was dropped on, moved up, before it. */
export const moved = (lines: Line[], from: number, to: number): Line[] => lines.toSpliced(from, 1).toSpliced(to, 0, lines[from]!)

function arrange(lines: Line[], by: typeof shelf.SHELF_SORT, redraw: () => void): void {
  shelf.SHELF = lines
  shelf.SHELF_SORT = by
  renumber()
  redraw()
}

const rows = () => [...$('shelfList').querySelectorAll<HTMLElement>('[data-srow]')]

function mark(target: Element | null): number | null {
  const row = target?.closest<HTMLElement>('#shelfList [data-srow]')
  if (!row) return null
  for (const other of rows()) other.classList.toggle('dropinto', other === row)
  return Number(row.dataset.srow)
}

/** The nearest part of the page that scrolls up and down; none for the page itself. */
function scrollerOf(row: HTMLElement): HTMLElement | null {
  for (let host = row.parentElement; host && host !== document.body; host = host.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(host).overflowY) && host.scrollHeight > host.clientHeight) return host
  }
  return null
}

/** Follows a mouse, a pen or a finger from the grip until it is lifted. Near the edges the page goes along. */
function drag(start: PointerEvent, row: HTMLElement, move: (from: number, to: number) => void): void {
  const grip = start.target as HTMLElement
  const from = Number(row.dataset.srow)
  const host = scrollerOf(row)
  const at = { x: start.clientX, y: start.clientY }
  let to = from
  let frame = 0
  const look = () => { to = mark(document.elementFromPoint(at.x, at.y)) ?? to }

  function scroll(): void {
    const { top, bottom } = host?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
    const by = at.y < top + 60 ? -12 : at.y > bottom - 60 ? 12 : 0
    if (by) {
      (host ?? window).scrollBy(0, by)
      look()
    }
    frame = requestAnimationFrame(scroll)
  }
  function follow(event: PointerEvent): void {
    if (event.pointerId !== start.pointerId) return
    Object.assign(at, { x: event.clientX, y: event.clientY })
    look()
  }
  function end(event: PointerEvent): void {
    if (event.pointerId !== start.pointerId) return
    cancelAnimationFrame(frame)
    for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) removeEventListener(type, type === 'pointermove' ? follow : end)
    for (const other of rows()) other.classList.remove('dragging', 'dropinto')
    if (event.type === 'pointerup' && to !== from) move(from, to)
  }

  start.preventDefault()
  try {
    grip.setPointerCapture(start.pointerId)
  } catch {
    // A pointer that has gone already is followed no further.
  }
  row.classList.add('dragging')
  addEventListener('pointermove', follow)
  for (const type of ['pointerup', 'pointercancel'] as const) addEventListener(type, end)
  frame = requestAnimationFrame(scroll)
}

export function wireArranging(redraw: () => void): void {
  $('shelfList').addEventListener('click', event => {
    const key = (event.target as Element).closest<HTMLElement>('[data-ssort]')?.dataset.ssort as typeof shelf.SHELF_SORT | undefined
    if (key) arrange(sortedBy(shelf.SHELF, key), key, redraw)
  })
  $('shelfList').addEventListener('pointerdown', event => {
    const row = (event.target as Element).closest('[data-grip]')?.closest<HTMLElement>('[data-srow]')
    if (row && event.button === 0) drag(event, row, (from, to) => arrange(moved(shelf.SHELF, from, to), null, redraw))
  })
}
