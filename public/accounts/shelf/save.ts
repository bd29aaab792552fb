// Writes the shelf: what was taken off, then what differs, then what has to be asked for.
import { isLive, latestOf, lots, momentAfter, NO_SIGNAL, rnFetchAll, type Insert } from '../../data/index.ts'
import { client, refusal, removal } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'
import type { Step } from '../record/cards.ts'
import { page, type Account, type ShelfLine } from '../state.ts'
import {
  INC_KEYS,
  incSame,
  incTriplet,
  keyOf,
  liveShelf,
  resolveProduct,
  shelf,
  shelfDupes,
  type Line,
  type Request,
  type Stand,
  type Triplet,
} from './lines.ts'
import { takeBack } from './marks.ts'
import { num } from './pricing.ts'

type Row = Insert<'rn_account_products'> & { id: string }
type Kept = Line & { id: string }
/** The account's lines as the database has them by now, by id. */
type Stored = Map<string, ShelfLine>

const figures = [
  'par',
  'advisor_incentive',
  'tech_incentive',
  'alt_incentive',
  'container_incentive',
  'additional_parts',
  'labor_time',
  'size_gallons',
  'qts_per_service',
  'retail_price',
  'labor_price',
  'labor_rate',
  'markup',
] as const

/** A line as it is stored; `sort` is its place among those that count. */
export const rowOf = (line: Kept, sort: number, account: Pick<Account, 'id' | 'distributor_id'>): Row => ({
  id: line.id,
  account_id: account.id,
  distributor_id: account.distributor_id,
  part_no: line.part_no,
  product_id: resolveProduct(line.part_no)?.id ?? null,
  service_label: line.service_label?.trim() || null,
  ...Object.fromEntries(figures.map(key => [key, num(line[key])])),
  shop_edits: line.shop_edits ?? null,
  in_revenue: line.in_revenue !== false,
  active: line.active !== false,
  source: line.source || 'card',
  sort,
})

const isSame = (one: unknown, other: unknown): boolean =>
  typeof one === 'number' || typeof other === 'number'
    ? num(one as number) === num(other as number)
    : JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

/** The columns in which two rows differ. */
export const changes = (row: Row, other: Partial<Row>) =>
  (Object.keys(row) as (keyof Row)[]).filter(column => !isSame(row[column], other[column]))

interface Ask {
  line: string
  part_no: string
  triplet: Triplet
  inForce: Triplet
  request: Request | undefined
}
interface Plan {
  /** The lines as they stand in the boxes, whatever others have made of them. */
  stands: Stand[]
  rows: Row[]
  gone: string[]
  ask: Ask[]
  withdraw: Request[]
}

const sharesOf = ([advisor_incentive, tech_incentive, alt_incentive]: Triplet) =>
  ({ advisor_incentive, tech_incentive, alt_incentive }) as Partial<ShelfLine>

/** A line as it stood here before anybody typed; none for a new one. */
function before(id: string): Stand | undefined {
  const was = shelf.SHELF_LIVE.get(id)
  const shown = page.SPIFF_HOLD && shelf.SPIFF_SHOWN.get(id)
  return was && shown ? { ...was, ...sharesOf(shown.new) } : was
}

/**
 * What was changed here goes over what is stored by now: the rest stays as a call, an approval or another device has left it.
 * A line that was on file keeps the incentives in force while changes of them wait for approval.
 */
function planShelf(lines: Kept[], stored: Stored, pending: Map<string, Request>, account: Account): Plan {
  const kept = new Set(lines.map(({ id }) => id))
  const gone = [...new Set([...shelf.SHELF_LIVE.keys(), ...shelf.SHELF_SENT.keys()])].filter(
    id => !kept.has(id) && stored.has(id),
  )
  const plan: Plan = { stands: [], rows: [], gone, ask: [], withdraw: [] }
  for (const [sort, line] of lines.entries()) {
    const [was, now] = [before(line.id), stored.get(line.id)]
    const stands = rowOf(line, sort, account)
    const row = { ...stands }
    const typed = changes(stands, was ? rowOf(was, was.sort, account) : {})
    // Taken off elsewhere, and nobody here holds on to it.
    if (was && !now && typed.every(column => column === 'sort')) continue
    const untouched = (Object.keys(row) as (keyof Row)[]).filter(column => !typed.includes(column))
    if (now) Object.assign(row, Object.fromEntries(untouched.map(column => [column, now[column] ?? null])))
    // A figure that is typed here is no longer the store's own.
    for (const column of typed) takeBack(row, column)
    row.product_id = resolveProduct(row.part_no)?.id ?? null
    // Incentives that are asked for stand there once they were.
    const held = page.SPIFF_HOLD ? (now ?? shelf.SHELF_LIVE.get(line.id)) : undefined
    plan.stands.push({ ...stands, sort, ...(held && sharesOf(incTriplet(was ?? held))) })
    if (held) {
      const [triplet, inForce] = [incTriplet(line), incTriplet(held)]
      const [request, shown] = [pending.get(line.id), shelf.SPIFF_SHOWN.get(line.id)]
      const isWaiting = !!shown && request?.id === shown.id
      if (incSame(triplet, inForce)) plan.withdraw.push(...(isWaiting ? [shown] : []))
      // Figures that nobody touched are no question, nor is one that was decided meanwhile.
      else if (isWaiting || INC_KEYS.some(key => typed.includes(key)))
        plan.ask.push({ line: line.id, part_no: line.part_no, triplet, inForce, request })
      Object.assign(row, sharesOf(inForce))
    }
    if (!now || changes(row, now).length) plan.rows.push(row)
  }
  return plan
}

/** The open requests of an account, by their line; null when they could not be read. */
export async function readPending(account: string): Promise<Map<string, Request> | null> {
  const { data, error } = await client
    .from('rn_spiff_changes')
    .select('*')
    .eq('account_id', account)
    .eq('status', 'requested')
  return error
    ? null
    : new Map(
        data.map(row => [
          row.account_product_id ?? '',
          {
            id: row.id,
            part_no: row.part_no,
            old: [row.old_advisor, row.old_tech, row.old_alt].map(num),
            new: [row.new_advisor, row.new_tech, row.new_alt].map(num),
          },
        ]),
      )
}

/** Ids of the requests raised here whose answer has not come: such a one is not raised again. */
const raised = new Map<string, string>()

async function send(account: Account, { line, part_no, triplet, inForce, request }: Ask): Promise<string | null> {
  const [new_advisor, new_tech, new_alt] = triplet as [number | null, number | null, number | null]
  const table = () => client.from('rn_spiff_changes')
  const show = (id: string) =>
    void shelf.SPIFF_SHOWN.set(line, { id, part_no, old: request?.old ?? inForce, new: triplet })
  const correct = async (id: string) => {
    const why = refusal(
      await table().update({ new_advisor, new_tech, new_alt }).eq('id', id).eq('status', 'requested').select('id'),
    )
    if (why === null) show(id)
    return why
  }
  if (request) return correct(request.id)
  const id = raised.get(line) ?? crypto.randomUUID()
  raised.set(line, id)
  const made = await table()
    .insert({
      id,
      distributor_id: account.distributor_id,
      account_id: account.id,
      account_product_id: line,
      part_no,
      requested_by: page.ME!.id!,
      new_advisor,
      new_tech,
      new_alt,
    })
    .select('id')
  if (!made.error || made.error.code === '23505') raised.delete(line)
  if (!made.error) show(id)
  return made.error?.code === '23505' ? correct(id) : refusal(made)
}

const note = (asked: number, withdrawn: number): string =>
  [
    asked &&
      `${counted(asked, 'incentive change')} sent for approval — invoicing keeps the current spiff${asked > 1 ? 's' : ''} until ${
        asked > 1 ? 'they are' : 'it is'
      } approved.`,
    withdrawn && `${counted(withdrawn, 'request')} withdrawn (typed back to the value in force).`,
  ]
    .filter(Boolean)
    .join(' ')

const keepShelf = ({ id }: Account, stored: Stored) =>
  page.SHELVES.set(
    id,
    [...stored.values()].sort((a, b) => a.sort - b.sort || a.id.localeCompare(b.id)),
  )

const listedTwice = () => {
  const parts = [...shelfDupes().values()].map(part => `"${part}"`)
  return parts.length
    ? `this account lists ${parts.join(', ')} more than once. A part can only appear once — merge the lines or remove one.`
    : ''
}

/** Lines of other people for a product that is about to be put on the shelf here, too. */
function metBy({ rows }: Plan, stored: Stored): ShelfLine[] {
  const keys = new Set(
    rows.filter(({ id, part_no }) => stored.get(id)?.part_no !== part_no).map(({ part_no }) => keyOf(part_no)),
  )
  const own = new Set([...rows.map(({ id }) => id), ...shelf.SHELF_LIVE.keys(), ...shelf.SHELF_SENT.keys()])
  return [...stored.values()].filter(({ id, part_no }) => !own.has(id) && keys.has(keyOf(part_no)))
}

/** Answers what went wrong, as the end of a sentence. */
async function write(account: Account, lines: Kept[], redraw: () => void): Promise<{ why: string } | { note: string }> {
  const table = () => client.from('rn_account_products')
  // Another tab may have asked for a change since, and a line has only one open request.
  const [pending, reading] = await Promise.all([
    page.SPIFF_HOLD ? readPending(account.id) : new Map<string, Request>(),
    rnFetchAll(() => table().select('*').eq('account_id', account.id)),
  ])
  if (!isLive(reading)) return { why: reading.error?.message ?? NO_SIGNAL }
  if (!pending) return { why: 'the incentive changes that wait for approval could not be read' }
  for (const [line, request] of pending) {
    if (raised.get(line) !== request.id) continue
    shelf.SPIFF_SHOWN.set(line, request)
    raised.delete(line)
  }
  const stored: Stored = new Map(reading.data.map(row => [row.id, row]))
  for (const [id, sent] of shelf.SHELF_SENT) {
    const now = stored.get(id)
    if (!sent || !now || Date.parse(now.updated_at ?? '') !== Date.parse(sent.at)) continue
    // Incentives that have to be approved were left as they stood.
    const isLeft = !incSame(incTriplet(now), sent.incentives)
    shelf.SHELF_LIVE.set(id, { ...sent.line, ...(isLeft && sharesOf(incTriplet(now))) })
  }
  const plan = planShelf(lines, stored, pending, account)
  const met = metBy(plan, stored)
  if (met.length) {
    for (const row of met) {
      shelf.SHELF.push(structuredClone(row))
      shelf.SHELF_LIVE.set(row.id, row)
    }
    keepShelf(account, stored)
    redraw()
    return { why: listedTwice() }
  }

  for (const gone of lots(plan.gone)) {
    for (const id of gone) shelf.SHELF_SENT.set(id, null)
    const why = await removal(await table().delete().in('id', gone).select('id'), gone.length, () =>
      table().select('id').in('id', gone),
    )
    if (why !== null) return { why }
    for (const id of gone) for (const known of [stored, shelf.SHELF_LIVE, shelf.SHELF_SENT]) known.delete(id)
    keepShelf(account, stored)
  }
  const updated_at = momentAfter(latestOf([...stored.values()]))
  if (plan.rows.length) {
    const sent = new Map(plan.rows.map(row => [row.id, incTriplet(row)]))
    for (const line of plan.stands)
      if (sent.has(line.id)) shelf.SHELF_SENT.set(line.id, { line, incentives: sent.get(line.id)!, at: updated_at })
    const written = await table()
      .upsert(plan.rows.map(row => ({ ...row, updated_at })))
      .select()
    const why = refusal(written, plan.rows.length)
    if (why !== null) return { why }
    const isHeld = written.data!.some(row => !incSame(incTriplet(row), sent.get(row.id)!))
    // The distributor has begun to hold such changes since the page was opened: now they have to be asked for.
    if (isHeld && !page.SPIFF_HOLD) {
      page.SPIFF_HOLD = true
      return write(account, lines, redraw)
    }
    for (const row of written.data!) stored.set(row.id, row)
  }
  for (const line of plan.stands) shelf.SHELF_LIVE.set(line.id, line)
  shelf.SHELF_SENT.clear()
  keepShelf(account, stored)
  shelf.SHELF_HALF = true
  for (const request of plan.withdraw) {
    // Whatever becomes of the answer: the same figures, typed once more, are a new question.
    request.new = request.old
    const changes = () => client.from('rn_spiff_changes')
    const why = await removal(await changes().delete().eq('id', request.id).select('id'), 1, () =>
      changes().select('id').eq('id', request.id),
    )
    if (why !== null)
      return { why: `the shelf saved, but withdrawing the request on ${request.part_no} failed: ${why}` }
  }
  for (const ask of plan.ask) {
    const why = await send(account, ask)
    if (why !== null)
      return {
        why: `the shelf saved, but the incentive change on ${ask.part_no} could NOT be sent for approval: ${why}`,
      }
  }
  const hasChanged = plan.ask.length + plan.withdraw.length > 0
  // What was asked for shows, also where it can't be read back.
  if (page.SPIFF_HOLD)
    shelf.SPIFF_PENDING = hasChanged ? ((await readPending(account.id)) ?? new Map(shelf.SPIFF_SHOWN)) : pending
  shelf.SHELF_HALF = false
  return { note: note(plan.ask.length, plan.withdraw.length) }
}

/** `redraw` is for lines that somebody else has put on the shelf. */
export async function saveShelf(account: Account, redraw: () => void): Promise<Step> {
  // What is typed from here on belongs to the next save. A new line keeps the id that it is written with: a second press writes the same row.
  for (const line of shelf.SHELF) if (line.part_no.trim()) line.id ??= crypto.randomUUID()
  const why = listedTwice()
  const outcome = why ? { why } : await write(account, liveShelf() as Kept[], redraw)
  return 'why' in outcome ? { failed: `Saved, but the shelf failed: ${outcome.why}` } : { note: outcome.note }
}
