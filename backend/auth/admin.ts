// Makes, reads, changes and deletes logins. Only the edge functions may do that: they send the secret key.
import { randomUUID } from 'node:crypto'
import type pg from 'pg'
import { json, type Answer } from '../http.ts'
import { passwordRefusal, refuse } from './refusals.ts'
import { changeUser, makeUser, readEmail, userById, userForClient, type LoginChanges } from './users.ts'

/** Whether something that a client has sent can be a login's id, which is a UUID. */
const isId = (text: unknown): text is string =>
  typeof text === 'string' && /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text)

/** Answers a request about logins. `id`: the login that it is about; undefined if one is to be made. */
export async function administerLogins(
  pool: pg.Pool,
  method: string,
  id: string | undefined,
  body: Record<string, unknown>,
): Promise<Answer> {
  if (id === undefined)
    return method === 'POST'
      ? createLogin(pool, body)
      : refuse(405, 'validation_failed', 'Logins are made here, nothing else.')
  if (!isId(id)) return refuse(404, 'validation_failed', 'The id of a login is a UUID.')
  if (method === 'GET') return loginAnswer(await userById(pool, id))
  if (method === 'PUT') {
    const changes = readChanges(body)
    return 'status' in changes ? changes : loginAnswer(await changeUser(pool, id, changes))
  }
  if (method !== 'DELETE') return refuse(405, 'validation_failed', 'A login is read, changed or deleted.')
  const { rowCount } = await pool.query('delete from auth.users where id = $1', [id])
  return rowCount ? json(200, {}) : loginAnswer(undefined)
}

async function createLogin(pool: pg.Pool, { id = randomUUID(), ...body }: Record<string, unknown>): Promise<Answer> {
  const values = readChanges(body)
  if ('status' in values) return values
  if (!isId(id) || !values.email)
    return refuse(400, 'validation_failed', 'A login needs an email address, and an id that is a UUID.')
  return loginAnswer(await makeUser(pool, id, values))
}

/** Reads the fields of a login. Unknown fields are refused: they would do nothing here, but have an effect on the hosted service. */
function readChanges({ email, password, email_confirm, ...more }: Record<string, unknown>): LoginChanges | Answer {
  const address = readEmail(email)
  if (email !== undefined && !address)
    return refuse(400, 'validation_failed', 'Unable to validate email address: invalid format')
  if (password !== undefined && typeof password !== 'string')
    return refuse(400, 'validation_failed', 'A password is a text.')
  const refusal = password === undefined ? null : passwordRefusal(password)
  if (refusal) return refusal
  if (Object.keys(more).length)
    return refuse(400, 'validation_failed', `Not known here: ${Object.keys(more).join(', ')}`)
  return { email: address ?? undefined, password, confirmed: email_confirm === true }
}

/** The answer about a login. `user` is null if another login has the mail address, and undefined if there is no such login. */
function loginAnswer(user: Awaited<ReturnType<typeof changeUser>>): Answer {
  if (user === null) return refuse(422, 'email_exists', 'A user with this email address has already been registered')
  return user ? json(200, userForClient(user)) : refuse(404, 'user_not_found', 'User not found')
}
