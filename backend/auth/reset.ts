// The mailed link for choosing a new password. It is good once and for an hour, and leads to the application only. A preview, as messengers make it,
// doesn't use it up.
import { createHash, randomBytes } from 'node:crypto'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AuthOptions } from './index.ts'
import { openSession, type Session } from './sessions.ts'
import type { User } from './users.ts'

/** Only this hash of a link's token is stored. So nobody can use the links by reading the database. */
const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

/** A link that lets its holder choose the login's password. `back`: where the link is to lead, if that address is allowed. */
export async function resetLink(
  { pool, url, returnTo }: Omit<AuthOptions, 'keys' | 'mailDir'>,
  userId: string,
  back: string | null,
): Promise<string> {
  const token = randomBytes(32).toString('base64url')
  await pool.query(`delete from auth.one_time_tokens where created_at < now() - interval '1 hour'`)
  await pool.query(
    `insert into auth.one_time_tokens (token_hash, user_id, token_type) values ($1, $2, 'recovery_token')`,
    [hashOf(token), userId],
  )
  return `${returnAddress(back, returnTo, url)}#${new URLSearchParams({ type: 'recovery', token_hash: token })}`
}

/** Writes a mail with a reset link to a file. This backend sends no mails by itself. */
export async function mailResetLink(options: AuthOptions, user: User, back: string | null): Promise<void> {
  await writeMail(
    options.mailDir,
    `To: ${user.email}
Subject: Choose a new Fieldhand password

Somebody asked for a new password for this login. Open this link to choose it; it works once and for an hour:

${await resetLink(options, user.id, back)}

If that was not you, leave it: your password stays as it is.
`,
  )
}

/** Exchanges a reset link for a session. Null if the link was used before, or is more than an hour old. */
export async function spendResetLink({ pool, keys }: AuthOptions, token: string): Promise<Session | null> {
  const {
    rows: [link],
  } = await pool.query<{ user_id: string }>(
    `
    delete from auth.one_time_tokens
    where token_hash = $1 and token_type = 'recovery_token' and created_at > now() - interval '1 hour'
    returning user_id`,
    [hashOf(token)],
  )
  return link ? openSession(pool, keys, link.user_id) : null
}

/** The address to which a mailed link leads. That has to be the application's, because anybody who gets the link can choose the password. */
function returnAddress(asked: string | null, allowed: string[], otherwise: string): string {
  /** The address that was asked for; null if it can't be read. */
  const address = asked !== null && URL.canParse(asked) ? new URL(asked) : null
  const fits = address && allowed.some(entry => covers(new URL(entry), address))
  return fits ? address.href : (allowed[0] ?? otherwise)
}

/** Whether an allowed address (`entry`) covers `address`. If `entry` ends in a slash, it stands for everything below it. */
const covers = (entry: URL, address: URL) =>
  entry.origin === address.origin &&
  (entry.pathname === address.pathname || (entry.pathname.endsWith('/') && address.pathname.startsWith(entry.pathname)))

const dayMs = 24 * 3600_000

/** Deletes mails that are older than a day: their links have run out. */
async function deleteOldMails(dir: string): Promise<void> {
  for (const name of await readdir(dir)) {
    const file = join(dir, name)
    if (name.endsWith('.txt') && Date.now() - (await stat(file)).mtimeMs > dayMs) await rm(file, { force: true })
  }
}

/** Writes a mail to a file that only its owner can read, because the link in it opens the login. */
async function writeMail(dir: string | undefined, text: string): Promise<void> {
  if (!dir) return console.warn('A mail was not written: no folder for mails is set.')
  await mkdir(dir, { recursive: true, mode: 0o700 })
  // This fails if another request deletes the same files at the same time. The mail is written all the same.
  await deleteOldMails(dir).catch(() => {})
  const file = join(dir, `${new Date().toISOString().replaceAll(':', '-')}-${randomBytes(3).toString('hex')}.txt`)
  await writeFile(file, text, { mode: 0o600, flag: 'wx' })
  console.log(`A mail was written: ${file}`)
}
