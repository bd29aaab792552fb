// Answers to requests that can't be served, with the fields that the client reads.
import { isOutage } from '../engine.ts'
import { json, type Answer } from '../http.ts'

/** An error that `refuse` has thrown. `status`: that of the HTTP answer. */
interface Refusal extends Error {
  status: number
  code: string
}
/** An error of the database, as its driver throws it. */
interface DatabaseError extends Error {
  severity: string
  code: string
  detail?: string
  hint?: string
}

/** Ends the request with an error, which `refusal` turns into the answer. */
export function refuse(status: number, code: string, message: string): never {
  throw Object.assign(new Error(message), { status, code })
}

export const badRequest = (message: string) => refuse(400, 'PGRST100', message)
export const badBody = (message: string) => refuse(400, 'PGRST102', message)
export const noRelation = (name: string) => refuse(404, 'PGRST205', `There is no table or view "${name}".`)
export const noColumn = (relation: string, name: string) =>
  refuse(400, '42703', `"${relation}" has no column "${name}".`)

/** The answer if the client wants exactly one row, and there is another number of them. `found`: that number, such as "0 rows". */
export const notOne = (found: string) => ({
  code: 'PGRST116',
  message: 'JSON object requested, multiple (or no) rows returned',
  details: `The result contains ${found}`,
  hint: null,
})

/** Marks the database's error for a request that wants a single row, but matches several. By that error, the database undoes the request. */
export const manyRows = 'PGRST116: '

/**
 * The HTTP statuses for the database's errors, by the error's code or its first two characters. All others are bad requests (400), except those that
 * `refusal` answers itself.
 */
const statuses: Record<string, number> = {
  23503: 409,
  23505: 409,
  42501: 403,
  21: 500,
  40: 500,
  53: 500,
  54: 500,
  57: 500,
  58: 500,
  XX: 500,
}

/** The answer for an error that `refuse` or the database has thrown; null for an outage, and for any other error. */
export function refusal(error: Error): Answer | null {
  if ('status' in error) {
    const { status, code, message } = error as Refusal
    return json(status, { code, message, details: null, hint: null })
  }
  if (!('severity' in error) || isOutage(error)) return null
  const { code, message, detail = null, hint = null } = error as DatabaseError
  const [, rowsFound] = message.match(`${manyRows}(\\d+ rows)`) ?? []
  if (rowsFound) return json(406, notOne(rowsFound))
  // The statement took too long, or got no lock in time. Neither says anything about the request itself.
  if (code === '57014' || code === '55P03')
    return json(500, {
      code,
      message: 'The database is busy just now. Try again in a moment.',
      details: null,
      hint: null,
    })
  const status = statuses[code] ?? statuses[code.slice(0, 2)] ?? 400
  return json(status, { code, message, details: detail, hint })
}
