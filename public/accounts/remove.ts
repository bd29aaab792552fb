// The page's one question before something is taken off: people, contacts, shelf lines, the account itself.
import { closeModal, openModal } from '../session/index.ts'
import { $, draw, html, rnBackLayerLeft, type Markup } from '../theme/index.ts'
import { saveState } from './record/save.ts'

const ok = () => $<HTMLButtonElement>('removeOk')

/** Opens the dialog. Each opening sets its button anew. */
export function ask(title: string, body: Markup, act: string, run: () => unknown): void {
  $('removeTitle').textContent = title
  draw($('removeBody'), body)
  ok().hidden = ok().disabled = false
  ok().textContent = act
  ok().onclick = async () => {
    closeModal('mRemove')
    // What runs may lead away, and the dialog's entry in the history is still being taken back.
    await rnBackLayerLeft()
    await run()
    // The question stands outside of the record, where no press tells of a change.
    saveState()
  }
  // A word that was typed to confirm is nobody's work.
  openModal('mRemove', $('removeCancel'), () => true)
}

/** For a refusal: there is nothing to do but to leave. */
export const onlyCancel = (): void => void (ok().hidden = true)

/** OK is out of reach until something is typed or chosen. */
export const allowOk = (allowed: boolean): void => void (ok().disabled = !allowed)

export function confirmRemove(
  who: string,
  role: string,
  then: () => unknown,
  note?: Markup | false,
  what = 'will be removed from this account when you save.',
  title = 'Remove this person?',
  act?: string,
): void {
  const [first = 'Remove'] = /^(Delete|Remove|Clear)\b/.exec(title) ?? []
  ask(
    title,
    html`<p><b>${who}</b>${role && ` — ${role}`} ${what}</p>${note && html`<p>${note}</p>`}`,
    act ?? first,
    then,
  )
}

/** The same with a word to type. */
export function confirmThenTyped(
  title: string,
  body: Markup,
  run: () => unknown,
  word: 'DELETE' | 'RETIRE' = 'DELETE',
): void {
  const act = word === 'RETIRE' ? 'Retire' : 'Delete'
  ask(
    title,
    html`${body}<p><label>Type <b>${word}</b> to confirm.
    <input id="removeWord" autocomplete="off" autocapitalize="characters" spellcheck="false"></label></p>`,
    act,
    run,
  )
  allowOk(false)
  const box = $<HTMLInputElement>('removeWord')
  box.addEventListener('input', () => allowOk(box.value.trim().toUpperCase() === word))
  box.focus()
}

export const wireRemove = (): void => $('removeCancel').addEventListener('click', () => closeModal('mRemove'))
