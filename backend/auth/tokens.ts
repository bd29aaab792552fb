// Access tokens (HS256) and who a request speaks for.
import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Keys } from '../keys.ts'

export interface Claims {
  role: 'anon' | 'authenticated' | 'service_role'
  sub?: string
  exp?: number
  [claim: string]: unknown
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const mark = (text: string, key: string) => createHmac('sha256', key).update(text).digest()
const head = encode({ alg: 'HS256', typ: 'JWT' })

export function signToken(claims: Claims, signing: string): string {
  const text = `${head}.${encode(claims)}`
  return `${text}.${mark(text, signing).toString('base64url')}`
}

/** The claims of a token of ours, or null when it is not ours or has run out. */
export function readToken(token: string, signing: string, now = Date.now()): Claims | null {
  const [first, second, third, more] = token.split('.')
  if (first !== head || !second || !third || more !== undefined) return null
  const given = Buffer.from(third, 'base64url')
  const right = mark(`${first}.${second}`, signing)
  if (given.length !== right.length || !timingSafeEqual(given, right)) return null
  const claims = JSON.parse(Buffer.from(second, 'base64url').toString()) as Claims
  return typeof claims.exp === 'number' && claims.exp * 1000 > now ? claims : null
}

/** Who asks: the token in `authorization`, else the key in `apikey`. Null when neither is good. */
export function callerOf(headers: Record<string, string | undefined>, keys: Keys): Claims | null {
  const bearer = /^bearer\s+(.+)$/i.exec(headers['authorization'] ?? '')?.[1]?.trim() || headers['apikey']
  if (bearer === keys.publishable) return { role: 'anon' }
  if (bearer === keys.secret) return { role: 'service_role' }
  return bearer ? readToken(bearer, keys.signing) : null
}
