// Refusals in the form from which the client makes its errors.
import { json, type Answer } from '../http.ts'
import { shortestPassword } from './passwords.ts'

export const refuse = (status: number, code: string, message: string, more: object = {}): Answer =>
  json(status, { code, error_code: code, message, ...more })

export const weakPassword = () =>
  refuse(422, 'weak_password', `Password should be at least ${shortestPassword} characters.`, { weak_password: { reasons: ['length'] } })
