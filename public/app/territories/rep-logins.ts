// The logins of a territory's reps, made and handed over in its dialog.
import { boxOf, enterPresses, tell, typedIn, withDialogOff } from '../../page/index.ts'
import {
  askPasswordNoted,
  hasUnsavedInput,
  issuedPasswordProblem,
  markClean,
  suggestPw,
  wireCopy,
} from '../../session/index.ts'
import { $, html, rnConfirm } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { noteLeft, sayStillOwed } from '../people/expenses-left.ts'
import { askAdmin, beforeDeleting, doReset } from '../people/logins.ts'
import { nameOf } from '../people/places.ts'
import { isMyTerritory } from '../people/reach.ts'
import { page, whenChanged, type Person } from '../state.ts'
import { ask } from './ask.ts'

/** What shows below the list of reps: the button for a new login, its form, or the password to hand over. */
type Panel = 'nuShow' | 'nuForm' | 'nuResult'

/** Shows one of three parts below the list of reps: the button for a new login, its form, or the password to hand over. */
export function showPanel(shown: Panel): void {
  for (const id of ['nuForm', 'nuResult']) $(id).hidden = id !== shown
  offerLogin()
}

/** Shows the button for a new login to people who may create logins for reps, on territories that they run or oversee. */
function offerLogin(): void {
  const mayIssue =
    page.GRANTABLE.some(({ role }) => role === 'fieldhand') && !!page.EDITING && isMyTerritory(page.EDITING.id)
  $('nuShow').hidden = !mayIssue || !$('nuForm').hidden || !$('nuResult').hidden
}

function showTempPassword(who: string, password: string, note = ''): void {
  $('nuWho').textContent = who
  $('nuPwOut').textContent = password
  $('nuCopy').dataset.copy = password
  $('nuNote').textContent = note
  showPanel('nuResult')
  $('nuResult').scrollIntoView({ block: 'nearest' })
}

/**
 * Called before the territory is saved, because its dialog closes then. Asks first if a new login was typed and not created, or if a new password
 * still shows. Answers whether to go on.
 */
export async function mayLeaveLogin(): Promise<boolean> {
  if (!$('nuResult').hidden) return askPasswordNoted()
  if (!hasUnsavedInput('nuForm')) return true
  const who = typedIn('nuName') || typedIn('nuEmail') || 'a new rep'
  const question = `Save without the new login?\n\nYou typed one for ${who}, but did not press “Create login”.`
  return rnConfirm(question, { ok: 'Save without it', cancel: 'Back to the login', isCostly: true })
}

async function createLogin(): Promise<void> {
  if (!page.EDITING) return
  const [name, email, password] = [typedIn('nuName'), typedIn('nuEmail'), typedIn('nuPw')]
  if (!email.includes('@')) return tell('nuMsg', 'A valid email is needed — it is the username.')
  const problem = issuedPasswordProblem(password)
  if (problem) return tell('nuMsg', problem)
  tell('nuMsg', 'Creating…', 'busy')
  const { id: territory_id } = page.EDITING
  // Whether the new login is among the people that were read last.
  const isOnFile = () =>
    page.PROFS.some(
      person => person.email.toLowerCase() === email.toLowerCase() && person.territory_id === territory_id,
    )
  const existedBefore = isOnFile()
  const newLogin = { role: 'fieldhand', email, name: name || null, territory_id, ...(password && { password }) }
  const answer = await withDialogOff('mEdit', () => askAdmin({ action: 'create', ...newLogin }))
  tell('nuMsg', answer.error ?? '')
  if (!answer.error) showTempPassword(name || email, answer.tempPassword!)
  // The logins are read again even after an error: the new one may have been made, and only the answer been lost.
  await loadTerritories()
  if (answer.error && !existedBefore && isOnFile()) {
    const next = 'Press Reset beside the name for another one.'
    markClean('nuForm')
    tell('nuMsg', `Created, but its password was lost on the way. ${next}`, 'ok')
  }
}

const handoverWords =
  'Their current one stops working immediately, and nothing is emailed — you hand the new one over. ' +
  'Their devices ask for it within an hour, and need signal then. Lost a device? Delete the login instead.'
const overriddenWords =
  'The login service generated its own password instead of the one you typed. ' +
  'The one shown above is the one that works.'

async function resetLogin(person: Person): Promise<void> {
  const answer = await ask({
    title: 'Reset password?',
    text: html`<p>A new temporary password will be issued for <b>${nameOf(person)}</b>. ${handoverWords}</p>
      <label class="f">New password — keep the suggestion or type your own
        <input id="cfPw" class="mono" value="${suggestPw()}"
          autocomplete="off" autocapitalize="none" spellcheck="false"></label>
      <p id="cfMsg" class="msg" role="status"></p>`,
    act: 'Reset',
    doing: 'Resetting…',
    ready() {
      const problem = issuedPasswordProblem(typedIn('cfPw'))
      tell('cfMsg', problem ?? '')
      return problem === null
    },
    run: () => doReset(person.id, typedIn('cfPw')),
  })
  if (!answer) return
  tell('editMsg', answer.error ?? '')
  if (!answer.error) showTempPassword(nameOf(person), answer.tempPassword!, answer.overrode ? overriddenWords : '')
}

async function deleteLogin(person: Person): Promise<void> {
  const staysWords = 'Anything they have already recorded stays. This cannot be undone.'
  const answer = await ask({
    title: 'Delete this login?',
    text: html`<p><b>${nameOf(person)}</b> will no longer be able to sign in. ${staysWords}</p><p>${beforeDeleting}</p>`,
    doing: 'Deleting…',
    run: () => askAdmin({ action: 'delete', userId: person.id }),
  })
  if (!answer) return
  tell('editMsg', answer.error ?? '')
  await loadTerritories()
  // If the login is gone in spite of an error, only the answer was lost. Then the message about the error is cleared.
  if (answer.error && page.PROFS.some(({ id }) => id === person.id)) return
  tell('editMsg', '')
  noteLeft(person)
  await sayStillOwed()
}

export const repLogins: HomeCard = {
  wire() {
    whenChanged(['roles'], offerLogin)
    $('editReps').addEventListener('click', event => {
      const { reset, delete: gone } = (event.target as Element).closest('button')?.dataset ?? {}
      const person = page.PROFS.find(({ id }) => id === (reset ?? gone))
      if (person) void (reset ? resetLogin(person) : deleteLogin(person))
    })
    $('nuShow').addEventListener('click', () => {
      for (const id of ['nuName', 'nuEmail', 'nuPw']) boxOf(id).value = ''
      markClean('nuForm')
      tell('nuMsg', '')
      showPanel('nuForm')
      $('nuForm').scrollIntoView({ block: 'nearest' })
      $('nuName').focus()
    })
    for (const id of ['nuCancel', 'nuDone']) $(id).addEventListener('click', () => showPanel('nuShow'))
    $('nuCreate').addEventListener('click', () => void createLogin())
    enterPresses('nuPw', 'nuCreate')
    wireCopy($('nuResult'))
  },
}
