// A question about a commission report: a list, and a button that takes the chosen answer. The list alone does nothing, because arrow keys choose
// each option on the way to another.
import { html, type Markup } from '../../../theme/index.ts'

interface Question {
  /** The id of the list's element. */
  id: string
  label: string
  /** The data attribute that says which row the question is about. */
  rowMark: Markup
  /** The value of the option that is chosen. */
  choice: string | undefined
  options: (readonly [value: string, words: string])[]
}

/** The list of possible answers, with the button OK that takes the chosen one. */
export function question({ id, label, rowMark, choice, options }: Question): Markup {
  const isUnanswered = !choice || !options.some(([value]) => value === choice)
  return html`<div class="row"><select id="${id}"${rowMark} aria-label="${label}" autocomplete="off">${options.map(
    ([value, words]) => html`<option value="${value}"${value === choice && html` selected`}>${words}</option>`,
  )}</select>
    <button type="button" class="btn sm" data-act="answer"${rowMark}${isUnanswered && html` disabled`}>OK</button></div>`
}
