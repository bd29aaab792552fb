// The overlay that people come in by: signing in, asking for a reset link, and the new password that such a link is for.
import { rnSessionGuard, rnSignIn, type Guard } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'
import { pressed } from './pressed.ts'
import { boot } from './start.ts'
import { client, page } from './state.ts'

export let GUARD: Guard

/** A reset link that is no good any more leads back here without a word. */
export const deadLink = location.hash.includes('error_code=otp_expired')

const faces = { main: 'loginCard', reset: 'resetCard', recover: 'recoverCard' }

export function loginFace(which: keyof typeof faces): void {
  for (const [face, id] of Object.entries(faces)) $(id).hidden = face !== which
}

const focusSoon = (id: string) => setTimeout(() => $(id).focus(), 50)

export function recoverFace(): void {
  $('login').style.display = 'flex'
  loginFace('recover')
  tell('rvMsg', '')
  focusSoon('rvPass')
}

/** The address loses its fragment, or a reload would ask for a new password again. */
export async function leaveRecovery(): Promise<void> {
  history.replaceState(history.state, '', location.pathname + location.search)
  page.RECOVERING = false
  loginFace('main')
  await boot()
}

async function signIn(): Promise<void> {
  tell('loginMsg', '')
  const problem = await pressed('signin', null, () =>
    rnSignIn(client, boxOf('email').value.trim(), boxOf('pass').value, page.ME?.id, GUARD.hideLogin, () => void boot()))
  if (problem) tell('loginMsg', problem.message)
}

async function sendLink(): Promise<void> {
  const email = boxOf('rsEmail').value.trim().toLowerCase()
  if (!email.includes('@')) return tell('rsMsg', 'Type the email you sign in with.')
  tell('rsMsg', '')
  const { error } = await pressed('rsSend', 'Sending…', () =>
    client.auth.resetPasswordForEmail(email, { redirectTo: new URL('app.html', location.href).href }))
  if (error) return tell('rsMsg', `Could not send it: ${error.message || 'the server refused'}`)
  tell('rsMsg', 'If that address has a login, an email with a link is on its way. Give it a minute, and check the spam folder.', 'ok')
}

/** What is wrong with a new password typed twice, or null. */
export function passwordProblem(first: string, second: string): string | null {
  if (first.length < 8) return 'Use at least 8 characters.'
  return first === second ? null : 'The two boxes do not match.'
}

async function setPassword(): Promise<void> {
  const password = boxOf('rvPass').value
  const problem = passwordProblem(password, boxOf('rvAgain').value)
  tell('rvMsg', problem ?? '')
  if (problem) return
  const refused = await pressed('rvSet', 'Saving…', async () => {
    const { data: { session } } = await client.auth.getSession()
    if (!session) return 'This link has expired or was already used. Go back to sign in and ask for a new one.'
    const { error } = await client.auth.updateUser({ password })
    boxOf('rvPass').value = boxOf('rvAgain').value = ''
    return error && `Could not set it: ${error.message || 'the server refused'}`
  })
  if (refused) return tell('rvMsg', refused)
  await leaveRecovery()
}

export function wireSignIn(): void {
  for (const [form, work] of [['loginCard', signIn], ['resetCard', sendLink], ['recoverCard', setPassword]] as const) {
    $(form).addEventListener('submit', event => {
      event.preventDefault()
      void work()
    })
  }
  $('forgot').addEventListener('click', () => {
    boxOf('rsEmail').value = boxOf('email').value.trim()
    tell('rsMsg', '')
    loginFace('reset')
    focusSoon('rsEmail')
  })
  $('rsBack').addEventListener('click', () => loginFace('main'))
  $('rvBack').addEventListener('click', () => void leaveRecovery())
  GUARD = rnSessionGuard(client, () => !!page.ME)
}
