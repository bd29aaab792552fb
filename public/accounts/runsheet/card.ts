// Past calls that a workbook brought to the open account. They wait for its Save like everything else on the page.
import { everyWeeks, counted, $, assign } from '../../theme/index.ts'
import { withCalls, type CardVisit } from '../../workbook-reader/runsheet/visits.ts'
import { fillFrequency } from '../list/frequency.ts'
import type { RecordCard } from '../record/cards.ts'
import { canWrite, changed, isInternal, settingsOf } from '../state.ts'
import { importVisits } from './visits.ts'

/** The past calls from one workbook. `file`: the name of its file. */
interface WorkbookCalls {
  file: string
  /** The year of the workbook's calls. Workbooks are told apart by it, because those of two years may have the same file name. */
  year: number
  visits: CardVisit[]
}

/**
 * The workbooks whose calls wait for the save, the newest year first: if two have the same call, the newer one counts. `drop` changes with each
 * workbook that comes, so that the record counts as changed; it is 0 while there are no calls.
 */
const waitingCalls = { drop: 0, books: [] as WorkbookCalls[] }
/** The last number that `waitingCalls.drop` was given. */
let dropCount = 0

/**
 * Keeps a workbook's calls for the save. They replace those that other workbooks have brought for the same year. With `isBeside`, they replace them
 * only if the file has the same name.
 */
export function keepWorkbookCalls(book: WorkbookCalls, isBeside: boolean): void {
  const others = waitingCalls.books.filter(({ file, year }) => year !== book.year || (isBeside && file !== book.file))
  const books = [...others, book].sort((a, b) => b.year - a.year)
  assign(waitingCalls, { drop: books.some(({ visits }) => visits.length) ? ++dropCount : 0, books })
}

/** Removes the message about an imported workbook, when another account opens or the changes are discarded. */
export const clearReport = (): void => $('cardRead').replaceChildren()

export const runsheetCard: RecordCard<number> = {
  async read({ id }) {
    clearReport()
    $('cardDrop').hidden = !canWrite() || isInternal(id)
  },
  seed: () => void assign(waitingCalls, { drop: 0, books: [] }),
  state: () => waitingCalls.drop,
  async save({ id }) {
    const { error } = await importVisits(id, waitingCalls.books.map(({ visits }) => visits).reduce(withCalls, []))
    // The calls wait for the next save, which leaves out those that are on file by then.
    if (error) return { failed: `The visit history failed: ${error}`, after: 'Saved' }
    // `set`: holds the account if it had no call frequency and has one now. `unknown`: why none could be estimated.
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
