// What the order summary lists: the call's order, less what is on paper that the rep can't change any more.
import { assign } from '../../theme/index.ts'
import { isSpecial } from '../catalogue.ts'
import { isFixed, owedOf, paperForSaves, type Owed } from '../paper/status.ts'
import { page, type Line } from '../state.ts'

/** What a line orders that is neither billed nor requested yet. Documents that the next save updates don't count as billing it. */
const owedFor = (line: Line): Owed[] => owedOf(page.LINES, paperForSaves()).filter(one => one.line === line)
/** How many units `all` are together; below zero if they come back. */
const unitsOf = (all: Owed[]): number => all.reduce((sum, { qty }) => sum + qty, 0)

/** How many units of a line the summary lists: what is ordered, less what is on paper that the rep can't change any more. */
export const unitsToBill = (line: Line): number => (isFixed(line) ? unitsOf(owedFor(line)) : (line.ordered ?? 0))

/** How many units of a line are still to be requested as a special order. */
export const unitsToRequest = (line: Line): number => unitsOf(owedFor(line).filter(one => one.isToRequest))

/**
 * The lines of the summary. `ordered`: without units on paper that the rep can't change any more. `due`: also without special orders that haven't
 * arrived.
 */
export const sumLines = (): (Line & { due: number })[] =>
  page.SUM.map(i => page.LINES[i]!).map(line => {
    const ordered = unitsToBill(line)
    return { ...line, ordered, due: isSpecial(line) ? unitsOf(owedFor(line).filter(one => !one.isToRequest)) : ordered }
  })

/**
 * Sorts the ordered lines into those still to be billed or requested (`SUM`) and those on paper that the rep can't change any more (`PAPERLINES`). A
 * line may be both. Answers how many lines are ordered.
 */
export function sortOrder(): number {
  const ordered = [...page.LINES.keys()].filter(i => page.LINES[i]!.ordered)
  assign(page, {
    SUM: ordered.filter(i => unitsToBill(page.LINES[i]!)),
    PAPERLINES: ordered.filter(i => isFixed(page.LINES[i]!)),
  })
  return ordered.length
}
