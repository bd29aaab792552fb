// Repaints what depends on a keystroke, in place: a row that was drawn anew would take the cursor out of its box.
import { $, draw, element, html } from '../../theme/index.ts'
import { followed, markupState, OVERRIDES, rateState, type BoxState } from './boxes.ts'
import { figuresOf, termsNow } from './figures.ts'
import { liveShelf, resolveProduct, shelf, shelfDupes, type Line } from './lines.ts'
import { computed, isReworded, partFlag, restoreButton, wordingOf } from './rows.ts'
import { shelfSummary } from './summary.ts'

export const shelfTr = (i: number): HTMLElement | null => $('shelfList').querySelector(`[data-srow="${i}"]`)

const boxIn = (row: Element, key: string) => row.querySelector<HTMLInputElement>(`[data-k="${key}"]`)

/** A duplicate makes its twin one, too. */
function paintFlags(): void {
  const lines = liveShelf()
  const twice = shelfDupes(lines)
  for (const box of $('shelfList').querySelectorAll<HTMLInputElement>('[data-k=part_no]')) {
    const { cls, title } = partFlag(shelf.SHELF[Number(box.dataset.s)]!.part_no, twice)
    if (box.className !== cls) Object.assign(box, { className: cls, title })
  }
  shelfSummary(lines, twice)
}

/** The catalogue's wording follows the part number until somebody words it: one read from a card or typed is never replaced. */
function follow(line: Line): void {
  const wording = wordingOf(line)
  const label = (line.service_label ?? '').trim()
  const isAutomatic = !!line._autoDesc && line._autoDesc === label
  if (line.service_typed || (label && !isAutomatic)) return
  if (resolveProduct(line.part_no)) line.service_label = line._autoDesc = wording
  else if (isAutomatic) Object.assign(line, { service_label: '', _autoDesc: null })
}

function redrawWording(i: number): void {
  const row = shelfTr(i)
  if (!row) return
  const line = shelf.SHELF[i]!
  follow(line)
  const label = boxIn(row, 'service_label')!
  if (label.value !== (line.service_label ?? '')) label.value = line.service_label ?? ''
  label.placeholder = wordingOf(line) || 'what it is'
  const button = row.querySelector('[data-restore]')
  if (!isReworded(line)) button?.remove()
  else if (!button) row.lastElementChild!.prepend(element(restoreButton(i, wordingOf(line))))
}

/** After a part number or a description has changed, or what the catalogue knows of them. */
export function redrawShelfRows(rows: Iterable<number>): void {
  for (const i of rows) redrawWording(i)
  paintFlags()
}

/** Neither the focus nor the store's own sentence is taken from a box. */
function setState(box: HTMLInputElement, { readOnly, value, placeholder, title }: BoxState): void {
  if (box === document.activeElement) return
  Object.assign(box, { readOnly, value, placeholder })
  if (!box.matches('.shopedit')) box.title = title
  box.classList.toggle('edited', readOnly || !!value)
}

export function repriceRow(i: number, terms = termsNow()): void {
  const row = shelfTr(i)
  if (!row || shelf.SHELF_VIEW !== 'pricing') return
  const line = shelf.SHELF[i]!
  const figures = figuresOf(line, terms)
  for (const [cls, content] of Object.entries(computed(line, figures))) draw(row.querySelector(`.${cls}`)!, html`${content}`)
  setState(boxIn(row, 'labor_rate')!, rateState(line, figures))
  setState(boxIn(row, 'markup')!, markupState(line, figures))
  for (const key of OVERRIDES) {
    const box = boxIn(row, key)!
    box.placeholder = followed(key, figures)
    box.classList.toggle('edited', !!box.value.trim())
  }
}

export function repriceAll(): void {
  const terms = termsNow()
  for (const i of shelf.SHELF.keys()) repriceRow(i, terms)
}
