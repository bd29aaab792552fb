// A forgotten password: asking for a reset link, and the new password that such a link is for.
import type { User } from '@supabase/supabase-js'
import type { HomeCard } from '../card.ts'
import { boxOf, client, onSubmit, ownPasswordProblem, tell, typedIn, withButtonOff } from '../../page/index.ts'
import { rnLeaveResetLink, rnResetPassword } from '../../session/index.ts'
import { $, rnConfirm } from '../../theme/index.ts'
import { changed, page } from '../state.ts'

/** The ids of the three cards, one of which shows until somebody is signed in. */
const cardIds = { main: 'loginCard', reset: 'resetCard', recover: 'recoverCard' }

/** Shows one of three cards: signing in, asking for a reset link, or choosing a new password. */
function showCard(shown: keyof typeof cardIds): void {
  for (const [name, id] of Object.entries(cardIds)) $(id).hidden = name !== shown
}

/** Whether the page was opened by a reset link. If so, the card for a new password is shown in place of the page. */
export function barForReset(): boolean {
  if (!page.RECOVERING) return false
  $('login').style.display = 'flex'
  showCard('recover')
  tell('rvMsg', '')
  $('rvPass').focus()
  return true
}

/** Opens the page as usual, after the new password was saved or the person has gone back. */
async function leaveRecovery(): Promise<void> {
  rnLeaveResetLink()
  history.replaceState(history.state, '', location.pathname + location.search)
  page.RECOVERING = false
  showCard('main')
  await changed('recovered')
}

async function sendLink(): Promise<void> {
  const email = typedIn('rsEmail').toLowerCase()
  if (!email.includes('@')) return tell('rsMsg', 'Type the email you sign in with.')
  tell('rsMsg', '')
  const redirectTo = new URL('app.html', location.href).href
  const { error } = await withButtonOff('rsSend', 'Sending…', () =>
    client.auth.resetPasswordForEmail(email, { redirectTo }),
  )
  if (error) return tell('rsMsg', `Could not send it: ${error.message || 'the server refused'}`)
  const next = window.RN_BACKEND.keepsMails
    ? 'a reset link is ready. Ask the person who runs Fieldhand at your company to send it to you.'
    : 'an email with a link is on its way. Give it a minute, and check the spam folder.'
  tell('rsMsg', `If that address has a login, ${next}`, 'ok')
}

/** Asks before the owner of a reset link is signed in on a device where somebody else is. */
async function mayTakeOver(owner: User): Promise<boolean> {
  const { session } = (await client.auth.getSession()).data
  if (!session || owner.id === session.user.id) return true
  return rnConfirm(
    `Sign in as ${owner.email} on this device?\n\n${session.user.email} is signed in here now, and will be signed out.`,
    { ok: 'Set password and sign in', cancel: 'Leave it', isCostly: true },
  )
}

/** Answers why the new password was not saved, or null. */
async function writePassword(password: string): Promise<string | null> {
  const refused = await rnResetPassword(client, password, mayTakeOver)
  boxOf('rvPass').value = boxOf('rvAgain').value = ''
  return refused
}

async function setPassword(): Promise<void> {
  const password = boxOf('rvPass').value
  const problem = ownPasswordProblem(password, boxOf('rvAgain').value)
  tell('rvMsg', problem ?? '')
  if (problem) return
  const refused = await withButtonOff('rvSet', 'Saving…', () => writePassword(password))
  if (refused === null) await leaveRecovery()
  else tell('rvMsg', refused)
}

export const forgottenPassword: HomeCard = {
  wire() {
    onSubmit('resetCard', sendLink)
    onSubmit('recoverCard', setPassword)
    $('forgot').addEventListener('click', () => {
      boxOf('rsEmail').value = typedIn('email')
      tell('rsMsg', '')
      showCard('reset')
      $('rsEmail').focus()
    })
    // “Forgot your password?” on another page's sign-in card leads here.
    if (location.hash === '#forgot') showCard('reset')
    $('rsBack').addEventListener('click', () => showCard('main'))
    $('rvBack').addEventListener('click', () => void leaveRecovery())
  },
}
