// Sends stock to another van. Nothing moves before that van's rep has signed for it.
import { boxOf, client, tell, withButtonOff } from '../../page/index.ts'
import { numberIn, rnToday } from '../../session/index.ts'
import { $, counted, draw, html, rnConfirm } from '../../theme/index.ts'
import { post, updateExpected } from '../count/ledger.ts'
import { setPostAct, withSheetLocked } from '../count/posting.ts'
import { renderCount, say } from '../count/sheet.ts'
import { startCount } from '../count/start.ts'
import { tidy, toThousandth } from '../figures.ts'
import { showHand, type Balance } from '../hand/read.ts'
import { billOf } from '../parts.ts'
import { page, type Location } from '../state.ts'
import { showXfer, type Transfer } from './open.ts'
import { loadOpenXfers } from './waiting.ts'

/** A van, as a place that holds stock. */
type Van = Pick<Location, 'id' | 'name' | 'territory_id' | 'kind'>

/** The vans to which goods can be sent. */
let XFER_LOCS: Van[] = []

/** Reads the other vans, and lists them to choose from. */
export async function fillVans(): Promise<void> {
  XFER_LOCS = []
  draw($('xferTo'), html``)
  if (!page.LOC) return
  const { data, error } = await client
    .from('rn_stock_locations')
    .select('id, name, territory_id, kind')
    .eq('kind', 'territory')
    .neq('id', page.LOC.id)
    .order('name')
  XFER_LOCS = data ?? []
  draw(
    $('xferTo'),
    XFER_LOCS.length
      ? html`${XFER_LOCS.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`
      : html`<option value="">${error ? `the vans could not be read: ${error.message}` : 'no other van to send to'}</option>`,
  )
}

async function startTransfer(): Promise<void> {
  await Promise.all([startCount('transfer'), fillVans()])
}

/** The rows with a quantity to send. */
const rowsToSend = () =>
  page.ROWS.map(row => ({ ...row, qty: toThousandth(numberIn(row.counted) ?? 0) })).filter(({ qty }) => qty > 0)

/** Whether the sheet sends more than the van holds. If so, a message says of which parts. */
function isTooMuch(): boolean {
  const short = rowsToSend().filter(({ qty, expected }) => qty > toThousandth(expected))
  const list = short.map(({ part_no, qty, expected }) => `${billOf(part_no)} (${tidy(qty)} of ${tidy(expected)})`)
  if (short.length) say(`More than is on hand: ${list.join(', ')}. Count the van first if the ledger is wrong.`)
  return short.length > 0
}

/** Whether the transfer on file says what the sheet says now. An earlier press may have sent something else. */
const isAsTyped = ({ doc, lines }: Transfer, van: string) =>
  JSON.stringify([
    doc.counterparty_location_id,
    lines.map(({ part_no, qty_requested }) => [part_no, qty_requested]),
  ]) === JSON.stringify([van, rowsToSend().map(({ part_no, qty }) => [part_no, qty])])

async function send(van: string): Promise<void> {
  // If the van holds less than the sheet expected, only its present stock (`hand`) comes back, and nothing was sent.
  const said = await post<Transfer | { hand: Balance[] }>(id =>
    client.rpc('rn_transfer_send', {
      p_id: id,
      p_from: page.LOC!.id,
      p_to: van,
      p_day: rnToday(),
      p_lines: rowsToSend().map(({ part_no, qty, seen }) => ({ part_no, counted: qty, seen })),
    }),
  )
  if (typeof said === 'string') return say(said)
  if ('hand' in said) {
    await showHand(said.hand)
    updateExpected()
    renderCount()
    say('')
    return void isTooMuch()
  }
  void loadOpenXfers()
  // Whether an earlier press had sent the transfer already, with other lines.
  const wasSentBefore = !isAsTyped(said, van)
  showXfer(said)
  if (wasSentBefore)
    tell('xferMsg', 'This was already sent, as you see it here. What you changed after that was not saved.')
}

async function postTransfer(): Promise<void> {
  const van = XFER_LOCS.find(({ id }) => id === boxOf('xferTo').value)
  if (!van) return say('Pick the van it is going to.')
  const rows = rowsToSend()
  if (!rows.length) return say('Nothing is marked to go — type how many of each part leaves.')
  if (isTooMuch()) return
  const units = toThousandth(rows.reduce((sum, { qty }) => sum + qty, 0))
  const isAgreed = await rnConfirm(
    [
      `Send this transfer to ${van.name}?`,
      `${counted(rows.length, 'line')}, ${tidy(units)} ${units === 1 ? 'unit' : 'units'} off ${page.LOC!.name || 'this van'}.`,
      `This is YOUR sign-off. Nothing moves until the rep on ${van.name} signs for it on their Inventory tab; you can print the sheet to go with the parts.`,
    ].join('\n\n'),
    { ok: 'Send' },
  )
  if (isAgreed) await withSheetLocked('Saving…', () => send(van.id))
}

export function wireSend(): void {
  setPostAct('transfer', postTransfer)
  $('xferBtn').addEventListener('click', () => void withButtonOff('xferBtn', null, startTransfer))
}
