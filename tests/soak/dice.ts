/** The same throws for the same seed, each from 0 to just below 1. */
export function dice(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Decisions of a play. Each takes one throw of its dice, so that the same seed decides the same. */
export interface Luck {
  /** A whole number from 0 to `n` - 1. */
  below: (n: number) => number
  /** Undefined where the list is empty. */
  oneOf: <T>(list: readonly T[]) => T
  /** Whether something happens that does in this share of all cases. */
  chance: (share: number) => boolean
  /** One of several things, each as often as its weight says. */
  weighted: <T>(list: readonly (readonly [weight: number, thing: T])[]) => T
}

export function luckBy(throws: () => number): Luck {
  const below = (n: number) => Math.floor(throws() * n)
  return {
    below,
    oneOf: list => list[below(list.length)]!,
    chance: share => throws() < share,
    weighted(list) {
      let left = throws() * list.reduce((sum, [weight]) => sum + weight, 0)
      return list.find(([weight]) => (left -= weight) < 0)![1]
    },
  }
}

export const pause = (ms: number) => new Promise<void>(done => setTimeout(done, ms))

/** Whether a busy machine has given up a request, and with it all that it had written. It can be sent again. */
export const tookTooLong = (error: { code?: string } | null): boolean => ['57014', '55P03'].includes(error?.code ?? '')
