// Opens a saved load ticket.
import type { Row } from '../../data/index.ts'
import { boxOf, client, linesNoted, tell } from '../../page/index.ts'
import { counted, rnLoading } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { caseOf, keyOf, loadProducts } from '../parts.ts'
import { changed, page } from '../state.ts'
import { asking } from '../views.ts'
import { showLoad } from './show.ts'
import { newLine, type LoadLine } from './ticket.ts'

/** A line of a load ticket as it is on file. */
export type StoredLine = Pick<
  Row<'rn_stock_doc_lines'>,
  'id' | 'part_no' | 'qty_requested' | 'qty_received' | 'sort' | 'note' | 'special_order_id'
>

export const readLines = (ticket: string) =>
  client
    .from('rn_stock_doc_lines')
    .select('id, part_no, qty_requested, qty_received, sort, note, special_order_id')
    .eq('stock_doc_id', ticket)
    .order('sort')

/**
 * A stored line for the screen. `isPulled`: the warehouse has pulled the load. If it has noted no quantity for the line, all that was requested
 * counts as received.
 */
export function lineOf(
  { id, part_no, qty_requested, qty_received, sort, note, special_order_id }: StoredLine,
  isPulled: boolean,
): LoadLine {
  const [asked, received] = [Number(qty_requested), qty_received === null ? null : Number(qty_received)]
  return newLine(part_no, {
    id,
    have: page.VANQTY.get(keyOf(part_no)) ?? null,
    cq: caseOf(part_no),
    request: tidy(asked),
    received: tidy(received ?? (isPulled ? asked : null)),
    why: note ?? '',
    special: !!special_order_id,
    stored: { asked, received, sort },
  })
}

const noLinesWords = (noted: number, isPulled: boolean) =>
  `This ticket was saved as ${counted(noted, 'line')} and holds NONE — the lines were never written ` +
  '(the save that made it must have reported "Could not save the lines"). ' +
  `${isPulled ? 'Nothing was pulled against it: ' : ''}add the parts again and save, or discard it and build the load again.`

/** Opens the ticket. Answers true if it is on the screen now. */
async function read(id: string): Promise<true | void> {
  // Tells later whether the rep still waits for the ticket, and has asked for no other view.
  const isWanted = asking()
  tell('stockMsg', '')
  const [doc, lines, catalogueError] = await Promise.all([
    client.from('rn_stock_docs').select('id, status, doc_date, notes, pulled_at').eq('id', id).maybeSingle(),
    readLines(id),
    loadProducts(),
  ])
  if (!isWanted()) return
  if (!doc.data || catalogueError) {
    return tell(
      'stockMsg',
      `Could not open the ticket: ${(doc.error ?? catalogueError)?.message ?? 'it is not there any more'}`,
    )
  }
  if (doc.data.status !== 'draft') {
    void changed('waiting')
    return tell('stockMsg', 'This load is already on your van.')
  }
  if (lines.error) {
    return tell(
      'stockMsg',
      `The ticket is there but its lines could not be read: ${lines.error.message} — try again with signal; ` +
        'nothing on it has changed.',
    )
  }
  const { doc_date, notes, pulled_at } = doc.data
  // With how many lines the ticket was saved, and whether it has none now.
  const [noted, isEmpty] = [linesNoted(notes), !lines.data.length]
  page.LROWS = lines.data.map(line => lineOf(line, !!pulled_at))
  page.LOAD = {
    id,
    doc_date,
    pulled_at,
    noted,
    isSaved: true,
    isFilled: !isEmpty || !!pulled_at,
    mode: pulled_at ? 'receive' : 'build',
    linesShown: new Set(lines.data.map(line => line.id)),
  }
  tell('loadMsg', isEmpty && noted > 0 ? noLinesWords(noted, !!pulled_at) : '')
  boxOf('lq').value = ''
  showLoad()
  return true
}

export async function openLoad(id: string): Promise<true | void> {
  rnLoading(true)
  try {
    return await read(id)
  } finally {
    rnLoading(false)
  }
}
