// Limits how much work runs at a time. Askers take turns, however much one of them asks, and work for somebody who has left is skipped.

export interface Asker {
  /** The id of the login that asks, or the network address if nobody is signed in. */
  who: string
  /** Whether the sender has closed the connection, so that nobody would get the answer. */
  isLeft?: (() => boolean) | undefined
}

/** Work that waits for its turn. `go` begins it, and `fail` ends it with an error. */
interface WaitingWork {
  asker: Asker
  go: () => void
  fail: (error: unknown) => void
}

export interface Gate {
  /** Does the work once its turn has come. */
  run: <T>(asker: Asker, work: () => Promise<T>) => Promise<T>
  /** How many pieces of work wait: of everybody, or of one asker. */
  waiting: (who?: string) => number
  /** Fails all work that waits, for this reason. */
  clear: (why: unknown) => void
}

const leftError = () => Object.assign(new Error('Whoever asked has left.'), { hasLeft: true })

/** Throws when the asker has left, so that the work is skipped. */
export function throwIfLeft({ isLeft }: Asker): void {
  if (isLeft?.()) throw leftError()
}

/** Whether work wasn't begun because its asker had left. */
export const hasLeft = (error: unknown): boolean => error instanceof Error && 'hasLeft' in error

/** Lets `most` pieces of work run at a time. `onIdle` is called when none runs any more. */
export function gate(most: number, onIdle = () => {}): Gate {
  /** The work that waits, by asker (`who`). The first asker is the next to have a turn. */
  const queues = new Map<string, WaitingWork[]>()
  /** How many pieces of work run now. */
  let running = 0

  /** Takes the next piece of work in line. Its asker then goes to the end of the line. */
  function* takeNext(): Generator<WaitingWork> {
    for (const [who, [first, ...others]] of queues) {
      queues.delete(who)
      if (others.length) queues.set(who, others)
      yield first!
    }
  }

  function startNext(): void {
    for (const { asker, go, fail } of takeNext()) {
      if (!asker.isLeft?.()) return go()
      fail(leftError())
    }
    if (!--running) onIdle()
  }

  return {
    async run(asker, work) {
      if (running < most) running += 1
      else
        await new Promise<void>((go, fail) =>
          queues.set(asker.who, [...(queues.get(asker.who) ?? []), { asker, go, fail }]),
        )
      try {
        return await work()
      } finally {
        startNext()
      }
    },
    waiting: who =>
      (who === undefined ? [...queues.values()].flat() : (queues.get(who) ?? [])).filter(
        ({ asker }) => !asker.isLeft?.(),
      ).length,
    clear(why) {
      for (const { fail } of takeNext()) fail(why)
    },
  }
}
