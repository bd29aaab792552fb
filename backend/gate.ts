// Who waits for a turn. Each asker has one after the other, however much one of them asks, and none is spent on somebody who has left.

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
  /** Sends all away who wait. */
  clear: (why: unknown) => void
}

const left = () => Object.assign(new Error('Whoever asked has left.'), { hasLeft: true })

/** Passes over what nobody waits for any more. */
export function stayed({ isLeft }: Asker): void {
  if (isLeft?.()) throw left()
}

/** Whether work was never begun, because its asker had left by then. */
export const hasLeft = (error: unknown): boolean => error instanceof Error && 'hasLeft' in error

/** Lets `most` work at a time; `empty` is called when nobody does any more. */
export function gate(most: number, empty = () => {}): Gate {
  const line = new Map<string, Waiting[]>()
  let busy = 0

  /** The next one, whose asker stands last from then on. */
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
