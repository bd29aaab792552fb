// Asks before somebody leaves a page with unsaved work, whether by a link, by Back or by closing it.
import { rnConfirm } from '../theme/index.ts'
import { linkAway } from './links.ts'

interface LeaveGuard {
  /** Whether leaving just now would lose something. */
  isDirty: () => boolean
  /** Asks in the page's own words, and answers whether the person follows the link. */
  ask?: () => Promise<boolean>
  /** Leaves the page for the link's address, once the person has agreed. */
  go?: (link: HTMLAnchorElement) => void
}

/** Set when the person has decided to leave, so that the browser doesn't ask once more. */
let isLeaving = false
/** Whether the person was asked about unsaved work, by the browser or when signing out. On an iPad the browser never asks. */
let wasAsked = false

/** Whether the page is being left by somebody who has agreed to lose the unsaved work. */
export const isGivenUp = (): boolean => isLeaving

/** For each call of `guardUnsavedWork`, the function that tells whether there is unsaved work. */
const dirtyChecks: (() => boolean)[] = []
export const hasUnsavedWork = (): boolean => dirtyChecks.some(isDirty => isDirty())

const askPlainly = (): Promise<boolean> =>
  rnConfirm('Leave this page?\n\nWhat you changed here may not be saved yet.', {
    ok: 'Leave',
    cancel: 'Keep working',
    danger: true,
  })

/** Has the page ask before its unsaved work is left. */
export function guardUnsavedWork({
  isDirty: isPageDirty,
  ask,
  go = link => location.assign(link.href),
}: LeaveGuard): void {
  // The card that refuses access (`noAccess`) has replaced the page's forms, so nothing is left to lose.
  const isDirty = () => !document.getElementById('noAccess') && isPageDirty()
  dirtyChecks.push(isDirty)
  // Links to a mail program or a phone number leave the page open, but the browser would warn all the same.
  let keepsPageOpen = false
  window.navigation?.addEventListener('navigate', ({ destination }) => {
    keepsPageOpen = !/^https?:/.test(destination.url)
    setTimeout(() => {
      keepsPageOpen = false
    })
  })

  /** Asks, and follows the link if the person agrees. */
  async function follow(link: HTMLAnchorElement): Promise<void> {
    isLeaving = await (ask ?? askPlainly)()
    if (isLeaving) go(link)
  }

  // An iPad doesn't ask before a page goes, so the page asks before it follows a link. The plain question comes after the page's own listeners, which
  // may only show something else on the page.
  document.addEventListener(
    'click',
    event => {
      const link = isDirty() ? linkAway(event) : null
      if (!link) return
      event.preventDefault()
      event.stopPropagation()
      void follow(link)
    },
    !!ask,
  )
  addEventListener('beforeunload', event => {
    if (isLeaving || keepsPageOpen || !isDirty()) return
    event.preventDefault()
    wasAsked = true
  })
  addEventListener('pagehide', () => {
    isLeaving ||= wasAsked
  })
  // Back may show this page again as it was left, with `isLeaving` still set.
  addEventListener('pageshow', () => {
    isLeaving = wasAsked = false
  })
}
