// Everybody's own password.
import { $ } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'
import { pressed } from './pressed.ts'
import { passwordProblem } from './sign-in.ts'
import { client } from './state.ts'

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

export function wireOwnLogin(): void {
  $('ownForm').addEventListener('submit', event => {
    event.preventDefault()
    void changePassword()
  })
}
