// How making paper ends: with an `Outcome`, or with a `Stopped` that is thrown by a step that can't go on.
import type { PaperView } from '../../data/index.ts'
import { page, type Visit } from '../state.ts'

/** How a press on Invoice or Submit for delivery has ended. */
export interface Outcome {
  message: string
  isGood: boolean
  /** The document to go to. */
  paper?: PaperView | null
}

/** `said`: the message for the rep. Blank if the rep has answered a question with no, and null if the rep has read the reason already. */
export class Stopped extends Error {
  constructor(readonly said: string | null) {
    super(said ?? '')
  }
}

/** To be thrown when no paper can be made. `said` tells the rep why. */
export const refuse = (said: string): Stopped => new Stopped(said)
/** The rep declined: no message is shown. */
export const declined = (): Stopped => new Stopped('')
export const isDeclined = (error: unknown): boolean => error instanceof Stopped && error.said === ''
/** The rep has read the reason already, or has left the call: no other message is shown. */
export const alreadyTold = (): Stopped => new Stopped(null)

/** Stops when the rep has gone to another call meanwhile, with the browser's Back for instance: `page` holds that call's order and paper by now. */
export function stopIfLeft(visit: Visit): void {
  if (page.VISIT !== visit) throw alreadyTold()
}
