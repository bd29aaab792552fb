import { expect, test } from 'vitest'
import { playWeeks } from '../soak/weeks.ts'
import { frame } from './frame.ts'

const { site } = frame()

/** Every run plays the same few days; `npm run soak` plays weeks, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

test(
  'after weeks without signal the books hold what was done on the device, once',
  async () => {
    const end = Date.now() + minutes * 60_000
    const first = named || (minutes ? Date.now() % 1_000_000 : 1)
    for (let seed = first; minutes ? Date.now() < end : seed < first + (named ? 1 : 2); seed++) {
      const calls = await playWeeks(site, seed, minutes || named ? 21 : 4)
      if (minutes) console.log(`Weeks ${seed}: ${calls} calls are in the books as they were made.`)
      expect(calls).toBeGreaterThan(0)
    }
  },
  (minutes + 10) * 60_000,
)
