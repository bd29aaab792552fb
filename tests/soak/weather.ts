// The line between a rep and the backend, as it is on the road.
import type { Call, Line } from '../pages/line.ts'
import { pause } from './dice.ts'

/**
 * `rough`: a request or its answer is lost now and then, or a write refused. `silent`: nothing is answered. `away`: nobody is there. `deaf`: paper
 * lands, and its device doesn't hear of it.
 */
export type Weather = 'good' | 'slow' | 'rough' | 'silent' | 'away' | 'deaf'

const refusal = {
  status: 500,
  headers: { 'content-type': 'application/json', 'access-control-allow-origin': '*' },
  body: Buffer.from('{"message":"out of order","code":"XX000"}'),
}

/** `arrives` hears of every write that reaches the backend, whoever hears its answer. */
export function weatherOn(line: Line, throws: () => number, arrives: (call: Call) => void) {
  let weather: Weather = 'good'
  let clears = () => {}
  let changes = Promise.resolve()
  const change = (to: Weather) => {
    weather = to
    clears()
    changes = new Promise(over => {
      clears = over
    })
  }

  line.by(async (call, pass) => {
    const writes = !['GET', 'HEAD', 'OPTIONS'].includes(call.method)
    if (weather === 'slow') await pause(throws() * 120)
    if (weather === 'silent') {
      await changes
      return undefined
    }
    const luck = weather === 'rough' ? throws() : 1
    if (luck < 0.1) return undefined
    if (luck < 0.2 && writes) return refusal
    if (writes) arrives(call)
    const reply = await pass()
    const isUnheard = weather === 'deaf' && call.path.includes('rpc/rn_paper_land')
    return luck < 0.35 || isUnheard ? undefined : reply
  })
  return {
    async turn(to: Weather): Promise<void> {
      change(to)
      await (to === 'away' ? line.cut() : line.mend())
    },
    async end(): Promise<void> {
      change('good')
      line.by()
      await line.mend()
    },
  }
}
