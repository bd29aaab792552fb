// Boxes, message lines and buttons, found by their ids.
import { numberIn, tidy } from '../session/index.ts'
import { $, draw, html, rnLoading, type Markup } from '../theme/index.ts'
import { rememberFocus } from './focus.ts'
import { afterPress } from './press.ts'

/** How a message looks: as an error, as a success, or as something that is still going on. */
export type Tone = 'bad' | 'ok' | 'busy'

/** Writes a message line, as an error unless `tone` says otherwise. */
export function tell(line: string | HTMLElement, message: Markup | string, tone: Tone = 'bad'): void {
  const host = typeof line === 'string' ? $(line) : line
  host.className = tone === 'bad' ? 'msg' : `msg ${tone}`
  draw(host, html`${message}`)
}

/** Writes a sum into an element, and its noun into the text after it: `one` for a single unit, else `many`. */
export function tellSum(id: string, sum: number, one: string, many = `${one}s`): void {
  $(id).textContent = tidy(sum)
  $(id).nextSibling!.textContent = ` ${Math.abs(sum) === 1 ? one : many}`
}

export const boxOf = (id: string): HTMLInputElement => $<HTMLInputElement>(id)
/** What is typed in a box, without blanks around it. */
export const typedIn = (id: string): string => boxOf(id).value.trim()

/** What people call a box: its label. */
export function boxName({ ariaLabel, labels }: HTMLInputElement): string {
  const label = labels?.[0]
  return ariaLabel || label?.firstChild?.textContent?.trim() || label?.textContent?.trim() || ''
}

/**
 * Whether this is a box for a number. All of them are text boxes with the mark `data-number`: a browser's own number box hides what it can't read, such
 * as 12+3, and a save would take it for blank.
 */
export const isNumberBox = (box: unknown): boolean =>
  box instanceof HTMLInputElement && box.dataset.number !== undefined

/**
 * Why a typed text can't be saved as a number, as a sentence; blank if it can. A blank text is no number, and can. `name`: what the sentence calls it.
 * `min`: the lowest number that it may be; blank if there is none.
 */
export function whyNoNumber(name: string, text: string, min: number | string = ''): string {
  const figure = numberIn(text)
  if (figure === null) return text.trim() && unreadWords(name)
  return min === '' || figure >= Number(min) ? '' : `${name} has to be ${min} or more.`
}

const unreadWords = (name: string) => `${name} can’t be read. Type it again, or empty its box.`

/** Why what is typed in a box can't be saved: it is no number, for instance, or a date without its year. Blank if it can. */
function whyUnread(box: HTMLInputElement): string {
  if (box.validity.badInput) return unreadWords(boxName(box))
  // What is on file already may be lower than the box takes now. It stays until somebody changes it. Nobody can do that in a locked box, which may
  // show what the page has worked out.
  const min = box.value === box.defaultValue || box.matches(':read-only') ? '' : box.min
  return isNumberBox(box) ? whyNoNumber(boxName(box), box.value, min) : ''
}

export const isUnread = (box: HTMLInputElement): boolean => whyUnread(box) !== ''

/**
 * Why what is typed in an element can't be saved, for the first box that is wrong; blank if none is. Whatever saves or sends typed numbers asks this
 * first, and writes nothing until the box is corrected. `host`: the element's CSS selector.
 */
export const whyUnreadIn = (host: string): string =>
  [...document.querySelectorAll<HTMLInputElement>(`${host} input`)].map(whyUnread).find(Boolean) ?? ''

/** Each answers why a figure can't be saved, also if a search hides its row. */
const rowChecks: (() => unknown)[] = []
/** Keeps the message that a box can't be saved as long as `check` answers why, because a search may have taken the box off the page. */
export const checkRows = (check: () => unknown): void => void rowChecks.push(check)

/** Takes off the message that a box can't be saved as soon as all boxes can. */
export function wireCorrections(): void {
  document.addEventListener('input', () => {
    const outdated = [...document.querySelectorAll('.msg')].filter(
      ({ textContent }) => textContent.endsWith(unreadWords('')) || / has to be \S+ or more\.$/.test(textContent),
    )
    if (outdated.length && !whyUnreadIn('') && !rowChecks.some(check => check()))
      for (const line of outdated) line.replaceChildren()
  })
}

/** Lets Enter in a box press a button. */
export function enterPresses(box: string, button: string): void {
  $(box).addEventListener('keydown', event => {
    if (event.key === 'Enter') $(button).click()
  })
}

/**
 * Calls `act` when a date was chosen. While somebody types a date, each key makes it another date, so `act` waits for a pause, or until the box is left:
 * what is typed elsewhere after that is meant for the new date.
 */
export function onDateChosen(id: string, act: () => unknown): void {
  let isTyping = false
  let pauseTimer: number | undefined
  const endTyping = () => {
    if (pauseTimer === undefined) return
    // A year that was typed with two digits is corrected when the box is left, and then reported once more.
    if (boxOf(id).value.startsWith('00') && boxOf(id) === document.activeElement) return
    clearTimeout(pauseTimer)
    pauseTimer = undefined
    isTyping = false
    act()
  }
  boxOf(id).addEventListener('keydown', () => {
    isTyping = true
  })
  boxOf(id).addEventListener('change', () => {
    clearTimeout(pauseTimer)
    pauseTimer = window.setTimeout(endTyping, isTyping ? 800 : 0)
  })
  boxOf(id).addEventListener('blur', () => afterPress(boxOf(id), endTyping))
}

/** Disables these controls while `work` runs. One that loses the focus by that gets it back, unless the person has gone on elsewhere. */
export async function withControlsOff<T>(
  controls: Iterable<HTMLButtonElement | HTMLInputElement>,
  work: () => PromiseLike<T>,
): Promise<T> {
  const controlsOff = [...controls]
  const restoreFocus = controlsOff.some(control => control === document.activeElement) && rememberFocus()
  for (const control of controlsOff) control.disabled = true
  try {
    return await work()
  } finally {
    for (const control of controlsOff) control.disabled = false
    if (restoreFocus) restoreFocus()
  }
}

/** Disables a button while its request runs. `doing`: what the button says meanwhile, for instance "Saving…". */
export async function withButtonOff<T>(id: string, doing: string | null, work: () => PromiseLike<T>): Promise<T> {
  const button = $<HTMLButtonElement>(id)
  const label = button.textContent
  if (doing) button.textContent = doing
  return withControlsOff([button], work).finally(() => {
    if (doing) button.textContent = label
  })
}

/** Disables all buttons of a dialog while `work` runs, so that the dialog still shows the same thing when the answer comes. */
export const withDialogOff = <T>(id: string, work: () => PromiseLike<T>): Promise<T> =>
  withControlsOff($(id).querySelectorAll<HTMLButtonElement>('button:enabled'), work)

/** Disables all buttons of a dialog while `work` runs, and lets nobody type in it: what the dialog shows is what is being saved. */
export async function withDialogLocked<T>(dialog: string, work: () => PromiseLike<T>): Promise<T> {
  const body = $(dialog).querySelector<HTMLElement>('.body')!
  const restoreFocus = rememberFocus()
  body.inert = true
  try {
    return await withDialogOff(dialog, work)
  } finally {
    body.inert = false
    restoreFocus()
  }
}

/** Makes a view inert while an act runs, so that the view still shows the same thing when the answer comes. */
export async function withViewLocked<T>(view: string, work: () => Promise<T>): Promise<T> {
  const restoreFocus = rememberFocus()
  $(view).inert = true
  rnLoading(true)
  try {
    return await work()
  } finally {
    $(view).inert = false
    rnLoading(false)
    restoreFocus()
  }
}
