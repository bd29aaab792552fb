// A view that comes in names the page, and whoever works by keyboard or by ear goes on at its heading.
import { afterPaint } from '../theme/index.ts'

export function followViews(): void {
  const own = document.title
  const views = [...document.querySelectorAll('.view')]
  let shown: Element | undefined

  function tell(): void {
    const view = views.find(one => one.matches('.on'))
    const heading = view?.querySelector('h1')
    if (!view || !heading) return
    const words = heading.textContent.trim()
    // The first view is the page itself.
    document.title = view === views[0] || !words ? own : `${words} — Fieldhand`
    const before = shown
    shown = view
    if (!before || before === view) return
    // The view shows first: a focus has the browser lay out all of it at once.
    afterPaint(() => {
      const holder = document.activeElement
      if (shown !== view || (holder && holder !== document.body && holder.checkVisibility())) return
      heading.tabIndex = -1
      heading.focus({ preventScroll: true })
    })
  }

  const watcher = new MutationObserver(tell)
  for (const view of views) {
    watcher.observe(view, { attributeFilter: ['class'] })
    const heading = view.querySelector('h1')
    if (heading) watcher.observe(heading, { childList: true, characterData: true, subtree: true })
  }
}
