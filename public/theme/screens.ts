// On phones and touch screens an opened card fills the screen. It is still the same element in the same place, styled by the class `rnScreen`.
import { element, html } from './html.ts'
import { oweEntry, pushEntry, settleOwedEntry, undoBack } from './history.ts'
import { prefersNoMotion, RN_MOTION_MS } from './motion.ts'
import { device } from './storage.ts'

/** How many milliseconds a card takes to slide in or out. */
const RN_SCREEN_MS = RN_MOTION_MS

let openedCards = new Set<string>()
/** The cards that were opened on this page, each as "!" and its id. Despite the function's name, shut cards aren't among them. */
export const rnShutSet = (): Set<string> => openedCards

/** The card for which the page is being asked (`rnScreenGuard`) whether it may close. */
let cardAsked: HTMLElement | null = null
/** Whether the page is going one step back in the browser's history, to close a card that may close. */
let isGoingBack = false
/** Notices when the card that fills the screen no longer shows. */
let visibilityWatcher: IntersectionObserver | undefined
/** The id of the card that last filled the screen, since a redraw may replace its element, and how far the card was scrolled. */
const lastScreen = { id: '', top: 0 }

/** All cards that fill the screen, with one that is just sliding out. */
const everyScreen = () => document.querySelectorAll<HTMLElement>('.card.rnScreen')
/** The card that fills the screen. One that slides out counts as closed: the next Back is for the page. */
const openScreen = () => document.querySelector<HTMLElement>('.card.rnScreen:not(.rnScreenOut)')

/** While a card fills the screen, the page behind doesn't scroll. */
const updateScrollLock = () => void document.body.classList.toggle('rnScreenOn', everyScreen().length > 0)

/** Whether cards fill the screen when they are opened. That depends on the page, the person's setting and the device. */
export function rnScreenWanted(): boolean {
  if (!window.RN_CARD_SCREENS) return false
  const setting = device.read('rn.screens')
  if (setting === 'on' || setting === 'off') return setting === 'on'
  return innerWidth <= 900 || matchMedia('(pointer: coarse)').matches
}

/**
 * Lets a card fill the screen. `keepHistory`: it replaces another card that filled the screen. It keeps that card's history entry, is scrolled as
 * far, and doesn't slide in.
 */
export function rnScreenOpen(card: HTMLElement, keepHistory = false): void {
  for (const other of everyScreen()) if (other !== card) returnToPage(other)
  card.classList.add('rnScreen')
  if (!keepHistory && !prefersNoMotion()) {
    card.classList.add('rnScreenIn')
    setTimeout(() => card.classList.remove('rnScreenIn'), RN_SCREEN_MS + 40)
  }
  updateScrollLock()
  card.scrollTop = keepHistory ? lastScreen.top : 0
  lastScreen.id = card.id
  addDone(card)
  visibilityWatcher?.disconnect()
  visibilityWatcher = new IntersectionObserver(() => closeIfHidden(card))
  visibilityWatcher.observe(card)
  if (!keepHistory) pushEntry({ rnScreen: card.id || '1' })
}

/** Adds the button “Done”, which closes a card that fills the screen. */
function addDone(card: HTMLElement): void {
  const done = element(html`<button type="button" class="btn rnScreenBack">‹ Done</button>`)
  done.addEventListener('click', event => {
    event.stopPropagation()
    void closeByDone(card)
  })
  const host = card.querySelector(':scope > .head') ?? card
  host.append(done)
}

/**
 * To be called after a card was drawn again. If the card fills the screen, its new head gets a Done button. If it has replaced the card that filled
 * the screen, it fills the screen now.
 */
export function repairScreen(card: HTMLElement): void {
  if (card.classList.contains('rnScreen')) {
    if (!card.querySelector('.rnScreenBack')) addDone(card)
    return
  }
  if (everyScreen().length || !document.body.classList.contains('rnScreenOn')) return
  if (card.id === lastScreen.id && openedCards.has(`!${card.id}`) && rnScreenWanted()) rnScreenOpen(card, true)
  else setTimeout(updateScrollLock)
}

/** Whether the page lets the card close. It may first ask about unsaved work. */
async function mayClose(card: HTMLElement): Promise<boolean> {
  cardAsked = card
  try {
    return window.rnScreenGuard ? (await window.rnScreenGuard(card)) === true : true
  } catch {
    return true
  } finally {
    cardAsked = null
  }
}

async function closeByDone(card: HTMLElement): Promise<void> {
  // A second tap on “Done” must not go back in the browser's history twice.
  if (!cardAsked && !isGoingBack && (await mayClose(card))) leaveCard(card)
}

/** Closes a card by a step back in the browser's history, which uses up the card's entry there. */
function leaveCard(card: HTMLElement): void {
  if ((history.state as { rnScreen?: unknown } | null)?.rnScreen) {
    isGoingBack = true
    history.back()
  } else {
    slideOut(card)
  }
}

/**
 * Closes a card after a Back, which has used up the card's entry in the history. While the person is being asked about unsaved work, the entry is put
 * back. Otherwise the next Back could leave the page, and the work would be lost.
 */
async function closeByBack(card: HTMLElement): Promise<void> {
  oweEntry()
  const answer = mayClose(card)
  /** Whether the card may close, if that is known at once; null while the person is being asked. */
  const quickAnswer = await Promise.race([
    answer,
    new Promise<null>(resolve => {
      setTimeout(resolve, 100, null)
    }),
  ])
  await settleOwedEntry(!!quickAnswer)
  if (quickAnswer) return slideOut(card)
  if (await answer) leaveCard(card)
}

/** Closes the card, or the one that has replaced it: `rnScreenGuard` may have redrawn the page. */
const slideOut = (card: HTMLElement) => rnScreenShut(card.isConnected ? card : (openScreen() ?? card))

/** Lets Back close the card that fills the screen. Answers whether there was one. */
export function backOnScreen(): boolean {
  const card = openScreen()
  if (isGoingBack) {
    isGoingBack = false
    if (card) rnScreenShut(card)
    return true
  }
  if (!card) return false
  void (cardAsked ? undoBack() : closeByBack(card))
  return true
}

/** Slides the card out, and folds it. */
export function rnScreenShut(card: HTMLElement): void {
  if (card.classList.contains('rnScreenOut')) return
  if (!card.classList.contains('rnScreen') || prefersNoMotion()) return rnScreenShutNow(card)
  // The card no longer counts as open from now on: if the page redraws it during the animation, it must not open again.
  openedCards.delete(`!${card.id}`)
  card.classList.remove('rnScreenIn')
  card.classList.add('rnScreenOut')
  setTimeout(() => rnScreenShutNow(card), RN_SCREEN_MS - 30)
}

/** Folds a card that fills the screen, without an animation. */
export function rnScreenShutNow(card: HTMLElement): void {
  removeScreenClasses(card)
  card.classList.add('shut')
  openedCards.delete(`!${card.id}`)
  updateScrollLock()
}

function removeScreenClasses(card: HTMLElement): void {
  card.classList.remove('rnScreen', 'rnScreenIn', 'rnScreenOut')
  card.querySelector('.rnScreenBack')?.remove()
  if (!openScreen()) visibilityWatcher?.disconnect()
}

/** Puts a card that fills the screen back into the page, where it stays open. */
function returnToPage(card: HTMLElement): void {
  removeScreenClasses(card)
  updateScrollLock()
}

/** Turns every card that fills the screen back into an open card on the page. One that is about to close is left out: it still slides away. */
export function rnScreenShutAll(): void {
  for (const card of everyScreen()) if (card !== cardAsked) returnToPage(card)
}

/** Forgets which cards were opened, so that all of them start folded when they are drawn again. */
export function rnCollapseReset(): void {
  openedCards = new Set()
  rnScreenShutAll()
}

/** Closes a card that fills the screen but no longer shows: a button in it may have opened another view of the page. */
function closeIfHidden(card: HTMLElement): void {
  if (!card.classList.contains('rnScreen') || card.getClientRects().length) return
  // If the page has redrawn the card meanwhile, another element has taken its place. That one stays as it is.
  if (card.isConnected) rnScreenShutNow(card)
  else updateScrollLock()
}

export function setUpScreens(): void {
  document.addEventListener(
    'click',
    () => {
      const card = openScreen()
      if (card) for (const ms of [0, 350, 1500, 4000]) setTimeout(() => closeIfHidden(card), ms)
    },
    true,
  )
  document.addEventListener(
    'scroll',
    ({ target }) => {
      if (target instanceof Element && target.matches('.card.rnScreen')) lastScreen.top = target.scrollTop
    },
    true,
  )
}
