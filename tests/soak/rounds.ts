// Random plays as tests. `npm test` plays the same few rounds each time, and `npm run soak` others for some minutes.
import { expect, test } from 'vitest'

const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

/** Whether `npm run soak` has started this. Its plays may be longer. */
export const isSoak = !!(minutes || named)
/** Whether only one round is played, again, by its seed. */
export const isNamed = !!named

interface Rounds {
  /** The first seed of `npm test`, and how many it plays. */
  first: number
  count: number
  /** How many rounds `npm run soak` plays at once. */
  atOnce?: number
  /** Plays one round and answers how much was done in it. A test in which nothing was done fails. */
  play: (seed: number) => number | Promise<number>
}

export const plays = (rule: string, { first, count, atOnce = 1, play }: Rounds): void =>
  // `npm run soak` plays for the whole time, so the plays of one file begin together, too.
  (minutes ? test.concurrent : test)(
    rule,
    async () => {
      const end = Date.now() + minutes * 60_000
      const begin = named || (minutes ? Date.now() % 1_000_000 : first)
      const last = begin + (named ? 1 : count)
      let next = begin
      let all = 0
      let saidAt = 0
      async function go(): Promise<void> {
        while (minutes ? Date.now() < end : next < last) {
          const seed = next++
          try {
            all += await play(seed)
            if (minutes && Date.now() > saidAt + 10_000) {
              console.log(`${seed}: fine`)
              saidAt = Date.now()
            }
          } catch (error) {
            // The test runner reports the error only once all rounds have ended.
            if (minutes) console.error(`${seed}: ${rule}?`, error)
            throw error
          }
          // Gives the test runner a turn. Otherwise it could not stop a play that never waits.
          await new Promise(setImmediate)
        }
      }
      await Promise.all(Array.from({ length: minutes ? atOnce : 1 }, go))
      expect(all).toBeGreaterThan(0)
    },
    (minutes + 30) * 60_000,
  )
