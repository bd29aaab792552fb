// Lists the stock orders that are placed and haven't arrived.
import { client, newest, readStockOrders, tell, type StockOrder } from '../page/index.ts'
import { tidy } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { page } from './state.ts'

/** For instance "09/23/2025, 3:20 PM". */
const momentText = (instant: string) =>
  new Date(instant).toLocaleString('en-US', {
    month: '2-digit',
    day: '2-digit',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  })

/** The names of those who placed the orders, by their ids. They aren't read from profiles, because this login may not see everybody's. */
const placerNames = new Map<string, string | null>()

/** The name of the person who placed an order. Blank until it was read; a dash if there is none. */
const nameOf = (id: string | null) => (id && !placerNames.has(id) ? '' : placerNames.get(id ?? '') || '—')

const row = ({ created_at, created_by, lines, units, specials, notes }: StockOrder): Markup => html`<tr>
  <td class="nowrap">${momentText(created_at)}</td><td>${nameOf(created_by)}</td><td class="n">${lines}</td><td class="n">${tidy(units)}</td>
  <td class="n below" ${!!specials && html`data-label="Special orders"`}>${specials || ''}</td><td class="below">${notes}</td></tr>`

/** The stock orders that are placed and haven't arrived. */
let waitingOrders: StockOrder[] = []
const drawWaiting = () => draw($('openRows'), html`${waitingOrders.map(row)}`)

/** Adds the names of those who placed the orders. They come after the rest of the table, and don't change its height. */
async function addNames(): Promise<void> {
  const placers = [...new Set(waitingOrders.flatMap(({ created_by }) => created_by ?? []))].filter(
    id => !placerNames.has(id),
  )
  if (!placers.length) return
  const read = placers.map(id => client.rpc('rn_person_name', { p_id: id }))
  for (const [i, { data }] of (await Promise.all(read)).entries()) placerNames.set(placers[i]!, data)
  drawWaiting()
}

/** Reads the stock orders that are on their way, and lists them. */
export const loadOpen = newest(readStockOrders, ({ orders, error }) => {
  tell('openMsg', error ? `Could not read the orders: ${error.message}` : '')
  // After an error the old list stays: the new one lacks something.
  if (!error) {
    waitingOrders = orders
    page.WAITING = orders.map(({ id }) => id)
    drawWaiting()
    void addNames()
  }
  $('openCard').hidden = !error && !orders.length
  return !error
})
