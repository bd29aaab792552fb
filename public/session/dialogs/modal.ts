// A page's own dialogs, which stand in its markup as `modal`.
import { $, hideDialog, showDialog } from '../../theme/index.ts'
import { markClean, mayLeave } from './leaving.ts'

/** Escape and Back press the button that leads out of it, and throw away nothing that was typed without a word. */
export function openModal(id: string, first?: HTMLElement, may: typeof mayLeave = mayLeave): void {
  const dialog = $<HTMLDialogElement>(id)
  markClean(id)
  showDialog(dialog, {
    first,
    mayLeave: () => may(id),
    leave: () => dialog.querySelector<HTMLElement>('[data-back]')!.click(),
  })
  if (!first)
    [...dialog.querySelectorAll<HTMLElement>(':is(input, select, textarea):enabled')]
      .find(box => box.checkVisibility())
      ?.focus()
  dialog.querySelector('.body')?.scrollTo(0, 0)
}

export const closeModal = (id: string): void => void hideDialog($<HTMLDialogElement>(id))
