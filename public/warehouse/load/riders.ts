// Deliveries that go out on the van with a load: pulled with it, and signed for each on its own.
import { forIds, rnFetchAll, type Row } from '../../data/index.ts'
import { client, signedMark, tell } from '../../page/index.ts'
import { rnKindLabel, tidy } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { loadRound } from '../round/read.ts'
import { pulledColumns } from '../pulled.ts'
import { page } from '../state.ts'

/** The columns that are read of a delivery that goes out with a load. */
const riderColumns =
  'id, document_no, kind, status, doc_date, ship_to_name, ship_to_city, line_count, pulled_at, pulled_by_name, signed_at, signed_on_paper'

/** A delivery that goes out with a load, still without its lines. */
type Riding = Pick<
  Row<'rn_delivery_queue'>,
  | 'id'
  | 'document_no'
  | 'kind'
  | 'status'
  | 'doc_date'
  | 'ship_to_name'
  | 'ship_to_city'
  | 'line_count'
  | 'pulled_at'
  | 'pulled_by_name'
  | 'signed_at'
  | 'signed_on_paper'
>
/** A line of a delivery that goes out with a load. `invoice_id` is the delivery's id. */
type RidingLine = Pick<Row<'rn_delivery_queue_lines'>, 'id' | 'invoice_id' | 'part_no' | 'description' | 'qty' | 'sort'>
/** A delivery that goes out on the van with a load. */
export interface Rider extends Riding {
  lines: RidingLine[]
}

/** The number of the delivery, or its day if it has none. */
const nameOf = ({ document_no, doc_date }: Riding) => document_no ?? doc_date
/** Whether the delivery still has to be pulled. */
const isToPull = ({ status, pulled_at }: Riding) => status === 'ordered' && !pulled_at

/** Reads the deliveries that go out with a load. */
export async function loadLoadRiders(load: string): Promise<{ riders: Rider[]; unread: string }> {
  const ridersAnswer = await client
    .from('rn_delivery_queue')
    .select(riderColumns)
    .eq('rides_on', load)
    .order('doc_date')
    .order('id')
  const linesAnswer = await forIds(
    (ridersAnswer.data ?? []).map(({ id }) => id),
    some =>
      rnFetchAll(
        () =>
          client
            .from('rn_delivery_queue_lines')
            .select('id, invoice_id, part_no, description, qty, sort')
            .in('invoice_id', some),
        ['sort', 'id'],
      ),
  )
  const riders = (ridersAnswer.data ?? []).map(rider => ({
    ...rider,
    lines: linesAnswer.data.filter(({ invoice_id }) => invoice_id === rider.id),
  }))
  return { riders, unread: (ridersAnswer.error ?? linesAnswer.error)?.message ?? '' }
}

function stateOf({ status, pulled_at, pulled_by_name }: Rider): Markup {
  if (status === 'signed') return html`<span class="pill good">delivered</span>`
  if (!pulled_at) return html`<span class="pill gold">to pull</span>`
  return html`<span class="pill">pulled${pulled_by_name && ` by ${pulled_by_name}`}</span>`
}

function riderRows(rider: Rider): Markup {
  const { id, kind, ship_to_name, ship_to_city, line_count, lines } = rider
  const name = `${rnKindLabel(kind === 'oem' ? kind : 'product')} ${nameOf(rider)}`
  const parts = lines.map(
    ({ part_no, qty }, i) => html`${i > 0 && ' · '}<span class="nowrap">${part_no} × ${tidy(qty)}</span>`,
  )
  const opens = page.CAN.deliver && html` class="click" data-drop="${id}"`
  return html`
    <tr${opens}><td>${page.CAN.deliver ? html`<button type="button" class="plain">${name}</button>` : name}</td>
      <td><b>${ship_to_name}</b> <span class="muted">${ship_to_city}</span></td><td class="n">${line_count}</td><td>${stateOf(rider)}${signedMark(rider)}</td></tr>
    <tr${opens}><td colspan="4" class="muted">${parts.length ? parts : page.RIDERS_UNREAD ? '—' : 'no lines'}</td></tr>`
}

/** The parts of all deliveries that are not pulled yet, each part once, so that one walk through the warehouse is enough. */
function partsOfAll(): Markup[] {
  // The parts to pull, by part number. `on`: the deliveries that need the part, each with its quantity.
  const parts = new Map<string, { part_no: string; description: string | null; qty: number; on: string[] }>()
  for (const rider of page.RIDERS.filter(isToPull)) {
    for (const { part_no, description, qty } of rider.lines) {
      const key = part_no.toUpperCase()
      const part = parts.get(key) ?? { part_no, description, qty: 0, on: [] }
      parts.set(key, part)
      part.qty += qty
      part.on.push(`${nameOf(rider)} ${tidy(qty)}`)
    }
  }
  return [...parts.values()]
    .sort((a, b) => a.part_no.localeCompare(b.part_no, 'en', { numeric: true }))
    .map(
      ({ part_no, description, qty, on }) => html`
      <tr><td class="mono">${part_no}</td><td>${description}</td><td class="n"><b>${tidy(qty)}</b></td><td class="muted">${on.join(' · ')}</td></tr>`,
    )
}

export function renderLoadRiders(): void {
  const { RIDERS, RIDERS_UNREAD } = page
  const parts = partsOfAll()
  $('ridersCard').hidden = !RIDERS.length && !RIDERS_UNREAD
  tell('ridersMsg', RIDERS_UNREAD && `Could not read all that goes out with this load: ${RIDERS_UNREAD}`)
  $('riderTable').hidden = !RIDERS.length
  $('riderParts').hidden = !parts.length
  draw($('riderRows'), html`${RIDERS.map(riderRows)}`)
  draw($('riderPartRows'), html`${parts}`)
}

/** The id of the load whose deliveries could not all be marked as pulled; null if there is none. Its button “Mark pulled” stays, to try again. */
let partlyPulledLoad: string | null = null
/** Whether some of a load's deliveries could not be marked as pulled. */
export const hasRidersLeft = (load: string): boolean => partlyPulledLoad === load

/** Reads again which deliveries go out with the load on the screen, and draws them. */
export async function readRiders(load: string): Promise<void> {
  const { riders, unread } = await loadLoadRiders(load)
  if (page.DOC?.id !== load) return
  if (!unread) page.RIDERS = riders
  page.RIDERS_UNREAD = unread
  renderLoadRiders()
}

/** Follows words such as “2 of 5 deliveries riding along marked pulled — ”. */
const CHANGED_WORDS = 'the others have changed. Check them, and mark them pulled again.'
/** The lines of a delivery as one text, to find out whether they have changed. */
const linesAsText = (lines: RidingLine[]) => JSON.stringify(pulledColumns(lines, ''))

/**
 * Marks a load's deliveries as pulled, after the load itself. Answers the words to add to the message that the load is pulled: none if there was
 * nothing to mark. `isAll`: whether none is left to mark.
 */
export async function pullRiders(load: string): Promise<{ words: string; isAll: boolean }> {
  if (page.RIDERS_UNREAD) await readRiders(load)
  partlyPulledLoad = page.RIDERS_UNREAD ? load : null
  if (partlyPulledLoad)
    return {
      words: ` The deliveries riding along could not be read, so they are not marked pulled: ${page.RIDERS_UNREAD}`,
      isAll: false,
    }
  const toPull = page.RIDERS.filter(isToPull)
  if (!toPull.length) return { words: '', isAll: true }
  const answers = await Promise.all(
    toPull.map(({ id, lines }) =>
      // oxlint-disable-next-line fieldhand/one-way -- marks deliveries as pulled
      client
        .from('rn_delivery_queue')
        .update(pulledColumns(lines, page.ME!.id!))
        .eq('id', id)
        .eq('status', 'ordered')
        .is('pulled_at', null)
        .select('id'),
    ),
  )
  await readRiders(load)
  if (page.CAN.deliver) void loadRound()
  // The marked deliveries are counted after reading them again, not by the answers: one may be lost, and somebody else may have marked some first.
  const stillRiding = page.RIDERS.filter(rider => toPull.some(({ id }) => id === rider.id))
  const stillToPull = stillRiding.filter(isToPull)
  // How many of the deliveries that were to be marked as pulled are marked now.
  const n = page.RIDERS_UNREAD
    ? answers.filter(({ data }) => data?.length).length
    : stillRiding.length - stillToPull.length
  // A delivery that was voided or taken off the load meanwhile doesn't count any more.
  const total = page.RIDERS_UNREAD ? toPull.length : stillRiding.length
  if (n === total)
    return { words: n ? ` ${counted(n, 'delivery', 'deliveries')} riding along marked pulled too.` : '', isAll: true }
  const error = answers.find(answer => answer.error)?.error
  const isChanged = stillToPull.some(
    ({ id, lines }) => linesAsText(lines) !== linesAsText(toPull.find(one => one.id === id)!.lines),
  )
  if (error || isChanged) partlyPulledLoad = load
  const why =
    error?.message ??
    (isChanged ? CHANGED_WORDS : 'the rest could not be; your role may not record a pull on a delivery.')
  return { words: ` ${n} of ${total} deliveries riding along marked pulled — ${why}`, isAll: false }
}
