// Boxes, message lines and buttons, found by their ids.
import { tidy } from '../session/index.ts'
import { $, draw, html, rnLoading, type Markup } from '../theme/index.ts'
import { holdFocus } from './focus.ts'

export type Tone = 'bad' | 'ok' | 'busy'

/** Writes a message line: bad news unless it says otherwise. */
export function tell(line: string | HTMLElement, message: Markup | string, tone: Tone = 'bad'): void {
  const host = typeof line === 'string' ? $(line) : line
  host.className = tone === 'bad' ? 'msg' : `msg ${tone}`
  draw(host, html`${message}`)
}

/** Writes a sum under a long sheet, with the words after it: for one, or for many. */
export function tellSum(id: string, sum: number, one: string, many = `${one}s`): void {
  $(id).textContent = tidy(sum)
  $(id).nextSibling!.textContent = ` ${Math.abs(sum) === 1 ? one : many}`
}

export const boxOf = (id: string): HTMLInputElement => $<HTMLInputElement>(id)
export const typedIn = (id: string): string => boxOf(id).value.trim()

/** What a box says; null when that is no figure. Blank is not zero. */
export function numberIn(text: string): number | null {
  const figure = text.trim() === '' ? NaN : Number(text)
  return Number.isFinite(figure) ? figure : null
}

export function enterPresses(box: string, button: string): void {
  $(box).addEventListener('keydown', event => {
    if (event.key === 'Enter') $(button).click()
  })
}

/** Acts on a date that was chosen. Typed sign by sign it is another one after each of them, and only the last one counts. */
export function whenDated(id: string, act: () => unknown): void {
  let isTyping = false
  let pause: number | undefined
  boxOf(id).addEventListener('keydown', () => {
    isTyping = true
  })
  boxOf(id).addEventListener('change', () => {
    clearTimeout(pause)
    pause = window.setTimeout(
      () => {
        isTyping = false
        act()
      },
      isTyping ? 800 : 0,
    )
  })
}

/**
 * These controls are out of reach while something is under way. One that is disabled loses the focus: it gets it back, unless somebody has
 * gone on elsewhere.
 */
export async function whileOff<T>(
  controls: Iterable<HTMLButtonElement | HTMLInputElement>,
  work: () => PromiseLike<T>,
): Promise<T> {
  const off = [...controls]
  const goOn = off.some(control => control === document.activeElement) && holdFocus()
  for (const control of off) control.disabled = true
  try {
    return await work()
  } finally {
    for (const control of off) control.disabled = false
    if (goOn) goOn()
  }
}

/** A button is out of reach, and says what it does, while its request is out. */
export async function pressed<T>(id: string, doing: string | null, work: () => PromiseLike<T>): Promise<T> {
  const button = $<HTMLButtonElement>(id)
  const label = button.textContent
  if (doing) button.textContent = doing
  return whileOff([button], work).finally(() => {
    if (doing) button.textContent = label
  })
}

/** Nothing else in a dialog can be pressed while it works: the answer belongs to what stands there now. */
export const working = <T>(id: string, work: () => PromiseLike<T>): Promise<T> =>
  whileOff($(id).querySelectorAll<HTMLButtonElement>('button:enabled'), work)

/** A dialog at work takes no key either: what is written is what stands there. */
export async function still<T>(dialog: string, work: () => PromiseLike<T>): Promise<T> {
  const body = $(dialog).querySelector<HTMLElement>('.body')!
  const goOn = holdFocus()
  body.inert = true
  try {
    return await working(dialog, work)
  } finally {
    body.inert = false
    goOn()
  }
}

/** While an act runs its view is out of reach: the answer belongs to what stands there now. */
export async function acting<T>(view: string, work: () => Promise<T>): Promise<T> {
  const goOn = holdFocus()
  $(view).inert = true
  rnLoading(true)
  try {
    return await work()
  } finally {
    $(view).inert = false
    rnLoading(false)
    goOn()
  }
}
