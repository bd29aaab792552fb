// What the dialogs for notes and for time off have in common.
import { tell, whileOff } from '../page/index.ts'
import { $ } from '../theme/index.ts'

/** Says on a message line what is missing, and puts the focus into the box for it. */
export function lacks(line: string, why: string, box: string): void {
  tell(line, why)
  $(box).focus()
}

/** Disables a dialog's buttons and boxes while `work` writes. The dialog closes afterwards, and what was typed until then would be lost. */
export const writing = <T>(dialog: string, work: () => PromiseLike<T>): Promise<T> =>
  whileOff($(dialog).querySelectorAll<HTMLInputElement>(':is(button, input, textarea):enabled'), work)
