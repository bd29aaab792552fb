// Runs a request's statement as its caller. All is sent in one go, which Postgres takes for one transaction: role and claims end with it, and a
// failure undoes everything.
import { createHash } from 'node:crypto'
import type pg from 'pg'
import type { Claims } from '../auth/tokens.ts'
import { borrow, longestSilence } from '../engine.ts'
import { throwIfLeft, type Asker } from '../gate.ts'
import { newestId } from './catalogue.ts'

interface Statement {
  text: string
  values: string[]
}

/** The columns of a row, as Postgres wrote them. */
export type Row = (string | null)[]

/** The methods of the database driver's connection that the driver itself uses to send queries. */
interface Wire {
  stream: { cork?(): void; uncork?(): void }
  /** Drops a prepared statement. `type`: S for a statement. */
  close(what: { type: 'S'; name: string }): void
  parse(statement: { name: string; text: string }): void
  bind(call: { statement: string; values: string[] }): void
  execute(): void
  sync(): void
}

// Without `coalesce`, a request without a role would have the rights of the database's owner. The last line fails with "undefined table" if tables or
// functions have changed since their list (the catalogue) was read. The time limit is the hosted service's. The one for locks is shorter, because a
// request that waits for a lock keeps its connection from others.
const actAs = `select set_config('role', coalesce($1, 'anon'), true), set_config('request.jwt.claims', $2, true),
  set_config('statement_timeout', '8s', true), set_config('lock_timeout', '4s', true),
  case when ${newestId}::text <> $3 then ('changed_since_' || $3)::regclass end`

/** Runs a statement, and answers its only row, or an empty one if it has none. If the caller has left before the statement's turn, it isn't begun. */
export const run = (pool: pg.Pool, caller: Claims, mark: string, statement: Statement, asker: Asker): Promise<Row> =>
  borrow(
    pool,
    client => {
      throwIfLeft(asker)
      return send(client, [{ text: actAs, values: [caller.role, JSON.stringify(caller), mark] }, statement])
    },
    longestSilence,
  )

/** Sends all statements before it waits, and answers the last one's row. */
function send(client: pg.PoolClient, statements: Statement[]): Promise<Row> {
  return new Promise((resolve, reject) => {
    /** Has the connection forget the statements of this request. */
    let dropStatements = () => {}
    /** The row that the last statement has brought. */
    let row: Row = []
    /** How many of the statements the database has carried out. It does that in their order. */
    let doneCount = 0
    const fail = (error: Error) => {
      dropStatements()
      reject(error)
    }
    // The driver calls `submit` once the connection is free, and then a function for each message from the database: for the rows and the end of the
    // first statement, then for those of the next, and at last `handleReadyForQuery`. After `handleError` it calls none any more.
    const query = {
      submit(wire: Wire) {
        /** The names of the statements that this connection has ready. */
        const readyNames = prepared.get(wire) ?? new Set()
        prepared.set(wire, readyNames)
        wire.stream.cork?.()
        const names = statements.map(({ text, values }) => {
          const name = prepare(wire, readyNames, text)
          wire.bind({ statement: name, values })
          wire.execute()
          return name
        })
        wire.sync()
        wire.stream.uncork?.()
        // After a failure the statements are dropped: each plan takes half a megabyte, and may never be asked for again.
        dropStatements = () => {
          for (const name of names) {
            wire.close({ type: 'S', name })
            readyNames.delete(name)
          }
        }
      },
      handleDataRow(message: { fields: Row }) {
        const isOfLast = doneCount === statements.length - 1
        if (isOfLast) row = message.fields
      },
      handleCommandComplete() {
        doneCount += 1
      },
      handleEmptyQuery() {},
      handleError: fail,
      handleReadyForQuery() {
        if (doneCount === statements.length) resolve(row)
        else fail(new Error('The database stopped in the middle of a statement.'))
      },
    }
    client.query(query as unknown as pg.Submittable)
  })
}

/** The names of the statements that a connection has ready, the longest unused first. */
const prepared = new WeakMap<Wire, Set<string>>()

/**
 * Prepares a statement on the connection, and answers the name that it has there. Pages send the same few hundred statements again and again, so each
 * is read and planned only once.
 */
function prepare(wire: Wire, readyNames: Set<string>, text: string): string {
  /** The statement's name on the connection. A long statement gets none, and isn't kept. */
  const name = text.length < 4000 ? createHash('md5').update(text).digest('hex') : ''
  if (!readyNames.delete(name)) {
    const [unused] = readyNames
    if (unused && readyNames.size >= 400) {
      wire.close({ type: 'S', name: unused })
      readyNames.delete(unused)
    }
    wire.parse({ name, text })
  }
  if (name) readyNames.add(name)
  return name
}
