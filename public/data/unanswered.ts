// Calls whose paper was sent and got no answer. The paper may be on file, so it isn't made again until the call's paper has been read.
import { device, parsed } from '../theme/index.ts'

/** Under this key the device keeps the ids of the calls whose paper got no answer. */
const key = 'rn.unheardPaper'
const unansweredCalls = () => parsed<string[]>(device.read(key)) ?? []
/** The ids of the calls whose paper got no answer, without that of `visit`. */
const others = (visit: string) => unansweredCalls().filter(one => one !== visit)

/** The calls whose paper was sent and got no answer. */
export const rnUnansweredPaper = {
  has: (visit: string): boolean => unansweredCalls().includes(visit),
  note: (visit: string) => device.write(key, JSON.stringify([...others(visit), visit])),
  answered(visit: string): void {
    if (rnUnansweredPaper.has(visit)) device.write(key, JSON.stringify(others(visit)))
  },
  /**
   * Sends a call's paper. Before that, the call is noted as unanswered, because the page may be closed before the answer comes. The answer takes the
   * note off.
   */
  async send<A extends { status: number }>(visit: string, request: PromiseLike<A>): Promise<A> {
    rnUnansweredPaper.note(visit)
    const answer = await request
    if (answer.status) rnUnansweredPaper.answered(visit)
    return answer
  },
}
