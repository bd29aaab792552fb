// A link by which somebody chooses a new password. Messengers open links for a preview, so opening it doesn't use it up: only saving a password does.
import type { Session, User } from '@supabase/supabase-js'
import { rnLeashedFetch, type Client } from '../../data/index.ts'
import { tab } from '../../theme/index.ts'
import { noSignal } from '../figures.ts'

/** Under this key the tab keeps the link until a password is chosen. */
const linkKey = 'rn.resetLink'

/** Moves a reset link from the address into the tab's storage, where a reload finds it. It signs nobody in before a new password is saved. */
function takeResetLink(): URLSearchParams | null {
  if (!globalThis.location) return null
  const { hash, pathname, search } = location
  const link = hash.includes('type=recovery') ? hash.slice(1) : tab.read(linkKey)
  if (!link) return null
  if (tab.write(linkKey, link)) history.replaceState(history.state, '', pathname + search)
  return new URLSearchParams(link)
}

/** What the reset link contains; null if the page wasn't opened from one. */
const link = takeResetLink()

/** Whether the page was opened from a password-reset link, and no password has been chosen since. */
export const RN_RECOVERY_LINK = !!link

/** Forgets the reset link, so that a reload doesn't ask for a new password again. */
export const rnLeaveResetLink = (): void => tab.remove(linkKey)

/** The sign-in service's words for an error. They are in one of these fields. */
interface ServiceMessage {
  message?: string
  msg?: string
}

/** Sends a request to the sign-in service. Answers what the service answered, or a sentence that says why the request failed. */
async function askSignInService<Answer>(
  method: string,
  path: string,
  body?: Record<string, unknown>,
): Promise<Answer | string> {
  const { url, key } = window.RN_BACKEND
  const headers = new Headers({ apikey: key, 'content-type': 'application/json' })
  if (link!.has('access_token')) headers.set('authorization', `Bearer ${link!.get('access_token')}`)
  try {
    const answer = await rnLeashedFetch(`${url}/auth/v1/${path}`, { method, headers, body: JSON.stringify(body) })
    if ([401, 403].includes(answer.status))
      return 'This link has expired or was already used. Go back to sign in and ask for a new one.'
    const said = (await answer.json()) as Answer & ServiceMessage
    return answer.ok ? said : `Could not set it: ${said.message ?? said.msg ?? 'the server refused'}`
  } catch {
    return `Could not set it: ${noSignal}`
  }
}

/**
 * Exchanges the reset link for a session, and keeps the session's tokens in place of the link. The link works only once, but somebody whose new
 * password is refused must be able to try another. Answers what went wrong, or null.
 */
async function redeemLink(): Promise<string | null> {
  if (link!.has('access_token')) return null
  const session = await askSignInService<Session>('POST', 'verify', {
    type: 'recovery',
    token_hash: link!.get('token_hash'),
  })
  if (typeof session === 'string') return session
  for (const name of ['access_token', 'refresh_token'] as const) link!.set(name, session[name])
  tab.write(linkKey, link!.toString())
  return null
}

/**
 * Sets the password of the login that the link is for, and signs it in. `may` is asked first, with the owner of that login. Answers what went wrong,
 * '' when `may` refused, or null.
 */
export async function rnResetPassword(
  client: Client,
  password: string,
  may: (owner: User) => Promise<boolean>,
): Promise<string | null> {
  /** Why the link can't be used, or null. */
  const spent = await redeemLink()
  if (spent) return spent
  const owner = await askSignInService<User>('GET', 'user')
  if (typeof owner === 'string') return owner
  if (!(await may(owner))) return ''
  const changed = await askSignInService<User>('PUT', 'user', { password })
  if (typeof changed === 'string') return changed
  rnLeaveResetLink()
  await client.auth.setSession({
    access_token: link!.get('access_token')!,
    refresh_token: link!.get('refresh_token')!,
  })
  return null
}
