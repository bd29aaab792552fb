// What the order summary lists: the call's order, less what is on paper in somebody else's hands.
import { assign } from '../../theme/index.ts'
import { isFixed, owedOf, ownPaper } from '../paper/standing.ts'
import { page, type Line } from '../state.ts'

/** How many of a line the next press bills: what is on paper in somebody else's hands is none of them. */
export const toBill = (line: Line): number =>
  isFixed(line)
    ? owedOf(page.LINES, ownPaper()).reduce((sum, one) => sum + (one.line === line ? one.qty : 0), 0)
    : (line.ordered ?? 0)

/** Each ordering what is to bill of it. */
export const sumLines = (): Line[] =>
  page.SUM.map(i => page.LINES[i]!).map(line => ({ ...line, ordered: toBill(line) }))

/** Sorts the call's order into what is still to raise and what is on paper; a line may be both. Answers how many lines are ordered at all. */
export function sortOrder(): number {
  const ordered = [...page.LINES.keys()].filter(i => page.LINES[i]!.ordered)
  assign(page, {
    SUM: ordered.filter(i => toBill(page.LINES[i]!)),
    PAPERLINES: ordered.filter(i => isFixed(page.LINES[i]!)),
  })
  return ordered.length
}
