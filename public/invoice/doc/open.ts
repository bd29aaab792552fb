// One document on screen.
import { rnPaperPayments } from '../../paper/index.ts'
import { client } from '../../page/index.ts'
import { rnPushView } from '../../session/index.ts'
import { changed, page } from '../state.ts'
import { show } from '../views.ts'

let asked = 0

/**
 * Shows a document as it is on file, and comes back once it is drawn. What cannot be read leaves the list on screen. The message line is
 * empty afterwards, so an act says what it did only then.
 */
export async function openDoc(id: string, fromHistory = false): Promise<void> {
  if (!fromHistory) rnPushView({ t: page.TERR?.id, i: id })
  const mine = ++asked
  const [doc, lines] = await Promise.all([
    client.from('rn_invoices').select('*').eq('id', id).maybeSingle(),
    client.from('rn_invoice_lines').select('*').eq('invoice_id', id).order('sort'),
  ])
  if (doc.data && !lines.error) await rnPaperPayments(client, [doc.data])
  if (mine !== asked) return
  if (!doc.data || lines.error) {
    page.SHOWING = null
    return show('list')
  }
  Object.assign(page, { SHOWING: doc.data, LINES: lines.data })
  if (id === page.ARRIVED_I) page.ARRIVED_VISIT_ID ??= doc.data.visit_id
  await changed('doc')
  show('doc')
}
