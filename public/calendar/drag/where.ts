// Where on the calendar a pointer is, and the marks that show it.
import { uncoveredWindow, type Point } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'

const contains = ({ left, right, top, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x < right && y >= top && y < bottom

/**
 * Whether a point is in a box. This runs at every move of the pointer, so it compares rectangles: on a month full of cards, asking the browser what
 * is at a point takes ten times as long.
 */
const isUnder = (box: Element, x: number, y: number) => contains(box.getBoundingClientRect(), x, y)
/** Whether a point is in a box, where nothing covers the box. */
const isSeenIn = (box: Element, x: number, y: number) => contains(uncoveredWindow(), x, y) && isUnder(box, x, y)

export function dayUnder(x: number, y: number): string | null {
  const grid = $('grid')
  const days = isSeenIn(grid, x, y) ? [...grid.querySelectorAll<HTMLElement>('.day')] : []
  return days.find(day => isUnder(day, x, y))?.dataset.day ?? null
}
export const poolUnder = (x: number, y: number): boolean => isSeenIn($('pool'), x, y)

const dayBox = (day: string | null) => $('grid').querySelector<HTMLElement>(`[data-day="${day}"]`)
const cardsIn = (day: string | null) => [...(dayBox(day)?.querySelectorAll<HTMLElement>('.call') ?? [])]

/** The place in a day's route at which a card would land. */
export function indexUnder(y: number, day: string): number {
  const cards = cardsIn(day)
  const index = cards.findIndex(card => {
    const { top, height } = card.getBoundingClientRect()
    return top + height / 2 > y
  })
  return index < 0 ? cards.length : index
}

/** Makes a function that gives an element the CSS class `mark`, and takes it off the element that had it before. */
function marker(mark: string): (to?: Element | null) => void {
  let marked: Element | null = null
  return (to = null) => {
    if (to === marked) return
    marked?.classList.remove(mark)
    to?.classList.add(mark)
    marked = to
  }
}

/** Marks the day, or the list of stores (the pool), that would take the dragged card. */
const markTarget = marker('target')
/** Marks the card above which the dragged one would land. `markEnd` marks a day at the end of which it would land. */
const markBefore = marker('before')
const markEnd = marker('end')

/** Marks what would take the dragged card if it were dropped now: the day or, with `isPool`, the list of stores. */
export const showTarget = (day: string | null, isPool = false): void => markTarget(isPool ? $('pool') : dayBox(day))

/** Marks the place in a day's route at which the card would land. Without a day, it takes the mark off. */
export function showDropAt(day: string | null = null, position = 0): void {
  const card = cardsIn(day)[position]
  markBefore(card)
  markEnd(card ? null : dayBox(day)?.querySelector('.body'))
}

/** Puts a box on the page that floats at the pointer, without catching its events. Answers a function that moves the box. */
export function floatAtPointer(box: HTMLElement): (at: Point) => void {
  box.classList.add('afloat')
  box.ariaHidden = 'true'
  $('plan').append(box)
  return ({ x, y }) => {
    box.style.transform = `translate(${x - 90}px, ${y - 18}px)`
  }
}
