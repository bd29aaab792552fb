// Whoever leaves a page that holds unsaved work is asked first, by whatever door.
import { linkAway } from './links.ts'

interface Guarded {
  /** Whether leaving just now would lose something. */
  isDirty: () => boolean
  /** Answers whether the person goes. Without it the browser asks, in its own words. */
  ask?: () => Promise<boolean>
  go?: (link: HTMLAnchorElement) => void
}

export function guard({ isDirty, ask, go = link => location.assign(link.href) }: Guarded): void {
  /** Whoever has decided to go is not asked once more by the browser. */
  let goes = false

  async function follow(link: HTMLAnchorElement): Promise<void> {
    goes = await ask!()
    if (goes) go(link)
  }

  document.addEventListener(
    'click',
    event => {
      const link = ask && isDirty() ? linkAway(event) : null
      if (!link) return
      event.preventDefault()
      event.stopPropagation()
      void follow(link)
    },
    true,
  )
  addEventListener('beforeunload', event => {
    if (!goes && isDirty()) event.preventDefault()
  })
  // The browser may bring the page back as it was left.
  addEventListener('pageshow', () => {
    goes = false
  })
}
