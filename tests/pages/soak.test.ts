import { play } from '../soak/play.ts'
import { plays } from '../soak/rounds.ts'
import { frame } from './frame.ts'

const { site } = frame()

plays('whatever a rep was told is safe arrives once, in its latest state', {
  first: 33,
  count: 2,
  play: async seed => (await play(site, seed, 120)).calls,
})
