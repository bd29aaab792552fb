// The line under the grid: what has become of the last act, and what has to be known as long as it is so.
import { tell, type Tone } from '../page/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { page } from './state.ts'

const standing = (): string[] => [
  ...(page.MISSING.size
    ? [`Could not read ${[...page.MISSING.keys()].join(', ')}: ${[...page.MISSING.values()][0]}`]
    : []),
  ...(page.UNREAD ? [`Could not read the whole plan, so nothing on it can be changed: ${page.UNREAD}`] : []),
  ...(page.VISITS_UNREAD ? [`Could not read visit history, so "last called" is blank: ${page.VISITS_UNREAD}`] : []),
]

/** What the last act has done: until the next press it stays, also through readings that nobody asked for. A failure they may well mend. */
let outcome: Markup | string = ''

/** Says what has become of an act, after the drawing that it caused. */
export function say(words: Markup | string, tone: Tone = 'ok'): void {
  outcome = tone === 'ok' ? words : ''
  show(words, tone)
}

/** What a drawing says by itself, where no act has just said something. */
export const sayDrawn = (words: Markup | string = ''): void => show(outcome || words, 'ok')

function show(words: Markup | string, tone: Tone): void {
  const lines = [...(words ? [words] : []), ...standing().map(line => html`<span class="bad">${line}</span>`)]
  tell('msg', html`${lines.map((line, i) => html`${i > 0 && html`<br>`}${line}`)}`, tone)
}

export const TAKEN = 'already has a call that day'

/** A store has one call a day, also where the other one doesn't show. */
export const reasonOf = ({ message }: { message: string }): string => (/duplicate key/i.test(message) ? TAKEN : message)

export const fail = (error: { message: string }): void => say(`Failed: ${reasonOf(error)}`, 'bad')

export function wireMessage(): void {
  const forget = () => {
    outcome = ''
  }
  for (const press of ['pointerdown', 'keydown']) document.addEventListener(press, forget, true)
}

/** Whether the plan may be changed. It says so where it may not. */
export function mayPlan(): boolean {
  if (page.UNREAD) say('')
  return !page.UNREAD
}
