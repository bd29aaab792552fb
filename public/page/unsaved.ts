// Unsaved work comes back with its page. An iPad drops pages in the background when it needs memory, and loads them again once the person returns.
// It asks nothing before that.
import { html, parsed, tab, withAnd, type Markup } from '../theme/index.ts'
import { isGivenUp } from './leave.ts'

interface Unsaved<Work> {
  /** Answers the work that the tab has kept, or null. */
  peek: () => Work | null
  /** Answers that work once, for the page to put it back. */
  take: () => Work | null
}

/**
 * Has the tab keep a page's unsaved work while the page is in the background. `place` names the person, by the id that it begins with, and what the
 * page shows, because the work comes back only there; null as long as that isn't known. `read` answers the work, or null if all of it is saved.
 */
export function keepUnsaved<Work>(place: () => string | null, read: () => Work | null): Unsaved<Work> {
  /** The keys whose work this page has, or has had. What the tab keeps under any other key is from before the page was loaded. */
  const ownKeys = new Set<string>()
  /** The first word of `place` when the page was opened. */
  let person: string | undefined
  /** The key under which the tab keeps the work; null if there is none. */
  function keyNow(): string | null {
    const now = place()
    if (!now) return null
    const [first] = now.split(' ')
    person ??= first
    // If somebody else signs in, the page still holds the first person's work until it is loaded again.
    return first === person ? `rn.unsaved ${location.pathname} ${now}` : null
  }
  const peek = () => {
    const key = keyNow()
    return key && !ownKeys.has(key) ? parsed<Work>(tab.read(key)) : null
  }
  let timer: number | undefined
  const keep = () => {
    clearTimeout(timer)
    const key = keyNow()
    // The card that refuses access, or says that nothing could be read, has replaced the page's forms. The tab goes on keeping their work.
    if (!key || document.getElementById('noAccess')) return
    // While the page shows, the tab keeps nothing: the work would come back after it was saved, and in a duplicate of the tab.
    const work = document.hidden && !isGivenUp() ? read() : null
    // A save that has ended in the background may have led on to something else, with another key.
    if (!work) return ownKeys.forEach(own => tab.remove(own))
    ownKeys.add(key)
    tab.write(key, JSON.stringify(work))
    // A save that has begun before may end in the background.
    timer = window.setTimeout(keep, 1000)
  }
  document.addEventListener('visibilitychange', keep)
  return {
    peek,
    take() {
      const [key, work] = [keyNow(), peek()]
      if (!key) return null
      ownKeys.add(key)
      if (!document.hidden) tab.remove(key)
      return work
    },
  }
}

/**
 * Says that unsaved work is back. The link opens the page anew, without that work. `missing`: what could not be put back, by the names on the screen.
 */
export const backWords = (missing: string[] = []): Markup =>
  html`<span class="gold">What you typed here before is back${missing.length > 0 && `, except for ${withAnd(missing)}`}. It isn’t saved yet.</span>
    <a href="${location.pathname + location.search}">Drop it</a>`
