// How a raise ends. A step that ends it throws its outcome.
import type { PaperView } from '../../data/index.ts'

export interface Outcome {
  said: string
  isGood: boolean
  /** The document to go to. */
  paper?: PaperView | null
}

export class Ended extends Error {
  constructor(readonly outcome: Outcome | null) {
    super(outcome?.said)
  }
}

export const refuse = (said: string): Ended => new Ended({ said, isGood: false })
/** The person thought better of it: nothing is said of that. */
export const declined = (): Ended => new Ended({ said: '', isGood: true })
export const isDeclined = (error: unknown): boolean => error instanceof Ended && error.outcome?.said === ''
/** `said` left out: the person declined, or has been told already. */
export const ended = (said?: string): Ended => new Ended(said === undefined ? null : { said, isGood: true })
