// Placing the order: it then waits to arrive at the warehouse, with the special orders that it buys for.
import { rnFetchAll } from '../data/index.ts'
import { client, tell, unheard, whileOff, whyNot } from '../page/index.ts'
import { exactly, rnCanonRow, rnKeyOf, rnToday, tidy, usDay } from '../session/index.ts'
import { $, counted, rnConfirm } from '../theme/index.ts'
import { settle, typedLines } from './leave.ts'
import { ordered, partOf } from './lines.ts'
import { page } from './state.ts'
import { totals } from './table.ts'
import { loadOpen } from './waiting.ts'

/** The name under which `unheard` keeps an order of this login that got no answer. */
const act = () => `order ${page.ME!.id}`

const unitsOf = (lines: { qty: number }[]) => tidy(exactly(lines.reduce((sum, { qty }) => sum + qty, 0)))

/** The lines to buy, as the database takes them. */
const toBuy = () =>
  page.LINES.filter(line => ordered(line) > 0).map(line => ({
    part_no: line.part_no,
    product_id: rnCanonRow(line.part_no)?.id ?? null,
    qty: exactly(ordered(line)),
  }))

function placed(how: string, lines: { qty: number }[], riding: string[], remark = ''): void {
  // These special orders are bought now. A second order from the same table must not buy them again.
  page.SOS = page.SOS.filter(({ id }) => !riding.includes(id))
  tell(
    'orderMsg',
    `${how} — ${counted(lines.length, 'line')}, ${unitsOf(lines)} units${
      riding.length > 0 ? `, ${counted(riding.length, 'special order')} riding on it` : ''
    }. Receive it at the warehouse when it arrives.${remark}`,
    'ok',
  )
  void loadOpen()
}

/**
 * Finds out what happened to an earlier press without an answer, even after a reload or in another tab, and says it. Answers true if that order was
 * placed, or if nobody can tell: then no other is placed now.
 */
async function isSettled(): Promise<boolean> {
  const id = unheard.id(act())
  if (!id) return false
  const [lines, riding] = await Promise.all([
    rnFetchAll(
      () => client.from('rn_stock_doc_lines').select('part_no, qty_requested').eq('stock_doc_id', id),
      ['sort', 'id'],
    ),
    client.from('rn_special_orders').select('id').eq('stock_order_id', id),
  ])
  const unread = lines.error ?? riding.error
  if (unread) tell('orderMsg', `Not placed: ${unread.message}`)
  if (unread || !lines.data.length) return !!unread
  unheard.heard(act())
  page.WAITING?.push(id)
  const stands = lines.data.map(({ part_no, qty_requested }) => ({ part_no, qty: Number(qty_requested) }))
  const shown = toBuy().map(({ part_no, qty }) => ({ part_no, qty }))
  const specials = riding.data!.map(special => special.id)
  if (JSON.stringify(stands) === JSON.stringify(shown)) {
    settle(typedLines())
    placed('Placed', stands, specials)
  } else {
    placed('Your earlier order was placed after all', stands, specials, ' What you changed after that is not on it.')
  }
  return true
}

async function place(): Promise<void> {
  if (await isSettled()) return
  // Taken before the question: the lines may change while it is open, but what it asked about is what is placed.
  const [lines, typed] = [toBuy(), typedLines()]
  const keys = new Set(lines.map(({ part_no }) => rnKeyOf(part_no)))
  const riding = page.SOS.filter(special => special.status === 'approved' && keys.has(rnKeyOf(partOf(special)))).map(
    ({ id }) => id,
  )
  const p_notes = `Placed ${usDay(rnToday())} at ${page.STOP} padding`
  const isAgreed = await rnConfirm(
    `Place a stock order of ${counted(lines.length, 'line')}, ${unitsOf(lines)} units${
      riding.length > 0 ? `, buying for ${counted(riding.length, 'special order')}` : ''
    }?\n\n` +
      "It is then waiting to arrive at the warehouse; receive it on the warehouse's Inventory tab when it does.",
  )
  if (!isAgreed) return
  tell('orderMsg', 'Placing…', 'busy')
  const answer = await unheard.send(act(), id =>
    client.rpc('rn_stock_order_place', {
      p_notes,
      p_lines: lines,
      p_specials: riding,
      p_id: id,
      ...(page.WAITING && { p_waiting: page.WAITING }),
    }),
  )
  if (answer.error) {
    tell('orderMsg', whyNot('Not placed', answer))
    if (answer.status) void loadOpen()
    else loadOpen.later()
    return
  }
  settle(typed)
  page.WAITING?.push(answer.data)
  placed('Placed', lines, riding)
}

export function wirePlace(): void {
  const button = $<HTMLButtonElement>('orderPlace')
  button.addEventListener('click', async () => {
    page.isPlacing = true
    try {
      await whileOff([button], place)
    } finally {
      page.isPlacing = false
      totals()
    }
  })
}
