// On phones and touch screens an opened card fills the screen. It is still the same element in the same place, styled by the class `rnScreen`.
import { element, html } from './html.ts'
import { giveBack, owe, pushOurs, settleOwed } from './history.ts'
import { RN_MOTION_MS, rnStill } from './motion.ts'
import { device } from './storage.ts'

const RN_SCREEN_MS = RN_MOTION_MS

/** The cards opened on this page, each as "!" and its id; gone with the page. */
let opened = new Set<string>()
export const rnShutSet = (): Set<string> => opened

/** The card whose guard (`rnScreenGuard`) is being asked whether it may close. */
let asked: HTMLElement | null = null
/** The card may close, and the page is on its way back through the browser's history. */
let leaving = false
let watcher: IntersectionObserver | undefined
/** The card that last filled the screen, and how far it was scrolled: a redraw may replace its element. */
const last = { id: '', top: 0 }

const everyScreen = () => document.querySelectorAll<HTMLElement>('.card.rnScreen')
/** The card that fills the screen. One that slides out counts as closed: the next Back is for the page. */
const openScreen = () => document.querySelector<HTMLElement>('.card.rnScreen:not(.rnScreenOut)')

/** Keeps the page behind from scrolling while a card fills the screen, and lets it scroll again after that. */
const unlockPage = () => void document.body.classList.toggle('rnScreenOn', everyScreen().length > 0)

export function rnScreenWanted(): boolean {
  if (!window.RN_CARD_SCREENS) return false
  const setting = device.read('rn.screens')
  if (setting === 'on' || setting === 'off') return setting === 'on'
  return innerWidth <= 900 || matchMedia('(pointer: coarse)').matches
}

export function rnScreenOpen(card: HTMLElement, keepHistory = false): void {
  for (const other of everyScreen()) if (other !== card) release(other)
  card.classList.add('rnScreen')
  if (!keepHistory && !rnStill()) {
    card.classList.add('rnScreenIn')
    setTimeout(() => card.classList.remove('rnScreenIn'), RN_SCREEN_MS + 40)
  }
  unlockPage()
  card.scrollTop = keepHistory ? last.top : 0
  last.id = card.id
  addDone(card)
  watcher?.disconnect()
  watcher = new IntersectionObserver(() => letGoIfGone(card))
  watcher.observe(card)
  if (!keepHistory) pushOurs({ rnScreen: card.id || '1' })
}

function addDone(card: HTMLElement): void {
  const done = element(html`<button type="button" class="btn rnScreenBack">‹ Done</button>`)
  done.addEventListener('click', event => {
    event.stopPropagation()
    void closeByDone(card)
  })
  const host = card.querySelector(':scope > .head') ?? card
  host.append(done)
}

/** After a redraw: a new head gets its Done button again, and a card that has replaced the one on the full screen takes its place there. */
export function mendScreen(card: HTMLElement): void {
  if (card.classList.contains('rnScreen')) {
    if (!card.querySelector('.rnScreenBack')) addDone(card)
    return
  }
  if (everyScreen().length || !document.body.classList.contains('rnScreenOn')) return
  if (card.id === last.id && opened.has(`!${card.id}`) && rnScreenWanted()) rnScreenOpen(card, true)
  else setTimeout(unlockPage)
}

async function mayClose(card: HTMLElement): Promise<boolean> {
  asked = card
  try {
    return window.rnScreenGuard ? (await window.rnScreenGuard(card)) === true : true
  } catch {
    return true
  } finally {
    asked = null
  }
}

async function closeByDone(card: HTMLElement): Promise<void> {
  // A second tap must not go back twice.
  if (!asked && !leaving && (await mayClose(card))) leave(card)
}

function leave(card: HTMLElement): void {
  if ((history.state as { rnScreen?: unknown } | null)?.rnScreen) {
    leaving = true
    history.back()
  } else {
    slideOut(card)
  }
}

/** Back has used up the card's entry in the history. It comes back while a question waits: else the next Back could leave the page with its work. */
async function closeByBack(card: HTMLElement): Promise<void> {
  owe()
  const answer = mayClose(card)
  const atOnce = await Promise.race([
    answer,
    new Promise<null>(resolve => {
      setTimeout(resolve, 100, null)
    }),
  ])
  await settleOwed(!!atOnce)
  if (atOnce) return slideOut(card)
  if (await answer) leave(card)
}

/** Closes the card, or the one that has replaced it: the guard may have redrawn the page. */
const slideOut = (card: HTMLElement) => rnScreenShut(card.isConnected ? card : (openScreen() ?? card))

/** Lets Back close the card that fills the screen. Answers whether there was one. */
export function backOnScreen(): boolean {
  const card = openScreen()
  if (leaving) {
    leaving = false
    if (card) rnScreenShut(card)
    return true
  }
  if (!card) return false
  void (asked ? giveBack() : closeByBack(card))
  return true
}

export function rnScreenShut(card: HTMLElement): void {
  if (card.classList.contains('rnScreenOut')) return
  if (!card.classList.contains('rnScreen') || rnStill()) return rnScreenShutNow(card)
  // Forgotten at once: if the page redraws the card during the animation, it must not open again.
  opened.delete(`!${card.id}`)
  card.classList.remove('rnScreenIn')
  card.classList.add('rnScreenOut')
  setTimeout(() => rnScreenShutNow(card), RN_SCREEN_MS - 30)
}

export function rnScreenShutNow(card: HTMLElement): void {
  undress(card)
  card.classList.add('shut')
  opened.delete(`!${card.id}`)
  unlockPage()
}

function undress(card: HTMLElement): void {
  card.classList.remove('rnScreen', 'rnScreenIn', 'rnScreenOut')
  card.querySelector('.rnScreenBack')?.remove()
  if (!openScreen()) watcher?.disconnect()
}

function release(card: HTMLElement): void {
  undress(card)
  unlockPage()
}

/** Turns every card that fills the screen back into an open card on the page. One that is about to close is left out: it still slides away. */
export function rnScreenShutAll(): void {
  for (const card of everyScreen()) if (card !== asked) release(card)
}

export function rnCollapseReset(): void {
  opened = new Set()
  rnScreenShutAll()
}

/** Closes a card that fills the screen but no longer shows: a button in it may have opened another view of the page. */
function letGoIfGone(card: HTMLElement): void {
  if (!card.classList.contains('rnScreen') || card.getClientRects().length) return
  // A card that was redrawn lives on in its new element.
  if (card.isConnected) rnScreenShutNow(card)
  else unlockPage()
}

export function setUpScreens(): void {
  document.addEventListener(
    'click',
    () => {
      const card = openScreen()
      if (card) for (const ms of [0, 350, 1500, 4000]) setTimeout(() => letGoIfGone(card), ms)
    },
    true,
  )
  document.addEventListener(
    'scroll',
    ({ target }) => {
      if (target instanceof Element && target.matches('.card.rnScreen')) last.top = target.scrollTop
    },
    true,
  )
}
