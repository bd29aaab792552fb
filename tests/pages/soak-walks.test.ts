import { expect, test } from 'vitest'
import { known } from '../walks/known.ts'
import { aWalk, shortened, walk } from '../walks/walk.ts'
import { frame } from './frame.ts'

const { site } = frame()

/** Every run plays the same few walks; `npm run soak` plays others, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

if (!minutes && !named) {
  test.each(Object.entries(known))(
    '%s',
    async (_, given) => {
      const { faults, log } = await walk(site, given)
      expect(faults, log.join('\n')).toEqual([])
    },
    240_000,
  )
}

test(
  'whatever is done on a call, what is ordered is billed, lost or asked for, once',
  async () => {
    const end = Date.now() + minutes * 60_000
    const first = named || (minutes ? Date.now() % 1_000_000 : 7)
    let next = first
    async function play(): Promise<void> {
      do {
        const seed = next++
        const drawn = aWalk(seed)
        const { faults, log } = await walk(site, drawn)
        const [fault] = faults
        if (minutes) console.log(`Walk ${seed}: ${faults.map(({ rule }) => rule).join('; ') || 'fine'}`)
        if (!fault) continue
        const short = named ? '' : `Shortened: ${JSON.stringify(await shortened(site, drawn, fault.rule))}\n`
        throw new Error(`Seed ${seed}, ${fault.rule}: ${fault.words}\n${short}${log.join('\n')}`)
      } while (Date.now() < end)
    }
    // A walk mostly waits.
    await Promise.all(Array.from({ length: minutes ? 3 : 1 }, play))
    expect(next).toBeGreaterThan(first)
  },
  (minutes + 10) * 60_000,
)
