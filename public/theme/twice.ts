// People press twice. The second half was meant for what stood there at the first, and not for whatever has come to that place since.

/** As far as a finger strays. Browsers also call it a double press where somebody quickly goes on to what stands beside it. */
const near = 24

let swaps = 0
/** Called where a button makes way for another one and nothing else on the screen tells. */
export const replaced = (): void => void (swaps += 1)

/** The view, the card and the dialogs that are on the screen. One question may follow another in the same dialog. */
const showing = () =>
  [
    ...document.querySelectorAll('.view.on, .card.rnScreen:not(.rnScreenOut), dialog[open]'),
    ...document.querySelectorAll('dialog[open] h2'),
  ]
    .map(one => one.id + (one.matches('h2') ? one.textContent : ''))
    .concat(String(swaps))
    .join()

const rowOf = ({ target }: Event) => (target as Element).closest('tr, li')
/** Of a row, or of the card of a store. */
function idOf({ target }: Event): string | undefined {
  const one = (target as Element).closest<HTMLElement>('[data-id], [data-account]')
  return one?.dataset.id ?? one?.dataset.account
}

let first = { at: -Infinity, x: 0, y: 0, on: '', id: undefined as string | undefined, beside: [] as Element[] }

function begin(event: MouseEvent): void {
  const row = rowOf(event)
  const beside = [...(row?.parentElement?.children ?? [])].filter(one => one !== row)
  first = { at: event.timeStamp, x: event.clientX, y: event.clientY, on: showing(), id: idOf(event), beside }
}

/** Not every tablet counts taps: there the time tells. */
const isSecond = ({ detail, pointerType, timeStamp, clientX, clientY }: PointerEvent): boolean =>
  (detail > 1 || (pointerType === 'touch' && timeStamp - first.at < 350)) &&
  Math.hypot(clientX - first.x, clientY - first.y) <= near

/** Where a press takes its row away, another one moves up; in a list that is drawn anew only its id tells. */
function isInOtherRow(event: Event): boolean {
  const id = idOf(event)
  return (!!id && !!first.id && id !== first.id) || first.beside.includes(rowOf(event)!)
}

export function setUpTwice(): void {
  addEventListener(
    'click',
    event => {
      // A key presses by itself.
      if (!event.detail) return
      if (!isSecond(event)) return begin(event)
      if (showing() === first.on && !isInOtherRow(event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
