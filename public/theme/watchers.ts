// Finds what slides in within a page: a view that is shown, content under a new address, a full-window overlay.
import { isOwnEntry } from './history.ts'

/** How long an element keeps the class that moves it: the slide and a little more. */
const CLASS_MS = 270

/** Runs `step` so many milliseconds after the window's load event, because the page is sometimes not painted before it. */
export function afterLoad(ms: number, step: () => void): void {
  if (document.readyState === 'complete') setTimeout(step, ms)
  else addEventListener('load', () => setTimeout(step, ms))
}

/** Gives an element a class for as long as its animation takes. `name`: the class. */
function animate(box: Element, name: string): void {
  if (box.classList.contains(name)) return
  box.classList.add(name)
  setTimeout(() => box.classList.remove(name), CLASS_MS)
}

export const slideIn = (content: Element) => animate(content, 'rnViewIn')

/** Whether a view with these classes was shown. */
const wasOn = (classes: string | null) => /(^|\s)on(\s|$)/.test(classes ?? '')

/** Slides in every view that gains the class `on`. */
export function watchViews(): void {
  new MutationObserver(changes => {
    const before = new Map<Element, string | null>()
    for (const { target, oldValue } of changes)
      if (!before.has(target as Element)) before.set(target as Element, oldValue)
    for (const [view, classes] of before) if (view.matches('.view.on') && !wasOn(classes)) slideIn(view)
  }).observe(document.body, { subtree: true, attributeFilter: ['class'], attributeOldValue: true })
}

/** Slides the content of a page without views when its address changes. Must be set up before the Back handler, which may stop `popstate` events. */
export function watchAddress(): void {
  let hasLoaded = false
  afterLoad(700, () => {
    hasLoaded = true
  })
  // `popstate` tells only which history entry was reached, not which one was left. So `isOurs` notes whether the entry that shows now was made by
  // `history.ts`.
  let isOurs = isOwnEntry(history.state)
  for (const way of ['pushState', 'replaceState'] as const) {
    const change = history[way].bind(history)
    history[way] = (state: unknown, unused, url) => {
      change(state, unused, url)
      isOurs = isOwnEntry(state)
      if (hasLoaded && way === 'pushState' && !isOurs) slideSoon()
    }
  }
  /** Whether `history.ts` had made the entry that was just left. */
  let wasOurs = false
  addEventListener(
    'popstate',
    event => {
      wasOurs = isOurs
      isOurs = isOwnEntry(event.state)
    },
    true,
  )
  addEventListener('popstate', () => {
    if (hasLoaded && !wasOurs && !isOurs) slideSoon()
  })
}

function slideSoon(): void {
  setTimeout(() => {
    const content = document.querySelector('.wrap')
    if (content && !document.querySelector('.view, .card.rnScreenIn, .card.rnScreenOut')) slideIn(content)
  }, 30)
}

/** Whether an element with this `style` attribute was hidden. */
const wasHidden = (style: string | null) => !!style?.replace(/\s/g, '').includes('display:none')

/**
 * Lets full-window overlays rise that are no dialogs: when they are added to the page, or when their `display` is switched on. Dialogs rise by the
 * stylesheet in `motion.ts`.
 */
export function watchDialogs(): void {
  new MutationObserver(changes => {
    for (const { addedNodes } of changes) for (const node of addedNodes) if (node instanceof HTMLElement) rise(node)
  }).observe(document.body, { childList: true })
  new MutationObserver(changes => {
    for (const { target, oldValue } of changes) if (wasHidden(oldValue)) rise(target as Element)
  }).observe(document.body, { subtree: true, attributeFilter: ['style'], attributeOldValue: true })
}

/** Lets an overlay rise, if it covers the width of the window. */
function rise(overlay: Element): void {
  if (overlay.matches('.modal, .ask, .rn-keypad, .card, #rnLoadBar') || !overlay.firstElementChild) return
  const { position, display } = getComputedStyle(overlay)
  if (position !== 'fixed' || display === 'none' || overlay.getBoundingClientRect().width < innerWidth * 0.9) return
  animate(overlay.firstElementChild, 'rnRiseIn')
}
