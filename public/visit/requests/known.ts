// Special orders that have arrived for the store: from then on they are ordinary product, and go on its next invoice.
import { isSpecial, keyOf } from '../catalogue.ts'
import { isAgain } from '../paper/owed.ts'
import { isThrowCall, page, type Arrival, type Line } from '../state.ts'

/** By part. After a call is over an arrival goes with the next one, also where a second set of paper opens it again. */
export const arrivals = (): Map<string, Arrival> =>
  page.READONLY || page.PAPER.some(doc => isAgain(doc, page.PAPER)) ? new Map() : page.ARRIVED

export const arrivedFor = ({ part_no }: Pick<Line, 'part_no'>): Arrival | null => arrivals().get(keyOf(part_no)) ?? null

/** Ordered from the distributor and not here yet: that is a request, and never goes on paper. What is thrown away has been here. */
export const isAwaited = (line: Pick<Line, 'part_no' | 'ordered'>): boolean =>
  (line.ordered ?? 0) > 0 && isSpecial(line) && !arrivedFor(line) && !isThrowCall()
