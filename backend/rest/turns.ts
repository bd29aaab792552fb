// Who waits for one table, because it is locked or everybody asks for it, leaves connections for all that others ask for.
import { gate, type Asker, type Gate } from '../gate.ts'

/** Somebody else has held a lock for too long. */
const isLocked = (error: unknown) => (error as { code?: string }).code === '55P03'

type Turns = <T>(name: string, asker: Asker, work: () => Promise<T>) => Promise<T>

/**
 * Lets `most` requests work at a time, a quarter of them for one name. When one of these got no lock, whoever stands behind it would get none
 * either.
 */
export function turns(most: number): Turns {
  const all = gate(most)
  const names = new Map<string, Gate>()
  return async (name, asker, work) => {
    const own = names.get(name) ?? gate(Math.ceil(most / 4), () => names.delete(name))
    names.set(name, own)
    return own.pass(asker, async () => {
      try {
        return await all.pass(asker, work)
      } catch (error) {
        if (isLocked(error)) own.clear(error)
        throw error
      }
    })
  }
}
