// The driver's round: the deliveries that still have to go out. Completed ones are folded away by day, week or month.
import { signedMark, tell } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { openDrop } from '../drop/open.ts'
import { usd } from '../figures.ts'
import { foldedRows, wireGroups } from '../folds.ts'
import { page, whenChanged, type Delivery } from '../state.ts'
import { grouped, localDay } from '../tiers.ts'
import { openIfWaiting } from '../waiting.ts'
import type { GoneDelivery } from './gone.ts'

/** Whether the delivery is completed: the store has signed and has the goods. */
const isDone = ({ status }: Delivery) => status === 'signed'

function stateOf({ status, pulled_at, rides_on }: Delivery): Markup {
  if (status === 'signed') return html`<span class="pill good">delivered</span>`
  // “with a load”: the boxes go out on the rep's van, so the driver won't find them here.
  if (pulled_at) return html`<span class="pill">pulled${rides_on && ' with a load'}</span>`
  return html`<span class="pill gold">${rides_on ? 'with a load' : 'to pull'}</span>`
}

function deliveryRow(delivery: Delivery, foldAttributes?: Markup): Markup {
  const { id, kind, doc_date, ship_to_name, ship_to_city, territory_id, line_count, order_total, customer_po } =
    delivery
  return html`<tr class="click" data-drop="${id}"${foldAttributes}>
    <td class="when">${doc_date}</td><td><button type="button" class="plain">${ship_to_name}</button> <span class="muted">${[ship_to_city, kind === 'oem' && 'OEM slip'].filter(Boolean).join(' · ')}</span></td>
    <td class="terr">${page.TERRN.get(territory_id ?? '') ?? '—'}</td><td class="n lines">${line_count}</td>
    ${page.MONEY && html`<td class="n value">${usd(order_total) || '—'}</td>`}<td class="po">${customer_po || '—'}</td><td>${stateOf(delivery)}${signedMark(delivery)}</td></tr>`
}

/** The row of a delivery that was voided, or taken over by the rep, after it was pulled: its boxes may be on the driver's truck. */
const goneRow = ({ doc_date, ship_to_name, territory_id, is_carried }: GoneDelivery): Markup => html`<tr>
    <td class="when">${doc_date}</td><td>${ship_to_name}<br><span class="muted">its boxes go back to the warehouse</span></td>
    <td class="terr">${page.TERRN.get(territory_id ?? '') ?? '—'}</td><td class="lines"></td>
    ${page.MONEY && html`<td class="value"></td>`}<td class="po"></td><td><span class="pill gold">${is_carried ? 'the rep brings it' : 'voided'}</span></td></tr>`

/** The line below the heading of the driver's round. `waiting`: the deliveries that still have to go out. */
function headLine(waiting: Delivery[]): string {
  if (!waiting.length) return 'Nothing waiting. An order appears here when a rep submits it for delivery.'
  const toPull = waiting.filter(({ pulled_at }) => !pulled_at).length
  const amount = waiting.reduce((sum, { order_total }) => sum + Number(order_total ?? 0), 0)
  return `${waiting.length} to deliver${page.CAN.pullOrders && toPull ? `, ${toPull} still to pull` : ''}.${
    page.MONEY && amount ? ` · ${usd(amount)} to go out.` : ''
  }`
}

function drawRound(): void {
  // `MONEY`: whether some deliveries have amounts that this login may see.
  const { ROUND, ROUND_UNREAD, MONEY } = page
  // The error is shown as a message, because a message is visible even while the card is folded.
  if (ROUND_UNREAD) return tell('roundSub', `Could not read the round: ${ROUND_UNREAD}`)
  const waiting = ROUND.filter(({ status }) => status === 'ordered')
  $('roundCount').textContent = waiting.length ? `${waiting.length} to deliver` : 'nothing to deliver'
  $('roundCount').classList.toggle('gold', waiting.length > 0)
  $('roundSub').className = 'sub'
  $('roundSub').textContent = headLine(waiting)
  openIfWaiting('roundCard', waiting.length)
  $('thRoundValue').hidden = !MONEY
  const columnCount = MONEY ? 7 : 6
  // Deliveries that don't go out any more, although their boxes were pulled.
  const gone = page.GONE.filter(({ is_pulled }) => is_pulled)
  draw(
    $('roundRows'),
    ROUND.length + gone.length
      ? html`${ROUND.filter(one => !isDone(one)).map(one => deliveryRow(one))}${gone.map(goneRow)}
      ${foldedRows(
        grouped(ROUND.filter(isDone), ({ delivered_at }) => localDay(delivered_at)),
        columnCount,
        deliveryRow,
      )}`
      : html`<tr><td colspan="${columnCount}" class="empty">Nothing on the round.</td></tr>`,
  )
}

export function wireRound(): void {
  whenChanged(['round'], drawRound)
  wireGroups($('roundRows'))
  $('roundRows').addEventListener('click', ({ target }) => {
    const drop = (target as Element).closest<HTMLElement>('[data-drop]')?.dataset.drop
    if (drop) void openDrop(drop)
  })
}
