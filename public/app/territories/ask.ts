// The question of the territory dialog. It stays while its answer is carried out, and can hold a box to type into.
import { working } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $, draw, type Markup } from '../../theme/index.ts'

interface Question<T> {
  title?: string
  text: Markup
  act?: string
  /** What the button reads meanwhile. */
  doing: string
  /** Whether what was typed will do; says so itself when it will not. */
  ready?: () => boolean
  run: () => Promise<T>
}

/** Answers what came of it, or null when nothing was to be done. */
export function ask<T>({
  title = 'Are you sure?',
  text,
  act = 'Delete',
  doing,
  ready,
  run,
}: Question<T>): Promise<T | null> {
  const yes = $('cfYes')
  $('cfTitle').textContent = title
  draw($('cfText'), text)
  yes.textContent = act
  // A word that was typed to confirm is nobody's work.
  openModal('mConfirm', $('cfNo'), () => true)
  return new Promise(resolve => {
    const close = (outcome: T | null) => {
      yes.textContent = 'Delete'
      closeModal('mConfirm')
      resolve(outcome)
    }
    $('cfNo').onclick = () => close(null)
    yes.onclick = async () => {
      if (ready && !ready()) return
      yes.textContent = doing
      close(await working('mConfirm', run))
    }
  })
}
