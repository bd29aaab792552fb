import { expect, test } from 'vitest'
import { isNamed, isSoak, plays } from '../soak/rounds.ts'
import { known } from '../walks/known.ts'
import { aWalk, shortened, walk } from '../walks/walk.ts'
import { frame } from './frame.ts'

const { site } = frame()

if (!isSoak) {
  test.each(Object.entries(known))(
    '%s',
    async (_, given) => {
      const { faults, log } = await walk(site, given)
      expect(faults, log.join('\n')).toEqual([])
    },
    600_000,
  )
}

plays('whatever is done on a call, what is ordered is billed, lost or asked for, once', {
  first: 7,
  count: 1,
  // A walk mostly waits, so three of them run at once.
  atOnce: 3,
  async play(seed) {
    const drawn = aWalk(seed)
    const { faults, log } = await walk(site, drawn)
    const [fault] = faults
    if (!fault) return log.length
    const short = isNamed ? '' : `Shortened: ${JSON.stringify(await shortened(site, drawn, fault.rule))}\n`
    throw new Error(`Seed ${seed}, ${fault.rule}: ${fault.words}\n${short}${log.join('\n')}`)
  },
})
