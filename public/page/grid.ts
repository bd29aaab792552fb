// Boxes that are typed into like a spreadsheet: one hand is on the keys, the other on the stock.
import { rnKeepInView } from '../session/index.ts'
import { afterPress } from './press.ts'

interface Options {
  /** Which boxes the keys go to; each stands in a row of a table. */
  boxes?: string
  /** Several figures a row: Left and Right go along it, and after a run of Tabs Enter goes on below where that began. */
  across?: boolean
  /** Each table keeps its keys to itself. In a box outside of them they do nothing. */
  alone?: boolean
  /** Where Enter and Down lead from the last row. */
  atEnd?: () => HTMLInputElement | null
  /** Somebody has typed in a box, and is done with it. */
  left?: (box: HTMLInputElement) => void
}

const isFigure = (box: HTMLInputElement) => box.matches('.num')

function goTo(box: HTMLInputElement): void {
  box.focus({ preventScroll: true })
  if (box.type !== 'checkbox') box.select()
  rnKeepInView(box)
}

/** `body` stays when its rows are drawn anew. */
export function grid(body: HTMLElement, { boxes = 'input', across, alone, atEnd, left }: Options = {}): void {
  /** The box that was typed in and not left yet. */
  let typed: HTMLInputElement | null = null
  /** Where a run of Tabs began, as long as it stays in its row: past the end of that another figure is typed. */
  let anchor: { row: Element; place: number } | null = null

  const isBox = (target: EventTarget | null): target is HTMLInputElement =>
    target instanceof HTMLInputElement && target.matches(boxes)
  const boxesOf = (row: Element) => [...row.querySelectorAll<HTMLInputElement>(boxes)]

  /** The next row, of another table if need be. */
  function rowBeside(row: Element, step: 1 | -1): Element | undefined {
    const beside = step > 0 ? row.nextElementSibling : row.previousElementSibling
    if (beside || alone) return beside ?? undefined
    const rows = [...body.querySelectorAll('tr')]
    return rows[rows.indexOf(row as HTMLTableRowElement) + step]
  }

  /** Passes over rows that don't show or take nothing there. A shorter row is entered at its end. */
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
    const next = boxBelow(row, place, step) ?? (step > 0 ? atEnd?.() : null)
    if (next) return goTo(next)
    const begun = alone && boxesOf(row)[place]
    if (begun && begun !== box) return goTo(begun)
    // Above the first row there is nothing, and the box stays in use.
    if (step < 0) return
    // What was typed counts from here on. The keypad has done its work, a keyboard stays where it is.
    box.blur()
    if (box.isConnected && box.dataset.rnKeypad === undefined) goTo(box)
  }

  function walk(event: KeyboardEvent): void {
    const { key, target: box } = event
    if (!isBox(box) || event.isComposing || event.ctrlKey || event.altKey || event.metaKey) return
    const row = box.closest('tr')
    if (!row) {
      if (key === 'Enter' || key.startsWith('Arrow')) event.preventDefault()
      return
    }
    const all = boxesOf(row)
    const place = all.indexOf(box)
    if (key === 'Tab') {
      if (anchor?.row !== row) anchor = { row, place }
      return
    }
    const down = ({ Enter: event.shiftKey ? -1 : 1, ArrowDown: 1, ArrowUp: -1 } as const)[key]
    const along = across && isFigure(box) ? { ArrowLeft: -1, ArrowRight: 1 }[key] : undefined
    if (!down && !along) return
    // In a number box an arrow would change the figure.
    event.preventDefault()
    const column = across && key === 'Enter' && anchor?.row === row ? anchor.place : place
    anchor = null
    if (down) return goDown(box, column, down)
    const next = all[place + along!]
    if (next && isFigure(next) && !next.disabled) goTo(next)
  }

  body.addEventListener('keydown', walk)
  body.addEventListener('pointerdown', () => {
    anchor = null
  })
  body.addEventListener('input', ({ target }) => {
    typed = isBox(target) ? target : null
  })
  body.addEventListener('focusin', ({ target, relatedTarget }) => {
    if (!isBox(target)) return
    if (!body.contains(relatedTarget as Node | null)) anchor = null
    if (isFigure(target)) target.select()
  })
  for (const event of ['change', 'focusout'] as const) {
    body.addEventListener(event, ({ target }) => {
      if (!isBox(target) || target !== typed) return
      // The keypad tells of a figure while its box is in use. What is 0 may be the end of its row, and waits until it is left.
      if (target === document.activeElement && (event === 'focusout' || !Number(target.value))) return
      typed = null
      if (left) afterPress(target.closest('tr')!, () => left(target))
    })
  }
}
