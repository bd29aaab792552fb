// What the order summary lists: the call's order, less what is on paper in somebody else's hands.
import { assign } from '../../theme/index.ts'
import { isFixed } from '../paper/standing.ts'
import { page, type Line } from '../state.ts'

export const sumLines = (): Line[] => page.SUM.map(i => page.LINES[i]!)

/** Sorts the call's order into what is still to raise and what is not. Answers how many lines are ordered at all. */
export function sortOrder(): number {
  const ordered = [...page.LINES.keys()].filter(i => page.LINES[i]!.ordered)
  const isHeld = (i: number) => isFixed(page.LINES[i]!)
  assign(page, { SUM: ordered.filter(i => !isHeld(i)), PAPERLINES: ordered.filter(isHeld) })
  return ordered.length
}
