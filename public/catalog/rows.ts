// The list's rows. Only those near the window are in the page, between two gaps that stand for the others: thousands of rows scroll and
// filter as quickly as a few. A row's height is known once it was drawn; until then the usual one stands in.
import { $, draw, html, type Markup } from '../theme/index.ts'
import type { Product } from './state.ts'

/** Where list and detail stand below each other, the page scrolls; else the list's own box. */
export const oneColumn = matchMedia('(max-width: 999px)')

/** How far beyond the window rows are drawn, and how much of that must be left before the next ones are. */
const reach = 800
const spare = 450

let products: Product[] = []
let rowOf: (product: Product) => Markup
let heights: (number | undefined)[] = []
let usual = 44
/** The rows in the page: from the first of these up to the last, without it. */
let first = 0
let last = 0

const rows = () => $<HTMLTableSectionElement>('rows')
const heightOf = (i: number) => heights[i] ?? usual

/** How far down the list a row begins. */
function offsetOf(row: number): number {
  let sum = 0
  for (let i = 0; i < row; i++) sum += heightOf(i)
  return sum
}

/** The rows between two heights of the list. */
function rowsWithin(top: number, bottom: number): [number, number] {
  let i = 0
  let y = 0
  while (i < products.length && y + heightOf(i) <= top) y += heightOf(i++)
  const from = i
  while (i < products.length && y < bottom) y += heightOf(i++)
  return [from, i]
}

/** Where the list begins, seen from the top of the window. */
const listTop = () => $('above').getBoundingClientRect().top

function drawn(from: number, to: number): DocumentFragment {
  const host = document.createElement('template')
  draw(host, html`${products.slice(from, to).map(rowOf)}`)
  return host.content
}

export function showRows(found: Product[], markup: typeof rowOf): void {
  products = [...found]
  rowOf = markup
  heights = []
  first = last = 0
  rows().replaceChildren()
  fill()
}

/** Draws what comes near the window and lets go of what has left it. */
function fill(): void {
  const y = -listTop()
  const near = (distance: number) => rowsWithin(y - distance, y + innerHeight + distance)
  const [from, to] = near(spare)
  if (from >= first && to <= last) return
  const [nextFirst, nextLast] = near(reach)
  const [top, bottom] = near(0)
  const steady = holdPlace(first < bottom && last > top ? Math.max(first, top) : top)
  if (nextFirst < last && nextLast > first) {
    for (; first < nextFirst; first++) rows().firstElementChild!.remove()
    for (; last > nextLast; last--) rows().lastElementChild!.remove()
    rows().prepend(drawn(nextFirst, first))
    rows().append(drawn(last, nextLast))
  } else {
    rows().replaceChildren(drawn(nextFirst, nextLast))
  }
  first = nextFirst
  last = nextLast
  measure()
  steady()
  // Rows that turn out lower than the usual one may not reach far enough.
  fill()
}

/** The topmost row that shows stays where it is, whatever turns out to be higher or lower above it. */
function holdPlace(seen: number): () => void {
  const scroller = oneColumn.matches ? document.scrollingElement! : $('listBox')
  const wanted = scroller.scrollTop - offsetOf(seen)
  return () => {
    const moved = wanted + offsetOf(seen) - scroller.scrollTop
    if (Math.abs(moved) >= 1) scroller.scrollTop += moved
  }
}

/** Takes the heights of what is drawn, and gives the gaps theirs. */
function measure(): void {
  const real = [...rows().rows].map(row => row.getBoundingClientRect().height)
  if (!heights.length && real.length) usual = real.reduce((sum, height) => sum + height) / real.length
  real.forEach((height, i) => { heights[first + i] = height })
  $('above').style.height = `${offsetOf(first)}px`
  $('below').style.height = `${offsetOf(products.length) - offsetOf(last)}px`
}

const placeOf = (id: string | undefined): number => products.findIndex(product => product.id === id)

export const rowWith = (id: string | undefined): HTMLElement | null => rows().querySelector(`[data-id="${id}"]`)

/** The product below another one, as the list stands. */
export const after = (id: string | undefined): Product | undefined => products[placeOf(id) + 1 || products.length]

/** Draws one product's row again, or takes it off. The others keep their place and order. */
export function redraw(product: Product, stays: boolean): void {
  const i = placeOf(product.id)
  if (i < 0) return
  const row = rowWith(product.id)
  if (stays) {
    row?.replaceWith(drawn(i, i + 1))
  } else {
    row?.remove()
    products.splice(i, 1)
    heights.splice(i, 1)
    if (i < first) first -= 1
    if (i < last) last -= 1
  }
  measure()
}

/** Where a row begins and ends, seen from the top of the window; it need not be drawn. */
export function edgesOf(id: string | undefined): { top: number, bottom: number } | null {
  const i = placeOf(id)
  if (i < 0) return null
  const top = listTop() + offsetOf(i)
  return { top, bottom: top + heightOf(i) }
}

export function wireRows(): void {
  document.addEventListener('scroll', fill, { capture: true, passive: true })
  let width = innerWidth
  addEventListener('resize', () => {
    // Other columns break the rows elsewhere.
    if (innerWidth !== width) heights = []
    width = innerWidth
    first = last = 0
    fill()
  })
}
