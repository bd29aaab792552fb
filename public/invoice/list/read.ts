// The territory's documents, newest first.
import { client, newest } from '../../page/index.ts'
import { changed, LIST_COLUMNS, page } from '../state.ts'

/** A document without a territory stands in every territory's list. */
const listRead = async (territory: string) =>
  client
    .from('rn_invoice_summary')
    .select(LIST_COLUMNS)
    .or(`territory_id.eq.${territory},territory_id.is.null`)
    .order('doc_date', { ascending: false })
    .order('created_at', { ascending: false })

let begun: ReturnType<typeof listRead> | null = null

/** The address names a territory before anybody knows whether it is one: its documents are asked for meanwhile. */
export function beginList(territory: string): void {
  begun = listRead(territory)
}

/** After every change of a document, so that the list's pills follow. Rows that could not be read anew stay as they were. */
export const load = newest(
  () => {
    const answer = begun ?? listRead(page.TERR!.id)
    begun = null
    return answer
  },
  async ({ data, error }) => {
    page.ROWS = data ?? page.ROWS
    page.UNREAD = error?.message ?? ''
    await changed('list')
    return !error
  },
)
