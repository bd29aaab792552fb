// Past calls that a workbook brought to the open account. They wait for its Save like everything else on the page.
import { everyWeeks, counted, $, assign } from '../../theme/index.ts'
import { withCalls, type CardVisit } from '../../workbook-reader/runsheet/visits.ts'
import { fillFrequency } from '../list/frequency.ts'
import type { RecordCard } from '../record/cards.ts'
import { canWrite, changed, isInternal, settingsOf } from '../state.ts'
import { importVisits } from './visits.ts'

/** By workbook. `drop` tells what was held at one time from what was at another; 0 while nothing is. */
const held = { drop: 0, books: new Map<string, CardVisit[]>() }
let drops = 0

/** In place of those of other workbooks, or beside them. */
export function holdVisits(file: string, visits: CardVisit[], isBeside = false): void {
  const books = new Map(isBeside ? held.books : []).set(file, visits)
  assign(held, { drop: [...books.values()].some(calls => calls.length) ? ++drops : 0, books })
}

/** What was read from a workbook says nothing of an account that holds none of it. */
export const clearReport = (): void => $('cardRead').replaceChildren()

export const runsheetCard: RecordCard<number> = {
  async read({ id }) {
    clearReport()
    $('cardDrop').hidden = !canWrite() || isInternal(id)
  },
  seed: () => holdVisits('', []),
  state: () => held.drop,
  async save({ id }) {
    const { error } = await importVisits(id, [...held.books.values()].reduce(withCalls, []))
    // They are held on: what has landed is not written again.
    if (error) return { failed: `The visit history failed: ${error}`, after: 'Saved' }
    const { set, error: unknown } = await fillFrequency([id])
    const settings = settingsOf(id)
    if (set[0] && settings) settings.call_frequency_weeks = set[0].weeks
    await changed('visits')
    if (unknown) return { failed: `Saved, but the call frequency could not be estimated: ${unknown}` }
    if (!set[0]) return {}
    return {
      note: `Call frequency set to ${everyWeeks(set[0].weeks)}, estimated from ${counted(set[0].calls, 'call')} on the card.`,
    }
  },
}
