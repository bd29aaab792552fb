// The frame that the shared dialogs stand in: one overlay a kind, made at its first use.
import { isTyped, markClean, mayDiscard } from './leaving.ts'
import { draw, element, html, rnBackLayer, rnBackLayerDone, rnBackLayerOpened, type Markup } from '../../theme/index.ts'

export interface Frame<Result> {
  title: string
  content: Markup
  /** One of them is named `cancel`. */
  buttons: Markup
  /** What it comes to when somebody leaves without more ado. */
  result: Result
  /** Escape and Back ask before they throw away what was typed. */
  isWork?: boolean
}

export interface Dialog<Result> {
  overlay: HTMLElement
  box: HTMLElement
  /** What comes of it when somebody leaves now. */
  result: Result
  /** A control by its name. */
  part: <E extends HTMLElement = HTMLInputElement>(name: string) => E
  /** Writes the line over the buttons. */
  say: (words: Markup | string) => void
  isOpen: () => boolean
  close: () => void
  closed: Promise<Result>
  /** Writes. Meanwhile nothing can be pressed or typed, and nobody leaves: the answer belongs to what stands there. */
  hold: <T>(write: () => PromiseLike<T>) => Promise<T>
}

/** How long a request may keep somebody in a dialog: the wifi of a shop may take it and never answer. */
export const patience = (seconds = 15): AbortSignal => AbortSignal.timeout(seconds * 1000)

interface Showing {
  held: boolean
  isWork: boolean
  isLeft: boolean
  close: () => void
  end: () => void
}
const showing = new Map<string, Showing>()

/** Whether it stays for now: it writes, or holds work that its person is asked about. */
function stays(id: string, { held, isWork, isLeft, close }: Showing): boolean {
  const isAsked = !held && !isLeft && isWork && isTyped(id)
  if (isAsked)
    void mayDiscard(id).then(goes => {
      if (goes) close()
    })
  return held || isAsked
}

/** Back has already spent the dialog's history entry, which a dialog that stays gets again. */
function takeBack(id: string): boolean {
  const now = showing.get(id)!
  if (stays(id, now)) return false
  now.end()
  return true
}

function makeOverlay(id: string): HTMLElement {
  const overlay = element(html`<div id="${id}" class="modal framed">
    <div class="box" role="dialog" aria-modal="true" aria-labelledby="${id}Title" tabindex="-1"></div>
  </div>`)
  rnBackLayer(
    () => showing.has(id),
    () => takeBack(id),
  )
  // Pressing beside the box leaves the focus where Escape finds it.
  overlay.addEventListener('mousedown', event => {
    if (event.target === overlay) event.preventDefault()
  })
  overlay.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    const now = showing.get(id)
    if (now && !stays(id, now)) now.close()
  })
  // The sign-in card and the keypad lie at the same height; what comes later in the page covers what comes first.
  document.body.prepend(overlay)
  return overlay
}

/** Keeps the keyboard, and those who listen, out of the page behind; answers what gives it back. */
function shield(overlay: HTMLElement): () => void {
  const behind = [...document.querySelectorAll<HTMLElement>('body > :is(header, .wrap, .modal):not([inert])')].filter(
    part => part !== overlay,
  )
  for (const part of behind) part.inert = true
  return () => {
    for (const part of behind) part.inert = false
  }
}

/** Shows a dialog. One of the same kind that is still open makes way. */
export function openDialog<Result>(
  id: string,
  { title, content, buttons, result, isWork = false }: Frame<Result>,
): Dialog<Result> {
  const overlay = document.getElementById(id) ?? makeOverlay(id)
  const box = overlay.firstElementChild as HTMLElement
  const before = showing.get(id)
  before?.end()
  const focusBefore = document.activeElement
  const unshield = shield(overlay)
  draw(
    box,
    html`<h2 id="${id}Title">${title}</h2>${content}
    <div class="acts"><p class="msg" role="alert"></p><div class="row end">${buttons}</div></div>`,
  )
  if (isWork) markClean(id)

  let settle: (result: Result) => void
  const closed = new Promise<Result>(resolve => {
    settle = resolve
  })
  let left = -Infinity
  const now: Showing = {
    held: false,
    isLeft: false,
    isWork,
    close() {
      // The way back takes a moment; a second tap must not go further.
      if (now.held || !dialog.isOpen() || performance.now() - left < 500) return
      left = performance.now()
      now.isLeft = true
      rnBackLayerDone()
    },
    end() {
      showing.delete(id)
      overlay.classList.remove('on')
      draw(box, html``)
      unshield()
      if (focusBefore instanceof HTMLElement) focusBefore.focus({ preventScroll: true })
      settle(dialog.result)
    },
  }
  const line = box.querySelector('.acts > .msg')!
  const dialog: Dialog<Result> = {
    overlay,
    box,
    result,
    closed,
    close: now.close,
    part: <E extends HTMLElement>(name: string) => box.querySelector<E>(`[name=${name}]`)!,
    say: words => draw(line, html`${words}`),
    isOpen: () => showing.get(id) === now,
    async hold(write) {
      const controls = [
        ...box.querySelectorAll<HTMLButtonElement | HTMLInputElement>(':is(button, input, select, textarea):enabled'),
      ]
      const pressed = document.activeElement
      now.held = true
      for (const control of controls) control.disabled = true
      try {
        return await write()
      } finally {
        now.held = false
        for (const control of controls) control.disabled = false
        // A control that is disabled loses the focus. The sign-in card may have taken it since.
        if (pressed instanceof HTMLElement && document.activeElement === document.body)
          pressed.focus({ preventScroll: true })
      }
    },
  }
  dialog.part('cancel').addEventListener('click', dialog.close)
  overlay.classList.add('on')
  showing.set(id, now)
  if (!before) rnBackLayerOpened()
  box.focus({ preventScroll: true })
  return dialog
}
