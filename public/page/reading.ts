// Readings that may be asked for at any time, also while they are under way.
import { rnRested } from '../theme/index.ts'

export interface Load<Given extends unknown[]> {
  (...given: Given): Promise<void>
  /** Reads as soon as something answers, for whoever can't tell whether what was read still holds. */
  later: (...given: Given) => void
  /** What it fills was just written, or answered by somebody else: a reading that is under way is older, and is made again. */
  outdate: () => void
}

/**
 * Of two readings the later one draws, and the callers of both go on when it has. Where `draw` answers false something
 * could not be read, and it is read again when the signal is back, or some time after a refusal.
 */
export function newest<Given extends unknown[], Read>(
  read: (...given: Given) => Promise<Read>,
  draw: (read: Read, ...given: Given) => unknown,
): Load<Given> {
  let asked = 0
  let last = Promise.resolve()
  let again: Given | null = null
  let written = 0
  let returned = 0

  async function go(mine: number, given: Given): Promise<void> {
    const [before, since] = [written, returned]
    const answer = await read(...given)
    if (mine !== asked) return last
    if (before !== written) return go(mine, given)
    again = (await draw(answer, ...given)) === false ? given : null
    // What left without signal may fail when there is some, and nobody tells of that once more.
    if (again && since !== returned && mine === asked) return go(mine, given)
  }
  const load = (...given: Given) => {
    again = null
    return (last = go(++asked, given))
  }

  window.addEventListener('rn-data-again', () => {
    returned += 1
    if (again) void load(...again)
  })
  return Object.assign(load, {
    later: (...given: Given) => {
      again = given
    },
    outdate: () => {
      written += 1
    },
  })
}

interface Early<Given extends unknown[], Read> {
  (...given: Given): Promise<Read>
  begin: (...given: Given) => void
  /** The answer that is on its way, for what hangs on it. */
  begun: () => Promise<Read> | undefined
  forget: () => void
}

/**
 * A reading that may leave before its page knows whether it is needed. The first to ask for the same gets the answer that is on its way;
 * everybody later reads anew, and so does whoever asks after an outage, or once the page has come to rest without it.
 */
export function early<Given extends (string | null)[], Read>(
  read: (...given: Given) => Promise<Read>,
): Early<Given, Read> {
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
      // Perhaps nobody ever asks for it.
      answer.catch(() => {})
      const mine = (begun = { what: given.join(), answer })
      void rnRested().then(() => {
        if (begun === mine) forget()
      })
    },
    begun: () => begun?.answer,
  })
}
