// A button with a menu of the page's less usual acts. It is hidden while the menu has no entries.
import { $ } from '../theme/index.ts'

/** `wrap`: the id of the element that holds the button and, after it, the menu. Answers a function that closes the menu. */
export function moreMenu(wrap: string): () => void {
  // Found only once: a card that says what could not be read may replace the menu later, and `$` would throw then.
  const host = $(wrap)
  const [button, menu] = host.children as unknown as [HTMLButtonElement, HTMLElement]
  const setOpen = (on: boolean) => {
    menu.hidden = !on
    button.setAttribute('aria-expanded', String(on))
    // At the edge of a phone's screen the menu moves in as far as it has to.
    menu.style.translate = ''
    const { left, right } = menu.getBoundingClientRect()
    const overhang = Math.min(left - 8, 0) || Math.max(right + 8 - document.documentElement.clientWidth, 0)
    if (on && overhang) menu.style.translate = `${-overhang}px`
  }
  button.addEventListener('click', () => setOpen(!!menu.hidden))
  // If a tablet is turned while the menu is open, the menu gets its place anew.
  addEventListener('resize', () => menu.hidden || setOpen(true))
  // The button takes the focus first: a dialog that an entry opens gives it back there, since the entry itself is hidden again.
  menu.addEventListener('click', () => button.focus({ preventScroll: true }), true)
  // The menu closes only once the act of the pressed entry has started.
  menu.addEventListener('click', () => queueMicrotask(() => setOpen(false)))
  document.addEventListener('click', ({ target }) => {
    if (!host.contains(target as Node)) setOpen(false)
  })
  host.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || menu.hidden) return
    event.stopPropagation()
    setOpen(false)
    button.focus()
  })
  const hideIfEmpty = () => {
    host.hidden = [...menu.children].every(entry => (entry as HTMLElement).hidden)
  }
  new MutationObserver(hideIfEmpty).observe(menu, { subtree: true, attributeFilter: ['hidden'] })
  hideIfEmpty()
  return () => setOpen(false)
}
