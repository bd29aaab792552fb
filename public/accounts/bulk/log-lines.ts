// Lines for the import's log about what has worked: what was imported, merged, cut short, corrected or left out.
import { everyWeeks, counted } from '../../theme/index.ts'
import type { CardReading } from '../../workbook-reader/file.ts'
import type { Visits } from '../../workbook-reader/runsheet/visits.ts'
import { accountChangeWords } from '../people/roster.ts'
import type { ImportWishes, PeopleImport } from '../people/rows.ts'
import type { ShelfImport } from '../runsheet/shelf.ts'
import type { Imported } from '../runsheet/visits.ts'

const commaList = (parts: string[]) => parts.join(', ')

/**
 * Says how many shelf lines were imported and priced, what was removed, and which parts have kept their incentives, because the signed-in person
 * can't change them without approval (`held`).
 */
export function shelfNotes(
  { shelf, priced, unpriced }: Pick<CardReading, 'shelf' | 'priced' | 'unpriced'>,
  { gone, held }: ShelfImport,
): string[] {
  if (!shelf.ok) return []
  const { items, repeats, trimmed } = shelf
  const lineWords = [
    counted(items.length, 'shelf line'),
    repeats.length && `(${counted(repeats.length, 'repeated part')} merged: ${commaList(repeats)})`,
    trimmed.length &&
      `(${counted(trimmed.length, 'service name')} cut to the first line — the card had more text under: ${commaList(trimmed)})`,
  ]
  const { matched, noPricingRow, noShelfLine } = priced
  // Shelf parts that are missing on the card's Pricing tab are named one by one, because they pay no incentive.
  const priceWords = [
    `${matched} priced from the Pricing tab`,
    noPricingRow.length &&
      `${counted(noPricingRow.length, 'shelf part')} with no Pricing row (${commaList(noPricingRow)})`,
    noShelfLine.length && `${counted(noShelfLine.length, 'Pricing row')} not on the shelf (${commaList(noShelfLine)})`,
  ]
  return [
    lineWords.filter(Boolean).join(' '),
    unpriced === null ? priceWords.filter(Boolean).join(', ') : `no incentives — ${unpriced}`,
    gone.length &&
      `took ${counted(gone.length, 'line')} off the shelf that the card does not list (${commaList(gone)})`,
    held.length &&
      `kept the incentives of ${counted(held.length, 'part')} (${commaList(held)}) — ask for the change on the account itself`,
  ].filter(note => typeof note === 'string')
}

/**
 * What was noticed while the calls of a card were read. `odd`: rows that were left out, because their date is unclear; `fixed`: dates whose year was
 * put right; `aside`: rows that were not taken for calls; `tabs`: notes on further tabs.
 */
type ReadingNotes = Partial<Pick<Visits, 'odd' | 'fixed' | 'aside' | 'tabs'>>

/** Notes on calls that were found on further tabs, on years that were typed wrong, and on rows that were not taken for calls. */
export const readNotes = ({ fixed = [], aside = [], tabs = [] }: ReadingNotes): string[] =>
  [
    ...tabs,
    fixed.length &&
      `${counted(fixed.length, 'date')} with a year typed wrong on the card, read right: ${fixed.join('; ')}`,
    aside.length && `not read as calls: ${commaList(aside)}`,
  ].filter(note => typeof note === 'string')

/** Notes on rows that were left out because nobody can tell their date. */
export const oddNotes = ({ odd = [] }: ReadingNotes): string[] =>
  odd.length
    ? [
        `${counted(odd.length, 'card row')} left out, because the date is unclear — correct ${
          odd.length === 1 ? 'it' : 'them'
        } on the card: ${commaList(odd)}`,
      ]
    : []

export const dateNotes = (dates: ReadingNotes): string[] => [...readNotes(dates), ...oddNotes(dates)]

/** Says how many past calls were new, how many on file got something that they lacked, and how many stay as they were. */
export function visitNote({ added, repaired, skipped }: Imported, dates: ReadingNotes): string {
  const parts = [
    added && counted(added, 'past visit'),
    repaired && `${repaired} refilled`,
    skipped && `${skipped} already on file`,
    ...dateNotes(dates),
  ]
  return parts.filter(Boolean).join(', ') || 'no visit history'
}

export const frequencyNote = ({ weeks, calls }: { weeks: number; calls: number }): string =>
  `calls ${everyWeeks(weeks)} (estimated from ${counted(calls, 'call')})`

/** Says how many people the spiff tab lists, whom it no longer lists (`gone`), and for whom it has another payout account (`moved`). */
export const peopleNotes = (
  { advisors, technicians }: { advisors: number; technicians: number },
  { gone, moved }: PeopleImport,
  { removesLeavers, replacesPayoutAccounts }: ImportWishes,
): string[] => [
  `${counted(advisors, 'advisor')}, ${counted(technicians, 'technician')}`,
  ...(gone.length
    ? [
        `${removesLeavers ? 'took off' : 'kept'} ${counted(gone.length, 'person', 'people')} the tab no longer lists (${commaList(gone)})`,
      ]
    : []),
  ...(moved.length ? [`${replacesPayoutAccounts ? 'changed' : 'did not change'} ${accountChangeWords(moved)}`] : []),
]
