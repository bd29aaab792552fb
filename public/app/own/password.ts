// Everybody's own password.
import type { Card } from '../card.ts'
import { boxOf, client, onSubmit, pressed, tell } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'

/** What is wrong with a new password typed twice, or null. */
export function passwordProblem(first: string, second: string): string | null {
  if (first.length < 8) return 'Use at least 8 characters.'
  return first === second ? null : 'The two boxes do not match.'
}

async function changePassword(): Promise<void> {
  const password = boxOf('ownPass').value
  const problem = passwordProblem(password, boxOf('ownAgain').value)
  tell('ownMsg', problem ?? '')
  if (problem) return
  const { error } = await pressed('ownChange', 'Changing…', () => client.auth.updateUser({ password }))
  boxOf('ownPass').value = boxOf('ownAgain').value = ''
  if (error) tell('ownMsg', `Could not change it: ${error.message || 'the server refused'}`)
  else tell('ownMsg', 'Password changed. Use the new one the next time you sign in.', 'ok')
}

export const ownPassword: Card = {
  wire() {
    onSubmit('ownForm', changePassword)
    whenChanged(['arrival'], () => {
      $('ownEmail').textContent = page.ME?.email ?? ''
    })
  },
}
