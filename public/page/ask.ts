// One question with several answers. Going back is always one of them. The page's markup holds the part `ask`.
import { closeModal, openModal } from '../session/index.ts'
import { $, draw, element, html, type Markup } from '../theme/index.ts'

export interface Choice<Answer extends string> {
  answer: Answer
  words: string
  cls?: 'go' | 'danger'
  /** What it does costs somebody work, though it does not say so in red. */
  costs?: boolean
}

/** Null when the person goes back. */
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
    const leave = element(html`<button type="button" class="btn" data-back>${back}</button>`)
    leave.addEventListener('click', () => settle(null))
    $('askBtns').replaceChildren(leave, ...buttons)
    // The first answer that loses nothing; going back never does.
    openModal('mAsk', buttons[choices.findIndex(({ cls, costs }) => cls !== 'danger' && !costs)] ?? leave)
  })
}
