// A link by which somebody chooses a new password.
import { rnLeashedFetch, type Client } from '../../data/index.ts'
import { tab } from '../../theme/index.ts'
import { noSignal } from '../figures.ts'

const linkKey = 'rn.resetLink'

/** What a reset link brings waits in this tab. It signs nobody in before they have chosen a password, and a reload asks for one again. */
function takeResetLink(): URLSearchParams | null {
  if (!globalThis.location) return null
  const { hash, pathname, search } = location
  const link = hash.includes('type=recovery') ? hash.slice(1) : tab.read(linkKey)
  if (!link) return null
  if (tab.write(linkKey, link)) history.replaceState(history.state, '', pathname + search)
  return new URLSearchParams(link)
}

const resetLink = takeResetLink()
const tokens = {
  access_token: resetLink?.get('access_token') ?? '',
  refresh_token: resetLink?.get('refresh_token') ?? '',
}

/** The page was opened from a password-reset link, and no password was chosen since. */
export const RN_RECOVERY_LINK = !!resetLink

export const rnLeaveResetLink = (): void => tab.remove(linkKey)

/** Whose login the link is for; nothing where it is good no more. */
export const rnResetOwner = async (client: Client) => (await client.auth.getUser(tokens.access_token)).data.user

/** Sets the password of the login that the link is for, and signs it in. Answers what went wrong, or null. */
export async function rnResetPassword(client: Client, password: string): Promise<string | null> {
  const { url, key } = window.RN_BACKEND
  try {
    const answer = await rnLeashedFetch(`${url}/auth/v1/user`, {
      method: 'PUT',
      headers: { apikey: key, authorization: `Bearer ${tokens.access_token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ password }),
    })
    if ([401, 403].includes(answer.status))
      return 'This link has expired or was already used. Go back to sign in and ask for a new one.'
    const { message, msg } = (await answer.json()) as { message?: string; msg?: string }
    if (!answer.ok) return `Could not set it: ${message ?? msg ?? 'the server refused'}`
  } catch {
    return `Could not set it: ${noSignal}`
  }
  rnLeaveResetLink()
  await client.auth.setSession(tokens)
  return null
}
