// Walks the sheet by keys: one hand is on the tablet, the other on the stock.
import { rnKeepInView } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'

const columns = ['par', 'count', 'order']

/** The column that was last reached by other means than Tab: Enter goes on there, whatever was typed beside it. */
let anchor: string | null = null
let byTab = false

export const forgetAnchor = (): void => {
  anchor = null
}

const boxIn = (row: Element | null, column: string) => row?.querySelector<HTMLInputElement>(`[data-box="${column}"]`)

function below(row: Element, column: string, step: 1 | -1): HTMLInputElement | null {
  let next: Element | null = row
  do next = step > 0 ? next.nextElementSibling : next.previousElementSibling
  while (next && boxIn(next, column)?.disabled)
  return boxIn(next, column) ?? null
}

function goTo(box: HTMLInputElement): void {
  box.focus({ preventScroll: true })
  box.select()
  rnKeepInView(box)
}

function walk(event: KeyboardEvent): void {
  if (event.key === 'Tab') byTab = true
  const box = event.target as HTMLInputElement
  const row = box.closest('tr')
  const column = box.dataset.box
  if (!row || !column || event.ctrlKey || event.altKey || event.metaKey) return
  const isText = column === 'note'
  if (event.key === 'Enter' || event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    event.preventDefault()
    const next = below(row, event.key === 'Enter' ? (anchor ?? column) : column, event.key === 'ArrowUp' ? -1 : 1)
    if (next) goTo(next)
    // At the end the keypad has done its work.
    else if (box.dataset.rnKeypad !== undefined) box.blur()
  } else if (!isText && (event.key === 'ArrowLeft' || event.key === 'ArrowRight')) {
    event.preventDefault()
    const next = boxIn(row, columns[columns.indexOf(column) + (event.key === 'ArrowRight' ? 1 : -1)] ?? '')
    if (next && !next.disabled) goTo(next)
  }
}

export function wireKeys(): void {
  const rows = $('sheetRows')
  rows.addEventListener('keydown', walk)
  document.addEventListener(
    'pointerdown',
    () => {
      byTab = false
    },
    true,
  )
  rows.addEventListener('focusin', ({ target }) => {
    const box = target as HTMLInputElement
    if (!box.dataset.box) return
    if (!byTab) anchor = box.dataset.box
    byTab = false
    if (box.dataset.box !== 'note') box.select()
  })
}
