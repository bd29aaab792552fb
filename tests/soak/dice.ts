/** The same throws for the same seed. */
export function dice(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export const pause = (ms: number) => new Promise<void>(done => setTimeout(done, ms))

/** On a busy machine an act that took too long has been undone whole: it is done once more. */
export const tookTooLong = (error: { code?: string } | null): boolean => ['57014', '55P03'].includes(error?.code ?? '')
