// The rows of a long list. Only those near the window are in the page, between two gaps as high as all the others: thousands of rows scroll and
// filter as quickly as a few. Until a row was drawn, its height is taken to be the average.
import { $, draw, html, type Markup } from '../theme/index.ts'

export interface LongList<T> {
  /** Fills the list with these rows, drawn by `markup`. */
  showRows: (found: T[], markup: (row: T) => Markup) => void
  /** Draws one row again or, if it no longer `stays`, removes it. The others keep their place and order. */
  redraw: (row: T, stays: boolean) => void
  /** The row after this one, in the list's present order. */
  rowAfter: (id: string | undefined) => T | undefined
  /** The element of a row, if it is in the page. */
  rowWith: (id: string | undefined) => HTMLElement | null
  /** Where a row begins and ends, seen from the top of the window; it need not be drawn. */
  edgesOf: (id: string | undefined) => { top: number; bottom: number } | null
  /** Draws rows as the list is scrolled or gets another width. Call it once. */
  wireRows: () => void
}

/** Rows are drawn up to `reach` pixels beyond the window, and the next ones once less than `minReach` pixels of that are left. */
const reach = 800
const minReach = 450

/**
 * Draws a long list in a table of fixed columns with three bodies: a gap, the rows, a gap. Each gap is one cell. The markup of a row carries its id
 * as `data-id`. `scroller` answers what the list scrolls in just now.
 */
export function longList<T extends { id: string }>(
  table: string,
  scroller = () => document.scrollingElement!,
): LongList<T> {
  let list: T[] = []
  let markupOf: (row: T) => Markup
  /** The height of each row, in pixels; undefined until the row was drawn. */
  let heights: (number | undefined)[] = []
  let averageHeight = 44
  /** Which rows are in the page, by their numbers: from `first` up to the one before `last`. */
  let first = 0
  let last = 0

  const body = (i: number) => $<HTMLTableElement>(table).tBodies[i]!
  const rows = () => body(1)
  const gap = (i: 0 | 2) => body(i).rows[0]!.cells[0]!
  const heightOf = (i: number) => heights[i] ?? averageHeight

  /** How far down the list a row begins. */
  function offsetOf(row: number): number {
    let sum = 0
    for (let i = 0; i < row; i++) sum += heightOf(i)
    return sum
  }

  /** Which rows lie between two heights of the list, in pixels: the number of the first one, and that of the one after the last. */
  function rowsWithin(top: number, bottom: number): [number, number] {
    let i = 0
    let y = 0
    while (i < list.length && y + heightOf(i) <= top) y += heightOf(i++)
    const from = i
    while (i < list.length && y < bottom) y += heightOf(i++)
    return [from, i]
  }

  /** Where the list begins, seen from the top of the window. */
  const listTop = () => gap(0).getBoundingClientRect().top

  function drawnRows(from: number, to: number): DocumentFragment {
    const host = document.createElement('template')
    draw(host, html`${list.slice(from, to).map(markupOf)}`)
    return host.content
  }

  function showRows(found: T[], markup: typeof markupOf): void {
    list = [...found]
    markupOf = markup
    heights = []
    first = last = 0
    rows().replaceChildren()
    drawNearRows()
  }

  /** Draws the rows that have come near the window, and removes those that are far from it now. */
  function drawNearRows(): void {
    // The card that refuses access (`noAccess`) has replaced the table.
    if (!document.getElementById(table)) return
    // While the list is hidden its rows have no height, so nothing tells which ones are near.
    if (!gap(0).getClientRects().length) return sizeGaps()
    // How far down the list the window begins, in pixels.
    const y = -listTop()
    // The numbers of the rows in the window, or no farther from it than `distance` pixels.
    const rowsNear = (distance: number) => rowsWithin(y - distance, y + innerHeight + distance)
    const [from, to] = rowsNear(minReach)
    if (from >= first && to <= last) return
    const [nextFirst, nextLast] = rowsNear(reach)
    // The numbers of the rows in the window itself: the first one, and the one after the last.
    const [top, bottom] = rowsNear(0)
    // The place is noted before any row changes. It can be restored once the new rows are measured.
    const restorePlace = holdPlace(first < bottom && last > top ? Math.max(first, top) : top)
    putRows(nextFirst, nextLast)
    measure()
    restorePlace()
    // If the new rows are lower than expected, they may not fill the window, so `drawNearRows` looks once more.
    drawNearRows()
  }

  /** Puts the rows from `nextFirst` up to the one before `nextLast` into the page, and takes all others out. Those that stay keep their elements. */
  function putRows(nextFirst: number, nextLast: number): void {
    if (nextFirst < last && nextLast > first) {
      for (; first < nextFirst; first++) rows().firstElementChild!.remove()
      for (; last > nextLast; last--) rows().lastElementChild!.remove()
      rows().prepend(drawnRows(nextFirst, first))
      rows().append(drawnRows(last, nextLast))
    } else {
      rows().replaceChildren(drawnRows(nextFirst, nextLast))
    }
    first = nextFirst
    last = nextLast
  }

  /** Answers a function that scrolls the row `seen` back to where it was, once the rows above it have turned out higher or lower than expected. */
  function holdPlace(seen: number): () => void {
    // How far the page is scrolled past the beginning of the row `seen`.
    const wanted = scroller().scrollTop - offsetOf(seen)
    return () => {
      const moved = wanted + offsetOf(seen) - scroller().scrollTop
      if (Math.abs(moved) >= 1) scroller().scrollTop += moved
    }
  }

  /** Measures the rows that are drawn, and makes the two gaps as high as the rows that they stand for. */
  function measure(): void {
    const drawnHeights = [...rows().rows].map(row => row.getBoundingClientRect().height)
    if (!heights.length && drawnHeights.length)
      averageHeight = drawnHeights.reduce((sum, height) => sum + height) / drawnHeights.length
    drawnHeights.forEach((height, i) => {
      heights[first + i] = height
    })
    sizeGaps()
  }

  function sizeGaps(): void {
    gap(0).style.height = `${offsetOf(first)}px`
    gap(2).style.height = `${offsetOf(list.length) - offsetOf(last)}px`
  }

  const placeOf = (id: string | undefined): number => list.findIndex(row => row.id === id)
  const rowWith = (id: string | undefined): HTMLElement | null => rows().querySelector(`[data-id="${id}"]`)

  function redraw(changed: T, stays: boolean): void {
    const i = placeOf(changed.id)
    if (i < 0) return
    const row = rowWith(changed.id)
    if (stays) {
      row?.replaceWith(drawnRows(i, i + 1))
    } else {
      row?.remove()
      list.splice(i, 1)
      heights.splice(i, 1)
      if (i < first) first -= 1
      if (i < last) last -= 1
    }
    measure()
  }

  function edgesOf(id: string | undefined): { top: number; bottom: number } | null {
    const i = placeOf(id)
    if (i < 0) return null
    const top = listTop() + offsetOf(i)
    return { top, bottom: top + heightOf(i) }
  }

  function wireRows(): void {
    document.addEventListener('scroll', drawNearRows, { capture: true, passive: true })
    addEventListener('resize', drawNearRows)
    let width = 0
    // The table's head is watched, because rows that are drawn don't change its size: only another width does, or the list being shown.
    new ResizeObserver(([head]) => {
      const now = head!.contentRect.width
      if (now && width && now !== width) {
        // At another width the text breaks elsewhere, so no height is known any more.
        heights = []
        first = last = 0
      }
      width = now || width
      drawNearRows()
    }).observe($<HTMLTableElement>(table).tHead!)
  }

  return { showRows, redraw, rowAfter: id => list[placeOf(id) + 1 || list.length], rowWith, edgesOf, wireRows }
}
