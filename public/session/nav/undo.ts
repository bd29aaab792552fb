// Offers “Undo” for a few seconds after an act, also on the page that opens next. The link leads to the page that can undo the act. It has random
// signs in it (`token`), by which it works only once.
import { element, html, parsed, tab } from '../../theme/index.ts'

/** Under this key the tab keeps the act that can be undone, also for the page that opens next. */
const RN_UNDO_KEY = 'rn.undo'

/** An act that can still be undone. `label`: what was done, in words. `href`: the page that undoes it, with `token` in it. */
export interface UndoOffer {
  label: string
  /** Random signs, which are in `href`, too. The page that undoes the act accepts them only once. */
  token: string
  /** Until when the act can be undone, in milliseconds since 1970. */
  until: number
  href: string
}

/** Offers to undo an act for `ms` milliseconds, or for ten seconds. `href`: the page that can undo it. */
export function rnOfferUndo(label: string, href: string, ms?: number): void {
  const token = Array.from(crypto.getRandomValues(new Uint8Array(8)), byte => (byte % 36).toString(36)).join('')
  const offer = {
    label,
    token,
    until: Date.now() + (ms || 10_000),
    href: `${href}${href.includes('?') ? '&' : '?'}undo=${token}`,
  }
  tab.write(RN_UNDO_KEY, JSON.stringify(offer))
  rnUndoBar(offer)
}

const removeBar = () => document.getElementById('rnUndo')?.remove()

/** Shows what was done, with the link “Undo”, until it can't be undone any more. */
export function rnUndoBar({ label, href, until }: UndoOffer): void {
  removeBar()
  const bar = element(
    html`<div id="rnUndo" class="noprint" role="status"><span>${label}</span> <a href="${href}">Undo</a></div>`,
  )
  document.body.append(bar)
  setTimeout(() => bar.remove(), Math.max(0, until - Date.now()))
}

/** The act that can still be undone, or null. */
export function rnUndoPending(): UndoOffer | null {
  const offer = parsed<UndoOffer>(tab.read(RN_UNDO_KEY))
  if (offer && offer.until > Date.now()) return offer
  tab.remove(RN_UNDO_KEY)
  return null
}

/** Whether `token` belongs to the act that can still be undone. The answer is yes only once, because this call also ends the offer. */
export function rnUndoTake(token: string | null | undefined): boolean {
  const offer = rnUndoPending()
  tab.remove(RN_UNDO_KEY)
  removeBar()
  return !!offer && !!token && offer.token === token
}

function showPending(): void {
  const offer = rnUndoPending()
  if (offer) rnUndoBar(offer)
  else removeBar()
}

/** If an act on the previous page can still be undone, this page offers that, too. */
export function setUpUndo(): void {
  showPending()
  // A page that the browser brings back as it was left may still show “Undo” for an act that can't be undone any more.
  addEventListener('pageshow', event => {
    if (event.persisted) showPending()
  })
}
