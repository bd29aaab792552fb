// The message line under the grid: how the last act went, and below that whatever could not be read.
import { SEE_LATER, whyNot } from '../data/index.ts'
import { tell, type Tone } from '../page/index.ts'
import { $, html, type Markup } from '../theme/index.ts'
import { page } from './state.ts'

/** A sentence for each thing that could not be read. */
const unreadLines = (): string[] => [
  ...(page.MISSING.size
    ? [`Could not read ${[...page.MISSING.keys()].join(', ')}: ${[...page.MISSING.values()][0]}`]
    : []),
  ...(page.UNREAD ? [`Could not read the whole plan, so nothing on it can be changed: ${page.UNREAD}`] : []),
  ...(page.VISITS_UNREAD ? [`Could not read visit history, so "last called" is blank: ${page.VISITS_UNREAD}`] : []),
]

/**
 * The message that the last act has succeeded. It stays until the next press or key, even if the page is redrawn by itself. The message about a
 * failure goes with the redraw: the plan was read again before that, and may be in order now.
 */
let lastSuccess: Markup | string = ''

/** Says how an act went. Called after the page was drawn, because drawing removes the message about a failure. */
export function say(words: Markup | string, tone: Tone = 'ok'): void {
  lastSuccess = tone === 'ok' ? words : ''
  show(words, tone)
}

/** Called after a redraw. Repeats the success message of the last act (`lastSuccess`) if there still is one, or else shows `words`. */
export const sayDrawn = (words: Markup | string = ''): void => show(lastSuccess || words, 'ok')

function show(words: Markup | string, tone: Tone): void {
  const lines = [...(words ? [words] : []), ...unreadLines().map(line => html`<span class="bad">${line}</span>`)]
  tell('msg', html`${lines.map((line, i) => html`${i > 0 && html`<br>`}${line}`)}`, tone)
}

export const DAY_TAKEN = 'already has a call that day'

/** An error in words for the person. "Duplicate key" means that the store already has a call on that day, which may not be on the screen. */
export const reasonOf = ({ message }: { message: string }): string =>
  /duplicate key/i.test(message) ? DAY_TAKEN : message

/** Says on the message line why an act has failed. */
export const fail = (error: { message: string }): void => say(whyNot('Failed', reasonOf(error), SEE_LATER), 'bad')

export function wireMessage(): void {
  const forget = () => {
    lastSuccess = ''
  }
  for (const press of ['pointerdown', 'keydown']) document.addEventListener(press, forget, true)
  // On a tablet, the list of stores is below the days, and the message between them. Somebody far down in the list would miss it.
  const days = $('days')
  new IntersectionObserver(
    ([grid]) => days.classList.toggle('passed', !grid!.isIntersecting && grid!.boundingClientRect.top < 0),
    { rootMargin: `-${document.querySelector('header')!.offsetHeight}px 0px 0px` },
  ).observe($('grid'))
}

/** Whether the plan may be changed. Where it may not, the message line says why. */
export function mayPlan(): boolean {
  if (page.UNREAD) say('Nothing was changed.', 'bad')
  return !page.UNREAD
}
