// People press twice. If the first press has put something else under the finger, the second is ignored: it was meant for what was there before.

/**
 * Two presses count as a double press if they are at most so many pixels apart. Browsers also report a double click when somebody quickly presses two
 * buttons that are side by side.
 */
const near = 24

/** How often a button has taken another one's place. The second press of a double press is then ignored, as after a change of screen. */
let swaps = 0
/**
 * Call it when another button takes the place of the pressed one, while the view and the dialog stay the same. A quick second press is then ignored.
 */
export const noteButtonSwap = (): void => void (swaps += 1)

/**
 * What is on the screen: the view, the card and the dialogs, with their headings. One document may follow another in the same view, and one question
 * another in the same dialog.
 */
const screenNow = () =>
  [
    ...document.querySelectorAll('.view.on, .card.rnScreen:not(.rnScreenOut), dialog[open]'),
    ...document.querySelectorAll('.view.on h1, dialog[open] h2'),
  ]
    .map(one => one.id + (one.matches('h1, h2') ? one.textContent : ''))
    .concat(String(swaps))
    .join()

const rowOf = ({ target }: Event) => (target as Element).closest('tr, li')
/** The id of the row, or of the store's card, that was pressed. */
function idOf({ target }: Event): string | undefined {
  const one = (target as Element).closest<HTMLElement>('[data-id], [data-account]')
  return one?.dataset.id ?? one?.dataset.account
}

const countButtons = () => document.querySelectorAll('button').length

/**
 * The last press that wasn't the second of a double press: when and where it was, what the screen showed, and the rows beside the pressed one. `button`:
 * the pressed button. `buttons`: how many the page had.
 */
let firstPress = {
  at: -Infinity,
  x: 0,
  y: 0,
  screen: '',
  id: undefined as string | undefined,
  otherRows: [] as Element[],
  button: null as Element | null,
  buttons: 0,
}

function noteFirstPress(event: MouseEvent): void {
  const row = rowOf(event)
  const otherRows = [...(row?.parentElement?.children ?? [])].filter(one => one !== row)
  firstPress = {
    at: event.timeStamp,
    x: event.clientX,
    y: event.clientY,
    screen: screenNow(),
    id: idOf(event),
    otherRows,
    button: (event.target as Element).closest('button'),
    buttons: countButtons(),
  }
}

/** Whether this is the second press of two. Not every tablet counts taps in `detail`: there the time between them tells. */
const isSecond = ({ detail, pointerType, timeStamp, clientX, clientY }: PointerEvent): boolean =>
  (detail > 1 || (pointerType === 'touch' && timeStamp - firstPress.at < 350)) &&
  Math.hypot(clientX - firstPress.x, clientY - firstPress.y) <= near

/**
 * Whether the second press is on another row: one that has moved up because the first press removed the row above. If the rows were redrawn, they are
 * new elements, and their ids tell.
 */
function isInOtherRow(event: Event): boolean {
  const id = idOf(event)
  return (!!id && !!firstPress.id && id !== firstPress.id) || firstPress.otherRows.includes(rowOf(event)!)
}

/**
 * Whether the first press has removed its own button, for instance with its row. If the button was only redrawn, the page has as many buttons as before.
 */
const isButtonGone = () => firstPress.button?.isConnected === false && countButtons() < firstPress.buttons

export function setUpTwice(): void {
  addEventListener(
    'click',
    event => {
      // A click that was made by a key has no `detail`, and always counts.
      if (!event.detail) return
      if (!isSecond(event)) return noteFirstPress(event)
      if (screenNow() === firstPress.screen && !isInOtherRow(event) && !isButtonGone()) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
