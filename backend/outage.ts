// An outage: the database can't be reached, or has no room left. Until it is over, every request is answered with an error that says so.
import type pg from 'pg'
import { isOutage, longestSilence, transaction } from './engine.ts'
import { json, type Serve } from './http.ts'

const outageAnswer = () =>
  json(503, { code: 'PGRST000', message: "The database can't be reached or is full. Try again in a while." })

/** Tells whether an outage is over. The statement writes something, because a full database can still be read. */
const tryToWrite = 'create temp table room on commit drop as select n from generate_series(1, 20000) n'

/** Answers a function that wraps a service: while the database is away, every request to the service gets `outageAnswer`. */
export function guardOutage(pool: pg.Pool): (serve: Serve) => Serve {
  /** Whether the database was away when it was last asked. */
  let isAway = false
  /** The running attempt to reach the database again; null if there is none. */
  let retry: Promise<void> | null = null

  const tryAgain = () =>
    transaction(pool, client => client.query(tryToWrite), longestSilence)
      .then(
        () => {
          isAway = false
          console.log('The database is back.')
        },
        () => {},
      )
      .finally(() => {
        retry = null
      })

  return serve => async call => {
    if (isAway) await (retry ??= tryAgain())
    if (isAway) return outageAnswer()
    try {
      const answer = await serve(call)
      // An edge function sends requests to this server, too. In an outage it answers with an error of its own, which is replaced here.
      return isAway && answer.status >= 500 ? outageAnswer() : answer
    } catch (error) {
      if (!isOutage(error)) throw error
      if (!isAway) console.error(`The database is away: ${(error as Error).message}`)
      isAway = true
      return outageAnswer()
    }
  }
}
