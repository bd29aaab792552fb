// Saves the pulled quantities that are typed on the sheet of a load.
import { saveRows, sayValueNow, whyNot } from '../../data/index.ts'
import { client, whyNoNumber } from '../../page/index.ts'
import { withAnd } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isTyped, keepTyped, typedQty, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { say } from './writing.ts'

/** The ids of lines on which somebody else has saved another quantity. The person was told, and may save again to replace it. */
const toldLines = new Set<unknown>()

/**
 * Called when a save has found that lines were taken off the ticket. Reads the load again, and saves the other lines. Before a signature (`quiet`) it
 * doesn't save them: the person who signs has to see the change first.
 */
async function saveRest(filled: PullLine[], quiet: boolean): Promise<boolean> {
  await reload()
  const takenOff = filled
    .filter(({ id }) => !page.LINES.some(line => line.id === id))
    .map(({ bill_no }) => bill_no ?? '')
  if (quiet || !takenOff.length || !(await savePulled(true))) return false
  say(`${withAnd(takenOff)} ${takenOff.length > 1 ? 'are' : 'is'} not on this load any more. The rest is saved.`)
  return true
}

/** Saves the typed quantities, or those of the lines in `only`. `quiet`: without the message “Saved.” */
export async function savePulled(quiet = false, only = page.LINES): Promise<boolean> {
  const unread = only.map(({ bill_no, pulled }) => whyNoNumber(`The quantity of ${bill_no}`, pulled, 0)).find(Boolean)
  if (unread) {
    say(unread)
    return false
  }
  const linesWithQty = only.filter(line => typedQty(line) !== null)
  // Whether the person was told that somebody else has saved another quantity on a line (`toldLines`), and has taken back their own since. Then the
  // other person's quantity is shown.
  const acceptsOthers = linesWithQty.some(line => toldLines.has(line.id) && !isTyped(line))
  toldLines.clear()
  if (acceptsOthers) {
    await reload()
    return false
  }
  const rows = linesWithQty.map(line => ({
    key: { id: line.id },
    now: { qty_received: typedQty(line) },
    known: { qty_received: line.qty_received },
  }))
  const { error, status, others } = await saveRows(client, 'rn_stock_doc_lines', rows, (_, stands, { id }) =>
    sayValueNow(`pulled of ${linesWithQty.find(line => line.id === id)!.bill_no}`, stands),
  )
  // If somebody else has saved a quantity on a line where this person has typed nothing, the load is read again and shows that quantity.
  if (others?.some(({ key }) => !isTyped(linesWithQty.find(({ id }) => id === key.id)!))) {
    await reload()
    return false
  }
  for (const { key } of others ?? []) toldLines.add(key.id)
  if (error?.code === 'deleted') return saveRest(linesWithQty, quiet)
  if (error) {
    // The save may have failed because the load was signed in the meantime. The load is read again to show that.
    if (status && !others) await reopen(page.DOC!.id)
    say(whyNot('Could not save', error.message))
    return false
  }
  // What was typed while the request ran is not saved yet. `keepTyped` keeps it as unsaved.
  for (const [i, line] of linesWithQty.entries()) {
    line.qty_received = line.onFile = rows[i]!.now.qty_received
    keepTyped(line)
  }
  if (!quiet) say('Saved.', 'ok')
  return true
}
