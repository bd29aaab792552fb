// A page's own dialogs, which are in its markup with the class `modal`.
import { $, hideDialog, showDialog } from '../../theme/index.ts'
import { markClean, mayLeave } from './leaving.ts'

/**
 * Opens a dialog. Escape and Back press its own button for leaving (`data-back`), and ask before anything typed is lost. While the dialog is saving,
 * that button is disabled, and they do nothing. `first`: what gets the focus; by default the first box.
 */
export function openModal(id: string, first?: HTMLElement, mayClose: typeof mayLeave = mayLeave): void {
  const dialog = $<HTMLDialogElement>(id)
  const leaveButton = () => dialog.querySelector<HTMLButtonElement>('[data-back]')!
  markClean(id)
  showDialog(dialog, {
    first,
    mayLeave: () => leaveButton().disabled || mayClose(id),
    leave: () => leaveButton().click(),
  })
  if (!first)
    [...dialog.querySelectorAll<HTMLElement>(':is(input, select, textarea):enabled')]
      .find(box => box.checkVisibility())
      ?.focus()
  dialog.querySelector('.body')?.scrollTo(0, 0)
}

export const closeModal = (id: string): void => void hideDialog($<HTMLDialogElement>(id))
