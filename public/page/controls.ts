// Boxes, message lines and buttons, found by their ids.
import { $, draw, html, type Markup } from '../theme/index.ts'

export type Tone = 'bad' | 'ok' | 'busy'

/** Writes a message line: bad news unless it says otherwise. */
export function tell(id: string, message: Markup | string, tone: Tone = 'bad'): void {
  $(id).className = tone === 'bad' ? 'msg' : `msg ${tone}`
  draw($(id), html`${message}`)
}

export const boxOf = (id: string): HTMLInputElement => $<HTMLInputElement>(id)
export const typedIn = (id: string): string => boxOf(id).value.trim()

export function enterPresses(box: string, button: string): void {
  $(box).addEventListener('keydown', event => { if (event.key === 'Enter') $(button).click() })
}

/** A button is out of reach, and says what it does, while its request is out. */
export async function pressed<T>(id: string, doing: string | null, work: () => PromiseLike<T>): Promise<T> {
  const button = $<HTMLButtonElement>(id)
  const label = button.textContent
  const holdsFocus = button === document.activeElement
  button.disabled = true
  if (doing) button.textContent = doing
  try {
    return await work()
  } finally {
    button.disabled = false
    if (doing) button.textContent = label
    // A button that is disabled loses the focus. Somebody may have gone on elsewhere since.
    if (holdsFocus && document.activeElement === document.body) button.focus({ preventScroll: true })
  }
}

/** Nothing else in a dialog can be pressed while it works: the answer belongs to what stands there now. */
export async function working<T>(id: string, work: () => PromiseLike<T>): Promise<T> {
  const buttons = [...$(id).querySelectorAll<HTMLButtonElement>('button:enabled')]
  const last = buttons.find(button => button === document.activeElement)
  for (const button of buttons) button.disabled = true
  try {
    return await work()
  } finally {
    for (const button of buttons) button.disabled = false
    // A button that is disabled loses the focus.
    last?.focus({ preventScroll: true })
  }
}
