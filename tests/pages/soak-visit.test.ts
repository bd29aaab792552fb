import { isSoak, plays } from '../soak/rounds.ts'
import { playVisits } from '../soak/visits.ts'
import { frame } from './frame.ts'

const played = frame()

plays('what the visit page told a rep is what the database holds', {
  first: 7,
  count: 1,
  play: seed => playVisits(played, seed, isSoak ? 60 : 25),
})
