// The page's views, of which one shows, and the links above them that lead back.
import { tell, views } from '../page/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { changed, page } from './state.ts'

/**
 * `pick`: the Visits list. `history`: all calls of a store. `sheet`: one call. `sum`: its order summary. `held`: its documents that are held on this
 * device.
 */
type View = 'pick' | 'history' | 'sheet' | 'sum' | 'held'

const pageViews = views<View>()
/**
 * `isShowing` tells whether a view shows. `asking` is called when the rep asks for a view that has to be read first. It answers a function that tells
 * later whether the rep still waits for it. `staying` answers one that tells later whether the rep has stayed on the view that shows now.
 */
export const { isShowing, asking, staying } = pageViews

/** Shows a view. If a view was locked, it can be used again. */
export function show(view: View): void {
  for (const one of document.querySelectorAll<HTMLElement>('.view')) one.inert = false
  page.LIST_SEEN ||= view === 'pick'
  pageViews.show(view)
  void changed('work')
}

/** The id of the line in which each view shows its messages. */
const messageLines: Record<View, string> = {
  pick: 'pickMsg',
  history: 'histMsg',
  sheet: 'sheetMsg',
  sum: 'sumMsg',
  held: 'heldDocMsg',
}

/** Tells a rep who has left a call what went wrong with it, in the view that shows now. */
export function tellAway(store: string, words: string): void {
  tell(messageLines[pageViews.showing() ?? 'pick'], `${store}: ${words}`)
}

/**
 * Draws the links above a view. The link of the class `toPick` leads to the Visits list; with unsaved work the rep is asked first (`save/leave.ts`).
 */
export function crumb(id: string, ...steps: (Markup | string)[]): void {
  draw(
    $(id),
    html`<a href="app.html">Home</a> ›
    <a href="visit.html?t=${page.TERR?.id}" class="toPick">Visits</a>${steps.map(step => html` › ${step}`)}`,
  )
}

export const accountLink = (id: string, name: string): Markup =>
  html`<a href="accounts.html?a=${id}&t=${page.TERR?.id}" title="Open this account's settings">${name}</a>`
