// Dialogs over a page are the browser's own `<dialog>`: the last one is on top, and the page behind can't be used. This file adds the ways out by
// Escape and Back, and settles what has the focus before, in and after a dialog.
import { raiseBars } from './above.ts'
import { rnBackLayer, rnBackLayerLeft, rnBackLayerOpened } from './back.ts'

interface DialogOptions {
  /** What Escape and Back do. If it is missing, they do nothing. */
  leave?: () => void
  /** Asked before Escape or Back calls `leave`, because people may go back by mistake: a hand that brushes the edge of the screen counts as Back. */
  mayLeave?: () => boolean | Promise<boolean>
  /** Escape does nothing. */
  isFirm?: boolean
  /** What takes the focus. Without it the dialog itself does, so that no keyboard opens on the screen and no key presses a button by accident. */
  first?: HTMLElement | null
  /** Whether the dialog adds an entry to the browser's history, for Back to use up. */
  hasEntry?: boolean
}

interface OpenDialog extends DialogOptions {
  /** What had the focus before the dialog opened, and gets it back afterwards. */
  opener: HTMLElement | null
}

/** The open dialogs. The last one lies on top of the others. */
const openDialogs = new Map<HTMLDialogElement, OpenDialog>()
const topmost = () => [...openDialogs.keys()].at(-1)

/** Does what Escape and Back do in the topmost dialog, if the dialog may be left. */
function leaveTopmost(): void {
  const dialog = topmost()!
  const { leave, mayLeave } = openDialogs.get(dialog)!
  const mayGo = mayLeave?.() ?? true
  const leaveIf = (yes: boolean) => {
    if (yes && openDialogs.has(dialog)) leave?.()
  }
  // If the person isn't asked first, the dialog closes within this event: Back has to know at once whether it did, to correct the browser's history.
  if (typeof mayGo === 'boolean') leaveIf(mayGo)
  else void mayGo.then(leaveIf)
}

/** Whether a dialog is open over the page. */
export const isCovered = (): boolean => openDialogs.size > 0

/**
 * The element into which a tip or the keypad for this box has to be put. If the box is in a dialog, that is the dialog: nothing outside of it can be
 * used.
 */
export const layerOf = (box: Element): HTMLElement => box.closest('dialog') ?? document.body

/** The element that last had the focus. A button that is disabled during its request has lost it by the time its dialog opens. */
let lastFocused: HTMLElement | null = null

/** Whether Back is just closing a dialog, and has used up the dialog's entry in the browser's history. */
let isClosedByBack = false
/** Whether `wire` has run. */
let isWired = false

/** Lets Back close the topmost dialog. */
function wire(): void {
  if (isWired) return
  isWired = true
  /** Whether the topmost dialog has an entry in the browser's history. */
  const hasEntry = () => isCovered() && !!openDialogs.get(topmost()!)!.hasEntry
  rnBackLayer(() => isCovered() && !hasEntry(), leaveTopmost, false)
  rnBackLayer(hasEntry, () => {
    const dialog = topmost()!
    isClosedByBack = true
    leaveTopmost()
    isClosedByBack = false
    return !openDialogs.has(dialog)
  })
}

export function showDialog(dialog: HTMLDialogElement, { first, hasEntry = true, ...ways }: DialogOptions): void {
  wire()
  if (openDialogs.has(dialog)) return first?.focus()
  const focused = document.activeElement
  const opener = focused instanceof HTMLElement && focused !== document.body ? focused : lastFocused
  openDialogs.set(dialog, { ...ways, hasEntry, opener })
  // The element that had the focus loses it. Otherwise the browser would give the focus back by itself when the dialog closes, and on a tablet the
  // keyboard would open.
  opener?.blur()
  const box = dialog.firstElementChild as HTMLElement
  box.tabIndex = -1
  box.autofocus = true
  dialog.setAttribute('closedby', 'none')
  dialog.classList.add('on')
  // On a phone, the dialog begins below the status bar. It stays there when the bar changes later, because a store may be signing in it just then.
  dialog.style.setProperty('--bar', document.documentElement.style.getPropertyValue('--rn-status'))
  dialog.showModal()
  raiseBars()
  first?.focus({ preventScroll: true })
  if (hasEntry) rnBackLayerOpened()
}

/**
 * Closes a dialog. Resolves once its entry in the browser's history is gone: if another page or view were opened before that, the step back would
 * undo it.
 */
export async function hideDialog(dialog: HTMLDialogElement): Promise<void> {
  /** What was known of the dialog while it was open. */
  const closed = openDialogs.get(dialog)
  if (!closed) return
  openDialogs.delete(dialog)
  dialog.classList.remove('on')
  dialog.close()
  closed.opener?.focus({ preventScroll: true })
  if (closed.hasEntry && !isClosedByBack) await rnBackLayerLeft()
}

export function setUpDialogs(): void {
  document.addEventListener('focusin', ({ target }) => {
    lastFocused = target as HTMLElement
  })
  document.addEventListener('focusout', ({ target }) => {
    if (!(target as Element).matches(':disabled')) lastFocused = null
  })
  // A press beside the dialog's box doesn't take the focus away, so that Enter still works.
  document.addEventListener('mousedown', event => {
    if ((event.target as Element).matches('dialog')) event.preventDefault()
  })
  // A key that is held down presses no button and answers no dialog: it was meant for what was there before.
  document.addEventListener(
    'keydown',
    event => {
      const on = event.target as Element
      const isAnswerKey =
        event.key === 'Escape' ||
        (event.key === 'Enter' && !on.matches('textarea')) ||
        (event.key === ' ' && on.matches('button'))
      if (!event.repeat || !isAnswerKey || !(isCovered() || on.matches('button'))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
  document.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !isCovered()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!openDialogs.get(topmost()!)!.isFirm) leaveTopmost()
  })
}
