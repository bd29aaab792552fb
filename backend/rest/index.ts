// Tables, views and functions behind `/rest/v1`.
import type pg from 'pg'
import { json, type Answer, type Call } from '../http.ts'
import type { Keys } from '../keys.ts'

export async function restService(_: { pool: pg.Pool, keys: Keys }): Promise<(call: Call) => Promise<Answer>> {
  return async () => json(501, { code: 'not_here', message: 'Being built.' })
}
