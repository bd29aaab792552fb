// Writes what the boxes say.
import { saveRows, standsNow } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { listed } from '../../theme/index.ts'
import { page } from '../state.ts'
import { countOf, isTyped, keepTyped, saidIn, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { say } from './writing.ts'

/** Lines that somebody else has counted otherwise: whoever saves has been told. */
const told = new Set<unknown>()

/** Something was taken off the ticket. Whoever signs sees first what is left of it; else that is saved. */
async function saveLeft(said: PullLine[], quiet: boolean): Promise<boolean> {
  await reload()
  const off = said.filter(({ id }) => !page.LINES.some(line => line.id === id)).map(({ bill_no }) => bill_no ?? '')
  if (quiet || !off.length || !(await savePulled(true))) return false
  say(`${listed(off)} ${off.length > 1 ? 'are' : 'is'} gone now: taken off this load. The rest is saved.`)
  return true
}

export async function savePulled(quiet = false, only = page.LINES): Promise<boolean> {
  // The van would get none of it, whatever lies there.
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
  // What nobody has typed here gives way to what somebody has said elsewhere.
  if (others?.some(({ key }) => !isTyped(said.find(({ id }) => id === key.id)!))) {
    await reload()
    return false
  }
  for (const { key } of others ?? []) told.add(key.id)
  if (error?.code === 'deleted') return saveLeft(said, quiet)
  if (error) {
    // Signed by now, perhaps: then the sheet shows it.
    if (status && !others) await reopen(page.DOC!.id)
    say(`Could not save: ${error.message}`)
    return false
  }
  // Whoever has typed on meanwhile has not saved that.
  for (const [i, line] of said.entries()) {
    line.qty_received = rows[i]!.now.qty_received
    keepTyped(line)
  }
  if (!quiet) say('Saved.', 'ok')
  return true
}
