// A button that opens a menu of the acts a page is not there for. Without anything in it, it does not show.
import { $ } from '../theme/index.ts'

/** `wrap` holds the button and, behind it, the menu, whose entries may come and go. Answers how to close it. */
export function moreMenu(wrap: string): () => void {
  // Off the page where a card took its place that says what could not be read.
  const host = $(wrap)
  const [button, menu] = host.children as unknown as [HTMLButtonElement, HTMLElement]
  const open = (on: boolean) => {
    menu.hidden = !on
    button.setAttribute('aria-expanded', String(on))
    // Beside the edge of a phone it moves in as far as it has to.
    menu.style.translate = ''
    const { left, right } = menu.getBoundingClientRect()
    const beyond = Math.min(left - 8, 0) || Math.max(right + 8 - document.documentElement.clientWidth, 0)
    if (on && beyond) menu.style.translate = `${-beyond}px`
  }
  button.addEventListener('click', () => open(!!menu.hidden))
  // A tablet may be turned.
  addEventListener('resize', () => menu.hidden || open(true))
  // What an entry opens gives the focus back to the button: the entry is hidden by then.
  menu.addEventListener('click', () => button.focus({ preventScroll: true }), true)
  // An entry's own act starts first.
  menu.addEventListener('click', () => queueMicrotask(() => open(false)))
  document.addEventListener('click', ({ target }) => {
    if (!host.contains(target as Node)) open(false)
  })
  host.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || menu.hidden) return
    event.stopPropagation()
    open(false)
    button.focus()
  })
  const follow = () => {
    host.hidden = [...menu.children].every(entry => (entry as HTMLElement).hidden)
  }
  new MutationObserver(follow).observe(menu, { subtree: true, attributeFilter: ['hidden'] })
  follow()
  return () => open(false)
}
