// The transfer sheet: what goes from one van to the other, and who has signed for it.
import type { Row } from '../../data/index.ts'
import { client, tell } from '../../page/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { tidy, toThousandth } from '../figures.ts'
import { billOf, loadProducts, nameOf } from '../parts.ts'
import { page } from '../state.ts'
import { asking, isShowing, show } from '../views.ts'

/** A transfer as the database answers it, when it is read, sent, signed or declined. */
export interface Transfer {
  doc: Row<'rn_stock_docs'>
  lines: Row<'rn_stock_doc_lines'>[]
  /** The names of both vans, and of the people who have signed at either end; null until they have. */
  from: string
  to: string
  sender: string | null
  receiver: string | null
}

/** The transfer that is on the screen. */
export let XFER: Transfer | null = null

/** How many units a transfer has. */
export const unitsOf = ({ lines }: Transfer): number =>
  toThousandth(lines.reduce((sum, { qty_requested }) => sum + Number(qty_requested), 0))

function stateOf({ doc: { status, sent_at, received_at }, to }: Transfer): string {
  if (status === 'void') return 'declined'
  if (status === 'posted') return 'complete — stock moved'
  if (received_at) return 'signed for, and not finished yet'
  return sent_at ? `waiting for territory ${to} to sign` : 'draft'
}

/** One end of the transfer: who has signed there, and when. */
function signature(whose: string, at: string | null, name: string | null): Markup {
  const time =
    at &&
    new Date(at).toLocaleString('en-US', {
      month: 'numeric',
      day: 'numeric',
      year: 'numeric',
      hour: 'numeric',
      minute: '2-digit',
    })
  return html`<div><p>${whose}</p><p>${time ? `✓ ${name || 'signed'} · ${time}` : html`<span class="muted">not yet signed</span>`}</p></div>`
}

export async function openXfer(id: string): Promise<void> {
  // Tells later whether the rep still waits for the transfer, and has asked for no other view.
  const isWanted = asking()
  const [{ data }] = await Promise.all([client.rpc('rn_transfer', { p_id: id }, { get: true }), loadProducts()])
  if (!isWanted()) return
  if (data) showXfer(data as unknown as Transfer)
  else tell(isShowing('xfer') ? 'xferMsg' : 'stockMsg', 'That transfer could not be read.')
}

export function showXfer(transfer: Transfer): void {
  XFER = transfer
  // `from` and `to` are the names of both vans, `sender` and `receiver` those of the people who have signed.
  const { doc, lines, from, to, sender, receiver } = transfer
  const { status, doc_date, sent_at, received_at } = doc
  draw(
    $('crumbXfer'),
    html`<a href="app.html">Home</a> › <a href="#" class="toHand">Territory ${page.TERR!.name} inventory</a> › Transfer`,
  )
  $('xferState').textContent = stateOf(transfer)
  tell('xferMsg', '')
  $('xferSign').hidden = status !== 'draft' || !sent_at || doc.counterparty_location_id !== page.LOC!.id
  $('xferVoid').hidden = status !== 'draft' || !!received_at
  draw(
    $('xferSheet'),
    html`
    <h1>Stock transfer between territories</h1>
    <p>${doc_date} · ${counted(lines.length, 'line')}, ${tidy(unitsOf(transfer))} units${status === 'void' && html`<b class="declined"> · DECLINED</b>`}</p>
    <div class="ends"><div><p>From</p><b>Territory ${from} van</b></div><div><p>To</p><b>Territory ${to} van</b></div></div>
    <table data-nosort>
      <thead><tr><th>Part</th><th>Description</th><th class="n">Quantity</th></tr></thead>
      <tbody>${lines.map(
        ({ part_no, qty_requested }) =>
          html`<tr><td class="mono">${billOf(part_no)}</td><td>${nameOf(part_no)}</td><td class="n">${tidy(qty_requested)}</td></tr>`,
      )}</tbody>
    </table>
    <div class="signed">${signature(`Sent by (territory ${from})`, sent_at, sender)}${signature(`Received by (territory ${to})`, received_at, receiver)}</div>`,
  )
  show('xfer')
}

export function wireOpen(): void {
  $('xferBack').addEventListener('click', () => show('hand'))
  $('xferPrint').addEventListener('click', () => window.print())
  $('crumbXfer').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toHand')) return
    event.preventDefault()
    show('hand')
  })
}
