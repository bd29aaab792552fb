// The button Restock: proposes what it takes to bring the van back to its stock levels.
import { rnFetchAll } from '../../data/index.ts'
import { boxOf, client, tell, withButtonOff } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'
import { tidy, toThousandth } from '../figures.ts'
import { readHand } from '../hand/read.ts'
import { byBill, caseOf, keyOf } from '../parts.ts'
import { page } from '../state.ts'
import { requestFor } from './cases.ts'
import { renderLoad } from './table.ts'
import { isForStore, newLine, withStoredLine } from './ticket.ts'

const noLevelWords =
  'No stock level is set on this van yet. On the Inventory list, type a stock level beside each part -- or press ' +
  '"Set stock levels from what\'s on board" on a day the van is full -- and Restock will bring it back to those numbers.'

/** How many units of each part were sold, by normalized part number. `since`: from when on, in words, such as “the load on 10/02”. */
interface Sold {
  since: string
  parts: Map<string, number>
}

/** What was sold from the van since its last load. Each line that Restock proposes gives that as its reason. Null if it can't be read. */
async function readSold(): Promise<Sold | null> {
  const place = page.LOC!.id
  const last = await client
    .from('rn_stock_docs')
    .select('posted_at')
    .eq('location_id', place)
    .eq('kind', 'load')
    .eq('status', 'posted')
    .order('posted_at', { ascending: false })
    .limit(1)
  if (last.error) return null
  // When the last load came onto the van; undefined if there was none.
  const at = last.data[0]?.posted_at
  const sales = await rnFetchAll(() => {
    const all = client.from('rn_stock_moves').select('part_no, qty').eq('location_id', place).eq('reason', 'sale')
    return at ? all.gt('occurred_at', at) : all
  })
  if (sales.error) return null
  const parts = new Map<string, number>()
  for (const { part_no, qty } of sales.data)
    parts.set(keyOf(part_no), (parts.get(keyOf(part_no)) ?? 0) + Math.max(0, -Number(qty)))
  const day = at && new Date(at).toLocaleDateString('en-US', { month: '2-digit', day: '2-digit' })
  return { since: day ? `the load on ${day}` : 'the ledger began', parts }
}

/**
 * How many of each part other load tickets bring to this van, so that these are not requested twice. Loads that the warehouse is asked to discard
 * don't count. Nor do the goods of a special order, which are for its store. But if the store was served from the van's stock in the meantime, the
 * goods will stay on the van. Then they count, even if they are on this ticket (`load`).
 */
async function readComing(load: string) {
  const lines = await rnFetchAll(() =>
    client
      .from('rn_stock_doc_lines')
      .select(
        'id, part_no, qty_requested, qty_received, special_order_id, rn_stock_docs!inner(id), rn_special_orders(van_id)',
      )
      .eq('rn_stock_docs.kind', 'load')
      .eq('rn_stock_docs.status', 'draft')
      .eq('rn_stock_docs.location_id', page.LOC!.id)
      .is('rn_stock_docs.discard_requested_by', null)
      .or(`stock_doc_id.neq.${load},special_order_id.not.is.null`),
  )
  const parts = new Map<string, number>()
  for (const { part_no, qty_requested, qty_received, special_order_id, rn_special_orders: order } of lines.data)
    if (!special_order_id || order?.van_id)
      parts.set(keyOf(part_no), (parts.get(keyOf(part_no)) ?? 0) + Number(qty_received ?? qty_requested))
  return { parts, error: lines.error }
}

/**
 * The ticket's lines, with one for each part that is below its stock level. The counts are for the message: lines proposed `again`, parts below their
 * level that the ticket had already (`kept`), parts of which the van has enough (`full`) or gets enough by another ticket (`comes`), and units sold
 * of the parts with a stock level (`gone`).
 */
function addMissing(sold: Sold | null, coming: Map<string, number>) {
  const otherLines = page.LROWS.filter(({ from }) => from !== 'restock')
  // The normalized numbers of the parts that the ticket brings for the van already.
  const onTicket = new Set(otherLines.filter(line => !isForStore(line)).map(({ part_no }) => keyOf(part_no)))
  // The lines that the button Restock had proposed before, by normalized part number.
  const before = new Map(page.LROWS.filter(({ from }) => from === 'restock').map(line => [keyOf(line.part_no), line]))
  const lines = [...otherLines]
  // `again`: lines proposed again. `kept`: parts that the ticket had already. `full`: parts of which the van has enough. `comes`: parts of which
  // another ticket brings enough. `gone`: units sold.
  const counts = { again: page.LROWS.length - otherLines.length, kept: 0, full: 0, comes: 0, gone: 0 }
  for (const [key, { part_no, par }] of page.PAR) {
    // The part's stock level, what the van has of it, and what was sold since the last load.
    const [level, have, gone] = [Number(par), page.VANQTY.get(key) ?? 0, sold?.parts.get(key) ?? 0]
    // How many units of the part are on load tickets for this van already.
    const comes = coming.get(key) ?? 0
    const need = toThousandth(level - have - comes)
    counts.gone += gone
    if (need <= 0) {
      counts[have < level ? 'comes' : 'full'] += 1
    } else if (onTicket.has(key)) {
      counts.kept += 1
    } else {
      const out = gone ? ` — sold ${tidy(gone)} since ${sold!.since}` : ''
      const other = comes ? ` · ${tidy(comes)} on another ticket` : ''
      lines.push(
        withStoredLine(
          before.get(key),
          newLine(part_no, {
            demand: 0,
            forecast: 0,
            have,
            need,
            cq: caseOf(part_no),
            from: 'restock',
            request: requestFor(part_no, need),
            why: `stock level ${tidy(level)} · on the van ${tidy(have)}${other} · ${tidy(need)} short${out}`,
          }),
        ),
      )
    }
  }
  return { lines: lines.sort(byBill), added: lines.length - otherLines.length, ...counts }
}

/** The message about a restock, from the counts of `addMissing`. */
function outcome({ added, again, kept, full, comes, gone }: ReturnType<typeof addMissing>, sold: Sold | null): string {
  const rest = [
    full && `${counted(full, 'part')} at or above stock level`,
    comes && `another ticket brings what ${counted(comes, 'part')} ${comes === 1 ? 'lacks' : 'lack'}`,
  ]
    .filter(Boolean)
    .join('; ')
  const said = added
    ? `${counted(added, 'line')} to bring the van back to its stock levels${again ? `, ${again} re-proposed` : ''}${
        kept ? `, ${kept} already on the ticket and left alone` : ''
      }${rest && `; ${rest}`}.`
    : kept
      ? `Everything below its stock level is already on the ticket; ${rest || '0 parts at or above stock level'}.`
      : comes
        ? `Nothing to restock: ${rest}.`
        : `Nothing to restock: all ${counted(full, 'part')} with a stock level are at or above it.`
  const out = gone ? ` ${tidy(gone)} ${gone === 1 ? 'unit' : 'units'} sold off the van since ${sold!.since}.` : ''
  return `${said}${out} Restock reads the van; Suggest reads the calls ahead.`
}

export const restockLoad = (): Promise<void> =>
  withButtonOff('loadRestock', null, async () => {
    const load = page.LOAD
    tell('loadMsg', 'Reading the van…', 'busy')
    // `why`: why the stock could not be read. `coming`: what load tickets bring already.
    const [why, sold, coming] = await Promise.all([readHand(), readSold(), readComing(load!.id)])
    if (page.LOAD !== load || load?.mode !== 'build') return
    const unread = why || coming.error?.message
    if (unread) return tell('loadMsg', `Could not read the stock: ${unread}`)
    if (!page.PAR.size) return tell('loadMsg', noLevelWords)
    const result = addMissing(sold, coming.parts)
    page.LROWS = result.lines
    boxOf('lq').value = ''
    renderLoad()
    tell('loadMsg', outcome(result, sold), 'ok')
  })
