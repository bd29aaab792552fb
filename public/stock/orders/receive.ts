// A stock order has come: the count sheet opens on what was asked for, and one function of the database receives it whole.
import { rnFetchAll } from '../../data/index.ts'
import { boxOf, client, inWords, numberIn, tell } from '../../page/index.ts'
import { counted, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { postsBy, writing } from '../count/posting.ts'
import { exitCount, openSheet, say } from '../count/sheet.ts'
import { exactly, tidy } from '../figures.ts'
import { readHand } from '../hand/read.ts'
import { billOf, loadProducts } from '../parts.ts'
import { changed, page, type CountRow } from '../state.ts'
import { isShowing } from '../views.ts'

interface Special {
  qty: number
  part: string
  account: string
}

interface Received {
  lines: number
  units: number
  /** Special orders that went onto load tickets, and those that did not. */
  loaded?: Special[]
  skipped?: (Special & { why: string })[]
}

/** Orders whose receipt has got no answer: it may have landed. */
const unsure = new Set<string>()

const gone = 'That order has already been received.'

const sumOf = (figures: number[]): Pick<Received, 'lines' | 'units'> => ({
  lines: figures.filter(qty => qty > 0).length,
  units: exactly(figures.reduce((sum, qty) => sum + Math.max(0, qty), 0)),
})

/** What such a receipt has come to, by line; null while the order still waits, or nobody can say. */
async function lookForEarlier(id: string): Promise<Map<string, number> | null> {
  if (!unsure.has(id)) return null
  const { data, error } = await rnFetchAll(() =>
    client
      .from('rn_stock_doc_lines')
      .select('id, qty_received, rn_stock_docs!inner(status)')
      .eq('stock_doc_id', id)
      .neq('rn_stock_docs.status', 'draft'),
  )
  if (error || !data.length) return null
  unsure.delete(id)
  return new Map(data.map(({ id: line, qty_received }) => [line, Number(qty_received)]))
}

function outcome({ lines, units, loaded = [], skipped = [] }: Received): Markup {
  const named = ({ qty, part, account }: Special) => `${tidy(qty)} × ${part} for ${account}`
  const rides =
    loaded.length > 0 &&
    ` ${counted(loaded.length, 'special order')} put on a load ticket: ${loaded.map(named).join('; ')}.`
  const stays = skipped.map(one => `${named(one)} — ${one.why}`).join('; ')
  return html`Received ${counted(lines, 'line')}, ${tidy(units)} units.${rides}${stays && html` <span class="gold">Not loaded: ${stays}.</span>`}`
}

/** What stands of a receipt that somebody has sent again. */
export const receiptWords = (stands: number[], isOther: boolean): Markup =>
  html`${outcome(sumOf(stands))}${
    isOther &&
    html`
    <span class="gold">It had been received before, and what was changed since did not go along.</span>`
  }`

/** What waits was read anew. An order that is gone from there was received after all, and whoever has left its sheet hears of it. */
export async function tellUnanswered(waiting: string[]): Promise<void> {
  for (const id of unsure) {
    const earlier = waiting.includes(id) || page.ORDER_DOC?.id === id ? null : await lookForEarlier(id)
    if (!earlier) continue
    await readHand()
    tell('stockMsg', outcome(sumOf([...earlier.values()])), 'ok')
  }
}

/** The shelf, and what waits, as they are by now. */
const readAgain = () => Promise.all([readHand(), changed('waiting')])

export async function startOrderReceive(id: string): Promise<void> {
  tell('stockMsg', '')
  const [order, lines, unnamed] = await Promise.all([
    client.from('rn_stock_docs').select('id, kind, status').eq('id', id).maybeSingle(),
    rnFetchAll(
      () => client.from('rn_stock_doc_lines').select('id, part_no, qty_requested').eq('stock_doc_id', id),
      ['sort', 'id'],
    ),
    loadProducts(),
  ])
  const unread = order.error ?? lines.error ?? unnamed
  if (unread) return tell('stockMsg', `Could not read the order: ${unread.message}`)
  if (order.data?.kind !== 'order' || order.data.status !== 'draft') {
    const earlier = await lookForEarlier(id)
    await readAgain()
    return earlier ? tell('stockMsg', outcome(sumOf([...earlier.values()])), 'ok') : tell('stockMsg', gone)
  }
  if (!isShowing('hand')) return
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

const arrived = ({ counted }: CountRow): number => exactly(numberIn(counted) ?? 0)

/** Answers what became of it, or why nothing did. */
async function receive(id: string): Promise<Markup | string> {
  const p_received = page.ROWS.map(row => ({ id: row.id!, qty: arrived(row) }))
  // When an answer is lost, browsers may send the call again by themselves, and that one is refused. So a refusal alone does not tell
  // whether somebody else was first.
  const { data: order } = await client.from('rn_stock_docs').select('status').eq('id', id).maybeSingle()
  if (order && order.status !== 'draft' && !unsure.has(id)) return gone
  unsure.add(id)
  const answer = await client.rpc('rn_stock_order_receive', { p_doc: id, p_received })
  const earlier = answer.error ? await lookForEarlier(id) : null
  if (answer.status) unsure.delete(id)
  if (!answer.error) return outcome(answer.data as unknown as Received)
  if (!earlier) return inWords(answer)
  const isOther = p_received.some(line => line.qty !== earlier.get(line.id))
  return receiptWords([...earlier.values()], isOther)
}

async function postOrderReceive(): Promise<void> {
  const { ORDER_DOC: order, ROWS: rows } = page
  const { lines, units } = sumOf(rows.map(arrived))
  const short = rows.filter(row => arrived(row) < row.expected)
  const what = `${lines} of ${counted(rows.length, 'line')} arrived, ${tidy(units)} units onto ${page.LOC!.name || 'the warehouse'}.`
  const lacks = `${counted(short.length, 'line')} short of what was asked: ${short.map(({ part_no }) => billOf(part_no)).join(', ')}.`
  const isAgreed = await rnConfirm(
    [
      'Post this receipt?',
      short.length ? `${what}\n${lacks}` : what,
      "The order is then received and cannot be received again; approved special orders whose part arrived go onto their reps' load tickets.",
    ].join('\n\n'),
    { ok: 'Post' },
  )
  if (!isAgreed) return
  const became = await writing('Posting…', async () => {
    const became = await receive(order!.id)
    if (typeof became !== 'string') await readAgain()
    return became
  })
  if (typeof became === 'string') {
    // Somebody else may have been first.
    void changed('waiting')
    return say(`Failed: ${became}`)
  }
  page.ORDER_DOC = null
  exitCount()
  tell('stockMsg', became, 'ok')
}

export const wireReceive = (): void => postsBy('order', postOrderReceive)
