// Puts what has come on the van. The stock moves once, however often this is pressed and from however many devices.
import { client, refusal, tell } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { readHand } from '../hand/read.ts'
import { billOf, canonOf, prodOf } from '../parts.ts'
import { changed, page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import { loadDirty, settle, settleMore } from './leave.ts'
import { lineOf, readLines } from './open.ts'
import { saveNow, writing } from './save.ts'
import { showLoad } from './show.ts'
import { renderLoad } from './table.ts'
import { figure, isReceiving, type Load, type LoadLine } from './ticket.ts'

/** Somebody has begun to count before the warehouse has said anything. */
function startReceiving(load: Load): void {
  const isUnsaved = loadDirty()
  load.mode = 'receive'
  for (const line of page.LROWS) if (!line.received.trim()) line.received = line.request
  showLoad()
  // What was typed before is as unsaved as it was.
  if (isUnsaved) settle([])
  tell('loadMsg', 'Counting in what came back — type what actually arrived.', 'ok')
}

async function backToHand(load: Load, words = ''): Promise<void> {
  const isHere = page.LOAD === load && isShowing('load')
  if (page.LOAD === load) {
    Object.assign(page, { LOAD: null, LROWS: [] })
    settle()
  }
  await Promise.all([readHand(), changed('waiting')])
  if (isHere) show('hand')
  tell('stockMsg', words)
}

const hasArrived = ({ received }: LoadLine) => figure(received) > 0

/** Why the load cannot be received as it stands on the screen, before anything is asked. */
function objection(load: Load): string | null {
  if (!load.isSaved) return 'Save the ticket first.'
  // It would count as nothing.
  const odd = $('loadRows').querySelector<HTMLElement>('[data-box]:invalid')
  if (odd)
    return `What is typed for ${billOf(page.LROWS.find(({ id }) => id === odd.closest<HTMLElement>('tr')!.dataset.id)!.part_no)} is no quantity — correct it first.`
  if (!page.LROWS.some(hasArrived)) return 'Nothing received yet.'
  const [n, ticked] = [page.LROWS.length, page.LROWS.filter(({ checked }) => checked).length]
  return ticked === n
    ? null
    : `Tick each line as it goes on the van — ${ticked} of ${n} ticked. ` +
        'Change the number on any that came short, or tick Select all at the top if it is all there.'
}

/** The ticket may have moved on while it was open. Answers whether its stock has moved already; null when that is the end of it, and said. */
async function look(load: Load): Promise<{ hasMoved: boolean } | null> {
  const [doc, lines, moves] = await Promise.all([
    client.from('rn_stock_docs').select('status').eq('id', load.id).maybeSingle(),
    readLines(load.id),
    client.from('rn_stock_moves').select('id').eq('stock_doc_id', load.id).limit(1),
  ])
  if (page.LOAD !== load) return null
  const failed = doc.error ?? lines.error ?? moves.error
  if (failed) {
    tell('loadMsg', `Could not record what arrived: ${failed.message}`)
    return null
  }
  if (doc.data?.status !== 'draft') {
    await backToHand(load, doc.data ? 'This load is already on your van.' : 'This load is not there any more.')
    return null
  }
  const there = new Set(lines.data!.map(({ id }) => id))
  for (const line of page.LROWS) if (!there.has(line.id)) line.stored = null
  const added = lines.data!.filter(({ id }) => !load.had.has(id)).map(line => lineOf(line, true))
  if (!added.length) return { hasMoved: moves.data!.length > 0 }
  for (const { id } of added) load.had.add(id)
  page.LROWS.push(...added)
  settleMore(added)
  renderLoad()
  tell('loadMsg', `The warehouse added ${counted(added.length, 'line')} — tick them too.`)
  return null
}

/** Writes each line's figure, and then the movements; answers what went wrong. */
async function move(load: Load): Promise<string | null> {
  const { id: location_id, distributor_id } = page.LOC!
  const lines = page.LROWS.filter(({ stored }) => stored).map(line => ({
    line,
    qty: figure(line.received),
    part_no: canonOf(line.part_no),
  }))
  const recorded = refusal(
    await client
      .from('rn_stock_doc_lines')
      .upsert(
        lines.map(({ line: { id }, qty, part_no }) => ({
          id,
          stock_doc_id: load.id,
          distributor_id,
          part_no,
          qty_received: qty,
        })),
      )
      .select('id'),
    lines.length,
  )
  if (recorded) return `Could not record what arrived: ${recorded}`
  for (const { line, qty } of lines) line.stored!.received = qty
  const arrived = lines.filter(({ qty }) => qty > 0)
  const moves = arrived.map(({ part_no, qty }) => ({
    id: crypto.randomUUID(),
    distributor_id,
    location_id,
    product_id: prodOf(part_no)?.id ?? null,
    part_no,
    qty,
    reason: 'load',
    stock_doc_id: load.id,
    created_by: page.ME!.id,
  }))
  const refused = refusal(await client.from('rn_stock_moves').insert(moves).select('id'), moves.length)
  if (!refused) return null
  // A browser sends a request again whose connection broke, and the second one is refused because the first has landed.
  const landed = await client.from('rn_stock_moves').select('id').eq('id', moves[0]!.id)
  return landed.data?.length ? null : `Failed: ${refused}`
}

const tooLate =
  'This load was on hand already, as it was counted first. Numbers changed since were not taken: ' +
  'count the van if it holds something else.'

async function receive(load: Load): Promise<boolean> {
  // Whoever has gone on to another ticket is told nothing there, and nothing of that one is written here.
  const isOpen = () => page.LOAD === load
  const fail = (words: string) => {
    if (isOpen()) tell('loadMsg', words)
    return false
  }
  tell('loadMsg', 'Receiving…', 'busy')
  const state = await look(load)
  if (!state || !isOpen()) return false
  if (!state.hasMoved) {
    // What the rep says has arrived belongs on the ticket first. A blank is nothing here: a save would take it for a full pull.
    for (const line of page.LROWS) line.received = line.received.trim() || '0'
    if ((page.LROWS.some(line => !line.stored && hasArrived(line)) && !(await saveNow())) || !isOpen()) return false
    tell('loadMsg', 'Receiving…', 'busy')
    const why = await move(load)
    if (why) return fail(why)
  }
  const closed = await client
    .from('rn_stock_docs')
    .update({ status: 'posted', posted_at: new Date().toISOString() })
    .eq('id', load.id)
    .eq('status', 'draft')
    .select('id')
  if (closed.error) return fail(`Stock is on hand, but the ticket did not close: ${closed.error.message}`)
  const isLate = isOpen() && page.LROWS.some(({ stored, received }) => (stored?.received ?? 0) !== figure(received))
  await backToHand(load, isLate ? tooLate : '')
  return true
}

export async function receiveLoad(): Promise<boolean> {
  const load = page.LOAD!
  const why = objection(load)
  if (why) {
    tell('loadMsg', why)
    return false
  }
  const arrived = page.LROWS.filter(hasArrived).length
  const short = page.LROWS.filter(({ request, received }) => figure(received) < figure(request)).length
  const what = `${counted(arrived, 'line')} onto the van${short ? `, ${short} short of what was asked` : ''}.`
  const goes = await rnConfirm(`Receive this load?\n\n${what}\n\nThe stock goes on hand now.`)
  return goes && writing(() => receive(load))
}

export const pressReceive = (): unknown => (isReceiving() ? receiveLoad() : startReceiving(page.LOAD!))
