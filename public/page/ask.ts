// A dialog that asks one question with several answers; going back is always one of them. The page's markup includes `parts/ask.html`.
import { closeModal, openModal } from '../session/index.ts'
import { $, draw, element, html, type Markup } from '../theme/index.ts'

/** One of the answers. `words` are on its button, and `answer` is what the caller gets. */
export interface Choice<Answer extends string> {
  answer: Answer
  words: string
  cls?: 'go' | 'danger'
  /** The answer costs somebody work although its button isn't red, so the focus doesn't begin on it. */
  isCostly?: boolean
}

/** Asks, and answers what the person chose; null when they go back. */
export function askChoice<Answer extends string>(
  title: string,
  body: Markup,
  choices: Choice<Answer>[],
  back = 'Go back',
): Promise<Answer | null> {
  $('askTitle').textContent = title
  draw($('askBody'), body)
  return new Promise(resolve => {
    const settle = (answer: Answer | null) => {
      closeModal('mAsk')
      resolve(answer)
    }
    const buttons = choices.map(({ answer, words, cls }) => {
      const button = element(html`<button type="button" class="btn ${cls}">${words}</button>`)
      button.addEventListener('click', () => settle(answer))
      return button
    })
    const backButton = element(html`<button type="button" class="btn" data-back>${back}</button>`)
    backButton.addEventListener('click', () => settle(null))
    $('askBtns').replaceChildren(backButton, ...buttons)
    // The focus begins on the first answer that loses nothing, or else on the button that goes back.
    openModal('mAsk', buttons[choices.findIndex(({ cls, isCostly }) => cls !== 'danger' && !isCostly)] ?? backButton)
  })
}
