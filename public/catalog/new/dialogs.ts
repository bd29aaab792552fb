// The dialogs that make a product or a price list. "Cancel" closes them. Enter goes on to the next box, and at last to the button that creates.
import { closeModal } from '../../session/index.ts'

export function wireDialogs(): void {
  for (const dialog of document.querySelectorAll<HTMLElement>('.modal:has([data-back])')) {
    dialog.querySelector('[data-back]')!.addEventListener('click', () => closeModal(dialog.id))
    dialog.addEventListener('keydown', event => {
      const box = event.target as HTMLElement
      if (event.key !== 'Enter' || event.isComposing || !box.matches('input, select')) return
      event.preventDefault()
      const stops = [...dialog.querySelectorAll<HTMLElement>('input, select, .go')]
      stops[stops.indexOf(box) + 1]!.focus()
    })
  }
}
