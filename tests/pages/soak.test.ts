import { playHeldWork } from '../soak/held-work.ts'
import { plays } from '../soak/rounds.ts'
import { frame } from './frame.ts'

const { site } = frame()

plays('whatever a rep was told is safe arrives once, in its latest state', {
  first: 33,
  count: 2,
  play: async seed => (await playHeldWork(site, seed, 120)).calls,
})
