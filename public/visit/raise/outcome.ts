// How a raise ends: what came of it is returned, and a step that can't go on throws why.
import type { PaperView } from '../../data/index.ts'

export interface Outcome {
  said: string
  isGood: boolean
  /** The document to go to. */
  paper?: PaperView | null
}

export class Stopped extends Error {
  constructor(readonly said: string | null) {
    super(said ?? '')
  }
}

export const refuse = (said: string): Stopped => new Stopped(said)
/** The person thought better of it: nothing is said of that. */
export const declined = (): Stopped => new Stopped('')
export const isDeclined = (error: unknown): boolean => error instanceof Stopped && error.said === ''
/** The person has been told already, or is elsewhere by now. */
export const told = (): Stopped => new Stopped(null)
