// Scrolls the page to the box that has just got the focus, so that neither the keypad, nor a bar at the foot, nor a heading covers it.
import { scrollAround, scrollersOf } from '../../theme/index.ts'

/** Bars that cover the foot of a page: totals, and the floating buttons of a card that fills the screen. */
const RN_PINNED = '.totals, .rnScreenBack, .card.rnScreen > .head .btn.go.shutHide'

/** Whether a part of the page stays in its place when the page scrolls. */
const isPinned = (part: Element) => /sticky|fixed/.test(getComputedStyle(part).position)

/** Whether a heading moves along with its rows. It does if the whole list shows: then only the page scrolls, and not the list. */
function scrollsWithRows(heading: Element): boolean {
  /** The element around the table that scrolls, if there is one. */
  let list = heading.closest('table')?.parentElement
  while (list && list !== document.body && getComputedStyle(list).overflowY === 'visible') list = list.parentElement
  return !!list && list !== document.body && list.scrollHeight <= list.clientHeight
}

/** Between which heights of the window the box can be seen. */
function clearZone(box: Element): { roof: number; floor: number } {
  const { left, right } = box.getBoundingClientRect()
  /** The height of our number keypad, or 0 if it is closed. */
  const keypad = parseFloat(document.documentElement.style.getPropertyValue('--rn-keypad-h')) || 0
  /** The bars at the foot of the window that can cover this box. */
  const bars = [...document.querySelectorAll(RN_PINNED)].filter(bar => {
    const place = bar.getBoundingClientRect()
    const beside = place.right <= left || place.left >= right
    return place.height && place.top >= innerHeight * 0.35 && !beside && !bar.contains(box) && isPinned(bar)
  })
  // The page's header doesn't cover a dialog, nor a card that fills the screen.
  const header = box.closest('.modal, .rnScreen') ? null : document.querySelector('body > header')
  const table = box.closest('table')
  const headings = [header, table?.tHead, table?.querySelector('th')]
    .filter(heading => !!heading)
    .filter(heading => isPinned(heading) && !scrollsWithRows(heading))
  return {
    roof: Math.max(8, ...headings.map(heading => heading.getBoundingClientRect().bottom + 6)),
    floor: Math.min(innerHeight - keypad - 12, ...bars.map(bar => bar.getBoundingClientRect().top - 10)),
  }
}

export function rnKeepInView(box: Element | null | undefined): void {
  if (!box) return
  box.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  // When the focus moves down, the next rows shall show as well.
  const row = box.closest('tr')
  /** How many pixels below the box are to show as well. */
  const roomForNext = row ? Math.min(150, Math.max(40, row.getBoundingClientRect().height * 2)) : 80
  const place = () => box.getBoundingClientRect()

  const [nearestScroller] = scrollersOf(box)
  if (nearestScroller)
    nearestScroller.scrollTop += Math.max(
      0,
      place().bottom + roomForNext - nearestScroller.getBoundingClientRect().bottom,
    )

  const { roof, floor } = clearZone(box)
  const { top, bottom } = place()
  /** How far the page has to scroll until the next rows show, too. */
  const ahead = bottom + roomForNext - floor
  // If there is no room for the next rows, at least the box's own row shows.
  const room = Math.max((row ?? box).getBoundingClientRect().top - roof, bottom - floor)
  scrollAround(box, ahead > 0 ? Math.min(ahead, room) : Math.min(0, top - roof))
}
