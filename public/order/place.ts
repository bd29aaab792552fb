// Places the stock order, and notes which special orders are bought with it. The order then waits until the warehouse receives it.
import { rnFetchAll, whyNot } from '../data/index.ts'
import { client, tell, unanswered, withControlsOff } from '../page/index.ts'
import { rnCanonRow, rnKeyOf, rnToday, tidy, toThousandth, usDay } from '../session/index.ts'
import { $, counted, rnConfirm } from '../theme/index.ts'
import { notePlaced, typedLinesText } from './leave.ts'
import { ordered, partOf } from './lines.ts'
import { page } from './state.ts'
import { totals } from './table.ts'
import { whyUnread } from './typed.ts'
import { loadOpen } from './waiting.ts'

/** The name under which `unanswered` keeps an order of this login that got no answer. */
const actName = () => `order ${page.ME!.id}`

/** How many units the lines have together, as text. */
const unitsOf = (lines: { qty: number }[]) => tidy(toThousandth(lines.reduce((sum, { qty }) => sum + qty, 0)))

/** What an order buys, as text to compare. */
export const orderText = (lines: { part_no: string; qty: number }[]): string =>
  JSON.stringify(lines.map(({ part_no, qty }) => [part_no, qty]))

/** The lines to buy, as the database takes them. */
export const linesToBuy = () =>
  page.LINES.filter(line => ordered(line) > 0).map(line => ({
    part_no: line.part_no,
    product_id: rnCanonRow(line.part_no)?.id ?? null,
    qty: toThousandth(ordered(line)),
  }))

/**
 * Says that an order was placed, and takes the special orders that it buys (`specialsBought`, their ids) off the page's list. Without a `remark`, the
 * order is the one that the table shows.
 */
function sayPlaced(
  how: string,
  lines: { part_no: string; qty: number }[],
  specialsBought: string[],
  remark = '',
): void {
  page.PLACED = orderText(lines)
  const isToCopy = !remark && page.COPIED !== page.PLACED
  // The special orders that were bought come off the list, or a second order from the same table would buy them again.
  page.SOS = page.SOS.filter(({ id }) => !specialsBought.includes(id))
  tell(
    'orderMsg',
    `${how} — ${counted(lines.length, 'line')}, ${unitsOf(lines)} units${
      specialsBought.length > 0 ? `, ${counted(specialsBought.length, 'special order')} riding on it` : ''
    }. Receive it at the warehouse when it arrives.${
      isToCopy ? ' Not sent to your supplier yet? Copy it now.' : remark
    }`,
    'ok',
  )
  void loadOpen()
}

/**
 * Finds out whether an order that was sent before and got no answer was placed, even after a reload or in another tab, and says it. Answers true if
 * that order was placed, or if nobody can tell: then no other is placed now.
 */
async function wasPlacedBefore(): Promise<boolean> {
  const id = unanswered.id(actName())
  if (!id) return false
  const [lines, specialsOnIt] = await Promise.all([
    rnFetchAll(
      () => client.from('rn_stock_doc_lines').select('part_no, qty_requested').eq('stock_doc_id', id),
      ['sort', 'id'],
    ),
    client.from('rn_special_orders').select('id').eq('stock_order_id', id),
  ])
  const unread = lines.error ?? specialsOnIt.error
  if (unread) tell('orderMsg', `Not placed: ${unread.message}`)
  if (unread || !lines.data.length) return !!unread
  unanswered.answered(actName())
  page.WAITING?.push(id)
  // The lines of the placed order.
  const onFile = lines.data.map(({ part_no, qty_requested }) => ({ part_no, qty: Number(qty_requested) }))
  const specials = specialsOnIt.data!.map(special => special.id)
  if (orderText(onFile) === orderText(linesToBuy())) {
    notePlaced(typedLinesText())
    sayPlaced('Placed', onFile, specials)
  } else {
    sayPlaced('Your earlier order was placed after all', onFile, specials, ' What you changed after that is not on it.')
  }
  return true
}

/** Asks whether to place the order, and places it. */
async function place(): Promise<void> {
  const unread = whyUnread()
  if (unread) return tell('orderMsg', unread)
  if (await wasPlacedBefore()) return
  // The lines are read before the question is asked. They may change while it is open, and the order has to be the one that the question names.
  // `typed`: the typed quantities, as text to compare.
  const [lines, typed] = [linesToBuy(), typedLinesText()]
  const keys = new Set(lines.map(({ part_no }) => rnKeyOf(part_no)))
  const specialsBought = page.SOS.filter(
    special => special.status === 'approved' && keys.has(rnKeyOf(partOf(special))),
  ).map(({ id }) => id)
  const p_notes = `Placed ${usDay(rnToday())} at ${page.STOP} padding`
  // The slider may still stand where somebody has left it on this device weeks ago, for a holiday.
  const padding = ['', 'Normal'].includes(page.STOP) ? '' : `, at ${page.STOP} padding`
  const isAgreed = await rnConfirm(
    `Place a stock order of ${counted(lines.length, 'line')}, ${unitsOf(lines)} units${
      specialsBought.length > 0 ? `, buying for ${counted(specialsBought.length, 'special order')}` : ''
    }${padding}?\n\n` +
      "It is then waiting to arrive at the warehouse; receive it on the warehouse's Inventory tab when it does.",
  )
  if (!isAgreed) return
  tell('orderMsg', 'Placing…', 'busy')
  const answer = await unanswered.send(actName(), id =>
    client.rpc('rn_stock_order_place', {
      p_notes,
      p_lines: lines,
      p_specials: specialsBought,
      p_id: id,
      ...(page.WAITING && { p_waiting: page.WAITING }),
    }),
  )
  if (answer.error) {
    tell('orderMsg', whyNot('Not placed', answer.error.message))
    if (answer.status) void loadOpen()
    else loadOpen.later()
    return
  }
  notePlaced(typed)
  page.WAITING?.push(answer.data)
  sayPlaced('Placed', lines, specialsBought)
}

export function wirePlace(): void {
  const button = $<HTMLButtonElement>('orderPlace')
  button.addEventListener('click', async () => {
    page.isPlacing = true
    try {
      await withControlsOff([button], place)
    } finally {
      page.isPlacing = false
      totals()
    }
  })
}
