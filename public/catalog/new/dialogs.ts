// The two dialogs of this page: "Cancel" leaves, Enter creates.
import { closeModal } from '../../session/index.ts'

export function wireDialogs(): void {
  for (const dialog of document.querySelectorAll<HTMLElement>('.modal:has([data-back])')) {
    dialog.querySelector('[data-back]')!.addEventListener('click', () => closeModal(dialog.id))
    dialog.addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.isComposing && event.target instanceof HTMLInputElement) dialog.querySelector<HTMLButtonElement>('.go')!.click()
    })
  }
}
