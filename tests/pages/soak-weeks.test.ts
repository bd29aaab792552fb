import { expect } from 'vitest'
import { isSoak, plays } from '../soak/rounds.ts'
import { playWeeks } from '../soak/weeks.ts'
import { frame } from './frame.ts'

const { site } = frame()

plays('after weeks without signal the books hold what was done on the device, once', {
  first: 1,
  count: 2,
  async play(seed) {
    const calls = await playWeeks(site, seed, isSoak ? 21 : 4)
    expect(calls).toBeGreaterThan(0)
    return calls
  },
})
