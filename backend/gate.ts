// Limits how much work runs at a time. Askers take turns, however much one of them asks, and work for somebody who has left is skipped.

export interface Asker {
  /** The login, or the address of somebody who has none yet. */
  who: string
  isLeft?: (() => boolean) | undefined
}

interface Waiting {
  asker: Asker
  go: () => void
  fail: (error: unknown) => void
}

export interface Gate {
  /** Does the work once its turn has come. */
  pass: <T>(asker: Asker, work: () => Promise<T>) => Promise<T>
  /** How many wait, or how many of one asker. */
  waiting: (who?: string) => number
  /** Fails all work that waits, for this reason. */
  clear: (why: unknown) => void
}

const left = () => Object.assign(new Error('Whoever asked has left.'), { hasLeft: true })

/** Throws when the asker has left, so that the work is skipped. */
export function stayed({ isLeft }: Asker): void {
  if (isLeft?.()) throw left()
}

/** Whether work wasn't begun because its asker had left. */
export const hasLeft = (error: unknown): boolean => error instanceof Error && 'hasLeft' in error

/** Lets `most` work at a time; `empty` is called when nobody does any more. */
export function gate(most: number, empty = () => {}): Gate {
  const line = new Map<string, Waiting[]>()
  let busy = 0

  /** Takes the next one in line. Its asker then goes to the end of the line. */
  function* next(): Generator<Waiting> {
    for (const [who, [first, ...others]] of line) {
      line.delete(who)
      if (others.length) line.set(who, others)
      yield first!
    }
  }

  function leave(): void {
    for (const { asker, go, fail } of next()) {
      if (!asker.isLeft?.()) return go()
      fail(left())
    }
    if (!--busy) empty()
  }

  return {
    async pass(asker, work) {
      if (busy < most) busy += 1
      else
        await new Promise<void>((go, fail) =>
          line.set(asker.who, [...(line.get(asker.who) ?? []), { asker, go, fail }]),
        )
      try {
        return await work()
      } finally {
        leave()
      }
    },
    waiting: who =>
      (who === undefined ? [...line.values()].flat() : (line.get(who) ?? [])).filter(({ asker }) => !asker.isLeft?.())
        .length,
    clear(why) {
      for (const { fail } of next()) fail(why)
    },
  }
}
