// What the dialogs over the days have in common.
import { tell, whileOff } from '../page/index.ts'
import { $ } from '../theme/index.ts'

/** Says what is missing, and leads there. */
export function lacks(line: string, why: string, box: string): void {
  tell(line, why)
  $(box).focus()
}

/** Nothing can be typed or pressed in a dialog that closes as soon as it has written. */
export const writing = <T>(dialog: string, work: () => PromiseLike<T>): Promise<T> =>
  whileOff($(dialog).querySelectorAll<HTMLInputElement>(':is(button, input, textarea):enabled'), work)
