// Whoever works by keys never starts again at the top of the page, nor on a button that they have not gone to: the next key would press it.

const heading = () =>
  [...document.querySelectorAll<HTMLElement>('.wrap h1')].find(one => one.checkVisibility() && !one.closest('[inert]'))

/** What has been hidden or disabled still counts as focused until the next frame. */
function isNowhere(): boolean {
  const holder = document.activeElement
  return (
    !holder || holder === document.body || !holder.checkVisibility() || holder.matches(':disabled, [inert], [inert] *')
  )
}

/** Headings and rows are no stops of their own, but the keyboard goes on from there. */
function goOnAt(place: Element | null | undefined, focusVisible?: boolean): void {
  if (!(place instanceof HTMLElement)) return
  if (!place.hasAttribute('tabindex')) place.tabIndex = -1
  place.focus({ preventScroll: true, focusVisible })
}

/**
 * Called before an act. Answers what gives a lost focus back after it: to whoever had it, else to the row that has taken the place of
 * theirs, else to the heading.
 */
export function holdFocus(last: Element | null = document.activeElement): () => void {
  const row = last?.closest('tr, li')
  const list = row?.parentElement
  const place = row && list ? [...list.children].indexOf(row) : 0
  // Left to itself, the browser may forget that it was a key.
  const focusVisible = last?.matches(':focus-visible') || undefined
  return () => {
    if (isNowhere() && last instanceof HTMLElement) last.focus({ preventScroll: true, focusVisible })
    if (isNowhere() && list) goOnAt(list.children[place] ?? list.lastElementChild, focusVisible)
    if (isNowhere()) goOnAt(heading(), false)
  }
}

export const refocus = (last?: Element | null): void => holdFocus(last ?? null)()
