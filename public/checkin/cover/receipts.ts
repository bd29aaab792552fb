// Compares the receipts under Misc on the screen with those on file, and merges the two.
import type { Misc } from '../state.ts'

/** What a receipt says, as one text to be compared. */
export const wordsOf = ({ description, amount }: Omit<Misc, 'id'>): string =>
  JSON.stringify([description.trim(), amount])

/** What somebody types of a receipt. */
type Fields = Omit<Misc, 'id'>

/** The fields in a text that `wordsOf` has made; null without a text. */
export function fieldsOf(words: string | undefined): Fields | null {
  if (!words) return null
  const [description, amount] = JSON.parse(words) as [string, number | null]
  return { description, amount }
}

export const isBlank = ({ description, amount }: Misc): boolean => !description.trim() && amount === null

/** What each receipt said when this page last read or saved it, by id. Only these receipts may be deleted here. */
type Known = ReadonlyMap<string, string>

/** Whether a receipt says something else than when it was last read or saved. */
const isTyped = (line: Misc, known: Known) => known.get(line.id) !== wordsOf(line)

/**
 * Makes one receipt of the one on file (`line`) and the one on the screen (`mine`). A field that nobody has changed on the screen is as on file. A
 * changed one is as it was typed or, with `typed` false, as it was before the typing.
 */
function fieldByField(line: Misc, mine: Misc, words: string | undefined, typed: boolean): Misc {
  const before = fieldsOf(words)
  if (!before) return typed ? mine : line
  const from = typed ? mine : before
  return {
    id: line.id,
    description: mine.description.trim() === before.description ? line.description : from.description,
    amount: mine.amount === before.amount ? line.amount : from.amount,
  }
}

/** What each receipt on file is compared with from now on, to find out whether it was changed here. */
export function knownNow(stored: Misc[], here: Misc[], known: Known): [string, string][] {
  // The receipts on the screen, by id.
  const own = new Map(here.map(line => [line.id, line]))
  const onFile = stored.map((line): [string, string] => {
    const [mine, before] = [own.get(line.id), known.get(line.id)]
    // A receipt that was removed here is compared with what it said then: if somebody else has changed it since, the save that deletes it asks first.
    return [line.id, mine ? wordsOf(fieldByField(line, mine, before, false)) : (before ?? wordsOf(line))]
  })
  // If somebody else has removed a receipt that was changed here, the save asks before it makes the receipt again.
  const gone = [...known].filter(
    ([id]) => own.has(id) && isTyped(own.get(id)!, known) && !stored.some(line => line.id === id),
  )
  return [...onFile, ...gone]
}

/** The receipts to show after the sheet was read again. What was typed or removed on the screen stays so; all else is as on file. */
export function mergedReceipts(stored: Misc[], here: Misc[], known: Known): Misc[] {
  // The receipts on the screen, by id.
  const own = new Map(here.map(line => [line.id, line]))
  const onFile = new Set(stored.map(({ id }) => id))
  return [
    ...stored.flatMap(line => {
      const mine = own.get(line.id)
      if (!mine) return known.has(line.id) ? [] : line
      return isTyped(mine, known) ? fieldByField(line, mine, known.get(line.id), true) : line
    }),
    ...here.filter(line => !onFile.has(line.id) && isTyped(line, known)),
  ]
}

/** Whether receipts were typed or removed here, and not saved. */
export const hasTyped = (here: Misc[], known: Known): boolean =>
  here.some(line => isTyped(line, known) && (known.has(line.id) || !isBlank(line))) ||
  [...known.keys()].some(id => !here.some(line => line.id === id))
