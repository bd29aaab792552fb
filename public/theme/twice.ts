// People press twice. The second half was meant for what stood there at the first, and not for whatever has come to that place since.

/** As far as a finger strays. Browsers also call it a double press where somebody quickly goes on to what stands beside it. */
const near = 24

/** The view, the card and the dialogs that are on the screen. One question may follow another in the same dialog. */
const showing = () =>
  [
    ...document.querySelectorAll('.view.on, .card.rnScreen:not(.rnScreenOut), dialog[open]'),
    ...document.querySelectorAll('dialog[open] h2'),
  ]
    .map(one => one.id + (one.matches('h2') ? one.textContent : ''))
    .join()

const rowOf = ({ target }: Event) => (target as Element).closest('tr, li')
const idOf = ({ target }: Event) => (target as Element).closest<HTMLElement>('[data-id]')?.dataset.id

let first = { x: 0, y: 0, on: '', id: undefined as string | undefined, beside: [] as Element[] }

function begin(event: MouseEvent): void {
  const row = rowOf(event)
  const beside = [...(row?.parentElement?.children ?? [])].filter(one => one !== row)
  first = { x: event.clientX, y: event.clientY, on: showing(), id: idOf(event), beside }
}

/** Where a press takes its row away, another one moves up; in a list that is drawn anew only its id tells. */
function isInOtherRow(event: Event): boolean {
  const id = idOf(event)
  return (!!id && !!first.id && id !== first.id) || first.beside.includes(rowOf(event)!)
}

export function setUpTwice(): void {
  addEventListener(
    'click',
    event => {
      if (event.detail === 1) begin(event)
      if (!(event.detail > 1) || Math.hypot(event.clientX - first.x, event.clientY - first.y) > near) return
      if (showing() === first.on && !isInOtherRow(event)) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
