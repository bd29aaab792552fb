// The van's load tickets that are not received yet: as a list, and as a notice in the heading of the stock on hand.
import type { Row } from '../../data/index.ts'
import { client, deleteRefusal, linesNoted, newest } from '../../page/index.ts'
import { $, counted, draw, html, rnConfirm, rnSay, type Markup } from '../../theme/index.ts'
import { readAtStart } from '../come-in.ts'
import { addNotice, drawHeading } from '../hand/list.ts'
import { page, whenChanged } from '../state.ts'
import { asking } from '../views.ts'
import { openLoad } from './open.ts'

/** A load ticket in the list. `notes` says with how many lines it was saved, `rn_stock_doc_lines` how many it has. */
type Ticket = Pick<Row<'rn_stock_docs'>, 'id' | 'doc_date' | 'notes' | 'pulled_at' | 'discard_requested_at'> & {
  rn_stock_doc_lines?: { count: number }[]
}

/** The van's load tickets that are not received yet, as last read. */
let LOADS_WAITING: Ticket[] = []

const isDiscardAsked = ({ discard_requested_at }: Ticket) => !!discard_requested_at

/**
 * Whether other load tickets than the one with this id are still to come. The button Suggest counts their goods as if the van had them. A load that
 * the warehouse is asked to discard doesn't count.
 */
export const hasOtherTickets = (id: string): boolean =>
  LOADS_WAITING.some(ticket => ticket.id !== id && !isDiscardAsked(ticket))

/** Whether the rep can receive the load now. */
const isPulled = (ticket: Ticket) => !!ticket.pulled_at && !isDiscardAsked(ticket)

function waitingNotice(): Markup | false {
  // `asked`: how many loads the warehouse is asked to discard.
  const [pulled, asked] = [LOADS_WAITING.filter(isPulled), LOADS_WAITING.filter(isDiscardAsked).length]
  const rest = LOADS_WAITING.length - pulled.length - asked
  const words = [
    pulled.length && `${counted(pulled.length, 'load')} pulled`,
    asked && `${asked} waiting on the warehouse to discard`,
    rest && `${counted(rest, 'load ticket')} waiting`,
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    words !== '' &&
    html`<span class="pill${pulled.length > 0 && ' gold'}">${words}</span>${
      pulled.length > 0 &&
      html`
    <button type="button" class="btn sm noprint" data-receive="${pulled[0]!.id}">Receive</button>`
    }`
  )
}

/** How many lines a ticket has, and whether some were lost. */
function linesOnTicket({ rn_stock_doc_lines, notes }: Ticket): Markup {
  const count = rn_stock_doc_lines?.[0]?.count
  const noted = linesNoted(notes)
  if (count === undefined) return html`${notes}`
  const lost = html`<span class="gold"> · saved as ${noted} — ${count ? 'some' : 'the'} lines were never written</span>`
  return html`${counted(count, 'line')} on it${count < noted && lost}`
}

function discardCell(ticket: Ticket): Markup {
  if (!ticket.pulled_at) return html`<button type="button" class="btn sm" data-act="discard">Discard</button>`
  if (!ticket.discard_requested_at) {
    return html`<button type="button" class="btn sm" data-act="ask" title="It has been pulled, so only the warehouse can discard it">Ask to discard</button>`
  }
  const day = new Date(ticket.discard_requested_at)
  return html`<span class="gold">Discard asked ${day.getMonth() + 1}/${day.getDate()}</span>
    <button type="button" class="btn sm" data-act="withdraw" title="Take the request back; the load stays">Withdraw</button>`
}

const row = (ticket: Ticket): Markup => html`<li data-id="${ticket.id}"${isPulled(ticket) && html` class="next"`}>
  <span class="words">Written ${ticket.doc_date} · ${linesOnTicket(ticket)}</span>${discardCell(ticket)}
  <button type="button" class="btn sm${isPulled(ticket) && ' go'}" data-act="open">${isPulled(ticket) ? 'Receive' : 'Open'}</button></li>`

function showWaiting(tickets: Ticket[]): void {
  LOADS_WAITING = tickets
  $('loadsWait').hidden = !tickets.length
  draw($('loadsWait'), html`<h2>Loads waiting</h2><ul class="lines">${tickets.map(row)}</ul>`)
  drawHeading()
}

/** Takes a load ticket off the list “Loads waiting” once it is received or doesn't exist any more. */
export const dropWaiting = (id: string): void => showWaiting(LOADS_WAITING.filter(ticket => ticket.id !== id))

const readWaiting = (van: string) =>
  client
    .from('rn_stock_docs')
    .select('id, doc_date, notes, pulled_at, discard_requested_at, rn_stock_doc_lines(count)')
    .eq('location_id', van)
    .eq('kind', 'load')
    .eq('status', 'draft')
    .order('doc_date', { ascending: false })
    .order('created_at', { ascending: false })

/** Reads the van's load tickets that are not received yet, and lists them. */
const loadOpenLoads = newest(
  async () => (page.LOC && !page.WH ? readWaiting(page.LOC.id) : null),
  answer => {
    if (!answer) return
    // If the tickets can't be read, the old list stays. It can do no harm: each of its buttons asks the database first.
    if (answer.error) return false
    showWaiting(answer.data)
  },
)

async function discard(id: string): Promise<void> {
  const { doc_date } = LOADS_WAITING.find(ticket => ticket.id === id)!
  // Tells later whether the rep has pressed nothing else.
  const isWanted = asking()
  const [ridingDeliveries, lines] = await Promise.all([
    client.from('rn_invoices').select('document_no').eq('rides_on', id),
    client.from('rn_stock_doc_lines').select('qty_received').eq('stock_doc_id', id),
  ])
  if (!isWanted()) return
  if (ridingDeliveries.error || lines.error)
    return rnSay('Not discarded', (ridingDeliveries.error ?? lines.error)!.message)
  const n = ridingDeliveries.data.length
  // A warning about deliveries that were to go out with this load.
  const rides = n
    ? ` ${counted(n, 'delivery', 'deliveries')} ${n === 1 ? 'rides' : 'ride'} on it (${ridingDeliveries.data
        .map(({ document_no }) => document_no)
        .join(', ')}) and would go back to the driver's queue.`
    : ''
  const size = lines.data.length
  const goes = `Its ${counted(size, 'line')} ${size === 1 ? 'is' : 'are'} deleted.`
  const begun = lines.data.some(line => line.qty_received !== null) ? ' The warehouse has begun to pull it.' : ''
  if (!(await rnConfirm(`Discard the load ticket of ${doc_date}?\n\n${goes}${begun}${rides}`))) return
  // oxlint-disable-next-line fieldhand/one-way -- discards a load after a question
  const deleted = await client.from('rn_stock_docs').delete().eq('id', id).eq('status', 'draft').select('id')
  if (await deleteRefusal(deleted, 1, () => client.from('rn_stock_docs').select('id').eq('id', id)))
    await rnSay(
      'Not discarded',
      deleted.error?.message ?? 'It may have been pulled or received since this list was drawn.',
    )
}

/** Asks the warehouse to discard a pulled load. `by`: the person who asks; null takes the request back. */
async function requestDiscard(id: string, by: string | null): Promise<void> {
  if (
    by &&
    !(await rnConfirm(
      'Ask the warehouse to discard this load?\n\nIt has been pulled, so only the warehouse can discard it. ' +
        'They will see your request on the Warehouse page; the load stays here until they do.',
      { ok: 'Yes' },
    ))
  )
    return
  // oxlint-disable-next-line fieldhand/one-way -- asks the warehouse to discard a load, or takes that back
  const { error } = await client
    .from('rn_stock_docs')
    .update({ discard_requested_by: by })
    .eq('id', id)
    .eq('status', 'draft')
    .select('id')
  if (error) await rnSay('Not changed', error.message)
}

/** What the buttons of a ticket do, by their `data-act`. */
const acts: Record<string, (id: string) => Promise<unknown>> = {
  discard,
  ask: id => requestDiscard(id, page.ME!.id!),
  withdraw: id => requestDiscard(id, null),
}

async function press(button: HTMLButtonElement): Promise<void> {
  const id = button.closest<HTMLElement>('[data-id]')!.dataset.id!
  const act = acts[button.dataset.act!]
  if (!act) {
    await openLoad(id)
    return
  }
  button.disabled = true
  try {
    await act(id)
  } finally {
    button.disabled = false
  }
  await loadOpenLoads()
}

export function wireWaiting(): void {
  addNotice(waitingNotice)
  readAtStart(loadOpenLoads)
  whenChanged(['waiting'], loadOpenLoads)
  $('loadsWait').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>('[data-act]')
    if (button) void press(button)
  })
  $('handHead').addEventListener('click', ({ target }) => {
    const { receive } = (target as Element).closest<HTMLElement>('[data-receive]')?.dataset ?? {}
    if (receive) void openLoad(receive)
  })
}
