// The dialog that asks before something is deleted for good. The page's markup includes `parts/remove.html`.
import { closeModal, openModal } from '../session/index.ts'
import { $, draw, html, rnBackLayerLeft, type Markup } from '../theme/index.ts'
import { withDialogOff } from './controls.ts'
import { rememberFocus } from './focus.ts'

/** A deletion, as the dialog asks about it. */
export interface Removal {
  title: string
  body: Markup
  /** What the button says. */
  act: string
  /** Deletes while the dialog still covers the page. */
  work?: () => Promise<unknown>
  /** Runs after the dialog has closed. */
  run: () => unknown
  /** A word that the person has to type before the button works. */
  word?: string | false
  /** The word that has to be typed may be in small letters, too. */
  anyCase?: boolean
}

const okButton = () => $<HTMLButtonElement>('removeOk')
const cancelButton = () => $('removeCancel')

/** Enables the button that deletes, or disables it until something is typed or chosen. */
export const allowOk = (allowed: boolean): void => void (okButton().disabled = !allowed)

/** Hides the button that deletes. Call it when the deletion is refused, and the person can only cancel. */
export const onlyCancel = (): void => void (okButton().hidden = true)

/** Opens the dialog. Each opening sets its buttons anew. */
export function askRemoval({ title, body, act, work, run, word, anyCase }: Removal): void {
  // People who use the keyboard go on from the row that is then in the place of the removed one.
  const restoreFocus = document.activeElement?.matches(':focus-visible') && rememberFocus()
  $('removeTitle').textContent = title
  draw(
    $('removeBody'),
    html`${body}${
      word &&
      html`<p><label>Type <b translate="no">${word}</b> to confirm.
      <input id="removeWord" autocomplete="off" autocapitalize="characters" spellcheck="false"></label></p>`
    }`,
  )
  cancelButton().onclick = () => closeModal('mRemove')
  $('removeBody').inert = okButton().hidden = false
  okButton().textContent = act
  okButton().onclick = async () => {
    if (work) {
      okButton().textContent = 'Deleting…'
      $('removeBody').inert = true
      await withDialogOff('mRemove', work)
    }
    closeModal('mRemove')
    // `run` may open another page. That has to wait until the dialog's entry in the browser's history is gone.
    await rnBackLayerLeft()
    await run()
    if (restoreFocus) restoreFocus()
  }
  allowOk(!word)
  // The dialog may close without a question: the word typed to confirm is no unsaved work.
  openModal('mRemove', cancelButton(), () => true)
  if (!word) return
  const box = $<HTMLInputElement>('removeWord')
  const typed = () => (anyCase ? box.value.trim().toUpperCase() : box.value.trim())
  box.addEventListener('input', () => allowOk(typed() === word))
  box.focus()
}
