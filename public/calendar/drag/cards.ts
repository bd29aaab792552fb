// A store's card can be dragged from the list of stores (the pool) to a day, from day to day, and back. A tap on the card opens the store's visit.
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { drop, skipCall, type Source } from './drop.ts'
import { trackPress, type PressHandlers } from './press.ts'
import { dayUnder, floatAtPointer, indexUnder, poolUnder, showDropAt, showTarget } from './where.ts'

const cardAt = (target: EventTarget | null) => (target as Element).closest<HTMLElement>('.call, .acct')

function copyOf(card: HTMLElement): HTMLElement {
  const copy = card.cloneNode(true) as HTMLElement
  for (const named of copy.querySelectorAll('[id]')) named.removeAttribute('id')
  copy.style.width = `${card.offsetWidth}px`
  return copy
}

/** What a press on a card does: the card can be dragged to a day, or back to the list of stores (the pool). */
function handlersFor(card: HTMLElement): PressHandlers {
  /** The ids of the store and of the planned call. A card in the list of stores has no call. */
  const { account, call } = card.dataset
  const source: Source = call ? { call } : { account: account! }
  /** The copy of the card that floats at the pointer. */
  let copy: HTMLElement | undefined
  let moveCopy: ReturnType<typeof floatAtPointer>
  /** The day under the pointer; null if there is none. */
  let day: string | null = null
  /** The place among the calls of the day (`day`) at which the card would land. */
  let position = 0
  let isOverPool = false
  return {
    onHold: () => card.classList.add('lifted'),
    onDragStart() {
      copy = copyOf(card)
      moveCopy = floatAtPointer(copy)
      card.classList.add('taken')
    },
    onMove(at) {
      day = dayUnder(at.x, at.y)
      position = day ? indexUnder(at.y, day) : 0
      isOverPool = !!call && !day && poolUnder(at.x, at.y)
      showTarget(day, isOverPool)
      showDropAt(day, position)
      moveCopy(at)
    },
    onEnd() {
      card.classList.remove('lifted', 'taken')
      copy?.remove()
      showTarget(null)
      showDropAt()
    },
    onDrop() {
      if (day) void drop(source, day, position)
      else if (isOverPool) void skipCall(call!)
    },
  }
}

/** A click anywhere on a card follows the link in its name. While days are being picked it doesn't: the click then picks the day. */
function followCard(event: MouseEvent): void {
  const target = event.target as Element
  const card = cardAt(target)
  if (!card || target.closest('button')) return
  if (page.PICKING) event.preventDefault()
  else if (!target.closest('a')) card.querySelector('a')?.click()
}

export function wireDrag(): void {
  const plan = $('plan')
  plan.addEventListener('click', followCard)
  plan.addEventListener('pointerdown', event => {
    const card = cardAt(event.target)
    if (page.PICKING || !card || !event.isPrimary || event.button || (event.target as Element).closest('button')) return
    trackPress(event, handlersFor(card))
  })
}
