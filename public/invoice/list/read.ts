// The territory's documents, newest first.
import { client } from '../../page/index.ts'
import { changed, LIST_COLUMNS, page } from '../state.ts'
import { $ } from '../../theme/index.ts'

/** A document without a territory stands in every territory's list. */
export const listRead = (territory: string) => client.from('rn_invoice_summary').select(LIST_COLUMNS)
  .or(`territory_id.eq.${territory},territory_id.is.null`)
  .order('doc_date', { ascending: false }).order('created_at', { ascending: false })

let asked = 0

/** After every change of a document, so that the list's pills follow. Rows that could not be read anew stay as they were. */
export async function load(early?: PromiseLike<Awaited<ReturnType<typeof listRead>>>): Promise<void> {
  const mine = ++asked
  const { data, error } = await (early ?? listRead(page.TERR!.id))
  if (mine !== asked) return
  $('listEmpty').hidden = !error
  if (error) $('listEmpty').textContent = `Could not load: ${error.message}`
  else page.ROWS = data
  if (!error) await changed('list')
}
