// Reads the territory's documents for the list, newest first.
import { client, early, newest } from '../../page/index.ts'
import { changed, LIST_COLUMNS, page } from '../state.ts'

/** Reads a territory's documents. A document without a territory is on every territory's list. */
export const listRead = early(async (territory: string) =>
  client
    .from('rn_invoice_summary')
    .select(LIST_COLUMNS)
    .or(`territory_id.eq.${territory},territory_id.is.null`)
    .order('doc_date', { ascending: false })
    .order('created_at', { ascending: false }),
)

/** Reads the list again; to be called after every change of a document. If it can't be read, its rows stay. */
export const load = newest(
  () => listRead(page.TERR!.id),
  async ({ data, error }) => {
    page.ROWS = data ?? page.ROWS
    page.UNREAD = error?.message ?? ''
    await changed('list')
    return !error
  },
)
