// A click on a column's heading sorts the list under it: any table without boxes and spanning cells, on any page.
import { element, html } from './html.ts'
import { cellValue, isNumeric, sorted, type Value } from './order.ts'

const unsorted = '.sheet, .rnPdf, .paper, [data-nosort]'

function isList(table: HTMLTableElement): boolean {
  const [body, ...more] = table.tBodies
  return !!body && !more.length && body.rows.length > 1 && !table.closest(unsorted) && !body.querySelector('input, select, textarea, [colspan]')
}

/** The heading cell that this event met, when a click on it sorts. */
function headingAt(event: Event): HTMLTableCellElement | null {
  const cell = (event.target as Element).closest<HTMLTableCellElement>('thead > tr:last-child > *')
  if (!cell?.textContent?.trim() || cell.dataset.sort !== undefined || cell.onclick || cell.querySelector('input, select, button, a')) return null
  return isList(cell.closest('table')!) ? cell : null
}

/** Where a cell starts, counted in columns. */
function columnOf(cell: HTMLTableCellElement): number {
  const before = [...(cell.parentElement as HTMLTableRowElement).cells].slice(0, cell.cellIndex)
  return before.reduce((sum, { colSpan }) => sum + colSpan, 0)
}

function sort(heading: HTMLTableCellElement): void {
  const body = heading.closest('table')!.tBodies[0]!
  const column = columnOf(heading)
  const values = new Map<HTMLTableRowElement, Value>([...body.rows].map(row => {
    const cell = row.cells[column]
    return [row, cellValue(cell?.dataset.v ?? cell?.innerText.trim().split('\n')[0] ?? '')]
  }))
  const numeric = isNumeric([...values.values()])
  const direction = heading.dataset.rnDir ? -Number(heading.dataset.rnDir) : numeric ? -1 : 1
  body.append(...sorted([...body.rows], row => values.get(row)!, numeric, direction))
  for (const other of (heading.parentElement as HTMLTableRowElement).cells) {
    delete other.dataset.rnDir
    other.querySelector('.rnSortMark')?.remove()
  }
  heading.dataset.rnDir = String(direction)
  heading.append(element(html`<span class="rnSortMark"> ${direction > 0 ? '▲' : '▼'}</span>`))
}

export function setUpSorting(): void {
  document.addEventListener('click', event => {
    const heading = headingAt(event)
    if (heading) sort(heading)
  })
  document.addEventListener('pointerover', event => {
    const heading = headingAt(event)
    if (!heading || heading.dataset.rnSortCue !== undefined) return
    heading.dataset.rnSortCue = ''
    heading.style.cursor = 'pointer'
    heading.title ||= 'Sort by this column'
  })
}
