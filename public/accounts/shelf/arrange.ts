// Sorts the lines of the shelf, and moves a line that is dragged. Their order is the one in which the rep walks along the store's shelf. It is saved
// with the record.
import { trackDrag, type Point } from '../../page/index.ts'
import { $, scrollersOf } from '../../theme/index.ts'
import { renumber, shelf, type Line } from './lines.ts'
import { num } from './pricing.ts'

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** The same lines, sorted by a column. Those without a value there go last. */
function sortedBy(lines: Line[], key: 'part_no' | 'service_label' | 'par'): Line[] {
  const text = (line: Line) => String(line[key] ?? '').trim()
  const level = (line: Line) => num(line.par) ?? Infinity
  if (key === 'par') return lines.toSorted((a, b) => (level(a) === level(b) ? 0 : level(a) - level(b)))
  return lines.toSorted((a, b) => Number(!text(a)) - Number(!text(b)) || collator.compare(text(a), text(b)))
}

/** Moves a line to the place of another: a line that is moved down lands behind the other one, a line that is moved up lands before it. */
const withMoved = (lines: Line[], from: number, to: number): Line[] =>
  lines.toSpliced(from, 1).toSpliced(to, 0, lines[from]!)

/** Takes over the lines in their new order. `by`: the column that they were sorted by; null if a line was dragged. */
function setOrder(lines: Line[], by: typeof shelf.SHELF_SORT, redraw: () => void): void {
  shelf.SHELF = lines
  shelf.SHELF_SORT = by
  renumber()
  redraw()
}

const rows = () => [...$('shelfList').querySelectorAll<HTMLElement>('[data-srow]')]

/** The row under the pointer, even if a sticky button covers it. */
const rowAt = ({ x, y }: Point) =>
  document
    .elementsFromPoint(x, y)
    .find(each => each.matches('#shelfList [data-srow] *'))
    ?.closest<HTMLElement>('[data-srow]')

/** Follows the pointer with a line's row. When the row is dropped elsewhere, `move` gets its old and its new index. */
function dragRow(start: PointerEvent, row: HTMLElement, move: (from: number, to: number) => void): void {
  const from = Number(row.dataset.srow)
  let to = from
  start.preventDefault()
  row.classList.add('dragging')
  trackDrag(start, {
    scrollers: [...scrollersOf(row)],
    onMove(at) {
      const row = rowAt(at)
      // If a finger slips off the rows, the row that it touched last still counts. With a mouse, people leave the rows in order to move nothing.
      if (!row && start.pointerType !== 'mouse') return
      to = row ? Number(row.dataset.srow) : from
      for (const other of rows()) other.classList.toggle('dropinto', other === row)
    },
    onEnd(isDropped) {
      for (const other of rows()) other.classList.remove('dragging', 'dropinto')
      if (isDropped && to !== from) move(from, to)
    },
  })
}

export function wireArranging(redraw: () => void): void {
  $('shelfList').addEventListener('click', event => {
    const key = (event.target as Element).closest<HTMLElement>('[data-ssort]')?.dataset.ssort as
      | typeof shelf.SHELF_SORT
      | undefined
    if (key) setOrder(sortedBy(shelf.SHELF, key), key, redraw)
  })
  $('shelfList').addEventListener('pointerdown', event => {
    const row = (event.target as Element).closest('[data-grip]')?.closest<HTMLElement>('[data-srow]')
    if (row && event.button === 0)
      dragRow(event, row, (from, to) => setOrder(withMoved(shelf.SHELF, from, to), null, redraw))
  })
}
