// Whoever leaves a page that holds unsaved work is asked first, by whatever door.
import { linkAway } from './links.ts'

interface Guarded {
  /** Whether leaving just now would lose something. */
  isDirty: () => boolean
  /** Answers whether the person goes. Without it the browser asks, in its own words. */
  ask?: () => Promise<boolean>
  go?: (link: HTMLAnchorElement) => void
}

/** Whoever has decided to go is not asked once more by the browser. */
let goes = false

const guarded: (() => boolean)[] = []
export const holdsWork = (): boolean => guarded.some(isDirty => isDirty())

export function guard({ isDirty: isAtWork, ask, go = link => location.assign(link.href) }: Guarded): void {
  // Where somebody has no access, the page's forms are gone.
  const isDirty = () => !document.getElementById('noAccess') && isAtWork()
  guarded.push(isDirty)
  // A mail program or a phone opens beside the page, which stays; the browser would warn all the same.
  let staysHere = false
  window.navigation?.addEventListener('navigate', ({ destination }) => {
    staysHere = !/^https?:/.test(destination.url)
    setTimeout(() => {
      staysHere = false
    })
  })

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
    if (!goes && !staysHere && isDirty()) event.preventDefault()
  })
  // The browser may bring the page back as it was left.
  addEventListener('pageshow', () => {
    goes = false
  })
}
