// The page's sign-in card, and the way out.
import { rnSessionGuard, rnSignIn, rnSignOut, type Guard } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { client, page } from './state.ts'

export function wireSignIn(boot: () => void): Guard {
  const guard = rnSessionGuard(client, () => !!page.ME)
  const button = $<HTMLButtonElement>('signin')
  const box = (id: string) => $<HTMLInputElement>(id)
  $('login').querySelector('.sub')!.textContent = 'Catalog · by Marrick Enterprises'
  button.addEventListener('click', async () => {
    button.disabled = true
    $('loginMsg').textContent = ''
    const problem = await rnSignIn(client, box('email').value.trim(), box('pass').value, page.ME?.id, guard.hideLogin, boot)
    button.disabled = false
    $('loginMsg').className = 'msg'
    $('loginMsg').textContent = problem?.message ?? ''
  })
  box('pass').addEventListener('keydown', event => { if (event.key === 'Enter') button.click() })
  $('signout').addEventListener('click', () => void rnSignOut(client))
  return guard
}
