// Reads the territory's documents for the list, newest first.
import { client, early, newest } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { changed, LIST_COLUMNS, page } from '../state.ts'

/** A territory's documents. A document without a territory is on every territory's list. */
const documentsOf = (territory: string) =>
  client.from('rn_invoice_summary').select(LIST_COLUMNS).or(`territory_id.eq.${territory},territory_id.is.null`)

/** Reads a territory's newest documents: one answer has 1000 rows at most. */
export const listRead = early(async (territory: string) =>
  documentsOf(territory).order('doc_date', { ascending: false }).order('created_at', { ascending: false }),
)

/** Reads the list again; to be called after every change of a document. If it can't be read, its rows stay. */
export const load = newest(
  () => listRead(page.TERR!.id),
  async ({ data, error }) => {
    if (data) assign(page, { ROWS: data, OLDER: { number: '', docs: [], unread: '' } })
    page.UNREAD = error?.message ?? ''
    await changed('list')
    return !error
  },
)

/** Looks up a document that is too old for the list, by its number. */
export const readOlder = newest(
  async (number: string) => documentsOf(page.TERR!.id).eq('document_no', number),
  async ({ data, error }, number) => {
    page.OLDER = { number, docs: data ?? [], unread: error?.message ?? '' }
    await changed('older')
    return !error
  },
)
