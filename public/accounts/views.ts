// The page's three views, of which one shows, and the way back to the list.
import { $, draw, html } from '../theme/index.ts'
import { page } from './state.ts'

export type View = 'list' | 'new' | 'detail'

/** How far down the list was when it was last left. */
let LIST_SCROLL = 0

const onScreen = () => document.querySelector<HTMLElement>('.view.on')?.id.slice(2)

export const isShowing = (view: View): boolean => onScreen() === view

export function show(view: View): void {
  const before = onScreen()
  if (before === 'list' && view !== 'list') LIST_SCROLL = scrollY
  for (const one of document.querySelectorAll('.view')) one.classList.toggle('on', one.id === `v-${view}`)
  if (view !== 'detail') document.body.classList.remove('wide')
  const top = view === 'list' && before && before !== 'list' ? LIST_SCROLL : 0
  scrollTo(0, top)
  // The list's height may not be back within the same frame.
  if (top) requestAnimationFrame(() => scrollTo(0, top))
}

/** Leads from a view back to the list; who holds unsaved work asks before the link does its work. */
export function crumb(id: string, here: string): void {
  draw(
    $(id),
    html`<a href="app.html">Home</a> ›
    <a href="accounts.html?t=${page.TERR?.id}" class="toList">Territory ${page.TERR?.name} accounts</a> › ${here}`,
  )
}
