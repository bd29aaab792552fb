// A forgotten password: asking for a reset link, and the new password that such a link is for.
import type { Card } from '../card.ts'
import { boxOf, client, onSubmit, pressed, tell, typedIn } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { changed, page } from '../state.ts'
import { passwordProblem } from './password.ts'

/** A reset link that is no good any more leads back here without a word. */
const isLinkDead = location.hash.includes('error_code=otp_expired')

export function sayDeadLink(): void {
  if (isLinkDead) tell('loginMsg', 'This link has expired or was already used. Ask for a new one.')
}

const faces = { main: 'loginCard', reset: 'resetCard', recover: 'recoverCard' }

/** The sign-in card has three faces, of which one shows. */
function turn(face: keyof typeof faces): void {
  for (const [name, id] of Object.entries(faces)) $(id).hidden = name !== face
}

const focusSoon = (id: string) => setTimeout(() => $(id).focus(), 50)

/** Whoever came by a reset link chooses a new password first. */
export function isRecovering(): boolean {
  if (!page.RECOVERING) return false
  $('login').style.display = 'flex'
  turn('recover')
  tell('rvMsg', '')
  focusSoon('rvPass')
  return true
}

/** The address loses its fragment, or a reload would ask for a new password again. */
async function leaveRecovery(): Promise<void> {
  history.replaceState(history.state, '', location.pathname + location.search)
  page.RECOVERING = false
  turn('main')
  await changed('recovered')
}

async function sendLink(): Promise<void> {
  const email = typedIn('rsEmail').toLowerCase()
  if (!email.includes('@')) return tell('rsMsg', 'Type the email you sign in with.')
  tell('rsMsg', '')
  const redirectTo = new URL('app.html', location.href).href
  const { error } = await pressed('rsSend', 'Sending…', () => client.auth.resetPasswordForEmail(email, { redirectTo }))
  if (error) return tell('rsMsg', `Could not send it: ${error.message || 'the server refused'}`)
  const where = 'Give it a minute, and check the spam folder.'
  tell('rsMsg', `If that address has a login, an email with a link is on its way. ${where}`, 'ok')
}

/** Answers what went wrong, or null. */
async function writePassword(password: string): Promise<string | null> {
  const {
    data: { session },
  } = await client.auth.getSession()
  if (!session) return 'This link has expired or was already used. Go back to sign in and ask for a new one.'
  const { error } = await client.auth.updateUser({ password })
  boxOf('rvPass').value = boxOf('rvAgain').value = ''
  return error && `Could not set it: ${error.message || 'the server refused'}`
}

async function setPassword(): Promise<void> {
  const password = boxOf('rvPass').value
  const problem = passwordProblem(password, boxOf('rvAgain').value)
  tell('rvMsg', problem ?? '')
  if (problem) return
  const refused = await pressed('rvSet', 'Saving…', () => writePassword(password))
  if (refused) tell('rvMsg', refused)
  else await leaveRecovery()
}

export const forgottenPassword: Card = {
  wire() {
    onSubmit('resetCard', sendLink)
    onSubmit('recoverCard', setPassword)
    $('forgot').addEventListener('click', () => {
      boxOf('rsEmail').value = typedIn('email')
      tell('rsMsg', '')
      turn('reset')
      focusSoon('rsEmail')
    })
    $('rsBack').addEventListener('click', () => turn('main'))
    $('rvBack').addEventListener('click', () => void leaveRecovery())
  },
}
