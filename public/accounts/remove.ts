// The question before a person or a shelf line, for instance, is removed from an account, or the account itself is deleted.
import { askRemoval, type Removal } from '../page/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { saveState } from './record/save.ts'

/** Asks before something is removed. `act` is the word on the button, and `run` removes it. */
export function askRemove(
  title: string,
  body: Markup,
  act: string,
  run: () => unknown,
  more: Partial<Removal> = {},
): void {
  askRemoval({
    title,
    body,
    act,
    async run() {
      await run()
      // The record's own listeners update its Save buttons after each press. This dialog is outside of the record, so that is done here.
      saveState()
    },
    ...more,
  })
}

/**
 * Asks before a person or thing is removed. The question reads: `who` — `role` `what`, such as "Amy Lee — advisor will be removed …". `note` is a
 * second paragraph, and `act` the word on the button.
 */
export function confirmRemove(
  who: string,
  role: string,
  onConfirm: () => unknown,
  note?: Markup | false,
  what = 'will be removed from this account when you save.',
  title = 'Remove this person?',
  act?: string,
): void {
  const [firstWord = 'Remove'] = /^(Delete|Remove|Clear)\b/.exec(title) ?? []
  askRemove(
    title,
    html`<p><b>${who}</b>${role && ` — ${role}`} ${what}</p>${note && html`<p>${note}</p>`}`,
    act ?? firstWord,
    onConfirm,
  )
}

/** Like `askRemove`, but the person has to type `word` first. */
export const confirmThenTyped = (
  title: string,
  body: Markup,
  run: () => unknown,
  word: 'DELETE' | 'RETIRE' = 'DELETE',
): void => askRemove(title, body, word === 'RETIRE' ? 'Retire' : 'Delete', run, { word, anyCase: true })
