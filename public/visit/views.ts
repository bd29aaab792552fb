// The page's views, of which one shows, and the crumb that leads back.
import { tell } from '../page/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { page } from './state.ts'

export type View = 'pick' | 'history' | 'sheet' | 'sum' | 'held'

let wishes = 0

/** Answers whether nobody has asked for anything else since. */
export function staying(): () => boolean {
  const mine = wishes
  return () => mine === wishes
}

/** What somebody asks for last is shown. Answers whether that is still so, for whoever has to read first. */
export function asking(): () => boolean {
  wishes += 1
  return staying()
}

/** Whoever has no access here has no views. */
export const isShowing = (view: View): boolean => !!document.querySelector(`#v-${view}.on`)

export function show(view: View): void {
  for (const one of document.querySelectorAll<HTMLElement>('.view')) {
    one.classList.toggle('on', one.id === `v-${view}`)
    one.inert = false
  }
  scrollTo(0, 0)
}

const lineOf: Partial<Record<View, string>> = { pick: 'pickMsg', sheet: 'sheetMsg', sum: 'sumMsg', held: 'heldDocMsg' }

/** What went wrong with a call that somebody has left since reaches them where they are. */
export function tellAway(store: string, words: string): void {
  const view = Object.keys(lineOf).find(one => isShowing(one as View)) as View | undefined
  if (view) tell(lineOf[view]!, `${store}: ${words}`)
}

/** `toPick` leads back to the list; who holds unsaved work asks first. */
export function crumb(id: string, ...steps: (Markup | string)[]): void {
  draw(
    $(id),
    html`<a href="app.html">Home</a> ›
    <a href="visit.html?t=${page.TERR?.id}" class="toPick">Visits</a>${steps.map(step => html` › ${step}`)}`,
  )
}

export const toAccount = (id: string, name: string): Markup =>
  html`<a href="accounts.html?a=${id}&t=${page.TERR?.id}" title="Open this account's settings">${name}</a>`
