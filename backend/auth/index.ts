// Sign-in, sessions and logins behind `/auth/v1`.
import type pg from 'pg'
import { json, type Answer, type Call } from '../http.ts'
import type { Keys } from '../keys.ts'

export interface AuthOptions { pool: pg.Pool, keys: Keys, url: string, mailDir: string | undefined, returnTo: string[] }

export function authService(_: AuthOptions): (call: Call) => Promise<Answer> {
  return async () => json(501, { code: 'not_here', message: 'Being built.' })
}
