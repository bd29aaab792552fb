// Whoever works by keys never starts again at the top of the page.

/** The filled button of what shows: what most people do next. */
const mainAct = () =>
  [...document.querySelectorAll<HTMLElement>('.wrap .btn.go:enabled')].find(
    button => button.checkVisibility() && !button.closest('[inert]'),
  )

/** What has been hidden or disabled still counts as focused until the next frame. */
function isNowhere(): boolean {
  const holder = document.activeElement
  return (
    !holder || holder === document.body || !holder.checkVisibility() || holder.matches(':disabled, [inert], [inert] *')
  )
}

/** Where the focus has been lost, it goes back to whoever had it, else on to the main act, which shows it at the next key only. */
export function refocus(last?: Element | null): void {
  if (isNowhere() && last instanceof HTMLElement) last.focus({ preventScroll: true })
  if (isNowhere()) mainAct()?.focus({ preventScroll: true, focusVisible: false })
}
