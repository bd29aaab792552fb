// What the dialogs for notes and for time off have in common.
import { tell, withControlsOff } from '../page/index.ts'
import { $ } from '../theme/index.ts'

/** Says on a message line what is missing, and puts the focus into the box for it. */
export function sayMissing(line: string, why: string, box: string): void {
  tell(line, why)
  $(box).focus()
}

/** Disables a dialog's buttons and boxes while `work` writes. The dialog closes afterwards, and what was typed until then would be lost. */
export const whileWriting = <T>(dialog: string, work: () => PromiseLike<T>): Promise<T> =>
  withControlsOff($(dialog).querySelectorAll<HTMLInputElement>(':is(button, input, textarea):enabled'), work)
