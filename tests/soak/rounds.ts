// Plays at random: every run of the tests the same few rounds, `npm run soak` others, for as long as it is told.
import { expect, test } from 'vitest'

const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

/** More than what every run plays. */
export const isSoak = !!(minutes || named)
/** A single round is played again, by its seed. */
export const isNamed = !!named

interface Rounds {
  /** With which seed every run begins, and how many it plays. */
  first: number
  count: number
  /** How many are under way at once. */
  atOnce?: number
  /** Answers how much was played. */
  play: (seed: number) => number | Promise<number>
}

export const plays = (rule: string, { first, count, atOnce = 1, play }: Rounds): void =>
  test(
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
            // The report waits for all that is under way.
            if (minutes) console.error(`${seed}: ${rule}?`, error)
            throw error
          }
          // Nobody could stop a worker that never waits.
          await new Promise(setImmediate)
        }
      }
      await Promise.all(Array.from({ length: minutes ? atOnce : 1 }, go))
      expect(all).toBeGreaterThan(0)
    },
    (minutes + 30) * 60_000,
  )
