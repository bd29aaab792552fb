// The page's three views, of which one shows, and the ways back to the list and to a record.
import { views } from '../page/index.ts'
import { rnReturnHere } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { page } from './state.ts'

/** The list of accounts, the form for a new one, or an account's record (`detail`). */
type View = 'list' | 'new' | 'detail'

/** How far the list of accounts was scrolled when somebody last left it. */
let LIST_SCROLL = 0

const pageViews = views<View>()
/** Whether a view shows; and which one shows. */
export const { isShowing, showing } = pageViews

export function show(view: View): void {
  const previousView = pageViews.showing()
  if (previousView === 'list' && view !== 'list') LIST_SCROLL = scrollY
  // The message from the previous page goes as soon as somebody opens another view.
  if (previousView && previousView !== view) $('arrival').textContent = ''
  pageViews.show(view)
  if (view !== 'detail') document.body.classList.remove('wideGrid')
  const top = view === 'list' && previousView && previousView !== 'list' ? LIST_SCROLL : 0
  if (!top) return
  scrollTo(0, top)
  // Scrolls again a frame later: in this one, the list may not have its full height yet.
  requestAnimationFrame(() => scrollTo(0, top))
}

/** Draws the links from a view back to the list. A view that may hold unsaved work listens for presses on `.toList`, and asks first. */
export function crumb(id: string, here: string): void {
  draw(
    $(id),
    html`<a href="app.html">Home</a> ›
    <a href="accounts.html?t=${page.TERR?.id}" class="toList">Territory ${page.TERR?.name} accounts</a> › ${here}`,
  )
}

/** What `week` is in the address of a record to which somebody comes back: the Incentives card goes on in the week where they were counting. */
export const BEGUN = 'begun'

/** The parameter `from` for links on a record. */
export const returnToRecord = (): string => rnReturnHere(`&week=${BEGUN}`)
