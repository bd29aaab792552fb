// On small and touched devices an opened card becomes a screen of its own: the same element, restyled where it stands.
import { element, html } from './html.ts'
import { giveBack, owe, pushOurs, settleOwed } from './history.ts'
import { RN_MOTION_MS, rnStill } from './motion.ts'
import { device } from './storage.ts'

const RN_SCREEN_MS = RN_MOTION_MS

/** The cards opened on this page, each as "!" and its id; gone with the page. */
let opened = new Set<string>()
export const rnShutSet = (): Set<string> => opened

/** The screen whose guard is being asked. */
let asked: HTMLElement | null = null
/** Done has had its answer and is on its way back through the history. */
let leaving = false
let watcher: IntersectionObserver | undefined
/** The card that was last made a screen, and how far down it stood: a redraw may replace it. */
const last = { id: '', top: 0 }

const everyScreen = () => document.querySelectorAll<HTMLElement>('.card.rnScreen')
/** One that slides out is closed already: the next Back is the page's. */
const openScreen = () => document.querySelector<HTMLElement>('.card.rnScreen:not(.rnScreenOut)')

/** Lets the page behind scroll again once no card is a screen. */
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

/** After a redraw: a new head needs its Done button again, and a card that took the place of a screen becomes one. */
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

/** Back has spent the screen's entry. A question shows that again while it waits, or the next Back could leave the page and its work. */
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

/** The guard may have drawn the page again, and with it the card. */
const slideOut = (card: HTMLElement) => rnScreenShut(card.isConnected ? card : (openScreen() ?? card))

/** Takes a Back when a card shows as a screen. */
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
  // Forgotten at once: a page that draws the card again meanwhile must not bring the screen back.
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

/** Every screen becomes an open card in its place, but for one that is about to close: it still slides away. */
export function rnScreenShutAll(): void {
  for (const card of everyScreen()) if (card !== asked) release(card)
}

export function rnCollapseReset(): void {
  opened = new Set()
  rnScreenShutAll()
}

/** A control inside a screen may have changed the page's view, and hidden the card with it. */
function letGoIfGone(card: HTMLElement): void {
  if (!card.classList.contains('rnScreen') || card.getClientRects().length) return
  // One that was drawn again lives on in its successor.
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
