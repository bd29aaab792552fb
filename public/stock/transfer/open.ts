// The transfer sheet: what goes from one van to the other, and who has signed for it.
import { rnFetchAll, type Row } from '../../data/index.ts'
import { client, tell } from '../../page/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { exactly, tidy } from '../figures.ts'
import { billOf, loadProducts, nameOf } from '../parts.ts'
import { page } from '../state.ts'
import { asking, isShowing, show } from '../views.ts'

export type Transfer = Row<'rn_stock_docs'>

/** The one that shows, and its lines. */
export let XFER: Transfer | null = null
export let XFER_LINES: Row<'rn_stock_doc_lines'>[] = []

export const unitsOf = (lines: typeof XFER_LINES): number =>
  exactly(lines.reduce((sum, { qty_requested }) => sum + Number(qty_requested), 0))

/** The names of the distributor's locations, by their ids. */
export async function vanNames(): Promise<(id: string | null) => string> {
  const { data } = await rnFetchAll(() => client.from('rn_stock_locations').select('id, name'))
  return id => data?.find(van => van.id === id)?.name ?? '?'
}

const personName = async (id: string | null): Promise<string> =>
  (id && (await client.rpc('rn_person_name', { p_id: id })).data) || ''

function stateOf({ status, sent_at, received_at }: Transfer, to: string): string {
  if (status === 'void') return 'declined'
  if (status === 'posted') return 'complete — stock moved'
  if (received_at) return 'signed for, and not finished yet'
  return sent_at ? `waiting for territory ${to} to sign` : 'draft'
}

function signature(whose: string, at: string | null, name: string): Markup {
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

/** Answers whether it shows. */
export async function openXfer(id: string): Promise<boolean> {
  const isWanted = asking()
  const [doc, lines] = await Promise.all([
    client.from('rn_stock_docs').select('*').eq('id', id).maybeSingle(),
    rnFetchAll(() => client.from('rn_stock_doc_lines').select('*').eq('stock_doc_id', id), ['sort', 'id']),
    loadProducts(),
  ])
  if (!isWanted()) return false
  if (!doc.data || lines.error) {
    tell(isShowing('xfer') ? 'xferMsg' : 'stockMsg', 'That transfer could not be read.')
    return false
  }
  const { location_id, counterparty_location_id, sent_by, received_by } = doc.data
  const [nameOfVan, sender, receiver] = await Promise.all([vanNames(), personName(sent_by), personName(received_by)])
  if (!isWanted()) return false
  XFER = doc.data
  XFER_LINES = lines.data
  drawXfer(XFER, [nameOfVan(location_id), nameOfVan(counterparty_location_id)], [sender, receiver])
  show('xfer')
  return true
}

function drawXfer(doc: Transfer, [from, to]: [string, string], [sender, receiver]: [string, string]): void {
  const { status, doc_date, sent_at, received_at } = doc
  draw(
    $('crumbXfer'),
    html`<a href="app.html">Home</a> › <a href="#" class="toHand">Territory ${page.TERR!.name} inventory</a> › Transfer`,
  )
  $('xferState').textContent = stateOf(doc, to)
  tell('xferMsg', '')
  $('xferSign').hidden = status !== 'draft' || !sent_at || doc.counterparty_location_id !== page.LOC!.id
  $('xferVoid').hidden = status !== 'draft' || !!received_at
  draw(
    $('xferSheet'),
    html`
    <h1>Stock transfer between territories</h1>
    <p>${doc_date} · ${counted(XFER_LINES.length, 'line')}, ${tidy(unitsOf(XFER_LINES))} units${status === 'void' && html`<b class="declined"> · DECLINED</b>`}</p>
    <div class="ends"><div><p>From</p><b>Territory ${from} van</b></div><div><p>To</p><b>Territory ${to} van</b></div></div>
    <table data-nosort>
      <thead><tr><th>Part</th><th>Description</th><th class="n">Quantity</th></tr></thead>
      <tbody>${XFER_LINES.map(
        ({ part_no, qty_requested }) =>
          html`<tr><td class="mono">${billOf(part_no)}</td><td>${nameOf(part_no)}</td><td class="n">${tidy(qty_requested)}</td></tr>`,
      )}</tbody>
    </table>
    <div class="signed">${signature(`Sent by (territory ${from})`, sent_at, sender)}${signature(`Received by (territory ${to})`, received_at, receiver)}</div>`,
  )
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
