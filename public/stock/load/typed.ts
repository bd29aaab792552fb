// Handles what is typed and pressed in the lines of the load ticket.
import { boxOf, checkRows, wireGridKeys, wireWheel } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { keyOf } from '../parts.ts'
import { page } from '../state.ts'
import { isShowing } from '../views.ts'
import { OPENWHY, paintCheckAll, paintLine, renderLoad, rowOf, workRow } from './table.ts'
import { boxField, isReceiving, whyUnread, type LoadLine } from './ticket.ts'

/** The line in whose row something was typed or pressed. */
const lineAt = (target: EventTarget | null): LoadLine | undefined => {
  const id = (target as Element).closest<HTMLElement>('[data-id]')?.dataset.id
  return page.LROWS.find(line => line.id === id)
}

function dropLoadRow(line: LoadLine): void {
  if (isReceiving()) return
  page.LROWS = page.LROWS.filter(other => other !== line)
  renderLoad()
}

function takeTyped(line: LoadLine, value: string): void {
  line[boxField()] = value
  if (!isReceiving()) line.from = 'manual'
  paintLine(line)
}

/** Called when an arrow for one case more or less was pressed: gives the line the quantity that the arrow leads to. */
function setLoadQty(line: LoadLine, qty: string): void {
  workRow(rowOf(line)!)
  takeTyped(line, qty)
  if (!isReceiving() && !Number(qty)) return dropLoadRow(line)
  rowOf(line)!.querySelector<HTMLInputElement>('[data-box]')!.value = qty
}

/**
 * Makes the boxes of the load ticket, or of the list of parts above it, work like a spreadsheet. After the last row, Enter leads to the filter of
 * that list, for the next part.
 */
export function wireLineKeys(rows: HTMLElement, onBoxDone: (box: HTMLInputElement) => void): void {
  const search = boxOf('lps')
  wireGridKeys(rows, {
    boxes: '[data-box]:not([readonly])',
    atEnd: () => (search.checkVisibility() ? search : null),
    onBoxDone,
  })
}

/** Takes a line with quantity 0 off the load ticket. That waits until its box is left, because the 0 may be the beginning of another number. */
function dropIfZero(box: HTMLInputElement): void {
  const line = lineAt(box)
  if (line && numberIn(box.value) === 0) dropLoadRow(line)
}

function onPress({ target }: Event): void {
  const line = lineAt(target)
  const button = (target as Element).closest('button')
  if (!line || !button) return
  if (button.dataset.to) return setLoadQty(line, button.dataset.to)
  const key = keyOf(line.part_no)
  if (!OPENWHY.delete(key)) OPENWHY.add(key)
  for (const other of page.LROWS.filter(({ part_no }) => keyOf(part_no) === key)) {
    const cell = rowOf(other)?.querySelector('.what')
    cell?.querySelector('.why')?.setAttribute('aria-expanded', String(OPENWHY.has(key)))
    cell?.querySelector('.reason')?.toggleAttribute('hidden', !OPENWHY.has(key))
  }
}

export function wireLines(): void {
  checkRows(() => isShowing('load') && whyUnread())
  const rows = $('loadRows')
  rows.addEventListener('focusin', ({ target }) => {
    if ((target as Element).matches('[data-box]')) workRow((target as Element).closest('tr')!)
  })
  rows.addEventListener('input', ({ target }) => {
    const line = (target as Element).matches('[data-box]') && lineAt(target)
    if (line) takeTyped(line, (target as HTMLInputElement).value)
  })
  wireLineKeys(rows, dropIfZero)
  wireWheel(rows)
  rows.addEventListener('click', onPress)
  rows.addEventListener('change', ({ target }) => {
    const line = (target as Element).matches('[data-tick]') && lineAt(target)
    if (!line) return
    line.checked = (target as HTMLInputElement).checked
    paintCheckAll()
  })
  $('loadHead').addEventListener('change', ({ target }) => {
    for (const line of page.LROWS) line.checked = (target as HTMLInputElement).checked
    renderLoad()
  })
  $('lq').addEventListener('input', renderLoad)
}
