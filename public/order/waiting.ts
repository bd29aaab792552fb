// What was ordered and has not come yet.
import { client, newest, readStockOrders, tell, type StockOrder } from '../page/index.ts'
import { tidy } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'

const moment = (instant: string) =>
  new Date(instant).toLocaleString('en-US', {
    month: '2-digit',
    day: '2-digit',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })

async function read() {
  const { orders, error } = await readStockOrders()
  const placers = [...new Set(orders.flatMap(({ created_by }) => created_by ?? []))]
  // A login may place orders whose profile this one can't read.
  const names = new Map(
    await Promise.all(placers.map(async id => [id, (await client.rpc('rn_person_name', { p_id: id })).data] as const)),
  )
  return { orders, error, names }
}

const row = (
  { created_at, created_by, lines, units, specials, notes }: StockOrder,
  names: Map<string, string | null>,
): Markup => html`<tr>
  <td class="nowrap">${moment(created_at)}</td><td>${names.get(created_by ?? '') || '—'}</td><td class="n">${lines}</td><td class="n">${tidy(units)}</td>
  <td class="n">${specials || ''}</td><td>${notes}</td></tr>`

export const loadOpen = newest(read, ({ orders, error, names }) => {
  tell('openMsg', error ? `Could not read the orders: ${error.message}` : '')
  // What was read before is better than half of it.
  if (!error) draw($('openRows'), html`${orders.map(order => row(order, names))}`)
  $('openCard').hidden = !error && !orders.length
  return !error
})
