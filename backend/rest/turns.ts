// Shares out the connections to the database. Requests for one table, which may be locked or much in use, leave enough of them for everything else.
import { gate, type Asker, type Gate } from '../gate.ts'

/** Whether a request failed because somebody else has held a lock for too long. */
const isLocked = (error: unknown) => (error as { code?: string }).code === '55P03'

/** Does `work` once its turn has come. `name`: what it needs, such as a table. */
type Turns = <T>(name: string, asker: Asker, work: () => Promise<T>) => Promise<T>

/**
 * Lets `most` requests work at a time, and a quarter of that for one `name`, such as a table. When one of these gets no lock, those that wait behind
 * it would get none either, so all of them fail at once.
 */
export function turns(most: number): Turns {
  const gateForAll = gate(most)
  /**
   * For each name, such as a table, the gate that limits how many of its requests work at a time. It is kept as long as any of them works or waits.
   */
  const gates = new Map<string, Gate>()
  return async (name, asker, work) => {
    const gateForName = gates.get(name) ?? gate(Math.ceil(most / 4), () => gates.delete(name))
    gates.set(name, gateForName)
    return gateForName.run(asker, async () => {
      try {
        return await gateForAll.run(asker, work)
      } catch (error) {
        if (isLocked(error)) gateForName.clear(error)
        throw error
      }
    })
  }
}
