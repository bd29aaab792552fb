// Reads that may be asked for again at any time, also while one is under way.
import { whenIdle } from '../theme/index.ts'

/** A read of which only the latest answer is drawn. */
export interface NewestRead<Given extends unknown[]> {
  (...given: Given): Promise<void>
  /** Reads again when the signal is back, for instance after a save without an answer: nobody knows whether the page still shows what is on file. */
  later: (...given: Given) => void
  /**
   * Call it when the page has just saved what this read shows, or got it with another answer: a read that is under way may be older, and is repeated.
   */
  outdate: () => void
}

/**
 * Makes a function that reads and then draws. Of two reads that overlap, only the later one draws, and the callers of both wait for that. When `draw`
 * answers false, something could not be read: it is read again when the signal is back, or some time after a refusal.
 */
export function newest<Given extends unknown[], Read>(
  read: (...given: Given) => Promise<Read>,
  draw: (read: Read, ...given: Given) => unknown,
): NewestRead<Given> {
  let readsBegun = 0
  let lastRead = Promise.resolve()
  // What was asked for when a read failed: it is read again once there is signal.
  let toRepeat: Given | null = null
  // How often `outdate` was called.
  let timesOutdated = 0
  // How often the signal has come back.
  let timesOnline = 0

  /** Reads, and draws the answer unless a later read has begun. `number`: which read this is. */
  async function go(number: number, given: Given): Promise<void> {
    const [outdatedBefore, onlineBefore] = [timesOutdated, timesOnline]
    const answer = await read(...given)
    if (number !== readsBegun) return lastRead
    if (outdatedBefore !== timesOutdated) return go(number, given)
    toRepeat = (await draw(answer, ...given)) === false ? given : null
    // The signal came back while this read was failing. Nothing reports that a second time, so it is read again now.
    if (toRepeat && onlineBefore !== timesOnline && number === readsBegun) return go(number, given)
  }
  const load = (...given: Given) => {
    toRepeat = null
    return (lastRead = go(++readsBegun, given))
  }

  window.addEventListener('rn-data-again', () => {
    timesOnline += 1
    if (toRepeat) void load(...toRepeat)
  })
  return Object.assign(load, {
    later: (...given: Given) => {
      toRepeat = given
    },
    outdate: () => {
      timesOutdated += 1
    },
  })
}

/** A read that can begin before the page needs its answer. */
interface EarlyRead<Given extends unknown[], Read> {
  (...given: Given): Promise<Read>
  /** Sends the request now. The next call with the same arguments gets its answer. */
  begin: (...given: Given) => void
  /** The answer that is on its way, for another read that depends on it. */
  begun: () => Promise<Read> | undefined
  /** Drops the answer that is on its way: the next call reads again. */
  forget: () => void
}

/**
 * A read that can `begin` before the page knows whether it needs it. The first call with the same arguments gets the answer that is on its way. Later
 * calls read again, and so does the first call after an outage, or once the page has finished loading.
 */
export function early<Given extends (string | null)[], Read>(
  read: (...given: Given) => Promise<Read>,
): EarlyRead<Given, Read> {
  // The request that `begin` has sent, and whose answer no call has got yet. `what`: its arguments, as one text.
  let begun: { what: string; answer: Promise<Read> } | null = null
  const ask = (...given: Given) => {
    const was = begun
    begun = null
    return was?.what === given.join() ? was.answer : read(...given)
  }
  const forget = () => {
    begun = null
  }
  window.addEventListener('rn-data-again', forget)
  return Object.assign(ask, {
    forget,
    begin(...given: Given) {
      const answer = read(...given)
      // Perhaps the page never uses this answer. Without a handler, the browser would then report its error as unhandled.
      answer.catch(() => {})
      const mine = (begun = { what: given.join(), answer })
      void whenIdle().then(() => {
        if (begun === mine) forget()
      })
    },
    begun: () => begun?.answer,
  })
}
