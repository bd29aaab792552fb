// A page's own dialogs, which stand in its markup as `modal`.
import { $, hideDialog, showDialog } from '../../theme/index.ts'
import { markClean, mayLeave } from './leaving.ts'

/**
 * Escape and Back press the button that leads out of it, and throw away nothing that was typed without a word. While the dialog is at work that
 * button is out of reach, and so are they.
 */
export function openModal(id: string, first?: HTMLElement, may: typeof mayLeave = mayLeave): void {
  const dialog = $<HTMLDialogElement>(id)
  const out = () => dialog.querySelector<HTMLButtonElement>('[data-back]')!
  markClean(id)
  showDialog(dialog, {
    first,
    mayLeave: () => out().disabled || may(id),
    leave: () => out().click(),
  })
  if (!first)
    [...dialog.querySelectorAll<HTMLElement>(':is(input, select, textarea):enabled')]
      .find(box => box.checkVisibility())
      ?.focus()
  dialog.querySelector('.body')?.scrollTo(0, 0)
}

export const closeModal = (id: string): void => void hideDialog($<HTMLDialogElement>(id))
