// The page's one question before something is taken off: people, contacts, shelf lines, the account itself.
import { closeModal, openModal } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'

const ok = () => $<HTMLButtonElement>('removeOk')

/** The box for a word to type; each opening sets the button anew. */
export function ask(title: string, body: Markup, act: string, run: () => unknown): void {
  $('removeTitle').textContent = title
  draw($('removeBody'), body)
  ok().hidden = ok().disabled = false
  ok().textContent = act
  ok().onclick = () => {
    closeModal('mRemove')
    void run()
  }
  openModal('mRemove', $('removeCancel'))
}

/** For a refusal: there is nothing to do but to leave. */
export const onlyCancel = (): void => void (ok().hidden = true)

/** OK is out of reach until something is typed or chosen. */
export const allowOk = (allowed: boolean): void => void (ok().disabled = !allowed)

export function confirmRemove(
  who: string, role: string, then: () => unknown, note?: Markup | false,
  what = 'will be removed from this account when you save.', title = 'Remove this person?', act?: string,
): void {
  const [first = 'Remove'] = /^(Delete|Remove|Clear)\b/.exec(title) ?? []
  ask(title, html`<p><b>${who}</b>${role && ` — ${role}`} ${what}</p>${note && html`<p>${note}</p>`}`, act ?? first, then)
}

export const wireRemove = (): void => $('removeCancel').addEventListener('click', () => closeModal('mRemove'))
