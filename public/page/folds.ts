// Rows of a table that fold away under headings: by day, by week, by month.
import { html, type Markup } from '../theme/index.ts'

export interface FoldHeading {
  /** Identifies the heading within its table, also after a redraw. */
  key: string
  label: string
  /** What is under the heading, written behind the label: “3 documents · $120.00”. */
  note: string
  /** What under the heading still waits for somebody: “2 unsigned”. */
  waits?: string | false
  /** How many columns the table has. */
  columns: number
  /** By how many levels the heading is indented. */
  depth?: number
}

const caret = (isOpen: boolean) => (isOpen ? '▾' : '▸')

export const foldHead = ({ key, label, note, waits, columns, depth }: FoldHeading, isOpen: boolean): Markup =>
  html`<tr class="group click" data-group="${key}"><td colspan="${columns}">
    <button type="button"${depth !== undefined && html` class="in${depth}"`} aria-expanded="${String(isOpen)}"><span aria-hidden="true">${caret(isOpen)}</span> ${label}<span class="muted"> · ${note}</span>${waits && html`<span class="gold"> · ${waits}</span>`}</button></td></tr>`

/** Keeps in `open` the keys of the open headings. `onToggle` shows or hides the rows of a heading that was clicked. */
export function wireFolds(
  body: HTMLElement,
  open: Set<string>,
  onToggle: (key: string, isOpen: boolean) => void,
): void {
  body.addEventListener('click', ({ target }) => {
    const heading = (target as Element).closest<HTMLElement>('[data-group]')
    const key = heading?.dataset.group
    if (!key) return
    const isOpen = !open.delete(key)
    if (isOpen) open.add(key)
    const button = heading.querySelector('button')!
    button.ariaExpanded = String(isOpen)
    button.firstElementChild!.textContent = caret(isOpen)
    onToggle(key, isOpen)
  })
}
