// Opens the count sheet. It lists what is on board, and the parts on stores' shelves that were never on board.
import { client, tell, withButtonOff } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { readHand } from '../hand/read.ts'
import { byBill, canonOf, keyOf, LABEL } from '../parts.ts'
import { page, type CountMode, type CountRow } from '../state.ts'
import { asking } from '../views.ts'
import { lookForEarlier } from './ledger.ts'
import { onTheWay } from './on-the-way.ts'
import { openSheet, say } from './sheet.ts'

/** The parts on the shelves of the stores that this van serves. The warehouse serves all stores. */
async function readShelves() {
  const { data, error } = await client.rpc('rn_shelf_parts', { p_location: page.LOC!.id }, { get: true })
  return { lines: (data ?? []) as { part_no: string; service_label: string | null }[], error }
}

/** The rows of a new count sheet. `shelves`: the parts on stores' shelves, each with the shelf's name for it (`service_label`). */
function rowsFor(mode: CountMode, shelves: Awaited<ReturnType<typeof readShelves>>['lines']): CountRow[] {
  const onHand = mode === 'transfer' ? page.HAND.filter(({ on_hand }) => on_hand > 0) : page.HAND
  const rows = new Map<string, CountRow>(
    onHand.map(({ part_no, on_hand, seen }) => [keyOf(part_no), { part_no, expected: on_hand, seen, counted: '' }]),
  )
  for (const { part_no, service_label } of shelves) {
    const key = keyOf(part_no)
    // A transfer lists only what is on the van. Parts that are only on the shelves of stores are left out.
    if (mode !== 'transfer' && !rows.has(key)) rows.set(key, { part_no: canonOf(part_no), expected: 0, counted: '' })
    const label = service_label?.trim()
    if (label && !LABEL.has(key)) LABEL.set(key, label)
  }
  return [...rows.values()].sort(byBill)
}

/**
 * Opens the count sheet, but only if the stock was just read from the server: what is posted is the difference from that stock. `isWanted`: tells
 * after the reading whether the sheet may still open. By default it may not if the person has asked for something else meanwhile.
 */
export async function startCount(mode: CountMode = 'count', isWanted = asking()): Promise<void> {
  tell('stockMsg', '')
  // What became of an earlier sheet whose posting got no answer, in words; or why the page can't find out.
  const earlier = await lookForEarlier(mode)
  const [unread, shelves, away] = await Promise.all([readHand(), readShelves(), mode === 'count' ? onTheWay() : []])
  const why = 'why' in earlier ? earlier.why : unread
  if (why) return tell('stockMsg', `Could not read the stock: ${why}`)
  if (!isWanted()) return
  // If the goods on their way can't be read now, the sheet opens without the sentences about them. They are read again before it is posted.
  openSheet(mode, rowsFor(mode, shelves.lines), 'why' in away ? [] : away)
  if (shelves.error && mode !== 'transfer')
    say(`The shelves could not be read, so only what has been on board is listed: ${shelves.error.message}`)
  else if ('words' in earlier) say(earlier.words, 'ok')
}

const startReceive = (): Promise<void> => startCount('receive')

export function wireStart(): void {
  $('countBtn').addEventListener('click', () => void withButtonOff('countBtn', null, () => startCount()))
  $('receiveBtn').addEventListener('click', () => void withButtonOff('receiveBtn', null, startReceive))
}
