// Moves between boxes by keys as a spreadsheet does: people type with one hand while the other is on the stock.
import { numberIn, rnKeepInView } from '../session/index.ts'
import { selectText } from '../theme/index.ts'
import { afterPress } from './press.ts'
import { passOverButtons } from './row-buttons.ts'

interface GridOptions {
  /** Selects the boxes that the keys move between. In a box outside of a table, Enter and arrows do nothing. */
  boxes?: string
  /**
   * Whether rows have several figures: Left and Right then move along them, and after a run of Tabs, Enter goes to the box below the one where the
   * run began.
   */
  across?: boolean
  /** Whether the keys stay within one table, instead of going on into the next. */
  isOneTable?: boolean
  /** Where Enter and Down lead from a box of the last row. */
  atEnd?: (box: HTMLInputElement) => HTMLInputElement | null | undefined
  /** Called when somebody has typed in a box and is done with it. */
  onBoxDone?: (box: HTMLInputElement) => void
}

/** Whether a box is for a number. */
const isFigure = (box: HTMLInputElement) => box.matches('.num')

function goTo(box: HTMLInputElement): void {
  box.focus({ preventScroll: true })
  if (box.type !== 'checkbox') box.select()
  rnKeepInView(box)
}

/** Lets people move by keys between the boxes in `body`, which has to stay the same element when its rows are redrawn. */
export function wireGridKeys(
  body: HTMLElement,
  { boxes = 'input', across, isOneTable, atEnd, onBoxDone }: GridOptions = {},
): void {
  /** The box that was typed in and not left yet. */
  let typed: HTMLInputElement | null = null
  /** The box in which a run of Tabs began. It counts within its row only: a Tab in the next row begins another run. */
  let anchor: { row: Element; place: number } | null = null

  const isBox = (target: EventTarget | null): target is HTMLInputElement =>
    target instanceof HTMLInputElement && target.matches(boxes)
  const boxesOf = (row: Element) => [...row.querySelectorAll<HTMLInputElement>(boxes)]

  /** The row below or above, in another table if need be. */
  function rowBeside(row: Element, step: 1 | -1): Element | undefined {
    const beside = step > 0 ? row.nextElementSibling : row.previousElementSibling
    if (beside || isOneTable) return beside ?? undefined
    const rows = [...body.querySelectorAll('tr')]
    return rows[rows.indexOf(row as HTMLTableRowElement) + step]
  }

  /** The box to go to in the next row. Hidden and disabled boxes are passed over; a row with fewer boxes is entered at its last one. */
  function boxBelow(from: Element, place: number, step: 1 | -1): HTMLInputElement | undefined {
    for (let row = rowBeside(from, step); row; row = rowBeside(row, step)) {
      const all = boxesOf(row)
      const box = all[Math.min(place, all.length - 1)]
      if (box && !box.disabled && box.checkVisibility()) return box
    }
    return undefined
  }

  function goDown(box: HTMLInputElement, place: number, step: 1 | -1): void {
    const row = box.closest('tr')!
    const nextBox = boxBelow(row, place, step) ?? (step > 0 ? atEnd?.(box) : null)
    if (nextBox) return goTo(nextBox)
    const boxInColumn = isOneTable && boxesOf(row)[place]
    if (boxInColumn && boxInColumn !== box) return goTo(boxInColumn)
    // Above the first row there is nothing, and the box stays in use.
    if (step < 0) return
    // After the last row, the box loses the focus, so that what was typed counts. Boxes with the page's own keypad leave it at that, and the keypad
    // closes. Any other box gets the focus back.
    box.blur()
    if (box.isConnected && box.dataset.rnKeypad === undefined) goTo(box)
  }

  function onKey(event: KeyboardEvent): void {
    const { key, target: box } = event
    if (!isBox(box) || event.isComposing || event.ctrlKey || event.altKey || event.metaKey) return
    const row = box.closest('tr')
    if (!row) {
      if (key === 'Enter' || key.startsWith('Arrow')) event.preventDefault()
      return
    }
    const boxesOfRow = boxesOf(row)
    const place = boxesOfRow.indexOf(box)
    if (key === 'Tab') {
      if (anchor?.row !== row) anchor = { row, place }
      return
    }
    const rowStep = ({ Enter: event.shiftKey ? -1 : 1, ArrowDown: 1, ArrowUp: -1 } as const)[key]
    const columnStep = across && isFigure(box) ? { ArrowLeft: -1, ArrowRight: 1 }[key] : undefined
    if (!rowStep && !columnStep) return
    // Otherwise the browser would also move the caret, and the figure in the next box would no longer be selected.
    event.preventDefault()
    const column = across && key === 'Enter' && anchor?.row === row ? anchor.place : place
    anchor = null
    if (rowStep) return goDown(box, column, rowStep)
    const next = boxesOfRow[place + columnStep!]
    if (next && isFigure(next) && !next.disabled) goTo(next)
  }

  passOverButtons(body)
  body.addEventListener('keydown', onKey)
  body.addEventListener('pointerdown', () => {
    anchor = null
  })
  body.addEventListener('input', ({ target }) => {
    typed = isBox(target) ? target : null
  })
  body.addEventListener('focusin', ({ target, relatedTarget }) => {
    if (!isBox(target)) return
    if (!body.contains(relatedTarget as Node | null)) anchor = null
    if (isFigure(target)) selectText(target)
  })
  for (const event of ['change', 'focusout'] as const) {
    body.addEventListener(event, ({ target }) => {
      if (!isBox(target) || target !== typed) return
      // The keypad reports a change while its box still has the focus. A 0 may remove the row, so `onBoxDone` is called for it only once the box has
      // been left.
      if (target === document.activeElement && (event === 'focusout' || !numberIn(target.value))) return
      typed = null
      if (onBoxDone) afterPress(target.closest('tr')!, () => onBoxDone(target))
    })
  }
}
