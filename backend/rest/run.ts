// Runs a request's statement as its caller. Everything travels in one go: what stands between two syncs is one transaction,
// so role and claims end with it, and whatever fails takes all of it back.
import type pg from 'pg'
import type { Claims } from '../auth/tokens.ts'
import { newest } from './catalogue.ts'

/** The columns of a row, as Postgres wrote them. */
export type Row = (string | null)[]

/** The part of the driver's connection that its own queries are sent with. */
interface Wire {
  stream: { cork?(): void, uncork?(): void }
  parsedStatements: Record<string, string>
  parse(statement: { name: string, text: string }): void
  bind(call: { statement: string, values: string[] }): void
  execute(): void
  sync(): void
}

const name = 'caller'
// Stops with "undefined table" when something was created after the catalogue was read.
const text = `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),
  case when ${newest}::text <> $3 then ('changed_since_' || $3)::regclass end`

/** Answers the statement's only row, or an empty one when it has none. */
export async function run(pool: pg.Pool, caller: Claims, mark: string, statement: { text: string, values: string[] }): Promise<Row> {
  const client = await pool.connect()
  // A connection that drops rejects the query below; unheard, the same news would end the process.
  const heard = () => {}
  client.on('error', heard)
  try {
    return await new Promise((resolve, reject) => {
      let row: Row = []
      const query = {
        name, text,
        submit(wire: Wire) {
          wire.stream.cork?.()
          if (!wire.parsedStatements[name]) wire.parse({ name, text })
          wire.bind({ statement: name, values: [caller.role, JSON.stringify(caller), mark] })
          wire.execute()
          wire.parse({ name: '', text: statement.text })
          wire.bind({ statement: '', values: statement.values })
          wire.execute()
          wire.sync()
          wire.stream.uncork?.()
        },
        handleDataRow(message: { fields: Row }) { row = message.fields },
        handleCommandComplete() {},
        // Never sent here: it is what the embedded engine answers when it ran out of stack.
        handleEmptyQuery() { reject(new Error('The engine gave up.')) },
        handleError: reject,
        handleReadyForQuery() { resolve(row) },
      }
      client.query(query as unknown as pg.Submittable)
    })
  } finally {
    client.off('error', heard)
    client.release()
  }
}
