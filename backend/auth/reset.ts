// The reset link: mailed, good once and for an hour, and leading back to the application only.
import { createHash, randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Answer } from '../http.ts'
import type { AuthOptions } from './index.ts'
import { openSession } from './sessions.ts'
import type { User } from './users.ts'

const mark = (token: string) => createHash('sha256').update(token).digest('hex')

/** A link that lets its holder choose the login's password. */
export async function resetLink(
  { pool, url, returnTo }: Omit<AuthOptions, 'keys' | 'mailDir'>,
  userId: string,
  back: string | null,
): Promise<string> {
  const token = randomBytes(32).toString('base64url')
  await pool.query(`delete from auth.one_time_tokens where created_at < now() - interval '1 hour'`)
  await pool.query(
    `insert into auth.one_time_tokens (token_hash, user_id, token_type) values ($1, $2, 'recovery_token')`,
    [mark(token), userId],
  )
  const query = new URLSearchParams({ token, type: 'recovery', redirect_to: returnAddress(back, returnTo, url) })
  return `${url}/auth/v1/verify?${query}`
}

export async function mailResetLink(options: AuthOptions, user: User, back: string | null): Promise<void> {
  await layDown(
    options.mailDir,
    `To: ${user.email}
Subject: Choose a new Fieldhand password

Somebody asked for a new password for this login. Open this link to choose it; it works once and for an hour:

${await resetLink(options, user.id, back)}

If that was not you, leave it: your password stays as it is.
`,
  )
}

/** The link itself: back to the application with a session, or with the reason why there is none. */
export async function openResetLink(
  { pool, keys, url, returnTo }: AuthOptions,
  query: URLSearchParams,
): Promise<Answer> {
  const {
    rows: [link],
  } = await pool.query<{ user_id: string }>(
    `
    delete from auth.one_time_tokens
    where token_hash = $1 and token_type = 'recovery_token' and created_at > now() - interval '1 hour'
    returning user_id`,
    [mark(query.get('token') ?? '')],
  )
  const session = link && (await openSession(pool, keys, link.user_id))
  const said: Record<string, string> = session
    ? {
        access_token: session.access_token,
        refresh_token: session.refresh_token,
        expires_in: String(session.expires_in),
        expires_at: String(session.expires_at),
        token_type: session.token_type,
        type: 'recovery',
      }
    : {
        error: 'access_denied',
        error_code: 'otp_expired',
        error_description: 'This link has been used or has run out. Ask for a new one.',
      }
  const address = new URL(returnAddress(query.get('redirect_to'), returnTo, url))
  address.hash = new URLSearchParams(said).toString()
  return { status: 303, headers: { location: address.href, 'cache-control': 'no-store' } }
}

/** A session is handed over there: only pages on this machine and those that the settings name may have it. */
function returnAddress(asked: string | null, allowed: string[], otherwise: string): string {
  const address = asked !== null && URL.canParse(asked) ? new URL(asked) : null
  const fits =
    address &&
    /^https?:$/.test(address.protocol) &&
    (isLoopback(address.hostname) || allowed.some(entry => covers(new URL(entry), address)))
  return fits ? address.href : (allowed[0] ?? otherwise)
}

const isLoopback = (host: string) => /^(localhost|.+\.localhost|127\.\d+\.\d+\.\d+|\[::1\])$/.test(host)

/** An entry that ends in a slash stands for everything below it. */
const covers = (entry: URL, address: URL) =>
  entry.origin === address.origin &&
  (entry.pathname === address.pathname || (entry.pathname.endsWith('/') && address.pathname.startsWith(entry.pathname)))

/** Each mail is a file that only its owner reads: the link in it opens the login. */
async function layDown(dir: string | undefined, text: string): Promise<void> {
  if (!dir) return console.warn('A mail was not written: no folder for mails is set.')
  await mkdir(dir, { recursive: true, mode: 0o700 })
  const file = join(dir, `${new Date().toISOString().replaceAll(':', '-')}-${randomBytes(3).toString('hex')}.txt`)
  await writeFile(file, text, { mode: 0o600, flag: 'wx' })
  console.log(`A mail was written: ${file}`)
}
