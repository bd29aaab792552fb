// The dialog to change one's own password. A press on one's name in the header opens it, because not everybody has a Home page with settings.
import { openDialog, rnEyes } from '../session/index.ts'
import { $, html, rnSay } from '../theme/index.ts'
import { client } from './client.ts'

/** What is wrong with a new password that somebody has typed twice for their own login, or null. */
export function ownPasswordProblem(first: string, second: string): string | null {
  if (first.length < 8) return 'Use at least 8 characters.'
  return first === second ? null : 'The two boxes do not match.'
}

/** Changes the password of the person who is signed in. Answers why that failed, or null. */
export async function changePassword(password: string): Promise<string | null> {
  const { error } = await client.auth.updateUser({ password })
  return error && `Could not change it: ${error.message || 'the server refused'}`
}

function openOwnLogin(): void {
  const { panel, part, say, whileSaving, close } = openDialog('mOwnLogin', {
    title: 'Your login',
    content: html`<p>Signed in as <b>${$('who').querySelector('b')?.textContent}</b>. Your other devices ask for the new
        password within an hour, and need signal then. Nothing is emailed.</p>
      <label class="f">New password <input name="first" type="password" autocomplete="new-password" placeholder="at least 8 characters"></label>
      <label class="f">Again <input name="again" type="password" autocomplete="new-password" placeholder="the same, to be sure"></label>`,
    buttons: html`<button type="button" name="cancel" class="btn">Close</button>
      <button type="button" name="change" class="btn go">Change password</button>`,
    result: null,
  })
  rnEyes(panel)
  const [firstBox, againBox] = [part('first'), part('again')]
  const change = async () => {
    const problem = ownPasswordProblem(firstBox.value, againBox.value)
    say(problem ?? '')
    if (problem) return
    const refused = await whileSaving(() => changePassword(firstBox.value))
    firstBox.value = againBox.value = ''
    if (refused) return say(refused)
    close()
    void rnSay('Password changed', 'Use the new one the next time you sign in.')
  }
  part('change').addEventListener('click', () => void change())
  againBox.addEventListener('keydown', ({ key }) => key === 'Enter' && void change())
}

export const wireOwnLogin = (): void => $('who').addEventListener('click', openOwnLogin)
