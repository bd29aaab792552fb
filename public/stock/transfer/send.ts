// Stock for another van: the sender's half. Nothing moves before the other rep has signed.
import type { Insert } from '../../data/index.ts'
import { boxOf, client, numberIn, pressed, tell } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, counted, draw, html, rnConfirm } from '../../theme/index.ts'
import { postsBy, writing } from '../count/posting.ts'
import { exitCount, say } from '../count/sheet.ts'
import { startCount } from '../count/start.ts'
import { exactly, tidy } from '../figures.ts'
import { billOf, prodOf } from '../parts.ts'
import { page, type Location } from '../state.ts'
import { openXfer } from './open.ts'
import { loadOpenXfers } from './waiting.ts'

type Van = Pick<Location, 'id' | 'name' | 'territory_id' | 'kind'>

/** The vans that the sheet can send to. */
let XFER_LOCS: Van[] = []

async function fillVans(): Promise<void> {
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

interface Sending {
  id: string
  lines: Insert<'rn_stock_doc_lines'>[]
  van: string
}

/** What a press has begun to send. The next one goes on with it, unless something else is to go by then. */
let begun: Sending | null = null

const docs = () => client.from('rn_stock_docs')
const goes = ({ van, lines }: Sending) =>
  JSON.stringify([van, lines.map(({ part_no, qty_requested }) => [part_no, qty_requested])])

/** The sheet was left before it was known whether it had been sent. */
async function lookForEarlier(): Promise<string> {
  if (!begun) return ''
  const { data } = await docs().select('notes').eq('id', begun.id).not('sent_at', 'is', null).maybeSingle()
  if (!data) return ''
  begun = null
  return `The one before was sent after all: ${data.notes}.`
}

async function startTransfer(): Promise<void> {
  const [earlier] = await Promise.all([lookForEarlier(), startCount('transfer'), fillVans()])
  if (earlier) say(earlier, 'ok')
}

/** Answers what became of it. */
async function send(next: Sending, notes: string): Promise<'sent' | 'sent before' | { why: string }> {
  const { distributor_id, id: location_id } = page.LOC!
  if (begun && goes(begun) !== goes(next)) {
    const gone = await docs().delete().eq('id', begun.id).select('id')
    const left = gone.error ? gone : await docs().select('id').eq('id', begun.id)
    if (left.error) return { why: `Failed: ${left.error.message}` }
    // Both reps have it as it was signed.
    if (left.data.length && !gone.data?.length) return 'sent before'
    begun = null
  }
  begun ??= next
  const { id, van, lines } = begun
  const made = await docs().insert({
    id,
    distributor_id,
    location_id,
    counterparty_location_id: van,
    kind: 'transfer',
    status: 'draft',
    doc_date: rnToday(),
    notes,
    created_by: page.ME!.id,
  })
  if (made.error && made.error.code !== '23505') return { why: `Failed: ${made.error.message}` }
  const listed = await client.from('rn_stock_doc_lines').upsert(lines, { onConflict: 'id', ignoreDuplicates: true })
  if (listed.error) {
    if (listed.status) await docs().delete().eq('id', id)
    return { why: `Failed: ${listed.error.message}` }
  }
  const signed = await docs()
    .update({ sent_at: new Date().toISOString() })
    .eq('id', id)
    .is('sent_at', null)
    .select('id')
  const stands = signed.data?.length ? signed : await docs().select('id').eq('id', id).not('sent_at', 'is', null)
  if (stands.data?.length) return 'sent'
  return {
    why: `Saved, but your sign-off did not land: ${(signed.error ?? stands.error)?.message ?? 'this login may not change this'}`,
  }
}

async function postTransfer(): Promise<void> {
  const van = XFER_LOCS.find(({ id }) => id === boxOf('xferTo').value)
  if (!van) return say('Pick the van it is going to.')
  const rows = page.ROWS.map(row => ({ ...row, qty: exactly(numberIn(row.counted) ?? 0) })).filter(({ qty }) => qty > 0)
  if (!rows.length) return say('Nothing is marked to go — type how many of each part leaves.')
  const short = rows.filter(({ qty, expected }) => qty > exactly(expected))
  if (short.length) {
    const list = short.map(({ part_no, qty, expected }) => `${billOf(part_no)} (${tidy(qty)} of ${tidy(expected)})`)
    return say(`More than is on hand: ${list.join(', ')}. Count the van first if the ledger is wrong.`)
  }
  const units = exactly(rows.reduce((sum, { qty }) => sum + qty, 0))
  const isAgreed = await rnConfirm(
    [
      `Send this transfer to ${van.name}?`,
      `${counted(rows.length, 'line')}, ${tidy(units)} ${units === 1 ? 'unit' : 'units'} off ${page.LOC!.name || 'this van'}.`,
      `This is YOUR sign-off. Nothing moves until the rep on ${van.name} signs for it on their Inventory tab; you can print the sheet to go with the parts.`,
    ].join('\n\n'),
    { ok: 'Send' },
  )
  if (!isAgreed) return

  const id = crypto.randomUUID()
  const lines = rows.map(({ part_no, qty }, sort) => ({
    id: crypto.randomUUID(),
    stock_doc_id: id,
    distributor_id: page.LOC!.distributor_id,
    product_id: prodOf(part_no)?.id ?? null,
    part_no,
    qty_requested: qty,
    sort,
  }))
  const notes = `${counted(rows.length, 'line')}, ${tidy(units)} units to ${van.name}`
  await writing('Saving…', async () => {
    const outcome = await send({ id, lines, van: van.id }, notes)
    if (typeof outcome === 'object') return say(outcome.why)
    const sent = begun!.id
    begun = null
    void loadOpenXfers()
    // The sheet has done its work, whether or not the transfer can be shown.
    if (!(await openXfer(sent))) exitCount()
    else if (outcome === 'sent before')
      tell('xferMsg', 'This had been sent before, as it stands here. What you changed since did not go along.')
  })
}

export function wireSend(): void {
  postsBy('transfer', postTransfer)
  $('xferBtn').addEventListener('click', () => void pressed('xferBtn', null, startTransfer))
}
