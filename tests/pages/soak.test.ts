import { expect, test } from 'vitest'
import { play } from '../soak/play.ts'
import { frame } from './frame.ts'

const { site } = frame()

/** Every run plays the same two days; `npm run soak` plays others, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)

test(
  'whatever a rep was told is safe arrives once, in its latest state',
  async () => {
    const end = Date.now() + minutes * 60_000
    const first = Number(process.env.SOAK_SEED ?? 0) || (minutes ? Date.now() % 1_000_000 : 33)
    let all = 0
    for (let seed = first; minutes ? Date.now() < end : seed < first + 2; seed++) {
      const { calls, documents } = await play(site, seed, 120)
      if (minutes) console.log(`Day ${seed}: ${calls} calls and ${documents} documents as they were told.`)
      all += calls
    }
    expect(all).toBeGreaterThan(0)
  },
  (minutes + 10) * 60_000,
)
