// Makes the lines of the sheet, from the parts on the shelf and what the call has saved of them, and suggests what to order.
import { callLine, figuresOf, type CallLine, type VisitJob } from '../data/index.ts'
import { assign, withAnd } from '../theme/index.ts'
import { caseOf, isOem, keyOf } from './catalogue.ts'
import { hasNotNumbers } from './not-numbers.ts'
import { isThrowCall, page, type Line, type ShelfRow } from './state.ts'
import { defaultOrder, demandOf, oemCases, oemWords, snapToCase, type Demand } from './suggest.ts'

/** What a line has before anything is counted, ordered or changed. */
const emptyFields = {
  ...figuresOf({}),
  id: null,
  edited: false,
  parChanged: false,
  deactivate: false,
  newShelf: false,
  notNumbers: {},
  arrivedFill: 0,
}

/** The line of a part on the shelf, before anything is counted. `sort`: its place on the sheet. */
export const blankLine = ({ id, part_no, product_id, service_label, par }: ShelfRow, sort: number): Line => ({
  ...emptyFields,
  shelf_id: id,
  part_no,
  product_id,
  service_label,
  ...figuresOf({ par_at_visit: par }),
  sort,
})

/** The line of a part that the shelf doesn't carry. `sort`: its place on the sheet. */
export const offShelfLine = (
  part_no: string,
  product_id: string | null,
  service_label: string | null,
  sort: number,
): Line => ({ ...emptyFields, shelf_id: null, part_no, product_id, service_label, sort })

/** The line with the figures that the call has saved for it. */
const asSaved = (line: Line, saved: CallLine): Line => ({ ...line, ...callLine(saved) })

/** The lines of a sheet: the shelf in its order, each part with what the call has saved of it, then the parts that only the call has. */
export function linesOf(shelf: ShelfRow[], saved: CallLine[]): Line[] {
  // The keys of the parts on the shelf, in its order.
  const keys = shelf.map(row => keyOf(row.part_no))
  // A part that the shelf lists in two spellings has a line for each.
  const isTwice = (key: string) => keys.indexOf(key) !== keys.lastIndexOf(key)
  const listedTwice = new Set(shelf.filter((_, i) => isTwice(keys[i]!)).map(row => row.part_no))
  // The key by which a saved line finds its line on the sheet: the spelling of a part that is listed twice, or the key (`keyOf`) of any other part.
  const lineKey = (part_no: string) => (listedTwice.has(part_no) ? `as ${part_no}` : keyOf(part_no))
  // The saved lines that have no place on the sheet yet, by `lineKey`.
  const unplaced = new Map(saved.map(line => [lineKey(line.part_no), line]))
  // Answers the saved line with this key, and takes it out of `unplaced`.
  const takeLine = (key: string) => {
    const own = unplaced.get(key)
    unplaced.delete(key)
    return own
  }
  const lines = shelf.map((row, i) => {
    const own = takeLine(lineKey(row.part_no)) ?? takeLine(keys[i]!)
    return own ? asSaved(blankLine(row, i), own) : blankLine(row, i)
  })
  for (const own of unplaced.values())
    lines.push(asSaved(offShelfLine(own.part_no, own.product_id, null, lines.length), own))
  return lines
}

/** The lines of a save that is held on this device, with its changes to the shelf, which the server doesn't have yet. */
export function linesOfJob(
  account: string,
  { rows, parRows, newShelfRows = [] }: Pick<VisitJob, 'rows' | 'parRows' | 'newShelfRows'>,
): Line[] {
  const shelf = page.SHELVES.get(account) ?? []
  const lines = linesOf(shelf, rows.map(callLine))
  for (const { id, par = null, active } of parRows) {
    const line = lines.find(one => one.shelf_id === id)
    if (line)
      assign(line, {
        par_at_visit: par,
        parChanged: par !== shelf.find(row => row.id === id)?.par,
        deactivate: active === false,
      })
  }
  for (const { part_no, product_id = null, service_label = null, par = null } of newShelfRows) {
    let line = lines.find(one => keyOf(one.part_no) === keyOf(part_no))
    if (!line) lines.push((line = offShelfLine(part_no, product_id, service_label, lines.length)))
    if (!line.shelf_id) assign(line, { newShelf: true, service_label, par_at_visit: line.par_at_visit ?? par })
  }
  return lines
}

/** The lines of a finished call, as they were saved. A part that is listed under two spellings keeps both lines, because both were ordered. */
export const linesOfFinished = (saved: CallLine[]): Line[] =>
  saved.map((own, sort) => asSaved(offShelfLine(own.part_no, own.product_id, null, sort), own))

/** The numbers of the parts that the next save takes off the store's shelf. */
export const comingOffShelf = (lines: Line[]): string[] =>
  lines.filter(({ deactivate }) => deactivate).map(({ part_no }) => part_no)

/**
 * Says which parts a save takes off the store's shelf, in words that follow "Saved." Blank if there are none. To be called before the save: after it,
 * the lines don't tell any more.
 */
export function offShelfWords(lines: Line[]): string {
  const parts = comingOffShelf(lines)
  return parts.length ? ` ${withAnd(parts)} ${parts.length > 1 ? 'are' : 'is'} off this account's shelf.` : ''
}

/** How much the store sells of a part; null if its past calls don't tell. */
function demandFor(line: Line): Demand | null {
  const slots = page.HISTORY.get(keyOf(line.part_no))
  if (!slots) return null
  const past = page.PAST.map(({ visit_date }, i) => ({
    date: visit_date,
    counted: slots[i]?.counted ?? null,
    ordered: slots[i]?.ordered ?? null,
  }))
  return demandOf(past.reverse(), page.CALL_WEEKS)
}

/** Shares of a case: how much of an OEM part a store has to sell between two calls for a case to be suggested (`oemCases`). */
const oemBands = () => ({ low: page.OEM_LOW, high: page.OEM_HIGH })
/** How many units are in a case of an OEM part. Null for other parts, which are ordered one by one. */
const caseSize = (line: Line): number | null => {
  const size = isOem(line) ? caseOf(line) : null
  return size && size >= 2 ? size : null
}

/** How many units the page suggests to order; null if the part has no stock level or wasn't counted. */
export function suggestedOrder(line: Line): number | null {
  const need = defaultOrder(line.par_at_visit, line.counted)
  const size = caseSize(line)
  return need && size ? oemCases(need, size, demandFor(line), oemBands()) : need
}

/** Says why none of an OEM part is suggested although the shelf lacks some. Blank if some is suggested, and for other parts. */
export function oemNote(line: Line): string {
  const need = defaultOrder(line.par_at_visit, line.counted)
  const size = caseSize(line)
  const demand = need && size && !line.edited ? demandFor(line) : null
  return demand && !oemCases(need!, size!, demand, oemBands()) ? oemWords(size!, demand) : ''
}

/**
 * Marks saved orders that differ from the suggestion: the rep has decided on them, so they don't follow the count. While a box of the line holds no
 * number, there is no suggestion to compare with. The draft has kept the mark then, unless the page has only just filled in the order.
 */
export function markDecided(lines: Line[]): void {
  for (const line of lines)
    if (line.arrivedFill || !hasNotNumbers(line))
      line.edited ||= line.ordered !== null && line.ordered !== suggestedOrder(line)
}

/** Says why returned goods can't go on a credit memo. Null when they can. */
export const refusedReturn = (line: Pick<Line, 'part_no' | 'ordered'>): string | null =>
  (line.ordered ?? 0) < 0 && isOem(line) && !isThrowCall()
    ? `${line.part_no} is OEM — OEM product is billed by the manufacturer, so it cannot be credited here. Take the return up with the OEM.`
    : null

/**
 * Runs when the rep leaves the box for a line's order: rounds to whole units, and for OEM parts to whole cases. Answers what to tell the rep, or
 * null.
 */
export function roundOrder(line: Line): string | null {
  if (line.ordered === null) return null
  const typed = Math.round(line.ordered)
  line.ordered = typed
  if (isThrowCall() || !isOem(line)) return null
  const refused = refusedReturn(line)
  if (refused) {
    line.ordered = null
    return refused
  }
  const size = caseOf(line)
  line.ordered = snapToCase(typed, size)
  if (line.ordered === typed) return null
  return `${line.part_no} is OEM — ordered in whole cases, so ${typed} became ${line.ordered} (${line.ordered / size!} × ${size}).`
}
