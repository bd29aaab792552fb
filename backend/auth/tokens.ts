// Makes and checks access tokens (HS256) and refresh tokens, and tells who sends a request.
import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Keys } from '../keys.ts'

/** What a token says of its holder. `sub`: the login's id. `exp`: when the token runs out, in seconds since 1970. */
export interface Claims {
  role: 'anon' | 'authenticated' | 'service_role'
  sub?: string
  exp?: number
  [claim: string]: unknown
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const signatureOf = (text: string, key: string) => createHmac('sha256', key).update(text).digest()
/** The first part of every access token of ours. */
const head = encode({ alg: 'HS256', typ: 'JWT' })

export function signToken(claims: Claims, signing: string): string {
  const text = `${head}.${encode(claims)}`
  return `${text}.${signatureOf(text, signing).toString('base64url')}`
}

/** The claims of a token of ours, or null when it is not ours or has run out. */
export function readToken(token: string, signing: string, now = Date.now()): Claims | null {
  const [first, second, third, more] = token.split('.')
  if (first !== head || !second || !third || more !== undefined) return null
  /** The signature that the token has, and below the one that it should have. */
  const given = Buffer.from(third, 'base64url')
  const right = signatureOf(`${first}.${second}`, signing)
  if (given.length !== right.length || !timingSafeEqual(given, right)) return null
  const claims = JSON.parse(Buffer.from(second, 'base64url').toString()) as Claims
  return typeof claims.exp === 'number' && claims.exp * 1000 > now ? claims : null
}

/** A refresh token names its session and says how often that was renewed before. It is signed, so the database needn't keep the token itself. */
export function refreshToken(session: string, count: number, signing: string): string {
  const text = `${session}.${count}`
  return `${text}.${signatureOf(text, signing).toString('base64url')}`
}

/** What a refresh token says: its session, and how often that was renewed before. Null if the token isn't ours. */
export function readRefreshToken(token: string, signing: string): { session: string; count: number } | null {
  const [session, count] = token.split('.')
  if (!session || !count) return null
  const right = Buffer.from(refreshToken(session, Number(count), signing))
  const given = Buffer.from(token)
  return given.length === right.length && timingSafeEqual(given, right) ? { session, count: Number(count) } : null
}

/**
 * Who asks, by the token in `authorization`, or if there is none, by the key in `apikey`. Null if the token or key isn't valid, or if both are
 * missing.
 */
export function callerOf(headers: Record<string, string | undefined>, keys: Keys): Claims | null {
  /** The token or the key that was sent. */
  const bearer = /^bearer\s+(.+)$/i.exec(headers['authorization'] ?? '')?.[1]?.trim() || headers['apikey']
  if (bearer === keys.publishable) return { role: 'anon' }
  if (bearer === keys.secret) return { role: 'service_role' }
  return bearer ? readToken(bearer, keys.signing) : null
}
