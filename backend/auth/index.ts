// Answers requests under `/auth/v1`: for signing in, sessions and logins.
import { setTimeout as wait } from 'node:timers/promises'
import type pg from 'pg'
import { borrow, longestSilence } from '../engine.ts'
import { json, type Answer, type Call } from '../http.ts'
import type { Keys } from '../keys.ts'
import { administerLogins } from './admin.ts'
import { knownDevice, markDevice } from './devices.ts'
import { counter } from './limits.ts'
import { isCrowded, isPassword } from './passwords.ts'
import { passwordRefusal, refuse } from './refusals.ts'
import { mailResetLink, spendResetLink } from './reset.ts'
import { endSessions, openSession, renewSession, type Session } from './sessions.ts'
import { callerOf, type Claims } from './tokens.ts'
import { changeUser, readEmail, userByEmail, userForClient, type User } from './users.ts'

export interface AuthOptions {
  pool: pg.Pool
  keys: Keys
  /** Where this server is reached. Mailed links lead here if `returnTo` is empty. */
  url: string
  /** The folder to which mails are written; undefined if none is set. */
  mailDir: string | undefined
  /** Addresses that a mailed link may lead to. If none of them is asked for, the link leads to the first one. */
  returnTo: string[]
}

interface Request {
  query: URLSearchParams
  body: Record<string, unknown>
  /** Who asks, by the token or key of the request; null without a valid one. */
  caller: Claims | null
  /** The network address that the request came from. */
  from: string
  /** Whether the sender has closed the connection, so that nobody would get the answer. */
  isLeft?: (() => boolean) | undefined
}

const tenMinutes = 10 * 60_000

export function authService(options: AuthOptions): (call: Call) => Promise<Answer> {
  const { pool, keys } = options
  /**
   * How many wrong passwords came within ten minutes: by mail address, by the sender's network address, and by both together. Those from a device
   * that the login has used before are counted only by that device and the mail address together.
   */
  const wrongTries = counter(tenMinutes)
  /** How many reset mails were asked for within ten minutes: by mail address, and by sender. */
  const resetMails = counter(tenMinutes)

  const sessionAnswer = (session: Session, device: unknown) =>
    json(200, { ...session, device: markDevice(device, session.user, keys.signing) })

  async function signIn({ body: { email: typed, password, device }, from, isLeft }: Request): Promise<Answer> {
    if (typeof typed !== 'string' || typeof password !== 'string')
      return refuse(400, 'validation_failed', 'Signing in takes an email and a password.')
    const wrongLogin = refuse(400, 'invalid_credentials', 'Invalid login credentials')
    const email = readEmail(typed)
    if (!email) return wrongLogin
    const user = await userByEmail(pool, email)
    /** The id of the device if this login has signed in there before; else null. */
    const deviceId = knownDevice(device, user, keys.signing)
    // Many people may share the sender's network address (`from`). After many wrong passwords it isn't locked out, but has fewer tries for each
    // login.
    const senderAndLogin = `${deviceId ?? from} ${email}`
    const maxTries = deviceId || wrongTries.count(from) < 100 ? 10 : 3
    if (wrongTries.count(senderAndLogin) >= maxTries || (!deviceId && wrongTries.count(email) >= 100))
      return tooManyAnswer('over_request_rate_limit')
    if (isCrowded(from)) return crowdedAnswer
    // The try is counted before its password is checked, or a burst of guesses would slip through. A right password takes the try off the count
    // again.
    const countedKeys = deviceId ? [senderAndLogin] : [senderAndLogin, email, from]
    const addToCounts = (by: number) => countedKeys.forEach(key => wrongTries.add(key, by))
    addToCounts(1)
    const isRight = await isPassword(password, user?.encrypted_password, { who: from, isLeft }).catch(
      (error: unknown) => {
        addToCounts(-1)
        throw error
      },
    )
    if (!isRight || !user) return wrongLogin
    addToCounts(-1)
    if (!user.email_confirmed_at) return refuse(400, 'email_not_confirmed', 'Email not confirmed')
    const session = await openSession(pool, keys, user.id)
    return session ? sessionAnswer(session, device) : wrongLogin
  }

  async function refresh({ body: { refresh_token: token, device } }: Request): Promise<Answer> {
    if (typeof token !== 'string') return refuse(400, 'validation_failed', 'A refresh takes the refresh token.')
    const session = await renewSession(pool, keys, token)
    if (session === 'unknown')
      return refuse(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
    if (session === 'used') return refuse(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used')
    return sessionAnswer(session, device)
  }

  /** Mails a link with which somebody who has forgotten the password chooses a new one. */
  async function recover({ query, body, from }: Request): Promise<Answer> {
    const email = readEmail(body.email)
    if (!email) return refuse(400, 'validation_failed', 'Unable to validate email address: invalid format')
    // Many people may share the sender's network address (`from`). After many mails it isn't shut out, but gets fewer for each login.
    if (resetMails.count(email) >= (resetMails.count(from) < 50 ? 5 : 1))
      return tooManyAnswer('over_email_send_rate_limit')
    resetMails.add(email)
    resetMails.add(from)
    const user = await userByEmail(pool, email)
    // Neither the answer nor the time that it takes tells whether a login has this mail address.
    const mailed =
      user &&
      mailResetLink(options, user, query.get('redirect_to')).catch((error: unknown) =>
        console.error('A reset mail failed', error),
      )
    await Promise.all([mailed, wait(250)])
    return json(200, {})
  }

  /** Exchanges the token of a mailed link for a session. */
  async function verify({ body: { type, token_hash: token } }: Request): Promise<Answer> {
    if (type !== 'recovery' || typeof token !== 'string')
      return refuse(400, 'validation_failed', 'Only reset links are taken here.')
    const session = await spendResetLink(options, token)
    return session
      ? json(200, session)
      : refuse(403, 'otp_expired', 'This link has been used or has run out. Ask for a new one.')
  }

  /** The login and session that a request speaks for, or the refusal when they are gone. */
  async function loginOrRefusal({ caller }: Request): Promise<{ user: User; session: string | null } | Answer> {
    if (caller?.role !== 'authenticated' || !caller.sub) return refuse(403, 'bad_jwt', 'This takes a valid session.')
    /** The id of the session that the token belongs to; null if it names none. */
    const session = typeof caller.session_id === 'string' ? caller.session_id : null
    /** The login. `open`: whether the token's session has not ended, or the token names none. */
    const {
      rows: [user],
    } = await pool.query<User & { open: boolean }>(
      `
      select u.*, $2::uuid is null or exists (select from auth.sessions s where s.id = $2 and s.user_id = u.id) as open
      from auth.users u where u.id = $1`,
      [caller.sub, session],
    )
    if (!user) return refuse(403, 'user_not_found', 'User from sub claim in JWT does not exist')
    return user.open
      ? { user, session }
      : refuse(403, 'session_not_found', 'Session from session_id claim in JWT does not exist')
  }

  async function showUser(request: Request): Promise<Answer> {
    const who = await loginOrRefusal(request)
    return 'status' in who ? who : json(200, userForClient(who.user))
  }

  async function changePassword(request: Request): Promise<Answer> {
    const who = await loginOrRefusal(request)
    if ('status' in who) return who
    const { password, email, data } = request.body
    if (typeof password !== 'string' || email !== undefined || data !== undefined) {
      return refuse(400, 'validation_failed', 'A login changes its own password here, nothing else.')
    }
    const refusal = passwordRefusal(password)
    if (refusal) return refusal
    if (isCrowded(who.user.id)) return crowdedAnswer
    const asker = { who: who.user.id, isLeft: request.isLeft }
    if (await isPassword(password, who.user.encrypted_password, asker)) {
      return refuse(422, 'same_password', 'New password should be different from the old password.')
    }
    const user = await changeUser(pool, who.user.id, { password }, who.session, asker)
    return user
      ? json(200, userForClient(user))
      : refuse(403, 'user_not_found', 'User from sub claim in JWT does not exist')
  }

  async function signOut(request: Request): Promise<Answer> {
    const who = await loginOrRefusal(request)
    if ('status' in who) return who
    await endSessions(pool, who.user.id, who.session, request.query.get('scope') ?? 'global')
    return { status: 204 }
  }

  /** The functions that answer requests, by method and path. For `/token`, what the client signs in with follows the path. */
  const routes: Record<string, (request: Request) => Promise<Answer>> = {
    'GET /health': async () => {
      // Pages ask here whether the backend answers. If all connections are busy, the database is answering others, so it isn't asked.
      if (pool.totalCount - pool.idleCount < pool.options.max)
        await borrow(pool, client => client.query('select'), longestSilence)
      return json(200, { name: 'auth' })
    },
    'POST /token?password': signIn,
    'POST /token?refresh_token': refresh,
    'POST /signup': async () => refuse(422, 'signup_disabled', 'Signups not allowed for this instance'),
    'POST /recover': recover,
    'POST /verify': verify,
    'GET /user': showUser,
    'PUT /user': changePassword,
    'POST /logout': signOut,
  }

  return async call => {
    const body = readBody(call.body)
    if (!body) return refuse(400, 'bad_json', 'The request holds no JSON object.')
    const query = new URLSearchParams(call.query)
    const caller = callerOf(call.headers, keys)
    const [, usersPath, id] = /^\/admin\/(users)(?:\/([^/]+))?$/.exec(call.path) ?? []
    if (usersPath)
      return caller?.role === 'service_role'
        ? administerLogins(pool, call.method, id, body)
        : refuse(403, 'not_admin', 'User not allowed')
    /** For `/token`, what the client signs in with: `?password` or `?refresh_token`. Empty for all other paths. */
    const grant = call.path === '/token' ? `?${query.get('grant_type')}` : ''
    const route = routes[`${call.method} ${call.path}${grant}`]
    return route
      ? route({ query, body, caller, from: call.from, isLeft: call.isLeft })
      : refuse(404, 'not_found', 'The auth service has nothing at this address.')
  }
}

const crowdedAnswer = refuse(429, 'over_request_rate_limit', 'Too many are signing in just now. Try again in a moment.')
const tooManyAnswer = (code: string) => refuse(429, code, 'Too many attempts. Wait ten minutes and try again.')

/** The JSON object in a body: empty if nothing was sent, and null if the body is anything else. */
function readBody(body: Buffer): Record<string, unknown> | null {
  if (!body.length) return {}
  try {
    const value: unknown = JSON.parse(body.toString())
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : null
  } catch {
    return null
  }
}
