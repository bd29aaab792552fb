// Who waits for one table, because it is locked or everybody asks for it, leaves connections for all that others ask for.

interface Line {
  busy: number
  waiting: { go: () => void; fail: (error: unknown) => void }[]
}

/** Somebody else has held a lock for too long. */
const isLocked = (error: unknown) => (error as { code?: string }).code === '55P03'

/** Lets `most` requests of one name work at a time. When one of them got no lock, whoever stands behind it would get none either. */
export function turns(most: number): <T>(name: string, work: () => Promise<T>) => Promise<T> {
  const lines = new Map<string, Line>()
  return async (name, work) => {
    const line = lines.get(name) ?? { busy: 0, waiting: [] }
    lines.set(name, line)
    if (line.busy < most) line.busy += 1
    else await new Promise<void>((go, fail) => line.waiting.push({ go, fail }))
    try {
      return await work()
    } catch (error) {
      if (isLocked(error)) for (const { fail } of line.waiting.splice(0)) fail(error)
      throw error
    } finally {
      const next = line.waiting.shift()
      if (next) next.go()
      else if (!--line.busy) lines.delete(name)
    }
  }
}
