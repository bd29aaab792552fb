// Leaving a box may remove or redraw its row, and so move the very button that was pressed to leave it. So the redraw waits until the press is over,
// and happens just before the click is handled: Save then saves what the page shows.

/** Acts that wait until the press is over, such as redrawing a table. `row` is the row of the box that has lost the focus by the press. */
let waiting: { row: Element; act: () => void }[] = []
/** Whether a press is under way: the button or the finger is still down. Presses on our number keypad don't count. */
let isPressing = false

/** Calls `act` at once; if a press is under way, once that is over. */
export function afterPress(row: Element, act: () => void): void {
  if (isPressing) waiting.push({ row, act })
  else act()
}

/**
 * Runs what has waited, except in the row that was pressed. There the press is handled first, and the rest runs after it, if the row is still there.
 */
function runWaiting(pressed: Node | null): void {
  const ready = waiting.filter(({ row }) => !row.contains(pressed))
  waiting = waiting.filter(one => !ready.includes(one))
  for (const { row, act } of ready) if (row.isConnected) act()
}

// On a touch screen a box loses the focus only after the finger is up, when the browser sends the mouse events. So both the pointer's and the mouse's
// events count as a press.
for (const begin of ['pointerdown', 'mousedown'] as const)
  addEventListener(
    begin,
    ({ isTrusted, button, target }) => {
      // Nothing has to wait for a press on the keypad: a redraw doesn't move its keys.
      isPressing = isTrusted && button === 0 && !(target as Element).closest('.rn-keypad')
    },
    true,
  )
for (const end of ['pointerup', 'mouseup', 'pointercancel'] as const)
  addEventListener(
    end,
    () => {
      isPressing = false
      setTimeout(runWaiting, 0, null)
    },
    true,
  )
addEventListener('click', ({ target }) => runWaiting(target as Node), true)

// What has waited may have opened a question, or locked the view while another week is read. Then the press does nothing: its button still belongs to
// what the person has just left. This has to be a listener of its own, because only between two listeners the page gets to lock the view.
addEventListener(
  'click',
  event => {
    const target = event.target as Element
    const question = document.querySelector('dialog:modal')
    if (event.isTrusted && (target.closest('[inert]') || (question && !target.closest('dialog:modal')))) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  },
  true,
)
