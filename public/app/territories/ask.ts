// The question that the territory dialog asks before an act. It stays open until the act is done, and may contain a box to type into.
import { withDialogOff } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $, draw, type Markup } from '../../theme/index.ts'

interface Question<T> {
  title?: string
  text: Markup
  /** What the button says. */
  act?: string
  /** What the button says while the act runs. */
  doing: string
  /** For a question with a box to type into: answers whether the typed text is valid, and shows what is wrong with it. */
  ready?: () => boolean
  /** The act itself, once the person has said yes. */
  run: () => Promise<T>
}

/** Asks whether to go on, and calls `run` after a yes. Answers what `run` answers, or null when the person declined. */
export function ask<T>({
  title = 'Are you sure?',
  text,
  act = 'Delete',
  doing,
  ready,
  run,
}: Question<T>): Promise<T | null> {
  const yesButton = $('cfYes')
  $('cfTitle').textContent = title
  draw($('cfText'), text)
  yesButton.textContent = act
  // Text in the question's box is no unsaved work: closing asks nothing.
  openModal('mConfirm', $('cfNo'), () => true)
  return new Promise(resolve => {
    const close = (outcome: T | null) => {
      yesButton.textContent = 'Delete'
      closeModal('mConfirm')
      resolve(outcome)
    }
    $('cfNo').onclick = () => close(null)
    yesButton.onclick = async () => {
      if (ready && !ready()) return
      yesButton.textContent = doing
      close(await withDialogOff('mConfirm', run))
    }
  })
}
