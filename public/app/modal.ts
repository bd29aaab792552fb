// The page's own dialogs. What lies behind an open one is out of reach, for the keyboard and for those who listen too.
import { $, draw, html, rnBackLayer, type Markup } from '../theme/index.ts'

const openers = new Map<string, Element | null>()

const topmost = () => [...document.querySelectorAll('.modal.on')].at(-1)

/** The button that Back presses: the open dialog's own way out, unless a question lies over it. */
const wayOut = () => (document.querySelector('.ask:not([style*=none])') ? null : topmost()?.querySelector<HTMLElement>('[data-back]'))
let hearsBack = false

function keepBehind(): void {
  const top = topmost()
  for (const part of document.querySelectorAll<HTMLElement>('body > header, body > .wrap, body > .modal')) part.inert = !!top && part !== top
}

export function openModal(id: string, first?: HTMLElement): void {
  if (!hearsBack) rnBackLayer(() => !!wayOut(), () => wayOut()?.click(), false)
  hearsBack = true
  const dialog = $(id)
  if (!dialog.matches('.on')) {
    openers.set(id, document.activeElement)
    dialog.classList.add('on')
    dialog.querySelector('.body')?.scrollTo(0, 0)
  }
  keepBehind()
  first?.focus()
}

export function closeModal(id: string): void {
  $(id).classList.remove('on')
  keepBehind()
  const opener = openers.get(id)
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
}

/** Nothing else in a dialog can be pressed while it works: the answer belongs to what stands there now. */
export async function working<T>(id: string, work: () => PromiseLike<T>): Promise<T> {
  const buttons = [...$(id).querySelectorAll<HTMLButtonElement>('button:enabled')]
  const pressed = buttons.find(button => button === document.activeElement)
  for (const button of buttons) button.disabled = true
  try {
    return await work()
  } finally {
    for (const button of buttons) button.disabled = false
    // A button that is disabled loses the focus.
    pressed?.focus({ preventScroll: true })
  }
}

/** Writes a message line: bad news unless it says otherwise. */
export function tell(id: string, message: Markup | string, tone: 'bad' | 'ok' | 'busy' = 'bad'): void {
  $(id).className = tone === 'bad' ? 'msg' : `msg ${tone}`
  draw($(id), html`${message}`)
}

export const boxOf = (id: string): HTMLInputElement => $<HTMLInputElement>(id)
export const typedIn = (id: string): string => boxOf(id).value.trim()

export function enterPresses(box: string, button: string): void {
  $(box).addEventListener('keydown', event => { if (event.key === 'Enter') $(button).click() })
}
