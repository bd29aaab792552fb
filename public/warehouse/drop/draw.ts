// Draws the delivery that is on the screen: the same document that customers sign on a rep's calls, and the buttons for what can be done next.
import { rnPaperHtml } from '../../paper/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { momentOf } from '../figures.ts'
import { page, whenChanged } from '../state.ts'

/** The delivery that is on the screen, with its signature. */
type Drop = NonNullable<typeof page.DROP>

/** The number of the delivery, or its day if it has none. */
export const numberOf = ({ document_no, doc_date }: Drop): string => document_no ?? doc_date
export const nameOf = (drop: Drop): string => `${drop.kind === 'oem' ? 'OEM slip' : 'Delivery'} ${numberOf(drop)}`

/** Whether the store can sign now: the delivery is pulled, and nobody has signed yet. */
export const isToSign = ({ status, signed, pulled_at }: Drop): boolean => status === 'ordered' && !signed && !!pulled_at

/** What is to be done next. `signed`: the store has signed. The status becomes `signed` only later, when the delivery is completed. */
function stateWords({ status, signed, pulled_at, rides_on }: Drop): string {
  if (status === 'signed') return 'Delivered and signed for.'
  if (!pulled_at && rides_on)
    return 'Going out with a load — the warehouse pulls it with the bulk load, then it can be signed for.'
  if (!pulled_at) return 'Waiting to be pulled — the warehouse stages it before it goes out.'
  if (signed) return 'Signed. Complete delivery records the handover — a PO can still go on before you do.'
  return `${rides_on ? 'It goes out with the rep’s load. ' : ''}Hand it over, take a PO if they have one, then a signature.`
}

/** The lines below the title: who has pulled the delivery, and who has signed for it. */
function factsOf(drop: Drop): Markup {
  const {
    pulled_at,
    pulled_by_name,
    // Whether the store has signed. The status says so only once the delivery is completed.
    signed,
    received_by,
    signed_at,
    delivered_at,
    delivered_by_name,
    signed_on_paper,
  } = drop
  const by = (name: string | null) => (name ? ` by ${name}` : '')
  // Who has signed and when, and who has brought the goods.
  const ink = [
    `Received by: ${received_by ?? '—'}`,
    signed_at && `signed ${momentOf(signed_at)}`,
    delivered_at && `delivered ${momentOf(delivered_at)}${by(delivered_by_name)}`,
    signed_on_paper && 'signed on the printed copy',
  ]
    .filter(Boolean)
    .join(' · ')
  return html`${pulled_at && html`<p class="muted">Pulled ${momentOf(pulled_at)}${by(pulled_by_name)}</p>`}${signed && html`<p>${ink}</p>`}`
}

/** Which buttons the delivery has now, by their ids. */
function shownButtons({
  status,
  // Whether the store has signed. The status says so only once the delivery is completed.
  signed,
  pulled_at,
  kind,
  may_see_prices,
  warehouse_confirmed_at,
}: Drop): Record<string, boolean> {
  const { deliver: mayDeliver, pullOrders: mayPullOrders } = page.CAN
  const isOpen = status !== 'signed'
  // A line holds its price, so a login that may not see prices can't change lines either.
  const mayNoteShort =
    status === 'ordered' && !signed && kind !== 'credit' && may_see_prices !== false && !warehouse_confirmed_at
  return {
    dropPull: mayPullOrders && isOpen && !(signed && pulled_at),
    dropShort: mayPullOrders && mayNoteShort,
    dropSign: mayDeliver && isOpen && !signed,
    dropDone: mayDeliver && isOpen && !!signed,
  }
}

function drawControls(drop: Drop): void {
  const { pulled_at, kind, may_see_prices } = drop
  for (const [id, shows] of Object.entries(shownButtons(drop))) $(id).hidden = !shows
  const [pull, print, sign] = ['dropPull', 'dropPrint', 'dropSign'].map($<HTMLButtonElement>) as [
    HTMLButtonElement,
    HTMLButtonElement,
    HTMLButtonElement,
  ]
  pull.textContent = pulled_at ? 'Not pulled after all' : 'Mark pulled'
  pull.title = pulled_at
    ? 'Take the pull back -- a tick on the wrong order has to be undoable'
    : 'Picked off the shelf and staged for the driver'
  // Only the button for the next step is filled with color.
  pull.classList.toggle('go', !pulled_at)
  sign.classList.toggle('go', !!pulled_at)
  sign.disabled = !pulled_at
  sign.title = pulled_at
    ? 'Take the signature at the counter'
    : 'Nobody has pulled this yet — the warehouse stages it, then it can be signed for.'
  print.disabled = may_see_prices === false && kind !== 'oem'
  print.title = print.disabled
    ? 'This distributor keeps prices off the driver’s screen, so the office prints the invoice ahead of the run.'
    : 'Prints the document itself'
}

function drawDrop(): void {
  const delivery = page.DROP
  if (!delivery) return
  draw($('crumbDrop'), html`<a href="warehouse.html">Deliveries</a> › ${delivery.ship_to_name}`)
  $('dropTitle').textContent = nameOf(delivery)
  $('dropSub').textContent = stateWords(delivery)
  draw($('dropFacts'), factsOf(delivery))
  draw(
    $('dropSheet'),
    rnPaperHtml(delivery, page.DROPLINES, page.LETTERHEAD, { priceless: delivery.may_see_prices === false }),
  )
  drawControls(delivery)
}

export const wireDraw = (): void => whenChanged(['drop'], drawDrop)
