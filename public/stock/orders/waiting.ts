// The stock orders that this warehouse still waits for.
import { newest, readStockOrders, withControlsOff, type StockOrder } from '../../page/index.ts'
import { usDayAt } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { readAtStart } from '../come-in.ts'
import { tidy } from '../figures.ts'
import { page, whenChanged } from '../state.ts'
import { startOrderReceive, tellWhatWasPosted } from './receive.ts'

/** A stock order's entry in the list. `isRead`: whether its lines and special orders could be read. */
function row({ id, created_at, notes, lines, units, specials }: StockOrder, isRead: boolean): Markup {
  const about = [
    isRead && `${counted(lines, 'line')}, ${tidy(units)} units`,
    isRead && specials > 0 && `${counted(specials, 'special order')} riding on it`,
    notes,
  ].filter(Boolean)
  return html`<li><span class="words">Placed ${usDayAt(created_at)}<span class="muted">${about.map(words => ` · ${words}`)}</span></span>
    <button type="button" class="btn sm go" value="${id}">Receive it</button></li>`
}

/** Reads the stock orders that are still to arrive, and lists them. */
const loadOpenOrders = newest(
  async () => (page.WH && page.LOC ? readStockOrders() : null),
  answer => {
    if (!answer) return
    const { error } = answer
    const orders = answer.orders.filter(({ location_id }) => location_id === page.LOC!.id)
    $('ordersWait').hidden = !orders.length && !error
    draw(
      $('ordersWait'),
      html`<h2>Stock orders waiting to arrive</h2>
    <ul class="lines">${orders.map(order => row(order, !error))}</ul>
    ${error && html`<p class="msg">Could not read ${orders.length ? 'what is on them' : 'the stock orders'}: ${error.message}</p>`}`,
    )
    if (!error) void tellWhatWasPosted(orders.map(({ id }) => id))
    return !error
  },
)

export function wireWaiting(): void {
  readAtStart(loadOpenOrders)
  whenChanged(['waiting'], loadOpenOrders)
  $('ordersWait').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) void withControlsOff([button], () => startOrderReceive(button.value))
  })
}
