// Where people type row by row, Tab leads from box to box, and passes over the buttons beside the boxes. A figure that is typed on a button would be
// lost, and the next ones would go to other rows; a blank would press the button. Alt with the Down or Up key leads to the buttons of a row.

/**
 * Call it once for a list: its rows may be redrawn. In a row without a box to type into, Tab stops at the buttons as anywhere else. `rows`: selector of the
 * rows.
 */
export function passOverButtons(list: HTMLElement, rows = 'tr'): void {
  /** The row of an element, if it has a box to type into. A table in a row has rows of its own. */
  function rowOf(one: Element): Element | null {
    const row = one.closest(rows)
    const box = row?.querySelector('input:enabled:not([type=checkbox], [type=radio])')
    return box && box.closest(rows) === row ? row : null
  }
  const buttonsIn = (part: Element) => [...part.querySelectorAll<HTMLElement>('button, a[href]')].filter(rowOf)

  /** Goes to the next button of the row (1) or to the one before (-1), round and round. */
  function goToButton(row: Element, from: Element, step: 1 | -1): void {
    const buttons = buttonsIn(row).filter(one => !one.matches(':disabled') && one.checkVisibility())
    const stops = [...row.querySelectorAll<HTMLElement>('*')].filter(one => one === from || buttons.includes(one))
    const next = stops.at((stops.indexOf(from as HTMLElement) + step) % stops.length)!
    next.focus()
    // Leaving a box may draw the buttons beside it anew.
    if (!next.isConnected && row.isConnected) goToButton(row, from, step)
  }

  const onTab = ({ key }: KeyboardEvent) => {
    const passed = key === 'Tab' ? buttonsIn(list).filter(({ tabIndex }) => tabIndex >= 0) : []
    for (const one of passed) one.tabIndex = -1
    // When the focus has moved, the buttons are again as they were drawn, because redraws replace whatever differs from that.
    const restore = () => {
      for (const one of passed) one.removeAttribute('tabindex')
    }
    if (passed.length) addEventListener('focusin', restore, { capture: true, once: true })
  }
  addEventListener('keydown', onTab, true)
  list.addEventListener('keydown', event => {
    const from = event.target as Element
    const step = event.altKey && ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key]
    const row = step && rowOf(from)
    if (!row) return
    event.preventDefault()
    goToButton(row, from, step)
  })
}
