// Shows a finished call, which can only be read: it is a record of the shelf on that day.
import { client, tell } from '../../page/index.ts'
import { $, assign, rnLoading } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { allowDraft } from '../draft.ts'
import { sayHeldDocs } from '../held/screen.ts'
import { keepHistory, paintLastNote, readHistory } from '../history.ts'
import { linesOfFinished } from '../lines.ts'
import { readShelf } from '../list/load.ts'
import { keepPaper, readPaper } from '../paper/load.ts'
import { loadAccountPricing } from '../pricing.ts'
import { renderSheet } from '../sheet/draw.ts'
import { accountWith, changed, page } from '../state.ts'
import { asking, show } from '../views.ts'
import { warmPause } from '../warm.ts'
import { drawHead } from './head.ts'
import { readLines } from './lines.ts'

/** Opens a finished call. `id`: the call's. */
export async function viewVisit(id: string): Promise<void> {
  // Tells later whether the rep still waits for this call, and has asked for no other view.
  const isWanted = asking()
  allowDraft(false)
  tell('histMsg', '')
  rnLoading(true)
  try {
    warmPause()
    const [{ data: visit, error }, lines, paper] = await Promise.all([
      client.from('rn_visits').select('*').eq('id', id).maybeSingle(),
      readLines(id),
      readPaper(id),
    ])
    if (!isWanted()) return
    if (!visit || lines.error) {
      const why = error ?? lines.error
      return tell('histMsg', why ? `Could not read this visit: ${why.message}` : 'This visit is gone.')
    }
    page.ACCOUNT = accountWith(visit.account_id) ?? page.ACCOUNT
    const [history] = await Promise.all([
      readHistory(visit.account_id, id),
      loadAccountPricing(visit.account_id),
      readShelf(visit.account_id),
    ])
    if (!isWanted()) return
    // What the parts are called on the store's shelf, by the part's key (`keyOf`).
    const labels = new Map(page.SHELVES.get(visit.account_id)?.map(row => [keyOf(row.part_no), row.service_label]))
    assign(page, {
      VISIT: visit,
      READONLY: true,
      REQS: new Map(),
      ASKED: [],
      ARRIVED: [],
      LINES: linesOfFinished(lines.data).map(line => ({
        ...line,
        service_label: labels.get(keyOf(line.part_no)) ?? null,
      })),
    })
    keepPaper(paper)
    keepHistory(history)
    drawHead()
    paintLastNote(null)
    renderSheet()
    await Promise.all([changed('paper'), sayHeldDocs()])
    if (!isWanted()) return
    show('sheet')
    $('sheetBox').scrollTo(0, 0)
  } finally {
    rnLoading(false)
  }
}
