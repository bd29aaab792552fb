// Calls whose paper was sent without an answer since. It may be on file, so none is made anew before somebody has looked.
import { device, parsed } from '../theme/index.ts'

const key = 'rn.unheardPaper'
const all = () => parsed<string[]>(device.read(key)) ?? []
const others = (visit: string) => all().filter(one => one !== visit)

export const rnUnheardPaper = {
  has: (visit: string): boolean => all().includes(visit),
  note: (visit: string) => device.write(key, JSON.stringify([...others(visit), visit])),
  heard(visit: string): void {
    if (rnUnheardPaper.has(visit)) device.write(key, JSON.stringify(others(visit)))
  },
  /** Noted before it leaves, with the first look at its answer: the page may be closed by then. */
  async send<A extends { status: number }>(visit: string, request: PromiseLike<A>): Promise<A> {
    rnUnheardPaper.note(visit)
    const answer = await request
    if (answer.status) rnUnheardPaper.heard(visit)
    return answer
  },
}
