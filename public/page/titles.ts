// The heading of the view that shows becomes the page's title. It also takes the focus, for people who use the keyboard or a screen reader.
import { afterPaint } from '../theme/index.ts'

export function titleByView(): void {
  const pageTitle = document.title
  const views = [...document.querySelectorAll('.view')]
  // The view that showed when the title was last set.
  let shownView: Element | undefined

  function update(): void {
    const view = views.find(one => one.matches('.on'))
    const heading = view?.querySelector('h1')
    if (!view || !heading) return
    const headingText = heading.textContent.trim()
    // The first view goes by the page's own title.
    document.title = view === views[0] || !headingText ? pageTitle : `${headingText} — Fieldhand`
    const viewBefore = shownView
    shownView = view
    if (!viewBefore || viewBefore === view) return
    // After the view is painted: setting the focus makes the browser lay out all of it at once.
    afterPaint(() => {
      const holder = document.activeElement
      if (shownView !== view || (holder && holder !== document.body && holder.checkVisibility())) return
      heading.tabIndex = -1
      heading.focus({ preventScroll: true })
    })
  }

  const watcher = new MutationObserver(update)
  for (const view of views) {
    watcher.observe(view, { attributeFilter: ['class'] })
    const heading = view.querySelector('h1')
    if (heading) watcher.observe(heading, { childList: true, characterData: true, subtree: true })
  }
}
