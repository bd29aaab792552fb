// Sessions: an access token is good for an hour. A refresh token is good for one exchange, which brings the next pair of tokens.
import type pg from 'pg'
import { transaction } from '../engine.ts'
import type { Keys } from '../keys.ts'
import { readRefreshToken, refreshToken, signToken } from './tokens.ts'
import { userForClient, type User } from './users.ts'

/** For how many seconds an access token is good. */
const tokenLife = 3600

/** The session as the client gets it, and keeps it on the device. `count`: how often it was renewed before. */
function sessionOf(user: User, id: string, count: number, { signing }: Keys) {
  const nowInSeconds = Math.floor(Date.now() / 1000)
  return {
    access_token: signToken(
      {
        sub: user.id,
        role: 'authenticated',
        aud: 'authenticated',
        email: user.email,
        session_id: id,
        iat: nowInSeconds,
        exp: nowInSeconds + tokenLife,
        app_metadata: user.raw_app_meta_data,
        user_metadata: user.raw_user_meta_data,
      },
      signing,
    ),
    token_type: 'bearer',
    expires_in: tokenLife,
    expires_at: nowInSeconds + tokenLife,
    refresh_token: refreshToken(id, count, signing),
    user: userForClient(user),
  }
}

export type Session = ReturnType<typeof sessionOf>

/** Opens a session; null when the login is gone. Sessions that no device has renewed for half a year are deleted. */
export async function openSession(pool: pg.Pool, keys: Keys, userId: string): Promise<Session | null> {
  const {
    rows: [user],
  } = await pool.query<User & { session: string }>(
    `
    with
      over as (delete from auth.sessions where renewed_at < now() - interval '180 days'),
      seen as (update auth.users set last_sign_in_at = now() where id = $1 returning *),
      opened as (insert into auth.sessions (user_id) select id from seen returning id)
    select seen.*, opened.id as session from seen, opened`,
    [userId],
  )
  return user ? sessionOf(user, user.session, 0, keys) : null
}

/**
 * Exchanges a refresh token for the session's next tokens. If the same refresh token comes again before its successor was used, it brings that
 * successor once more: an answer was lost in a basement, or two tabs asked at once. If it comes after that, somebody has probably copied it, and the
 * session ends.
 */
export async function renewSession(pool: pg.Pool, keys: Keys, token: string): Promise<Session | 'unknown' | 'used'> {
  /** What the token says: its session, and how often that was renewed before. */
  const given = readRefreshToken(token, keys.signing)
  if (!given) return 'unknown'
  return transaction(pool, async client => {
    /** The session's login. `count`: how often the session was renewed. */
    const {
      rows: [user],
    } = await client.query<User & { count: number }>(
      `
      select u.*, s.refresh_token_counter as count
      from auth.sessions s join auth.users u on u.id = s.user_id
      where s.id = $1 and s.renewed_at > now() - interval '180 days' for update of s`,
      [given.session],
    )
    if (!user) return 'unknown'
    const nextCount = given.count + 1
    if (user.count === given.count) {
      await client.query('update auth.sessions set refresh_token_counter = $2, renewed_at = now() where id = $1', [
        given.session,
        nextCount,
      ])
    } else if (user.count !== nextCount) {
      await client.query('delete from auth.sessions where id = $1', [given.session])
      return 'used'
    }
    return sessionOf(user, given.session, nextCount, keys)
  })
}

/** Ends sessions of a login. `scope` says which: only `session` (`local`), all others (`others`), or every one. */
export async function endSessions(pool: pg.Pool, userId: string, session: string | null, scope: string): Promise<void> {
  await pool.query(
    `
    delete from auth.sessions
    where user_id = $1 and case $3 when 'local' then id = $2 when 'others' then id is distinct from $2 else true end`,
    [userId, session, scope],
  )
}
