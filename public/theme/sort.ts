// A click on a column's heading sorts the list under it: any table without boxes and spanning cells, on any page.
import { element, html } from './html.ts'
import { keepInSight } from './whole.ts'
import { cellValue, isNumeric, sorted, type SortValue } from './order.ts'

/** Tables in one of these keep their order. */
const neverSorted = '.sheet, .rnPdf, .paper, [data-nosort]'

function isSortable(table: HTMLTableElement): boolean {
  const [body, ...more] = table.tBodies
  return (
    !!body &&
    !more.length &&
    body.rows.length > 1 &&
    !table.closest(neverSorted) &&
    !body.querySelector('input, select, textarea, [colspan]')
  )
}

/** Whether a click on this heading cell sorts. */
const sortsOnClick = (cell: HTMLTableCellElement): boolean =>
  !!cell.textContent.trim() &&
  cell.dataset.sort === undefined &&
  !cell.onclick &&
  !cell.querySelector('input, select, button, a') &&
  isSortable(cell.closest('table')!)

/** Finds the column headings: they are in the last row of the table's head. */
const headings = 'thead > tr:last-child > *'

/** The column heading that was pressed. Null if the press was elsewhere, or if this heading doesn't sort. */
function headingAt(event: Event): HTMLTableCellElement | null {
  const cell = (event.target as Element).closest<HTMLTableCellElement>(headings)
  return cell && sortsOnClick(cell) ? cell : null
}

/** Where a cell starts, counted in columns. */
function columnOf(cell: HTMLTableCellElement): number {
  const before = [...(cell.parentElement as HTMLTableRowElement).cells].slice(0, cell.cellIndex)
  return before.reduce((sum, { colSpan }) => sum + colSpan, 0)
}

function sort(heading: HTMLTableCellElement): void {
  const body = heading.closest('table')!.tBodies[0]!
  const column = columnOf(heading)
  const values = new Map<HTMLTableRowElement, SortValue>(
    [...body.rows].map(row => {
      const cell = row.cells[column]
      return [row, cellValue(cell?.dataset.v ?? cell?.innerText.trim().split('\n')[0] ?? '')]
    }),
  )
  const numeric = isNumeric([...values.values()])
  const direction = heading.dataset.rnDir ? -Number(heading.dataset.rnDir) : numeric ? -1 : 1
  body.append(...sorted([...body.rows], row => values.get(row)!, numeric, direction))
  markSorted(heading, direction)
}

/** Says in a row of headings by which one the list is sorted, and which way: up (1) or down (-1). */
export function markSorted(heading: HTMLTableCellElement, direction: number): void {
  for (const other of (heading.parentElement as HTMLTableRowElement).cells) {
    if (other.ariaSort) other.ariaSort = 'none'
    delete other.dataset.rnDir
    other.querySelector('.rnSortMark')?.remove()
  }
  heading.ariaSort = direction > 0 ? 'ascending' : 'descending'
  heading.dataset.rnDir = String(direction)
  heading.append(element(html`<span class="rnSortMark" aria-hidden="true"> ${direction > 0 ? '▲' : '▼'}</span>`))
}

/** Lets the keyboard reach the headings that sort, and no others. */
function makeHeadingsFocusable(): void {
  // The headings are looked up through the table heads. To find them directly, the browser would look at every cell of a long list.
  const heads = [...document.querySelectorAll('thead')]
  heads.forEach(keepInSight)
  for (const cell of heads.flatMap(head => [...head.querySelectorAll<HTMLTableCellElement>(headings)])) {
    const isFocusable = cell.hasAttribute('tabindex')
    if (cell.dataset.sort !== undefined || sortsOnClick(cell) === isFocusable) continue
    // The heading by which somebody has sorted already keeps its mark.
    cell.ariaSort = isFocusable ? null : (cell.ariaSort ?? 'none')
    if (isFocusable) cell.removeAttribute('tabindex')
    else cell.tabIndex = 0
  }
}

export function setUpSorting(): void {
  document.addEventListener('click', event => {
    const heading = headingAt(event)
    if (heading) sort(heading)
  })
  document.addEventListener('keydown', event => {
    const cell = event.target as HTMLElement
    if ((event.key !== 'Enter' && event.key !== ' ') || !cell.matches('th[tabindex="0"]')) return
    event.preventDefault()
    cell.click()
  })
  document.addEventListener('pointerover', event => {
    const heading = headingAt(event)
    if (!heading || heading.dataset.rnSortCue !== undefined) return
    heading.dataset.rnSortCue = ''
    heading.style.cursor = 'pointer'
    heading.title ||= 'Sort by this column'
  })
  let timer: number | undefined
  const updateSoon = () => {
    clearTimeout(timer)
    timer = window.setTimeout(makeHeadingsFocusable, 120)
  }
  new MutationObserver(updateSoon).observe(document.body, { subtree: true, childList: true })
  updateSoon()
}
