// Refusals with the fields from which clients make their errors.
import { json, type Answer } from '../http.ts'
import { longestPassword, shortestPassword } from './passwords.ts'

export const refuse = (status: number, code: string, message: string, more: object = {}): Answer =>
  json(status, { code, error_code: code, message, ...more })

/** Why a password can't be set; null when it can. */
export function passwordRefusal(password: string): Answer | null {
  if (Buffer.byteLength(password) > longestPassword) {
    return refuse(400, 'validation_failed', `Password cannot be longer than ${longestPassword} characters`)
  }
  if (password.length >= shortestPassword) return null
  return refuse(422, 'weak_password', `Password should be at least ${shortestPassword} characters.`, {
    weak_password: { reasons: ['length'] },
  })
}
