import { expect, test } from 'vitest'
import { playVisits } from '../soak/visits.ts'
import { frame } from './frame.ts'

const played = frame()

/** Every run plays the same few calls; `npm run soak` plays whole days of them, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

test(
  'what the visit page told a rep is what the database holds',
  async () => {
    const end = Date.now() + minutes * 60_000
    const first = named || (minutes ? Date.now() % 1_000_000 : 7)
    let all = 0
    for (let seed = first; seed === first || Date.now() < end; seed++) {
      const told = await playVisits(played, seed, minutes || named ? 60 : 25)
      if (minutes) console.log(`Calls ${seed}: ${told} saves stand as they were told.`)
      all += told
    }
    expect(all).toBeGreaterThan(0)
  },
  (minutes + 10) * 60_000,
)
