// Writes the shelf: what was taken off, then what differs, then what has to be asked for.
import { isLive, lots, type Insert } from '../../data/index.ts'
import { client, refusal, removal } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'
import type { Step } from '../record/cards.ts'
import { page, type Account, type ShelfLine } from '../state.ts'
import { incSame, incTriplet, liveShelf, resolveProduct, shelf, shelfDupes, type Line, type Request, type Triplet } from './lines.ts'
import { num } from './pricing.ts'

type Row = Insert<'rn_account_products'> & { id: string }

const figures = [
  'par', 'advisor_incentive', 'tech_incentive', 'alt_incentive', 'container_incentive', 'additional_parts', 'labor_time', 'size_gallons', 'qts_per_service',
  'retail_price', 'labor_price', 'labor_rate', 'markup',
] as const

/** A line as it is stored; `sort` is its place among those that count. */
const rowOf = (line: Line & { id: string }, sort: number, account: Account): Row => ({
  id: line.id, account_id: account.id, distributor_id: account.distributor_id, part_no: line.part_no, product_id: resolveProduct(line.part_no)?.id ?? null,
  service_label: line.service_label?.trim() || null, ...Object.fromEntries(figures.map(key => [key, num(line[key])])),
  shop_edits: line.shop_edits ?? null, in_revenue: line.in_revenue !== false, active: line.active !== false, source: line.source || 'card', sort,
})

const differs = (row: Row, stored: ShelfLine | undefined): boolean => !stored || Object.entries(row).some(([column, value]) => {
  const before = stored[column as keyof ShelfLine] ?? null
  if (column === 'distributor_id') return false
  return typeof value === 'number' ? num(before as number | null) !== value : JSON.stringify(before) !== JSON.stringify(value)
})

interface Ask { line: string, part_no: string, triplet: Triplet, request: Request | undefined }
interface Plan { rows: Row[], gone: string[], ask: Ask[], withdraw: Request[] }

/** A line that was on file keeps the incentives in force while changes of them wait for approval. */
function planShelf(lines: (Line & { id: string })[], pending: Map<string, Request>, account: Account): Plan {
  const kept = new Set(lines.map(({ id }) => id))
  const gone = [...new Set([...shelf.SHELF_LIVE.keys(), ...shelf.SHELF_SENT])].filter(id => !kept.has(id))
  const plan: Plan = { rows: [], gone, ask: [], withdraw: [] }
  for (const [sort, line] of lines.entries()) {
    const stored = shelf.SHELF_LIVE.get(line.id)
    const row = rowOf(line, sort, account)
    if (page.SPIFF_HOLD && stored) {
      const [typed, inForce] = [incTriplet(line), incTriplet(stored)]
      const [request, shown] = [pending.get(line.id), shelf.SPIFF_SHOWN.get(line.id)]
      // One that was decided meanwhile is not asked for again.
      const isDecided = !request && !!shown && incSame(typed, shown.new)
      if (!incSame(typed, inForce)) plan.ask.push(...isDecided ? [] : [{ line: line.id, part_no: line.part_no, triplet: typed, request }])
      else if (shown && request?.id === shown.id) plan.withdraw.push(shown)
      const [advisor_incentive, tech_incentive, alt_incentive] = inForce
      Object.assign(row, { advisor_incentive, tech_incentive, alt_incentive })
    }
    if (differs(row, stored)) plan.rows.push(row)
  }
  return plan
}

/** The open requests of an account, by their line; null when they could not be read. */
export async function readPending(account: string): Promise<Map<string, Request> | null> {
  const { data, error } = await client.from('rn_spiff_changes').select('*').eq('account_id', account).eq('status', 'requested')
  return error ? null : new Map(data.map(row => [row.account_product_id ?? '', {
    id: row.id, part_no: row.part_no, old: [row.old_advisor, row.old_tech, row.old_alt].map(num), new: [row.new_advisor, row.new_tech, row.new_alt].map(num),
  }]))
}

/** Ids of the requests raised here whose answer has not come: such a one is not raised again. */
const raised = new Map<string, string>()

async function send(account: Account, { line, part_no, triplet, request }: Ask): Promise<string | null> {
  const [new_advisor, new_tech, new_alt] = triplet as [number | null, number | null, number | null]
  const table = () => client.from('rn_spiff_changes')
  const show = (id: string) => void shelf.SPIFF_SHOWN.set(line, { id, part_no, old: request?.old ?? incTriplet(shelf.SHELF_LIVE.get(line)!), new: triplet })
  const correct = async (id: string) => {
    const why = refusal(await table().update({ new_advisor, new_tech, new_alt }).eq('id', id).eq('status', 'requested').select('id'))
    if (why === null) show(id)
    return why
  }
  if (request) return correct(request.id)
  const id = raised.get(line) ?? crypto.randomUUID()
  raised.set(line, id)
  const made = await table().insert({
    id, distributor_id: account.distributor_id, account_id: account.id, account_product_id: line, part_no, requested_by: page.ME!.id!, new_advisor, new_tech, new_alt,
  }).select('id')
  if (!made.error || made.error.code === '23505') raised.delete(line)
  if (!made.error) show(id)
  return made.error?.code === '23505' ? correct(id) : refusal(made)
}

const note = (asked: number, withdrawn: number): string => [
  asked && `${counted(asked, 'incentive change')} sent for approval — invoicing keeps the current spiff${asked > 1 ? 's' : ''} until ${
    asked > 1 ? 'they are' : 'it is'} approved.`,
  withdrawn && `${counted(withdrawn, 'request')} withdrawn (typed back to the value in force).`,
].filter(Boolean).join(' ')

const keepShelf = ({ id }: Account) => page.SHELVES.set(id, [...shelf.SHELF_LIVE.values()].sort((a, b) => a.sort - b.sort))

/** Answers what went wrong, as the end of a sentence. */
async function write(account: Account): Promise<{ why: string } | { note: string }> {
  const twice = shelfDupes()
  if (twice.size) {
    return { why: `this account lists ${[...twice.values()].map(part => `"${part}"`).join(', ')
    } more than once. A part can only appear once — merge the lines or remove one.` }
  }
  // Another tab may have asked for a change since, and a line has only one open request.
  const pending = page.SPIFF_HOLD ? await readPending(account.id) : new Map<string, Request>()
  if (!pending) return { why: 'the incentive changes that wait for approval could not be read' }
  for (const [line, request] of pending) {
    if (raised.get(line) !== request.id) continue
    shelf.SPIFF_SHOWN.set(line, request)
    raised.delete(line)
  }
  // A new line keeps the id that it is written with: a second press writes the same row.
  for (const line of shelf.SHELF) if (line.part_no.trim()) line.id ??= crypto.randomUUID()
  const lines = liveShelf() as (Line & { id: string })[]
  const table = () => client.from('rn_account_products')
  for (const some of lots([...shelf.SHELF_SENT])) {
    const landed = await table().select('*').in('id', some)
    if (!isLive(landed)) return { why: 'what became of the last save could not be read' }
    for (const row of landed.data ?? []) shelf.SHELF_LIVE.set(row.id, row)
  }
  const plan = planShelf(lines, pending, account)

  for (const gone of lots(plan.gone)) {
    for (const id of gone) shelf.SHELF_SENT.add(id)
    const why = await removal(await table().delete().in('id', gone).select('id'), gone.length, () => table().select('id').in('id', gone))
    if (why !== null) return { why }
    for (const id of gone) for (const known of [shelf.SHELF_LIVE, shelf.SHELF_SENT]) known.delete(id)
    keepShelf(account)
  }
  const updated_at = new Date().toISOString()
  if (plan.rows.length) {
    for (const { id } of plan.rows) shelf.SHELF_SENT.add(id)
    const written = await table().upsert(plan.rows.map(row => ({ ...row, updated_at }))).select()
    const why = refusal(written, plan.rows.length)
    if (why !== null) return { why }
    for (const row of written.data!) shelf.SHELF_LIVE.set(row.id, row)
  }
  shelf.SHELF_SENT.clear()
  keepShelf(account)
  for (const request of plan.withdraw) {
    // Whatever becomes of the answer: the same figures, typed once more, are a new question.
    request.new = request.old
    const changes = () => client.from('rn_spiff_changes')
    const why = await removal(await changes().delete().eq('id', request.id).select('id'), 1, () => changes().select('id').eq('id', request.id))
    if (why !== null) return { why: `the shelf saved, but withdrawing the request on ${request.part_no} failed: ${why}` }
  }
  for (const ask of plan.ask) {
    const why = await send(account, ask)
    if (why !== null) return { why: `the shelf saved, but the incentive change on ${ask.part_no} could NOT be sent for approval: ${why}` }
  }
  if (page.SPIFF_HOLD) shelf.SPIFF_PENDING = plan.ask.length || plan.withdraw.length ? await readPending(account.id) : pending
  return { note: note(plan.ask.length, plan.withdraw.length) }
}

export async function saveShelf(account: Account): Promise<Step> {
  const outcome = await write(account)
  return 'why' in outcome ? { failed: `Saved, but the shelf failed: ${outcome.why}` } : { note: outcome.note }
}
