// Saves the shelf: first the lines that were removed, then those that were changed, then requests for incentives that need approval.
import {
  changesOf,
  isLive,
  NO_SIGNAL,
  possibleValues,
  rnFetchAll,
  saveRows,
  sayValueNow,
  tellsOutcome,
  type FormRow,
} from '../../data/index.ts'
import { client, deleteRefusal, refusal, whyNoNumber } from '../../page/index.ts'
import { assign, counted } from '../../theme/index.ts'
import type { SaveOutcome } from '../record/cards.ts'
import { page, type Account, type ShelfLine } from '../state.ts'
import {
  figureColumns,
  INC_KEYS,
  incAsked,
  incSame,
  incTriplet,
  keyOf,
  resolveProduct,
  saysAnything,
  shelf,
  shelfDupes,
  type Line,
  type Triplet,
  type WaitingChange,
} from './lines.ts'
import { removeShopMark } from './marks.ts'
import { num } from './pricing.ts'
import { headings } from './rows.ts'

/** A line as it would be saved: all that people can set on it, and its place among the lines that are not empty. */
export type LineToSave = Pick<ShelfLine, (typeof savedColumns)[number] | 'id'> & { place: number }
/** The lines of the account's shelf as the database has them by now, by id. */
type Stored = Map<string, ShelfLine>

const savedColumns = [
  ...figureColumns,
  'part_no',
  'service_label',
  'shop_edits',
  'in_revenue',
  'active',
  'source',
] as const

/**
 * A line as a save would write it. This runs for every line after each keystroke, so the figures are set one by one: `Object.fromEntries` would take
 * most of the time.
 */
export function lineToSave(line: Line & { id: string }, place: number): LineToSave {
  const toSave = {
    id: line.id,
    part_no: line.part_no.trim(),
    service_label: line.service_label?.trim() || null,
    shop_edits: line.shop_edits ?? null,
    in_revenue: line.in_revenue !== false,
    active: line.active !== false,
    source: line.source || 'card',
    place,
  } as LineToSave
  for (const key of figureColumns) toSave[key] = num(line[key]) ?? (line[key] || null)
  return toSave
}

/** The lines that are not empty. A new line gets its id here, so that sending it twice makes only one row. */
export function shelfNow(): LineToSave[] {
  return shelf.SHELF.filter(saysAnything).map((line, place) => {
    line.id ??= crypto.randomUUID()
    return lineToSave(line as Line & { id: string }, place)
  })
}

/** A change of a shelf line's incentives that has to be requested. `line`: the line's id. */
interface IncentiveRequest {
  line: string
  part_no: string
  /** The requested incentives: the advisor's, the technician's, and the third one, called ALT. */
  triplet: Triplet
  /** The three incentives that the line has now. */
  inForce: Triplet
  /** The line's request that waits already, if there is one: then it is corrected, and no second one is made. */
  request: WaitingChange | undefined
}
/** What a save does: the rows to write, the incentives to request, and the requests to withdraw. */
interface ShelfPlan {
  rows: FormRow<'rn_account_products'>[]
  ask: IncentiveRequest[]
  withdraw: WaitingChange[]
}

/** A line's incentives (advisor, technician, ALT) by column. */
const sharesOf = ([advisor_incentive, tech_incentive, alt_incentive]: Triplet) =>
  ({ advisor_incentive, tech_incentive, alt_incentive }) as Pick<ShelfLine, (typeof INC_KEYS)[number]>

/** Which figures of a line the store's own manager has changed, as noted on file, without those that were typed over on this page. */
function marksLeft({ shop_edits }: LineToSave, known: LineToSave | undefined, onFile: ShelfLine, typed: string[]) {
  const marks = { shop_edits: onFile.shop_edits, part_no: '' }
  // The columns that were marked as changed by the store when the page read the line.
  const before = possibleValues(known?.shop_edits).flatMap(edits => Object.keys(edits ?? {}))
  for (const key of [...typed, ...before.filter(key => !(key in ((shop_edits ?? {}) as object)))])
    removeShopMark(marks, key)
  return marks.shop_edits
}

/**
 * Whether somebody has moved lines on this page. Adding one at the end or removing one is no move: the others keep the order on file, which a
 * colleague may have changed.
 */
function isMoved(lines: LineToSave[], known: LineToSave[]): boolean {
  const ids = new Set(lines.map(({ id }) => id))
  const isUnsure = ({ place }: LineToSave) => possibleValues(place).filter(one => typeof one === 'number').length > 1
  return known.filter(({ id }) => ids.has(id)).some((line, i) => lines[i]!.id !== line.id || isUnsure(line))
}

/** Lists what to write, and which incentive changes to request or withdraw. Where those need approval, a saved line keeps its present incentives. */
function planShelf(
  lines: LineToSave[],
  known: LineToSave[],
  stored: Stored,
  pending: Map<string, WaitingChange>,
  account: Account,
): ShelfPlan {
  const { id: account_id, distributor_id } = account
  const removedLines = known.filter(({ id }) => stored.has(id) && !lines.some(line => line.id === id))
  // Removed lines go first, because a new line may have the same part.
  const rows = removedLines.map(line => ({ key: { id: line.id }, now: null, known: { part_no: line.part_no } }))
  const plan: ShelfPlan = { rows, ask: [], withdraw: [] }
  const knownById = new Map(known.map(line => [line.id, line]))
  // Whether lines were moved on this page. Only then is the order saved, too.
  const isArranged = isMoved(lines, known)
  // The last place on the stored shelf. Lines that were added go behind it.
  let lastPlace = Math.max(-1, ...Array.from(stored.values(), ({ sort }) => sort))
  for (const line of lines) {
    const { id, place, shop_edits, ...now } = line
    // The line as it was on file when this page read it, and as it is there now. `typed`: the columns that were changed on this page.
    const [was, onFile] = [knownById.get(id), stored.get(id)]
    const typed = Object.keys(changesOf({ ...now, shop_edits }, was))
    // Somebody else has removed the line, and nothing was changed on it on this page: it stays removed.
    if (was && !onFile && !typed.length) continue
    // The line's present incentives, if changes of them need approval. A new line has none.
    const inForce = page.SPIFF_HOLD ? (onFile ? incTriplet(onFile) : shelf.SHELF_LIVE.get(id)) : undefined
    if (inForce) {
      // The line's request that waits by now, and the one that this page shows.
      const [request, shown] = [pending.get(id), shelf.SPIFF_SHOWN.get(id)]
      // Only incentives that somebody has typed are taken from the boxes. The other boxes may show a request that was decided meanwhile.
      const stays = request ? incAsked(request, inForce) : inForce
      const triplet = incTriplet(line).map((share, i) => (typed.includes(INC_KEYS[i]!) ? share : stays[i]!))
      // Whether the request that this page shows still waits.
      const isWaiting = !!shown && request?.id === shown.id
      if (incSame(triplet, inForce)) plan.withdraw.push(...(isWaiting ? [shown] : []))
      // Requests the line's incentives if somebody has typed one, unless a request that this page shows asks for the same ones already.
      else if (isWaiting ? !incSame(triplet, stays) : INC_KEYS.some(key => typed.includes(key)))
        plan.ask.push({ line: id, part_no: line.part_no, triplet, inForce, request })
      assign(now, sharesOf(inForce))
    }
    // The marks on figures that the store's own manager has changed, without those that were typed over on this page.
    const marks = onFile ? marksLeft(line, was, onFile, typed) : shop_edits
    plan.rows.push({
      key: { id },
      now: { ...now, shop_edits: marks, ...(isArranged && onFile?.sort !== place && { sort: place }) },
      known: was && {
        ...was,
        ...(inForce && sharesOf(inForce)),
        shop_edits: onFile?.shop_edits ?? null,
        sort: onFile?.sort ?? 0,
      },
      along: typed.includes('part_no') ? { product_id: resolveProduct(line.part_no)?.id ?? null } : {},
      rest: { account_id, distributor_id, sort: isArranged || onFile ? place : ++lastPlace },
    })
  }
  return plan
}

/** The account's incentive changes that wait for approval, by line; null when they could not be read. */
export async function readPending(account: string): Promise<Map<string, WaitingChange> | null> {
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

/** Reads again which changes of incentives wait for approval. Returns whether they differ from those that the page knew. */
export async function readPendingAgain(account: Account): Promise<boolean> {
  const pending = await readPending(account.id)
  if (!pending || page.CURRENT?.id !== account.id) return false
  const before = shelf.SPIFF_PENDING
  shelf.SPIFF_PENDING = pending
  return JSON.stringify([...pending]) !== JSON.stringify([...(before ?? [])])
}

/** By line: the id of a request for other incentives that got no answer. Sent again it keeps that id, so that there is only one. */
const unansweredIds = new Map<string, string>()

/** Requests other incentives for a line, or corrects its request that waits. Returns why that failed, or null. */
async function sendRequest(
  account: Account,
  { line, part_no, triplet, inForce, request }: IncentiveRequest,
): Promise<string | null> {
  const [new_advisor, new_tech, new_alt] = triplet as [number | null, number | null, number | null]
  const [old_advisor, old_tech, old_alt] = inForce as [number | null, number | null, number | null]
  // Where the old and the new value of an incentive are the same, the request doesn't ask to change it.
  const shares = { new_advisor, new_tech, new_alt, old_advisor, old_tech, old_alt }
  const table = () => client.from('rn_spiff_changes')
  // Notes the request as one that this page shows.
  const noteShown = (id: string) => void shelf.SPIFF_SHOWN.set(line, { id, part_no, old: inForce, new: triplet })
  const correct = async (id: string) => {
    // oxlint-disable-next-line fieldhand/one-way -- corrects a request that still waits
    const corrected = await table().update(shares).eq('id', id).eq('status', 'requested').select('id')
    if (corrected.data?.length === 0)
      return 'the earlier request has just been decided. Press Save again to ask for this one'
    if (!corrected.error) noteShown(id)
    return refusal(corrected)
  }
  if (request) return correct(request.id)
  const id = unansweredIds.get(line) ?? crypto.randomUUID()
  unansweredIds.set(line, id)
  const inserted = await table()
    .insert({
      id,
      distributor_id: account.distributor_id,
      account_id: account.id,
      account_product_id: line,
      part_no,
      requested_by: page.ME!.id!,
      ...shares,
    })
    .select('id')
  if (!inserted.error || inserted.error.code === '23505') unansweredIds.delete(line)
  if (!inserted.error) noteShown(id)
  return inserted.error?.code === '23505' ? correct(id) : refusal(inserted)
}

/** What the page says after a save about incentive changes that were requested, or withdrawn. */
const requestsNote = (asked: number, withdrawn: number): string =>
  [
    asked &&
      `${counted(asked, 'incentive change')} sent for approval — invoicing keeps the current spiff${asked > 1 ? 's' : ''} until ${
        asked > 1 ? 'they are' : 'it is'
      } approved.`,
    withdrawn && `${counted(withdrawn, 'request')} withdrawn (typed back to the value in force).`,
  ]
    .filter(Boolean)
    .join(' ')

/** Takes over the shelf as it is on file now. */
function storeShelf({ id }: Account, stored: Stored): void {
  const rows = [...stored.values()].sort((a, b) => a.sort - b.sort || a.id.localeCompare(b.id))
  page.SHELVES.set(id, rows)
  shelf.SHELF_LIVE = new Map(rows.map(row => [row.id, incTriplet(row)]))
}

/** Why the shelf can't be saved, in words that follow "The shelf failed:"; blank if it can. `known`: the lines as they are on file. */
function whyNotSavable(known: LineToSave[]): string {
  const parts = [...shelfDupes().values()].map(part => `"${part}"`)
  if (parts.length)
    return `this account lists ${parts.join(', ')} more than once. A part can only appear once — merge the lines or remove one.`
  const nameless = shelf.SHELF.find(line => saysAnything(line) && !line.part_no.trim())
  if (nameless) return `${nameless.service_label?.trim() || 'a line'} needs a part number. Type it, or remove the line.`
  // `saveCard` sees only the boxes of the view that shows, Stock or Pricing. A figure that was typed before they were drawn passes there for one on file.
  const unread = shelf.SHELF.flatMap(line => {
    const onFile = known.find(({ id }) => id === line.id)
    return figureColumns.map(key => {
      const min = num(line[key]) === num(onFile?.[key]) ? '' : 0
      return whyNoNumber(`${headings[key]} of ${line.part_no}`, String(line[key] ?? ''), min)
    })
  })
  return unread.find(Boolean) ?? ''
}

/** Lines that somebody else has added, for a product that is about to be added here, too. */
function addedByOthers(lines: LineToSave[], known: LineToSave[], stored: Stored): ShelfLine[] {
  // The keys of the parts that somebody has added here, or typed over another part.
  const keys = new Set(
    lines.filter(({ id, part_no }) => stored.get(id)?.part_no !== part_no).map(({ part_no }) => keyOf(part_no)),
  )
  // The ids of the lines that this page knows.
  const own = new Set([...lines, ...known].map(({ id }) => id))
  return [...stored.values()].filter(({ id, part_no }) => !own.has(id) && keys.has(keyOf(part_no)))
}

/** Whether the database has kept the old incentives, because changes need approval. */
const isGated = (rows: ShelfPlan['rows'], written: ShelfLine[]) =>
  rows.some(({ key, now, known }) => {
    const row = written.find(({ id }) => id === key.id)
    return (
      !!row && !!now && INC_KEYS.some(share => share in changesOf(now, known ?? {}) && num(row[share]) !== now[share])
    )
  })

/**
 * Saves the shelf, and requests the incentives that need approval. `why` in the answer: what went wrong, in words that follow "The shelf failed:".
 * `known`: what is on file after a failed save; missing if nobody can tell.
 */
async function write(
  account: Account,
  lines: LineToSave[],
  known: LineToSave[],
  redraw: () => void,
  isAgain = false,
): Promise<{ why: string; known?: LineToSave[] } | { note: string }> {
  const table = () => client.from('rn_account_products')
  // Reads again which changes of incentives wait for approval: another tab may have requested one since, and a line can have only one request.
  const [pending, reading] = await Promise.all([
    page.SPIFF_HOLD ? readPending(account.id) : new Map<string, WaitingChange>(),
    rnFetchAll(() => table().select('*').eq('account_id', account.id)),
  ])
  if (!isLive(reading)) return { why: reading.error?.message ?? NO_SIGNAL }
  if (!pending) return { why: 'the incentive changes that wait for approval could not be read' }
  for (const [line, request] of pending) {
    if (unansweredIds.get(line) !== request.id) continue
    shelf.SPIFF_SHOWN.set(line, request)
    unansweredIds.delete(line)
  }
  const stored: Stored = new Map(reading.data.map(row => [row.id, row]))
  const addedElsewhere = addedByOthers(lines, known, stored)
  if (addedElsewhere.length) {
    shelf.SHELF.push(...structuredClone(addedElsewhere))
    storeShelf(account, stored)
    redraw()
    return { why: whyNotSavable(known), known: [...known, ...addedElsewhere.map(lineToSave)] }
  }

  const plan = planShelf(lines, known, stored, pending, account)
  const written = await saveRows(client, 'rn_account_products', plan.rows, (field, stands, { id }) =>
    sayValueNow(
      headings[field as keyof Line] ?? field,
      stands,
      (stored.get(id as string) ?? lines.find(line => line.id === id))?.part_no,
    ),
  )
  // Somebody else has put the same part on the shelf since it was read. `write` reads the shelf again, and then their line shows, too.
  if (written.error?.code === '23505' && !isAgain) return write(account, lines, known, redraw, true)
  const why = refusal(written, 0)
  if (why !== null) return { why, ...(tellsOutcome(written) && { known }) }
  for (const { key, now } of plan.rows) if (!now) stored.delete(key.id!)
  // The distributor has begun to require approval since the page was opened, or a part that was removed is back with its former incentives. What was
  // typed is requested then.
  if (isGated(plan.rows, written.data!)) {
    page.SPIFF_HOLD = true
    return write(account, lines, known, redraw)
  }
  for (const row of written.data!) stored.set(row.id, row)
  storeShelf(account, stored)
  for (const request of plan.withdraw) {
    // From now on the page takes the request for withdrawn, even if no answer comes. If somebody types the same figures again, that makes a new
    // request.
    request.new = request.old
    const changes = () => client.from('rn_spiff_changes')
    // oxlint-disable-next-line fieldhand/one-way -- withdraws a request
    const why = await deleteRefusal(await changes().delete().eq('id', request.id).select('id'), 1, () =>
      changes().select('id').eq('id', request.id),
    )
    if (why !== null)
      return { why: `the shelf saved, but withdrawing the request on ${request.part_no} failed: ${why}` }
  }
  for (const ask of plan.ask) {
    const why = await sendRequest(account, ask)
    if (why !== null)
      return {
        why: `the shelf saved, but the incentive change on ${ask.part_no} could NOT be sent for approval: ${why}`,
      }
  }
  // Whether any request was sent or withdrawn.
  const hasChanged = plan.ask.length + plan.withdraw.length > 0
  // If the requests for other incentives can't be read again after the save, the page shows those that it knows.
  if (page.SPIFF_HOLD)
    shelf.SPIFF_PENDING = hasChanged ? ((await readPending(account.id)) ?? new Map(shelf.SPIFF_SHOWN)) : pending
  return { note: requestsNote(plan.ask.length, plan.withdraw.length) }
}

/** Saves the shelf. `redraw` is called if somebody else has added lines to it, so that they show. */
export async function saveShelf(
  account: Account,
  now: LineToSave[],
  known: LineToSave[],
  redraw: () => void,
): Promise<SaveOutcome> {
  const why = whyNotSavable(known)
  const outcome = why ? { why, known } : await write(account, now, known, redraw)
  if ('note' in outcome) return outcome
  return { failed: `The shelf failed: ${outcome.why}`, after: 'Saved', known: outcome.known }
}
