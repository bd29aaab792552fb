// Updates the shelf's grid in place after each keystroke: redrawing the row would take the cursor out of its box.
import { $, assign, element, redraw } from '../../theme/index.ts'
import { calculatedText, markupState, OVERRIDES, rateState, type BoxState } from './boxes.ts'
import { figuresOf, ratesNow } from './figures.ts'
import { resolveProduct, shelf, shelfDupes, type Line } from './lines.ts'
import { computedCells, isDupe, isReworded, partFlag, restoreButton, restoreTitle, wordingOf } from './rows.ts'
import { shelfSummary } from './summary.ts'

/** The table row of a line, by the line's index. */
export const shelfTr = (i: number): HTMLElement | null => {
  const list = $('shelfList')
  // The row is nearly always at its own index. Searching for it would go through every cell before it.
  const row = list.querySelector('tbody')?.rows[i]
  return row?.dataset.srow === String(i) ? row : list.querySelector(`[data-srow="${i}"]`)
}

const boxIn = (row: Element, key: string) => row.querySelector<HTMLInputElement>(`[data-k="${key}"]`)

/** Sets only what differs, because the browser treats even the same value as a change. */
function setProperties(box: HTMLInputElement, values: Partial<HTMLInputElement>): void {
  for (const [key, value] of Object.entries(values))
    if (box[key as keyof HTMLInputElement] !== value) assign(box, { [key]: value })
}

/** Repaints the part numbers of the lines in `typed`, and of other lines if the typing has made them duplicates, or has ended that. */
function paintPartNumbers(typed: Set<number>): void {
  // The parts that are listed on several lines.
  const twice = shelfDupes()
  for (const [i, line] of shelf.SHELF.entries()) {
    if (!typed.has(i) && isDupe(line, twice) === !!line._wasDupe) continue
    const { cls, title } = partFlag(line, twice)
    const row = shelfTr(i)
    if (row) setProperties(boxIn(row, 'part_no')!, { className: cls, title })
  }
  shelfSummary(twice)
}

/** Fills in the catalogue's description for the part number. A description that was typed or imported is never replaced. */
export function fillDescription(line: Line): void {
  const wording = wordingOf(line)
  const label = (line.service_label ?? '').trim()
  const isAutomatic = !!line._autoDesc && line._autoDesc === label
  if (line.service_typed || (label && !isAutomatic)) return
  if (resolveProduct(line.part_no)) line.service_label = line._autoDesc = wording
  else if (isAutomatic) assign(line, { service_label: '', _autoDesc: null })
}

/** Repaints a line's description, and the button that restores the catalogue's. */
function redrawWording(i: number): void {
  const row = shelfTr(i)
  if (!row) return
  const line = shelf.SHELF[i]!
  const label = boxIn(row, 'service_label')!
  if (label.value !== (line.service_label ?? '')) label.value = line.service_label ?? ''
  setProperties(label, { placeholder: wordingOf(line) || 'what it is' })
  const button = row.querySelector<HTMLElement>('[data-restore]')
  if (!isReworded(line)) button?.remove()
  else if (button) button.title = restoreTitle(wordingOf(line))
  else row.lastElementChild!.prepend(element(restoreButton(i, wordingOf(line))))
}

/** Repaints part number and description of these rows, after somebody has typed there or the catalogue was read. */
export function redrawShelfRows(rows: Iterable<number>): void {
  const typed = new Set(rows)
  for (const i of typed) redrawWording(i)
  paintPartNumbers(typed)
}

/** Shows the new state of a box, unless somebody types in it. A tooltip that says what the store's manager has changed stays. */
function showBoxState(box: HTMLInputElement, { readOnly, value, placeholder, title }: BoxState): void {
  if (box === document.activeElement) return
  setProperties(box, { readOnly, value, placeholder, ...(!box.matches('.shopedit') && { title }) })
  box.classList.toggle('edited', readOnly || !!value)
}

/** Repaints what is calculated in a line of the Pricing view. */
export function repriceRow(i: number, rates = ratesNow()): void {
  const row = shelfTr(i)
  if (!row || shelf.SHELF_VIEW !== 'pricing') return
  const line = shelf.SHELF[i]!
  const figures = figuresOf(line, rates)
  for (const [cls, content] of Object.entries(computedCells(line, figures)))
    redraw(row.querySelector(`.${cls}`)!, content)
  showBoxState(boxIn(row, 'labor_rate')!, rateState(line, figures))
  showBoxState(boxIn(row, 'markup')!, markupState(line, figures))
  for (const key of OVERRIDES) {
    const box = boxIn(row, key)!
    setProperties(box, { placeholder: calculatedText(key, figures) })
    box.classList.toggle('edited', !!box.value.trim())
  }
}

export function repriceAll(): void {
  const rates = ratesNow()
  for (const i of shelf.SHELF.keys()) repriceRow(i, rates)
}
