// Receives a stock order from the supplier. The count sheet opens with the ordered quantities, and one request posts what arrived.
import { rnFetchAll, whyNot } from '../../data/index.ts'
import { boxOf, client, tell, unanswered } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { $, counted, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { setPostAct, withSheetLocked } from '../count/posting.ts'
import { exitCount, openSheet, say } from '../count/sheet.ts'
import { tidy, toThousandth } from '../figures.ts'
import { readHand } from '../hand/read.ts'
import { billOf, loadProducts } from '../parts.ts'
import { changed, page, type CountRow } from '../state.ts'
import { asking } from '../views.ts'

/** A special order whose part was ordered with the stock order: how many of which part, and the name of the store. */
interface Special {
  qty: number
  part: string
  account: string
}

/** What was posted for a stock order, as the database answers it. `lines` and `units`: how many arrived. */
interface Received {
  lines: number
  units: number
  /** Special orders that went onto load tickets, and those that did not. */
  loaded?: Special[]
  skipped?: (Special & { why: string })[]
  /** Whether an earlier press had already received the order, with other quantities. */
  otherwise?: boolean
}

/**
 * If a stock order is received and no answer comes, `unanswered` notes that under a name: the one that `actOf` gives to the order. For this login,
 * all such names begin with `actsOfLogin`.
 */
const actsOfLogin = () => `arrival ${page.LOC!.id} ${page.ME!.id} `
const actOf = (order: string) => actsOfLogin() + order

export const alreadyReceived = 'That order has already been received.'

/** How many lines and units arrived. `figures`: the quantity of each line. */
const sumOf = (figures: number[]): Pick<Received, 'lines' | 'units'> => ({
  lines: figures.filter(qty => qty > 0).length,
  units: toThousandth(figures.reduce((sum, qty) => sum + Math.max(0, qty), 0)),
})

function outcome({ lines, units, loaded = [], skipped = [], otherwise }: Received): Markup {
  const named = ({ qty, part, account }: Special) => `${tidy(qty)} × ${part} for ${account}`
  const rides =
    loaded.length > 0 &&
    ` ${counted(loaded.length, 'special order')} put on a load ticket: ${loaded.map(named).join('; ')}.`
  const stays = skipped.map(one => `${named(one)} — ${one.why}`).join('; ')
  return html`Received ${counted(lines, 'line')}, ${tidy(units)} units.${rides}${stays && html` <span class="gold">Not loaded: ${stays}.</span>`}${
    otherwise &&
    html`
    <span class="gold">It was already received earlier. What you changed after that was not saved.</span>`
  }`
}

/** The message about received goods. `stands`: the posted quantities. `otherwise`: an earlier press has posted others than those typed now. */
export const receiptWords = (stands: number[], otherwise: boolean): Markup => outcome({ ...sumOf(stands), otherwise })

/** The messages about received stock orders that are shown above the stock. The message about a second order is added to the first one. */
let shownMessages: Markup[] = []
/** Shows the message about a received order above the stock. */
function tellOutcome(received: Received): void {
  shownMessages = [...($('stockMsg').textContent ? shownMessages : []), outcome(received)]
  tell('stockMsg', html`${shownMessages.map((words, i) => html`${i > 0 && ' '}${words}`)}`, 'ok')
}

/** If this login has received a stock order and got no answer, shows what was posted. Answers whether there was anything to show. */
async function tellEarlier(id: string): Promise<boolean> {
  if (!unanswered.id(actOf(id))) return false
  const { data, error, status } = await client.rpc('rn_stock_order_receive', { p_doc: id })
  // This function may run twice at once for an order. Only the first run shows the answer.
  if (!status || !unanswered.id(actOf(id))) return !!data
  unanswered.answered(actOf(id))
  // This login has posted nothing for the order: somebody else has received it, or it still waits.
  if (error || !data) return false
  await readHand()
  tellOutcome(data as unknown as Received)
  return true
}

/** Shows what was posted for stock orders that this login has received without getting an answer. Those in `waiting` are still to be received. */
export async function tellWhatWasPosted(waiting: string[]): Promise<void> {
  for (const id of unanswered.ids(actsOfLogin()))
    if (!waiting.includes(id) && page.ORDER_DOC?.id !== id) await tellEarlier(id)
}

/** Reads again the stock, and the stock orders that are still to arrive. */
const readAgain = () => Promise.all([readHand(), changed('waiting')])

export async function startOrderReceive(id: string): Promise<void> {
  // Tells later whether the person still waits for this order, and has asked for nothing else.
  const isWanted = asking()
  tell('stockMsg', '')
  const [order, lines, catalogueError] = await Promise.all([
    client.from('rn_stock_docs').select('id, kind, status').eq('id', id).maybeSingle(),
    rnFetchAll(
      () => client.from('rn_stock_doc_lines').select('id, part_no, qty_requested').eq('stock_doc_id', id),
      ['sort', 'id'],
    ),
    loadProducts(),
  ])
  const unread = order.error ?? lines.error ?? catalogueError
  if (unread) return tell('stockMsg', `Could not read the order: ${unread.message}`)
  if (order.data?.kind !== 'order' || order.data.status !== 'draft') {
    const isTold = await tellEarlier(id)
    await readAgain()
    return isTold ? undefined : tell('stockMsg', alreadyReceived)
  }
  if (!isWanted()) return
  page.ORDER_DOC = order.data
  boxOf('q').value = ''
  openSheet(
    'order',
    lines.data.map(({ id: line, part_no, qty_requested }) => ({
      id: line,
      part_no,
      expected: Number(qty_requested),
      counted: tidy(qty_requested),
    })),
  )
}

/** How many arrived, where a blank line counts as 0. */
const arrivedQty = ({ counted }: CountRow): number => toThousandth(numberIn(counted) ?? 0)

async function postOrderReceive(): Promise<void> {
  const { ORDER_DOC: order, ROWS: rows } = page
  const { lines, units } = sumOf(rows.map(arrivedQty))
  const short = rows.filter(row => arrivedQty(row) < row.expected)
  const what = `${lines} of ${counted(rows.length, 'line')} arrived, ${tidy(units)} units onto ${page.LOC!.name || 'the warehouse'}.`
  const lacks = `${counted(short.length, 'line')} short of what was asked: ${short.map(({ part_no }) => billOf(part_no)).join(', ')}.`
  const isAgreed = await rnConfirm(
    [
      'Post this receipt?',
      short.length ? `${what}\n${lacks}` : what,
      'The order is then received and cannot be received again.',
      short.length > 0 &&
        'Does the rest come later? Leave it off the next order, and press Count inventory once it is on the shelf.',
    ]
      .filter(Boolean)
      .join('\n\n'),
    { ok: 'Post' },
  )
  if (!isAgreed) return
  const answer = await withSheetLocked('Posting…', async () => {
    const p_received = rows.map(row => ({ id: row.id!, qty: arrivedQty(row) }))
    const request = () => client.rpc('rn_stock_order_receive', { p_doc: order!.id, p_received })
    const answer = await unanswered.send(actOf(order!.id), request, order!.id)
    if (!answer.error) await readAgain()
    return answer
  })
  if (answer.error) {
    // Somebody else may have received the order first, so the list of waiting orders is read again.
    void changed('waiting')
    return say(whyNot('Failed', answer.error.message))
  }
  page.ORDER_DOC = null
  exitCount()
  tellOutcome(answer.data as unknown as Received)
}

export const wireReceive = (): void => setPostAct('order', postOrderReceive)
