// What lies over a page is the browser's own dialog: of several the last one counts, and the page behind is out of reach. This adds the
// ways out by Escape and Back, and who has the focus before, in and after it.
import { raiseBars } from './above.ts'
import { rnBackLayer, rnBackLayerLeft, rnBackLayerOpened } from './back.ts'
import { turned } from './double.ts'

interface Options {
  /** What Escape and Back do. Without it there is no way out. */
  leave?: () => void
  /** Asked first, since they mean nothing by it: a hand may brush the edge of the screen. */
  mayLeave?: () => boolean | Promise<boolean>
  /** Escape does nothing. */
  isFirm?: boolean
  /** What takes the focus; else the dialog itself, so that no keyboard rises and no button is pressed by the way. */
  first?: HTMLElement | null
  /** Whether Back has an entry in the history of its own to take. */
  hasEntry?: boolean
}

interface Showing extends Options {
  opener: HTMLElement | null
}

/** The last one lies on top. */
const showing = new Map<HTMLDialogElement, Showing>()
const topmost = () => [...showing.keys()].at(-1)

function leaveTopmost(): void {
  const dialog = topmost()!
  const { leave, mayLeave } = showing.get(dialog)!
  const goes = mayLeave?.() ?? true
  const go = (yes: boolean) => {
    if (yes && showing.has(dialog)) leave?.()
  }
  // What needs no question is done within the event, for the sake of the history.
  if (typeof goes === 'boolean') go(goes)
  else void goes.then(go)
}

export const isCovered = (): boolean => showing.size > 0

/** What must be in reach beside this box, or in sight: outside of an open dialog nothing is. */
export const layerOf = (box: Element): HTMLElement => box.closest('dialog') ?? document.body

/** A button that is disabled while it is at work has lost the focus by the time its dialog opens. */
let lastFocused: HTMLElement | null = null

/** Back is closing the dialog, and has spent its history entry. */
let byBack = false
let isWired = false

function wire(): void {
  if (isWired) return
  isWired = true
  const hasEntry = () => isCovered() && !!showing.get(topmost()!)!.hasEntry
  rnBackLayer(() => isCovered() && !hasEntry(), leaveTopmost, false)
  rnBackLayer(hasEntry, () => {
    const dialog = topmost()!
    byBack = true
    leaveTopmost()
    byBack = false
    return !showing.has(dialog)
  })
}

export function showDialog(dialog: HTMLDialogElement, { first, hasEntry = true, ...ways }: Options): void {
  wire()
  if (showing.has(dialog)) return first?.focus()
  turned()
  const holder = document.activeElement
  const opener = holder instanceof HTMLElement && holder !== document.body ? holder : lastFocused
  showing.set(dialog, { ...ways, hasEntry, opener })
  // Left to itself, the browser gives the focus back, too, and on a tablet the keyboard rises.
  opener?.blur()
  const box = dialog.firstElementChild as HTMLElement
  box.tabIndex = -1
  box.autofocus = true
  dialog.setAttribute('closedby', 'none')
  dialog.classList.add('on')
  dialog.showModal()
  raiseBars()
  first?.focus({ preventScroll: true })
  if (hasEntry) rnBackLayerOpened()
}

/** Answers once its entry in the history is gone: whoever leads elsewhere before that is led back. */
export async function hideDialog(dialog: HTMLDialogElement): Promise<void> {
  const was = showing.get(dialog)
  if (!was) return
  turned()
  showing.delete(dialog)
  dialog.classList.remove('on')
  dialog.close()
  was.opener?.focus({ preventScroll: true })
  if (was.hasEntry && !byBack) await rnBackLayerLeft()
}

export function setUpDialogs(): void {
  document.addEventListener('focusin', ({ target }) => {
    lastFocused = target as HTMLElement
  })
  document.addEventListener('focusout', ({ target }) => {
    if (!(target as Element).matches(':disabled')) lastFocused = null
  })
  // Pressing beside the box leaves the focus where Enter finds it.
  document.addEventListener('mousedown', event => {
    if ((event.target as Element).matches('dialog')) event.preventDefault()
  })
  // A key that is still down answers nothing: it was pressed for what stood before.
  document.addEventListener(
    'keydown',
    event => {
      const on = event.target as Element
      const answers =
        event.key === 'Escape' ||
        (event.key === 'Enter' && !on.matches('textarea')) ||
        (event.key === ' ' && on.matches('button'))
      if (!event.repeat || !answers || !(isCovered() || on.matches('button'))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
  document.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !isCovered()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!showing.get(topmost()!)!.isFirm) leaveTopmost()
  })
}
