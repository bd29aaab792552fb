// The sentences that the page shows for a card, a store's workbook: what an update writes into it, and what it leaves out.
import type { Decision } from './decide.ts'
import { colLet } from './places.ts'

/**
 * The report's sentences about one card. `near`: how many days apart two calls may be and still be taken for one. `dry`: the update only tells what
 * it would write.
 */
export function linesOf(
  { callsElsewhere, held, hidden, skipped, noRoom, waiting, added, missingParts, isFull, adds, fills }: Decision,
  near: number,
  dry: boolean,
): string[] {
  const lines: string[] = []
  /** Adds a sentence that lists something, unless there is nothing to list. */
  const say = <T>(list: T[], start: string, each: (one: T) => string, between = ', ') => {
    if (list.length) lines.push(start + list.map(each).join(between))
  }
  say(
    held,
    `HELD, not written -- within ${near} days of a hand-written row: `,
    ({ v, beside }) => `app ${v.visit_date} beside card ${beside.label}`,
    '; ',
  )
  say(callsElsewhere, "for another year's card: ", ({ visit_date }) => visit_date)
  say(skipped, 'already on the card: ', ({ v }) => v.visit_date)
  if (noRoom.length) lines.push(`NO ROOM for ${noRoom.length} -- the card's empty rows ran out`)
  say(
    hidden,
    'NOT written, on rows that a filter hides -- take the filter off first: ',
    ({ v, row }) => `${v.visit_date} (row ${row})`,
  )
  say(
    added,
    `${dry ? 'would add' : 'added'} to the card's Set Up Sheet: `,
    ({ name, suRow, col }) => `${name} (row ${suRow}, column ${colLet(col)})`,
  )
  say(
    waiting,
    'NOT written yet, since the call is still open -- run this again once it is complete: ',
    ({ v, parts }) => `${v.visit_date} (${parts.join(', ')})`,
    '; ',
  )
  const fullWords = isFull ? ' (no empty part rows left on its Set Up Sheet)' : ''
  say([...missingParts], `parts with no column on the card, NOT written${fullWords}: `, part => part)
  say(adds, `${dry ? 'would add' : 'adding'} ${adds.length}: `, ({ v, row }) => `${v.visit_date} -> row ${row}`)
  say(
    fills,
    `${dry ? 'would fill in' : 'filling in'} on visits already on the card: `,
    ({ v, row, cells }) => `${v.visit_date} row ${row} (${cells.map(({ part }) => part).join(', ')})`,
    '; ',
  )
  if (!adds.length && !fills.length && !hidden.length && !noRoom.length) lines.push('nothing to add')
  return lines
}
