// Writes what the boxes say.
import { lots } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { page } from '../state.ts'
import { compareLines, countOf, isTyped, keepTyped, saidIn, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { say } from './writing.ts'

interface Due {
  qty: number
  typed: boolean
  lines: PullLine[]
}

/** Boxes that say another number than the one on file, a request for all that say the same. Blank is not said, and never zero. */
function due(lines: PullLine[]): Due[] {
  const all = new Map<string, Due>()
  for (const line of lines) {
    const qty = saidIn(line)
    if (qty === null || qty === line.qty_received) continue
    const typed = isTyped(line)
    const same = all.get(`${qty} ${typed}`) ?? { qty, typed, lines: [] }
    all.set(`${qty} ${typed}`, same)
    same.lines.push(line)
  }
  return [...all.values()].flatMap(one => lots(one.lines).map(some => ({ ...one, lines: some })))
}

function write({ qty, typed, lines }: Due) {
  const change = client
    .from('rn_stock_doc_lines')
    .update({ qty_received: qty })
    .in(
      'id',
      lines.map(({ id }) => id),
    )
  // What nobody has typed here gives way to what somebody has said elsewhere.
  return (typed ? change : change.is('qty_received', null)).select('id')
}

export async function savePulled(quiet = false, only = page.LINES): Promise<boolean> {
  // The van would get none of it, whatever lies there.
  const below = only.filter(line => countOf(line) < 0).map(({ bill_no }) => bill_no)
  if (below.length) {
    say(`Could not save: ${below.join(', ')} can’t be below 0.`)
    return false
  }
  let isSure = true
  for (const one of due(only)) {
    const { data, error, status } = await write(one)
    if (error) {
      // Signed by now, perhaps: then the sheet shows it.
      if (status) await reopen(page.DOC!.id)
      say(`Could not save: ${error.message}`)
      return false
    }
    isSure &&= data.length === one.lines.length
    for (const line of one.lines) {
      line.qty_received = one.qty
      keepTyped(line)
    }
  }
  if (!isSure) {
    // An earlier press may have landed without an answer.
    const { isSame, error } = await compareLines()
    if (error) say(`Could not save: ${error.message}`)
    else if (!isSame) await reload()
    if (!isSame) return false
  }
  if (!quiet) say('Saved.', 'ok')
  return true
}
