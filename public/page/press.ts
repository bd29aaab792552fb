// Leaving a box may take its row away or draw it anew, and so move the very button that was pressed to leave it. What is to be drawn waits until
// the press has landed, and comes before it is answered: whoever presses Save saves what then stands there.

/** Of boxes that a press has left: their rows, and what is still to be done. */
let waiting: { row: Element; act: () => void }[] = []
let isPressing = false

/** Calls `act` at once, or where the row was left by a press, as soon as that has landed. */
export function afterPress(row: Element, act: () => void): void {
  if (isPressing) waiting.push({ row, act })
  else act()
}

/** What is pressed in a row itself says what becomes of it: that row is settled afterwards, if it is still there. */
function settle(pressed: Node | null): void {
  const ready = waiting.filter(({ row }) => !row.contains(pressed))
  waiting = waiting.filter(one => !ready.includes(one))
  for (const { row, act } of ready) if (row.isConnected) act()
}

// On a touch screen a box is left only when the finger has gone: the browser plays the mouse then.
for (const begin of ['pointerdown', 'mousedown'] as const)
  addEventListener(
    begin,
    ({ isTrusted, button, target }) => {
      // The keypad stays where it is, whatever the page draws.
      isPressing = isTrusted && button === 0 && !(target as Element).closest('.rn-keypad')
    },
    true,
  )
for (const end of ['pointerup', 'mouseup', 'pointercancel'] as const)
  addEventListener(
    end,
    () => {
      isPressing = false
      setTimeout(settle, 0, null)
    },
    true,
  )
addEventListener('click', ({ target }) => settle(target as Node), true)
