// The line between a device and a server, as it is on the road.
import type { Call, Line } from '../pages/line.ts'
import { pause } from './dice.ts'

/**
 * `slow`: requests take longer. `rough`: now and then a request or its answer is lost, or a write is refused. `silent`: requests get no answer.
 * `away`: they fail at once. `deaf`: held documents reach the database, and the answer is lost.
 */
export type Weather = 'good' | 'slow' | 'rough' | 'silent' | 'away' | 'deaf'

const refusal = {
  status: 500,
  headers: { 'content-type': 'application/json', 'access-control-allow-origin': '*' },
  body: Buffer.from('{"message":"out of order","code":"XX000"}'),
}

/** `arrives` is called for each write that reaches the server, even if its answer is lost. */
export function weatherOn(line: Line, throws: () => number, arrives: (call: Call) => void) {
  let weather: Weather = 'good'
  /** Settles with the next change of the weather. Until then, requests of silent weather wait. */
  let changes = Promise.resolve()
  let clears = () => {}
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
