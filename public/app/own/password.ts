// The form in which people change their own password.
import type { HomeCard } from '../card.ts'
import { boxOf, changePassword, onSubmit, ownPasswordProblem, tell, withButtonOff } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'

async function change(): Promise<void> {
  const password = boxOf('ownPass').value
  const problem = ownPasswordProblem(password, boxOf('ownAgain').value)
  tell('ownMsg', problem ?? '')
  if (problem) return
  const refused = await withButtonOff('ownChange', 'Changing…', () => changePassword(password))
  boxOf('ownPass').value = boxOf('ownAgain').value = ''
  if (refused) tell('ownMsg', refused)
  else tell('ownMsg', 'Password changed. Use the new one the next time you sign in.', 'ok')
}

export const ownPassword: HomeCard = {
  wire() {
    onSubmit('ownForm', change)
    whenChanged(['arrival'], () => {
      $('ownEmail').textContent = page.ME?.email ?? ''
    })
  },
}
