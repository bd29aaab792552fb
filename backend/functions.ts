// Runs the edge functions behind `/functions/v1` as the hosted service does.
import { json, type Answer, type Call } from './http.ts'
import type { Keys } from './keys.ts'

export function functionService(_: { keys: Keys, url: string }): (call: Call) => Promise<Answer> {
  return async () => json(501, { code: 'not_here', message: 'Being built.' })
}
