// Saves the quantities in the boxes.
import { saveRows, standsNow } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { listed } from '../../theme/index.ts'
import { page } from '../state.ts'
import { countOf, isTyped, keepTyped, saidIn, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { say } from './writing.ts'

/** The ids of lines on which somebody else has saved another quantity. The person was told, and may save again to replace it. */
const told = new Set<unknown>()

/** Called when lines were taken off the ticket meanwhile. Saves the rest, but not before a signature (`quiet`): the signer has to see it first. */
async function saveLeft(said: PullLine[], quiet: boolean): Promise<boolean> {
  await reload()
  const off = said.filter(({ id }) => !page.LINES.some(line => line.id === id)).map(({ bill_no }) => bill_no ?? '')
  if (quiet || !off.length || !(await savePulled(true))) return false
  say(`${listed(off)} ${off.length > 1 ? 'are' : 'is'} not on this load any more. The rest is saved.`)
  return true
}

export async function savePulled(quiet = false, only = page.LINES): Promise<boolean> {
  // Nothing would come onto the van for a quantity below 0, whatever was pulled.
  const below = only.filter(line => countOf(line) < 0).map(({ bill_no }) => bill_no)
  if (below.length) {
    say(`Could not save: ${below.join(', ')} can’t be below 0.`)
    return false
  }
  const said = only.filter(line => saidIn(line) !== null)
  const isLeft = said.some(line => told.has(line.id) && !isTyped(line))
  told.clear()
  if (isLeft) {
    await reload()
    return false
  }
  const rows = said.map(line => ({
    key: { id: line.id },
    now: { qty_received: saidIn(line) },
    known: { qty_received: line.qty_received },
  }))
  const { error, status, others } = await saveRows(client, 'rn_stock_doc_lines', rows, (_, stands, { id }) =>
    standsNow(`pulled of ${said.find(line => line.id === id)!.bill_no}`, stands),
  )
  // Where nothing was typed here, the quantity that somebody else has saved is shown.
  if (others?.some(({ key }) => !isTyped(said.find(({ id }) => id === key.id)!))) {
    await reload()
    return false
  }
  for (const { key } of others ?? []) told.add(key.id)
  if (error?.code === 'deleted') return saveLeft(said, quiet)
  if (error) {
    // The load may have been signed meanwhile. Read again, the sheet shows that.
    if (status && !others) await reopen(page.DOC!.id)
    say(`Could not save: ${error.message}`)
    return false
  }
  // What was typed during the save is not saved yet, and `keepTyped` notes that.
  for (const [i, line] of said.entries()) {
    line.qty_received = rows[i]!.now.qty_received
    keepTyped(line)
  }
  if (!quiet) say('Saved.', 'ok')
  return true
}
