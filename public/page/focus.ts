// Keeps the keyboard's place when an act takes the focus away. Otherwise the next Tab would start at the top of the page, or the next key would press
// a button that nobody has gone to.

/** The heading of the view that shows, or of the question for a territory; none while that view is locked. */
const shownHeading = () =>
  [...document.querySelectorAll<HTMLElement>('.wrap h1, #rnTerrPick h1')].find(
    one => one.checkVisibility() && !one.closest('[inert]'),
  )

/** Whether nothing usable has the focus. An element that was just hidden or disabled still counts as focused until the next frame. */
export function isFocusLost(): boolean {
  const holder = document.activeElement
  return (
    !holder || holder === document.body || !holder.checkVisibility() || holder.matches(':disabled, [inert], [inert] *')
  )
}

/** Focuses a heading or a row. Tab doesn't stop at these, but it goes on from there. */
function focusPlace(place: Element | null | undefined, focusVisible?: boolean): void {
  if (!(place instanceof HTMLElement)) return
  if (!place.hasAttribute('tabindex')) place.tabIndex = -1
  place.focus({ preventScroll: true, focusVisible })
}

/** The rows of a list, without those that a search has hidden. */
const rowsOf = (list: Element) => [...list.children].filter(row => !row.matches('[hidden]'))

/** Makes a function that finds a list, also after an act has drawn its whole table anew: by its place in what holds the table. */
function finderOf(list: Element): () => Element | undefined {
  const holder = list.parentElement?.closest('[id]')
  const lists = () => [...(holder?.querySelectorAll(list.tagName) ?? [])]
  const place = lists().indexOf(list)
  return () => (list.isConnected ? list : lists()[place])
}

/**
 * Call it before an act. Answers a function for after the act, which gives a lost focus back: to the element that had it, else to the row that is now
 * in the place of its `row`, else to the heading.
 */
export function rememberFocus(
  focused: Element | null = document.activeElement,
  row = focused?.closest('tr, li'),
): () => void {
  const list = row?.parentElement
  const findList = list && finderOf(list)
  const rowIndex = row && list ? rowsOf(list).indexOf(row) : 0
  // Keeps the focus ring for people who use the keyboard: the browser may forget that a key was used.
  const focusVisible = focused?.matches(':focus-visible') || undefined
  return () => {
    if (isFocusLost() && focused instanceof HTMLElement) focused.focus({ preventScroll: true, focusVisible })
    const listNow = focusVisible ? findList?.() : list
    if (isFocusLost() && listNow) focusPlace(rowsOf(listNow)[rowIndex] ?? rowsOf(listNow).at(-1), focusVisible)
    if (isFocusLost()) focusPlace(shownHeading(), false)
  }
}

/** Gives the focus a place if nothing has it: `last`, or else the heading. */
export const refocus = (last?: Element | null): void => rememberFocus(last ?? null)()
