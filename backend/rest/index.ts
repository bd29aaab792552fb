// Answers requests for tables, views and functions under `/rest/v1`, as the hosted service's published client sends them.
import type pg from 'pg'
import { callerOf, type Claims } from '../auth/tokens.ts'
import type { Answer, Call } from '../http.ts'
import type { Keys } from '../keys.ts'
import { readCatalogue } from './catalogue.ts'
import { compose } from './compose.ts'
import { refusal, refuse } from './refusal.ts'
import { run } from './run.ts'
import { turns } from './turns.ts'

/** The codes of errors about names. The list of tables, columns and functions (`catalogue`) may be out of date then, so it is read again. */
const aboutNames = new Set([
  '42703',
  '42883',
  '42P01',
  '42P10',
  'PGRST200',
  'PGRST201',
  'PGRST202',
  'PGRST203',
  'PGRST205',
])

export async function restService({
  pool,
  keys,
}: {
  pool: pg.Pool
  keys: Keys
}): Promise<(call: Call) => Promise<Answer>> {
  /** The tables, columns and functions that can be asked for. They are read again when an error shows that this list may be out of date. */
  let catalogue = await readCatalogue(pool)
  /** Runs a request once it gets a connection. Requests for one table never get all connections. */
  const inTurn = turns(pool.options.max ?? 1)

  async function answer(call: Call, caller: Claims): Promise<Answer> {
    /** The parameters of the SQL statement. */
    const values: string[] = []
    const { text, reply } = compose(catalogue, call, value => `$${values.push(value)}`)
    const asker = { who: caller.sub ?? call.from, isLeft: call.isLeft }
    return reply(await inTurn(call.path, asker, () => run(pool, caller, catalogue.mark, { text, values }, asker)))
  }

  return async call => {
    const caller = callerOf(call.headers, keys)
    try {
      if (!caller) return refuse(401, 'PGRST301', 'This session is not valid or has ended.')
      // A request without a login is refused here. The database would refuse it, too, but only after working it out.
      if (caller.role === 'anon') return refuse(401, '42501', 'Sign in first.')
      return await answer(call, caller).catch(async (error: { code?: string }) => {
        if (!aboutNames.has(error.code ?? '')) throw error
        catalogue = await readCatalogue(pool)
        return answer(call, caller)
      })
    } catch (error) {
      const refused = refusal(error as Error)
      if (!refused) throw error
      // The answer to a HEAD request can't bring the reason, and the client takes a 404 without a reason for "no rows".
      return call.method === 'HEAD' && refused.status === 404 ? { ...refused, status: 400 } : refused
    }
  }
}
